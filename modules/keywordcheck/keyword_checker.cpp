/*
 * Scans a mail for the listed words in a fixed order, subject, sender's name, plain texts, pages,
 * and stops at the first hit, which hit_ keeps until the next scan or ResetMessage. LoadConfig has
 * to run first: it fills settings_ and gives the early search the same body list. For the bodies,
 * ScanBodyStream takes what was found early if that still holds. Otherwise it converts them to
 * UTF-16 and scans the result, or scans their raw bytes when the conversion fails.
 */
#include "modules/keywordcheck/keyword_checker.h"

#include "modules/framework/body_text.h"
#include "mta/mail_parts.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"

namespace keywordcheck {

// What sets plain texts apart from pages, so that ScanBody serves both. The member unconverted is
// the kind of content to name when raw bytes are scanned, and found_early picks the matching half
// of EarlyFinds.
struct CKeywordChecker::BodyKind {
  const char16_t* step;
  const char16_t* name;
  lexmatch::Content unconverted;
  WordList keywords::EarlyFinds::*found_early;
  Field field;
};

namespace {

constexpr Field kSubject = {30001, u"askc_subj"};
// Shares the subject's reason number; only the phrase in the report tells the two apart.
constexpr Field kDisplayName = {30001, u"askc_display_name"};
constexpr Field kTextBody = {30002, u"askc_text"};
constexpr Field kHtmlBody = {30003, u"askc_html"};

// The character in front of the address is taken for a blank.
std::u16string_view ExtractDisplayName(std::u16string_view from) {
  const size_t address = from.rfind('<');
  // In Best Pills <a@x> the bracket is at 11, which leaves the first 10 characters. With the
  // bracket at 0, the max keeps the subtraction from wrapping round, and the name is empty. A
  // sender without a bracket is taken whole.
  return address == from.npos ? from : from.substr(0, std::max<size_t>(address, 1) - 1);
}

}  // namespace

CKeywordChecker::CKeywordChecker(framework::CModuleContext& context, const std::string& scratch_path)
    : context_(context), scratch_(framework::OpenWorkFile(scratch_path)) {
  if (scratch_)
    sys::DeleteFile(scratch_path);  // nobody needs its name, and a process that is killed would leave it behind
  else
    scratch_ = com::NewMemoryStream();
}

bool CKeywordChecker::LoadConfig() {
  const bool is_read = keywordcheck::LoadConfig(context_, &settings_);
  // Null switches the early search off. Otherwise it must be the very list that ScanBodyStream
  // uses, as FoundEarly compares pointers and not words.
  early_search_.Use(settings_.scanner, settings_.checks_body ? settings_.body_list : nullptr, settings_.whole_words);
  return is_read;
}

HRESULT CKeywordChecker::ScanMessage() {
  hit_.reset();
  HRESULT status = S_OK;
  // A failure here does not keep the bodies from being scanned, but it is still returned. The
  // sender's name is reached only through ScanHeader, so it needs checks_subject as well as its
  // own switch.
  if (settings_.checks_subject && settings_.subject_list && !ScanHeader()) status = E_FAIL;
  if (settings_.checks_body && settings_.body_list && !hit_) ScanBodies();
  if (hit_) LogInfo(context_, u"Found %ld words: [%s]", LONG(hit_->words.size()), hit_->words_text);
  return status;
}

void CKeywordChecker::ResetMessage() {
  hit_.reset();
  if (std::exchange(is_scratch_used_, false)) com::Check(scratch_->SetSize(0));
}

bool CKeywordChecker::ScanHeader() {
  const bool has_subject = ScanSubject();
  if (!has_subject) LogError(context_, u"Failed to scan subject");
  if (hit_) LogInfo(context_, u"Found word(s) in subject");
  if (hit_ || !settings_.checks_display_name) return has_subject;

  const bool has_name = ScanDisplayName();
  if (!has_name) LogError(context_, u"Failed to scan display name");
  if (hit_) LogInfo(context_, u"Found word(s) in display name");
  return has_subject && has_name;
}

bool CKeywordChecker::ScanSubject() {
  LogInfo(context_, u">> ScanSubject");
  try {
    const std::u16string* const subject = context_.message().Subject();
    // Raised inside the try, so that a missing subject is logged and answered like other failures.
    if (!subject) com::RaiseNullPointer();
    Scan(settings_.subject_list, lexmatch::kText, com::Variant(*subject), kSubject, u"Subject");
  } catch (const _com_error& error) {
    LogError(context_, u"COM Exception while scanning subject: [%s]", error.ErrorMessage());
    LogError(context_, u"<< ScanSubject [%#X]", error.Error());
    return false;
  }
  LogInfo(context_, u"<< ScanSubject");
  return true;
}

bool CKeywordChecker::ScanDisplayName() {
  LogInfo(context_, u">> ScanDisplayName");
  try {
    const std::optional<std::u16string> from = FirstHeader(&*context_.message().MimeMessage(), "From");
    // Neither a missing From nor an empty name is a failure: nothing is scanned, and the method
    // still returns true.
    if (!from)
      LogError(context_, u"No FROM header available");
    else if (const std::u16string_view name = ExtractDisplayName(*from); name.empty())
      LogInfo(context_, u"No display name available");
    else
      Scan(settings_.subject_list, lexmatch::kText, com::Variant(name), kDisplayName, u"Display name");
  } catch (const _com_error& error) {
    LogError(context_, u"COM Exception while scanning display name: [%s]", error.ErrorMessage());
    LogError(context_, u"<< ScanDisplayName [%#X]", error.Error());
    return false;
  }
  LogInfo(context_, u"<< ScanDisplayName");
  return true;
}

void CKeywordChecker::ScanBodies() {
  static constexpr BodyKind kText = {u"ScanTextBody", u"text", lexmatch::kPlainBytes, &keywords::EarlyFinds::in_texts,
                                     kTextBody};
  static constexpr BodyKind kHtml = {u"ScanHTMLBody", u"HTML", lexmatch::kHtmlBytes, &keywords::EarlyFinds::in_pages,
                                     kHtmlBody};
  framework::CMessageWrapper& message = context_.message();
  if (!message.texts().empty()) ScanBody(message.texts(), kText);
  if (!message.pages().empty() && !hit_) ScanBody(message.pages(), kHtml);
}

// A failure is only logged. Unlike one in the subject, it does not reach the result of
// ScanMessage.
void CKeywordChecker::ScanBody(const Parts& parts, const BodyKind& kind) {
  LogInfo(context_, u">> %s", kind.step);
  if (ScanBodyStream(parts, kind))
    LogInfo(context_, u"<< %s", kind.step);
  else
    LogError(context_, u"<< %s", kind.step);
}

bool CKeywordChecker::ScanBodyStream(const Parts& parts, const BodyKind& kind) {
  try {
    std::vector<framework::BodyText> bodies;
    for (const auto& part : parts) {
      bodies.emplace_back(part.get(), context_.message().bag());
      if (bodies.back().size() == 0) LogInfo(context_, u"Input IStream for %s bodypart empty", kind.name);
    }
    if (const auto* const early =
            keywords::FoundEarly(context_.message().bag(), settings_.body_list, settings_.whole_words)) {
      // Null means searched without a hit. The early search skips the pages after a hit in the
      // texts, but then ScanBodies does not come to them either.
      CollectResults(early->*kind.found_early, kind.field, u"IStream");
      return true;
    }
    com::Ptr<IStream> text;
    // Guarded apart from the try around it, so that a failed conversion leads on to the raw bytes
    // instead of ending the scan.
    const HRESULT converted = com::Guard([&] {
      text = framework::SeenText(bodies, scratch_);
      return S_OK;
    });
    // A failed conversion leaves text null but may have filled part of the scratch stream, so it
    // counts as use too.
    is_scratch_used_ |= !text || text == scratch_;
    if (SUCCEEDED(converted)) {
      // All bodies of one kind form a single text here, so loan AND NOT library has no hit when
      // library stands in another part.
      Scan(settings_.body_list, lexmatch::kPlainUtf16, com::Variant(text.get()), kind.field, u"IStream");
      return true;
    }
    LogError(context_, u"Failed to convert string to UTF-16 [%#X]", converted);
    for (const framework::BodyText& body : bodies) {
      // Without the conversion each body is judged alone, up to the first hit.
      if (!hit_) Scan(settings_.body_list, kind.unconverted, com::Variant(body.data().get()), kind.field, u"IStream");
    }
    return true;
  } catch (const _com_error& error) {
    LogError(context_, u"COM Exception while scanning IStream: [%s] [%#X]", error.ErrorMessage(), error.Error());
    return false;
  }
}

void CKeywordChecker::Scan(const WordList& list, lexmatch::Content content, const VARIANT& text, Field field,
                           const char16_t* name) {
  CollectResults(lexmatch::Scan(*settings_.scanner, list, content, text, settings_.whole_words), field, name);
}

void CKeywordChecker::CollectResults(const WordList& found, Field field, const char16_t* name) {
  LogInfo(context_, u"%s scanned successfully [%d]", name, int(bool(found)));
  if (!found) return;
  LogInfo(context_, u">> CollectResults");
  hit_ = {field, lexmatch::FoundWords(*found), lexmatch::FoundText(*found)};
  LogInfo(context_, u"<< CollectResults");
}

}  // namespace keywordcheck

/*
 * Reduces a mail to a short text of coded tokens followed by its subject. ProcessSubject and
 * ProcessMessage gather the subject, the shown texts and a record for each attachment, walking
 * down the MIME tree; GetTokens reads what they stored, so it comes last. The tables turn counts
 * and sizes into classes of one digit. A second ProcessMessage would replace the body but add to
 * the attachments, so an object serves one mail.
 */
#include "modules/tokengen/message_tokens.h"

#include "modules/tokengen/log.h"
#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace tokengen {
namespace {

constexpr size_t kSubjectBytes = 100;
constexpr size_t kExtensionBytes = 5;
constexpr size_t kFileNameUnits = 260;
constexpr size_t kTokenBytes = 14;  // with the blank behind it
constexpr DWORD kUnknownSize = 1'000'000;

struct Class {
  DWORD up_to;
  DWORD number;
};
constexpr DWORD kAny = 0xFFFFFFFF;
constexpr Class kSubjectClasses[] = {{0, 0}, {2, 1}, {4, 3}, {kAny, 5}};
constexpr Class kBodyClasses[] = {{100, 0}, {200, 1}, {500, 2}, {1'000, 5}, {kAny, 9}};
constexpr Class kAttachmentClasses[] = {{2'000, 1},  {5'000, 2},   {10'000, 3},  {20'000, 4}, {35'000, 5},
                                        {50'000, 6}, {100'000, 7}, {250'000, 8}, {kAny, 9}};

// A bound belongs to its own class: a body of 200 bytes is in class 1, one of 201 in class 2. A
// table must ascend and end with kAny, so that the search finds an entry to dereference.
DWORD ClassOf(DWORD size, std::span<const Class> classes) {
  return std::ranges::lower_bound(classes, size, {}, &Class::up_to)->number;
}

// A last word of one character is not counted.
DWORD CountWords(std::u16string_view subject) {
  const size_t last = subject.find_last_not_of(u' ');
  if (last == subject.npos) return 0;
  DWORD count = 0;
  // A word counts where it starts, and the loop stops before the last character that is no blank.
  // Thus "Buy it" gives 2, "Buy a" gives 1 and "A" gives 0.
  for (size_t i = 0; i < last; ++i) count += subject[i] != u' ' && (i == 0 || subject[i - 1] == u' ');
  return count;
}

DWORD SizeOf(IStream* stream) {
  ULONGLONG size = 0;
  com::Check(com::SizeOf(stream, &size));
  return DWORD(size);
}

// With its dot.
std::string ExtensionOfName(std::u16string_view name) {
  name = name.substr(0, kFileNameUnits);
  // A backslash behind the last dot means that the dot belongs to a folder, so a.b\readme has no
  // extension.
  const size_t dot = name.find_last_of(u".\\");
  if (dot == name.npos || name[dot] != u'.') return {};
  std::string extension = text::ToAnsi(name.substr(dot));
  // This only logs; AddAttachment makes the cut, to five bytes with the dot.
  if (extension.size() > kExtensionBytes) Log().Info("File extension truncated to 4 characters");
  return extension;
}

std::string ExtensionOfType(const std::string& type) {
  Log().Info("File does not have extension, using content type");
  const size_t slash = type.find('/');
  // image/png gives png, while a type with nothing behind its slash is taken whole.
  return slash == type.npos || slash + 1 == type.size() ? type : type.substr(slash + 1);
}

template <class... T>
std::string Token(const char* format, const T&... values) {
  // The longest token with an extension just fits: bt5$9$1$.docx and its blank are 14 bytes.
  return text::Format(format, values...).substr(0, kTokenBytes);
}

}  // namespace

void CMessageTokens::ProcessSubject(std::u16string_view subject) {
  subject = subject.substr(0, subject.find(u'\0'));
  subject_ = text::ToUtf8(subject);
  if (subject_.size() > kSubjectBytes) {
    // 99 bytes stay and one blank replaces the rest, which makes 100.
    subject_.replace(kSubjectBytes - 1, subject_.npos, " ");
    Log().Info("Subject truncated to 100 chars");
  }
  // The words are those of the uncut subject.
  const DWORD words = CountWords(subject);
  subject_class_ = ClassOf(words, kSubjectClasses);
  Log().Info("Subject Size: [%lu] -> [%lu]", words, subject_class_);
}

void CMessageTokens::ProcessMessage(IMimeMessage* mail, Worksheet* sheet) {
  body_ = ShownTexts(mail, sheet);
  std::erase_if(body_, std::mem_fn(&ShownText::is_other_form));
  Log().Info("Found bodyparts: %u", DWORD(body_.size()));
  FindAttachments(com::Ptr<IMimeMessage>(mail).As<IMimeEntity>().get());
}

void CMessageTokens::FindAttachments(IMimeEntity* entity) {
  if (IsMultipart(entity)) {
    for (const com::Ptr<IMimeEntity>& child : Children(entity)) FindAttachments(child.get());
    return;
  }
  const std::string type = text::ToLowerAscii(text::ToAnsi(ContentTypeOf(entity)));
  const bool is_page = type.find("text/html") != type.npos && FileNameOf(entity).empty();
  // Plain text is no attachment even with a file name, whereas HTML becomes one when it has a
  // name.
  if (type.find("text/plain") == type.npos && !is_page) ProcessAttachment(entity, type);
}

void CMessageTokens::ProcessAttachment(IMimeEntity* part, const std::string& type) {
  Log().Info("Found attachment: %s", type);
  const std::u16string name = FileNameOf(part);
  const std::string extension = name.empty() ? ExtensionOfType(type) : ExtensionOfName(name);
  const com::Ptr<IStream> data = DataOf(part);
  if (!data) Log().Error("Failed to get attachment size");
  // Without data the assumed size of 1,000,000 leads to class 9.
  AddAttachment(extension, data ? SizeOf(data.get()) : kUnknownSize);
}

void CMessageTokens::AddAttachment(std::string_view extension, DWORD size) {
  const DWORD size_class = ClassOf(size, kAttachmentClasses);
  Log().Info("Attachment Size: [%lu] -> [%lu]", size, size_class);
  // A zero would end the whole text.
  attachments_.push_back(
      {size_class, std::string(extension.substr(0, std::min(kExtensionBytes, extension.find('\0'))))});
}

DWORD CMessageTokens::BodyClass() const {
  DWORD size = 0;
  // Texts that are apart do not count here, though they stay in body().
  for (const ShownText& text : body_) size += text.is_apart ? 0 : SizeOf(DataOf(text.part.get()).get());
  const DWORD body_class = ClassOf(size, kBodyClasses);
  if (size != 0) Log().Info("Body Size: [%lu] -> [%lu]", size, body_class);
  return body_class;
}

std::string CMessageTokens::GetTokens() const {
  Log().Info(">> GetTokens");
  const DWORD body_class = BodyClass();
  const DWORD count = DWORD(attachments_.size());
  // With subject class 3, body class 2 and one .pdf of 12,000 bytes the result is bt3$2 bt3$2$1
  // bt3$2$1$.pdf btA.pdf btB.pdf4 and then the subject. A second attachment would drop the third
  // token and add a btA and btB pair of its own.
  std::string tokens = Token("bt%u$%u ", subject_class_, body_class);
  Log().Info("Attachment count: %u", count);
  if (count >= 1) tokens += Token("bt%u$%u$%u ", subject_class_, body_class, count);
  if (count == 1) tokens += Token("bt%u$%u$%u%s ", subject_class_, body_class, count, attachments_[0].extension);
  for (const AttachmentToken& attachment : attachments_) {
    tokens += Token("btA%s ", attachment.extension);
    tokens += Token("btB%s%u ", attachment.extension, attachment.size_class);
  }
  Log().Info("<< GetTokens");
  return tokens + subject_;
}

}  // namespace tokengen

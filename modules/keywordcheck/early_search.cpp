/*
 * Searches a mail's bodies ahead of time and leaves the result with the mail's property bag. Run
 * scans the plain texts as one stream and, if they have no hit, the pages as another. FoundEarly
 * hands the result out later, but only for the same list object and the same choice of whole
 * words. Use and Run share the settings under a lock, and Run does nothing until Use has given it
 * a list.
 */
#include "modules/keywordcheck/early_search.h"

#include "modules/framework/message_wrapper.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace keywords {
namespace {

// A long text is written into a file that nobody sees: as many mails as there are threads are searched at a time.
com::Ptr<IStream> NewWorkStream(ULONGLONG size) {
  constexpr ULONGLONG kLongestInMemory = 256 * 1024;
  if (size <= kLongestInMemory) return com::NewMemoryStream();
  const std::string path = sys::JoinPath(sys::TempFolder(), text::ToUtf8(sys::GuidText(sys::NewGuid())));
  const com::Ptr<IStream> file = framework::OpenWorkFile(path);
  sys::DeleteFile(path);
  return file ? file : com::NewMemoryStream();
}

// Each filter's library has this type for itself, as the namespace has no name.
struct Search final : framework::Findings {
  // Holding the list keeps its address from going to a new one, so equal pointers in FoundEarly do
  // mean the same list.
  com::Ptr<LexmatchExpression> list;
  bool whole_words = false;
  EarlyFinds finds;
};

}  // namespace

const EarlyFinds* FoundEarly(IPropertyBag* bag, const com::Ptr<LexmatchExpression>& list, bool whole_words) {
  const auto* const search = framework::FindingsIn<Search>(bag);
  const bool is_current = search && search->list == list && search->whole_words == whole_words;
  return is_current ? &search->finds : nullptr;
}

void EarlySearch::Use(const com::Ptr<LexmatchScanner>& scanner, const com::Ptr<LexmatchExpression>& list,
                      bool whole_words, framework::HiddenText hidden) {
  const std::lock_guard lock(lock_);
  settings_ = {scanner, list, whole_words, hidden};
}

EarlySearch::Settings EarlySearch::settings() const {
  const std::lock_guard lock(lock_);
  return settings_;
}

void EarlySearch::Run(IPropertyBag* bag) const {
  // A copy, so that the lock is not held during a long scan and Use can put in another list
  // meanwhile without taking this one away.
  const Settings settings = this->settings();
  if (!settings.list) return;
  framework::CMessageWrapper message = framework::MessageIn(bag);

  std::vector<framework::BodyText> texts, pages;
  ULONGLONG size = 0;
  const auto add = [&](const framework::CMessageWrapper::Parts& parts, std::vector<framework::BodyText>* bodies) {
    for (const auto& part : parts) size += bodies->emplace_back(part.get(), bag).size();
  };
  add(message.texts(), &texts);
  add(message.pages(), &pages);

  const auto find = [&](const std::vector<framework::BodyText>& bodies) -> com::Ptr<LexmatchExpression> {
    if (bodies.empty()) return {};
    // The size is that of texts and pages together: 200,000 and 100,000 exceed 262,144, so either
    // search asks for a file.
    const com::Variant text(framework::SeenText(bodies, NewWorkStream(size), settings.hidden).get());
    return lexmatch::Scan(*settings.scanner, settings.list, lexmatch::kPlainUtf16, text, settings.whole_words);
  };
  const auto search = com::Make<Search>();
  search->list = settings.list;
  search->whole_words = settings.whole_words;
  search->finds.in_texts = find(texts);
  if (!search->finds.in_texts) search->finds.in_pages = find(pages);
  // Kept without a hit as well, so that FoundEarly can tell a mail without listed words from one
  // that was not searched.
  framework::KeepFindings(bag, search);
}

}  // namespace keywords

// Looks for the listed words in a mail's subject, its sender's name, its plain texts and its pages, until one of them
// has a hit.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "modules/keywordcheck/early_search.h"
#include "modules/keywordcheck/settings.h"

namespace keywordcheck {

struct Field {
  DWORD reason_id;
  const char16_t* report_key;
};

struct Hit {
  Field field;
  std::vector<std::u16string> words;  // one for each entry of the list that was found
  std::u16string words_text;
};

class CKeywordChecker {
 public:
  // Bodies are converted into the file, or in memory when that cannot be opened.
  CKeywordChecker(framework::CModuleContext& context, const std::string& scratch_path);

  bool LoadConfig();
  bool is_on() const { return settings_.checks_body || settings_.checks_subject || settings_.checks_display_name; }

  void LookAhead(IPropertyBag* bag) const { early_search_.Run(bag); }  // on any thread
  // Fails when the subject or the name could not be scanned; a hit does not count then.
  HRESULT ScanMessage();
  const std::optional<Hit>& hit() const { return hit_; }
  void ResetMessage();

 private:
  struct BodyKind;
  using Parts = framework::CMessageWrapper::Parts;

  // These answer false after a failure, which they log.
  bool ScanHeader();
  bool ScanSubject();
  bool ScanDisplayName();
  bool ScanBodyStream(const Parts& parts, const BodyKind& kind);

  void ScanBodies();
  void ScanBody(const Parts& parts, const BodyKind& kind);
  void Scan(const WordList& list, lexmatch::Content content, const VARIANT& text, Field field, const char16_t* name);
  void CollectResults(const WordList& found, Field field, const char16_t* name);

  framework::CModuleContext& context_;
  Settings settings_;
  keywords::EarlySearch early_search_;
  com::Ptr<IStream> scratch_;
  bool is_scratch_used_ = false;
  std::optional<Hit> hit_;
};

}  // namespace keywordcheck

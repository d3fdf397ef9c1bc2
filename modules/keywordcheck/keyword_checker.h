// Looks for the listed words in a mail's subject, its sender's name, its plain texts and its pages, until one of them
// has a hit.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "modules/keywordcheck/settings.h"

namespace keywordcheck {

struct Place {
  DWORD reason_id;
  const char16_t* report_key;
};

struct Hit {
  Place place;
  std::vector<std::u16string> words;  // one for each entry of the list that was found
  std::u16string words_text;
};

class CKeywordChecker {
 public:
  // Bodies are converted into the file, or in memory when that cannot be opened.
  CKeywordChecker(framework::CModuleContext& context, const std::string& scratch_path);

  bool LoadConfig() { return keywordcheck::LoadConfig(context_, &settings_); }
  bool is_on() const { return settings_.checks_body || settings_.checks_subject || settings_.checks_display_name; }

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
  void Scan(const WordList& list, lexmatch::Content content, const VARIANT& text, Place place, const char16_t* name);

  framework::CModuleContext& context_;
  Settings settings_;
  com::Ptr<IStream> scratch_;
  bool is_scratch_used_ = false;
  std::optional<Hit> hit_;
};

}  // namespace keywordcheck

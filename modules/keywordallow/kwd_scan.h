// Looks for the allowed words in a mail: in its subject, then in its plain texts, then in its pages.
#pragma once

#include <optional>
#include <string>

#include "modules/framework/module_context.h"
#include "modules/keywordcheck/early_search.h"
#include "outside/lexmatch/lexmatch.h"

namespace keywordallow {

struct Hit {
  bool is_in_subject;
  std::u16string words;  // joined by blanks
};

class CKwdScan {
 public:
  // Throws an HResultException when there is no scanner.
  explicit CKwdScan(framework::CModuleContext& context);

  // After a failure of the database itself all stays as it was; after any other, what was read before it counts.
  HRESULT LoadSettings();
  void LookAhead(IPropertyBag* bag) const { early_search_.Run(bag); }  // on any thread
  std::optional<Hit> ScanMessage();
  void ResetMessage();

 private:
  using WordList = com::Ptr<LexmatchExpression>;
  struct Settings {
    bool scans_body = false;
    bool scans_subject = false;
    bool whole_words = false;
    WordList body_list;
    WordList subject_list;
  };

  void ReadSettings(Settings* settings) const;
  WordList CreateWordList(const char16_t* table) const;
  // The words found; null without a hit.
  WordList ScanSubject();
  WordList ScanBodies();
  WordList ScanTexts(const framework::CMessageWrapper::Parts& parts, WordList keywords::EarlyFinds::*early);
  void InitIntlStream();
  Hit CollectResults(const WordList& found, bool is_in_subject) const;

  framework::CModuleContext& context_;
  com::Ptr<LexmatchScanner> scanner_;
  Settings settings_;
  keywords::EarlySearch early_search_;
  com::Ptr<IStream> work_stream_;  // from the first body on; only long ones are written there
  bool is_work_stream_used_ = false;
};

}  // namespace keywordallow

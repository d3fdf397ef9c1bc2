// Keyword checking: a content module that takes a mail for spam when it holds the administrator's words.
#include "modules/keywordcheck/keyword_checker.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace keywordcheck {
namespace {

constexpr LONG kListOfWords = 1;  // for the data log

// Passes the framework's calls on to one CKeywordChecker. CustomInit has to come first, since the
// other calls use checker_ without asking whether it is there.
class Context final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT*) override {
    LogInfo(*this, u"Generating temporary files ...");
    // The GUID gives each instance a scratch file of its own, even where several share the folder.
    const std::string path = sys::JoinPath(ScratchFolder(), text::ToUtf8(sys::GuidText(sys::NewGuid())) + ".bdy");
    LogInfo(*this, u"Initializing Keyword Checker...");
    checker_.emplace(*this, path);
  }
  bool RefreshConfig() override { return checker_->LoadConfig(); }
  void LookAhead(IPropertyBag* bag) override { checker_->LookAhead(bag); }

  bool ProcessMessage(IPropertyBag*, VARIANT*, framework::ModuleVerdict* verdict) override {
    if (!checker_->is_on()) {
      LogInfo(*this, u"Keyword checking disabled.  Returning");
      return false;
    }
    const HRESULT result = checker_->ScanMessage();
    if (FAILED(result)) LogInfo(*this, u"Keyword checking scan failed [%#X]", result);
    // A failed scan of the subject or name also discards a hit in the bodies, and the verdict is
    // left untouched.
    if (FAILED(result) || !checker_->hit()) return false;

    // For pills and lottery in the subject, the report is the lead-in, then "pills lottery", then
    // the phrase for the subject. The data log gets the same words as a list.
    const Hit& hit = *checker_->hit();
    *verdict = {
        .block_report = Phrase(u"askc_found_words") + u' ' + hit.words_text + u' ' + Phrase(hit.field.report_key),
        .reason_id = hit.field.reason_id,
        .neutral_list_type = kListOfWords,
        .neutral_list = hit.words,
    };
    return true;
  }
  void ResetMessage() override { checker_->ResetMessage(); }

 private:
  std::string ScratchFolder() const {
    const std::string chosen = text::ToUtf8(reg_config().ReadString(u"Temp").value_or(u""));
    // An absent setting and an empty one both lead to the system's folder. A chosen folder may not
    // exist yet, so it is made before a file is opened in it.
    if (chosen.empty()) return sys::TempFolder();
    sys::MakeFolder(chosen);
    return chosen;
  }
  std::u16string Phrase(const char16_t* key) const { return ReportString(u"m_reportstrings", key, u""); }

  std::optional<CKeywordChecker> checker_;
};

}  // namespace
}  // namespace keywordcheck

// The record has VT_EMPTY for reason_details because ProcessMessage puts none into its verdict.
const framework::ModuleForm framework::kModule = {
    .log_name = "ase_keyword_checking",
    .display_name = u"Keyword Checking",
    .module_id = u"antispam1",
    .plugin_id = 3,
    .takes_trials = true,
    .record = {.plugin_id = VT_I4, .reason_id = VT_I4, .reason_details = VT_EMPTY, .neutral_list_type = VT_I4},
};

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<keywordcheck::Context>(module);
}

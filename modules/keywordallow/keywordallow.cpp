// The keyword whitelist: a content module that lets a mail pass whose subject or body holds one of the listed words.
#include "modules/keywordallow/kwd_scan.h"
#include "modules/lists/allow_form.h"

namespace keywordallow {
namespace {

class Context final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT*) override {
    LogInfo(*this, u"Initializing keyword scanning engine...");
    scan_.emplace(*this);
  }

  bool RefreshConfig() override {
    LogInfo(*this, u"Refreshing KWScan configuration ...");
    const HRESULT result = scan_->LoadSettings();
    if (FAILED(result)) LogWarning(*this, u"Failed to load KWScan data from config");
    return !framework::IsDatabaseFailure(result);
  }
  void LookAhead(IPropertyBag* bag) override { scan_->LookAhead(bag); }

  bool ProcessMessage(IPropertyBag*, VARIANT*, framework::ModuleVerdict* verdict) override {
    const std::optional<Hit> hit = scan_->ScanMessage();
    if (!hit) return false;
    LogInfo(*this, u"Whitelisted because of following keywords: '%s'", hit->words);
    verdict->block_report = hit->is_in_subject ? ReportString(u"m_whitelist", u"ids_keywordallow_subject",
                                                              u"Found word(s) '%s' in message subject", hit->words)
                                               : ReportString(u"m_whitelist", u"ids_keywordallow_body",
                                                              u"Found word(s) '%s' in message body", hit->words);
    return true;
  }
  void ResetMessage() override { scan_->ResetMessage(); }

 private:
  std::optional<CKwdScan> scan_;
};

}  // namespace
}  // namespace keywordallow

const framework::ModuleForm framework::kModule = lists::AllowListForm({
    .log_name = "ase_keywordallow",
    .display_name = u"Keyword Whitelist",
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<keywordallow::Context>(module);
}

// Header checking: a content module that looks for what only spam has in its header, its links and its attachments.
#include "modules/hdrcheck/header_check_engine.h"

namespace hdrcheck {
namespace {

// Ties the engine to the framework. CustomInit must come first, because the other methods use
// engine_ without testing it.
class Context final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT*) override {
    LogInfo(*this, u"Initializing Header Checking...");
    engine_.emplace(*this);
  }
  bool RefreshConfig() override { return engine_->LoadConfig(); }
  void LookAhead(IPropertyBag* bag) override { engine_->LookAhead(bag); }

  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override {
    LogInfo(*this, u"Executing processing ...");
    const IJobInfo* const job = engine_->Process(bag);
    // The verdict is written only for a hit. A null job can also mean that questions were left,
    // and the verdict then stays as it was.
    if (job) *verdict = {job->block_report, job->check.reason_id};
    return job != nullptr;
  }
  // Needed between two messages: a hit left standing would keep Process from starting any check of
  // the next one.
  void ResetMessage() override { engine_->ResetMessage(); }

 private:
  std::optional<HeaderCheckEngine> engine_;
};

}  // namespace
}  // namespace hdrcheck

const framework::ModuleForm framework::kModule = {
    .log_name = "ase_header_check",
    .display_name = u"Header Checking",
    .module_id = u"antispam2",
    .plugin_id = 2,
    .takes_trials = true,
};

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<hdrcheck::Context>(module);
}

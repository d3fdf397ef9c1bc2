// Scorvane: a content module that has the scoring engine weigh each mail against its rules.
#include "modules/framework/exception.h"
#include "modules/framework/module_context.h"
#include "modules/scorvane/engine_context.h"
#include "modules/scorvane/judgement.h"
#include "platform/com/stream.h"

namespace scorvane {
namespace {

constexpr DWORD kReasonId = 110001;
constexpr size_t kReadSize = 20'000;  // how much of a mail is scored

class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;
  ~Context() override {
    if (engines_) LogInfo(*this, u"SDK de-init ...");
    engines_.reset();
    LogInfo(*this, u"Releasing buffer ...");
    LogInfo(*this, u"Db configuration de-init ...");
  }

  void CustomInit(VARIANT*) override { engines_.emplace(module().logger(), db_config()); }

  bool RefreshConfig() override {
    is_enabled_ = db_config().IsModuleEnabled(kModuleId, u"edt");
    engines_->RefreshConfig();
    return true;
  }

  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override {
    const std::shared_ptr<const Mailshell> engine = is_enabled_ ? engines_->AwaitEngine() : nullptr;
    if (!engine) {
      LogInfo(*this, is_enabled_ ? u"Scorvane Scanning Engine not initialized" : u"Scorvane is not enabled ");
      return false;
    }
    const com::Ptr<IStream> stream = StreamOf(bag);
    Judgement judgement(module().logger(), *engine, message());
    if (!judgement.IsSpam(stream.get(), buffer_)) return false;
    *verdict = {judgement.block_report(), kReasonId};
    return true;
  }

 private:
  com::Ptr<IStream> StreamOf(IPropertyBag* bag) const {
    com::Variant property;
    const HRESULT result = bag->Read(ORVEL_MTA_IStream, &property, nullptr);
    auto stream = SUCCEEDED(result) ? property.Object<IStream>() : nullptr;
    if (!stream) {
      throw framework::HResultException(u"Failed to retrieve Istream", FAILED(result) ? result : E_NOINTERFACE,
                                        u"CModuleContext::ProcessMessage");
    }
    ULONGLONG size = 0;
    if (SUCCEEDED(com::SizeOf(stream.get(), &size))) LogInfo(*this, u"Stream Retrieved [size: %d]", DWORD(size));
    return stream;
  }

  bool is_enabled_ = false;
  std::optional<MailshellContext> engines_;
  std::array<char, kReadSize> buffer_;
};

}  // namespace
}  // namespace scorvane

const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "ase_scorvane",
    .display_name = u"Scorvane Anti-Spam Engine",
    .module_id = scorvane::kModuleId,
    .plugin_id = 11,
    .record = {.reason_id = VT_INT, .reason_details = VT_EMPTY},
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<scorvane::Context>(module);
}

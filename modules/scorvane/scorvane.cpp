// Scorvane: a content module that has the scoring engine weigh each mail against its rules.
#include "modules/framework/exception.h"
#include "modules/framework/findings.h"
#include "modules/framework/module_context.h"
#include "modules/scorvane/engine_context.h"
#include "modules/scorvane/judgement.h"
#include "platform/com/stream.h"

namespace scorvane {
namespace {

constexpr DWORD kReasonId = 110001;
constexpr size_t kReadSize = 20'000;  // how much of a mail is scored

// What LookAhead leaves in the bag for ProcessMessage. It shares ownership of the engine, which
// must outlive the message made from it; for that reason engine is also declared first, to be
// built before scored and destroyed after it.
struct PreparedScore final : framework::Findings {
  explicit PreparedScore(std::shared_ptr<const Scorvane> by) : engine(std::move(by)), scored(*engine) {}

  const std::shared_ptr<const Scorvane> engine;
  ScorvaneMsg scored;
};

class Context final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;
  ~Context() override {
    if (engines_) LogInfo(*this, u"SDK de-init ...");
    // Ended by hand, so that the engines are gone before the later lines are logged and while the
    // logger and configuration they refer to still exist.
    engines_.reset();
    LogInfo(*this, u"Releasing buffer ...");
    LogInfo(*this, u"Db configuration de-init ...");
  }

  void CustomInit(VARIANT*) override { engines_.emplace(module().logger(), db_config()); }

  bool RefreshConfig() override {
    is_enabled_ = db_config().IsModuleEnabled(kModuleId, u"edt");
    // CustomInit must have run before, as engines_ is empty until then. Until the first refresh
    // is_enabled_ is false and mail passes unscored.
    engines_->RefreshConfig();
    return true;
  }

  void LookAhead(IPropertyBag* bag) override {
    // Takes the engine without waiting for the first load. When there is none, nothing is prepared
    // and ProcessMessage does the whole work itself.
    const std::shared_ptr<const Scorvane> engine = is_enabled_ ? engines_->engine() : nullptr;
    if (!engine) return;
    const com::Ptr<IStream> stream = StreamOf(bag);
    std::array<char, kReadSize> start;
    ULONG size = 0;
    com::Check(stream->Seek(0, STREAM_SEEK_SET, nullptr));
    com::Check(stream->Read(start.data(), kReadSize, &size));
    // A wrapper and an array of its own, so that message() and buffer_, which ProcessMessage uses,
    // are left alone.
    framework::CMessageWrapper message;
    message.SetPropertyBag(bag);

    const auto prepared = com::Make<PreparedScore>(engine);
    prepared->scored.setSmtpEnvelope(BuildSmtpEnvelope(message));
    com::Variant mail;
    com::Check(bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr));
    prepared->scored.setWholeMail(WholeMailOf(mail.Object<IMimeMessage>(), bag));
    // Comes after the envelope and the whole mail are set, so that the preparation can take them
    // into account.
    prepared->scored.prepareScore({start.data(), size});
    framework::KeepFindings(bag, prepared);
  }

  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override {
    // The shared pointer is held to the end of the call, so an update that installs another engine
    // meanwhile does not destroy this one.
    const std::shared_ptr<const Scorvane> engine = is_enabled_ ? engines_->AwaitEngine() : nullptr;
    if (!engine) {
      LogInfo(*this, is_enabled_ ? u"Scorvane Scanning Engine not initialized" : u"Scorvane is not enabled ");
      return false;
    }
    const com::Ptr<IStream> stream = StreamOf(bag);
    ULONGLONG size = 0;
    if (SUCCEEDED(com::SizeOf(stream.get(), &size))) LogInfo(*this, u"Stream Retrieved [size: %d]", DWORD(size));
    const auto* const prepared = framework::FindingsIn<PreparedScore>(bag);
    // New rules may have been loaded since LookAhead. A preparation by another engine is then
    // ignored and the message starts afresh with the present one.
    ScorvaneMsg scored = prepared && prepared->engine == engine ? prepared->scored : ScorvaneMsg(*engine);
    Judgement judgement(module().logger(), *engine, message());
    if (!judgement.IsSpam(scored, stream.get(), buffer_)) return false;
    *verdict = {judgement.block_report(), kReasonId};
    return true;
  }

 private:
  static com::Ptr<IStream> StreamOf(IPropertyBag* bag) {
    com::Variant property;
    // A failed read keeps its own error code. A property that can be read but holds no stream is
    // reported as E_NOINTERFACE, so the caller gets a usable stream or an exception.
    const HRESULT result = bag->Read(ORVEL_MTA_IStream, &property, nullptr);
    auto stream = SUCCEEDED(result) ? property.Object<IStream>() : nullptr;
    if (!stream) {
      throw framework::HResultException(u"Failed to retrieve Istream", FAILED(result) ? result : E_NOINTERFACE,
                                        u"CModuleContext::ProcessMessage");
    }
    return stream;
  }

  std::atomic<bool> is_enabled_ = false;
  std::optional<ScorvaneContext> engines_;
  // Reused for each mail, so one context can process only one message at a time.
  std::array<char, kReadSize> buffer_;
};

}  // namespace
}  // namespace scorvane

const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "ase_scorvane",
    .display_name = u"Scorvane Anti-Spam Engine",
    .module_id = scorvane::kModuleId,
    .plugin_id = 11,
    .takes_trials = true,
    .record = {.reason_id = VT_INT, .reason_details = VT_EMPTY},
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<scorvane::Context>(module);
}

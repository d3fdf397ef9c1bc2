// Greylisting: a content module that asks the senders of a first message to come again later. Whoever does is known
// from then on, and whoever never does was probably a spammer.
#include <chrono>

#include "modules/framework/exception.h"
#include "modules/framework/turns_away.h"
#include "modules/greylisting/decision.h"
#include "modules/greylisting/store.h"
#include "mta/properties.h"
#include "mta/trial.h"
#include "platform/system/uptime.h"
#include "platform/text/convert.h"

namespace greylisting {
namespace {

constexpr DWORD kReason = 120001;  // for the data log
constexpr LONG kSenderList = 8;
constexpr ULONGLONG kTimeBetweenTrials = 60'000;  // to open the database; if it is locked, a mail waits for seconds

constexpr GreylistState::Texts kStartTexts = {
    u"Greylist disabled, Maintenance enabled.", u"Greylist enabled, Maintenance enabled.",
    u"Greylist disabled, Maintenance disabled.",
    u"Failed to load greylist state from config, disable Greylist & Maintenance"};

const char16_t* TrueFalse(bool value) {
  return value ? u"true" : u"false";
}

// Ties the store, the settings and the decision to the module's life. CustomInit tries to open the
// store, RefreshConfig reads the settings and swaps them in as a whole, and ProcessMessage needs
// both before it judges a message. If either is missing, messages pass and the log gets an error.
// The store survives a refresh; the settings are replaced by it.
class Context final : public framework::CModuleContext, public framework::TurnsAway {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT* channels) override;
  bool RefreshConfig() override;
  void BindMessage(IPropertyBag* bag) override;
  bool ProcessMessage(IPropertyBag* bag, VARIANT* channels, framework::ModuleVerdict* verdict) override;
  bool MayTurnAway() const override { return is_enabled_; }

 private:
  void InitStore();
  std::unique_ptr<const Settings> ReadSettings();
  void Take(std::unique_ptr<const Settings> settings);

  // Members are destroyed in reverse order, so store_ goes before start_ and settings_ before
  // auto_allow_, from which they were made. Keep them declared in this order.
  lists::AutoAllowDatabase auto_allow_{module().logger()};
  std::optional<const StartSettings> start_;  // nothing until the configuration has told where the store is
  HostedPerimeters hosted_;
  bool is_enabled_ = false;
  std::unique_ptr<const Settings> settings_;  // null until they could be read
  LocalDomains own_domains_;
  spf::Vouching vouching_;
  std::unique_ptr<Store> store_;  // null as long as the database cannot be used
  ULONGLONG next_trial_ = 0;      // to open it
};

void Context::CustomInit(VARIANT*) {
  LogInfo(*this, u"Initializing autoallow db configuration ...");
  auto_allow_.Open();
  try {
    InitStore();
  } catch (const framework::HResultException& error) {
    // A database failure at this point may leave start_ empty, which makes the next RefreshConfig
    // call InitStore again. Other failures end the initialisation.
    if (!framework::IsDatabaseFailure(error.code())) throw;  // else the store is made when the settings can be read
  }
}

void Context::InitStore() {
  const GreylistState state(db_config(), *this, kStartTexts);
  is_enabled_ = state.is_enabled;
  const GreylistRow row(db_config());
  if (row.path.empty()) LogError(*this, u"Failed to load database path from config.");
  LogInfo(*this, u"Greylisting DB Connection source path : %s", row.path);
  LogInfo(*this, u"UseIPAllow enabled, [%s].", TrueFalse(row.uses_ip_allow));
  LogInfo(*this, u"UseEmailWhitelist enabled, [%s].", TrueFalse(row.uses_email_whitelist));
  start_.emplace(*this);
  // Set before the attempt, so that a failed one also starts the waiting time.
  next_trial_ = sys::Uptime() + kTimeBetweenTrials;
  try {
    store_ = std::make_unique<Store>(module().logger(), text::ToUtf8(row.path), *start_);
  } catch (const StoreFailure& failure) {
    // The failure stays in here: store_ remains null, start_ remains filled, and RefreshConfig
    // tries again when next_trial_ is reached.
    return LogError(*this, u"%s", failure.text);
  }
  LogInfo(*this, u"Initializing maintenance threads & log files...");
  store_->StartMaintenance(db_config(), *start_, state.is_maintained);
}

bool Context::RefreshConfig() {
  own_domains_.Forget();
  // Without start_ the configuration itself could not be read, and a new attempt need not wait.
  // Otherwise the database is opened again at next_trial_ at the earliest: after an attempt at
  // 100'000, a refresh at 130'000 leaves it alone and one at 160'000 tries.
  if (!start_ || (!store_ && sys::Uptime() >= next_trial_)) InitStore();
  LogInfo(*this, u">> CModuleContext::RefreshConfig()");
  std::unique_ptr<const Settings> settings;
  if (store_) {
    settings = ReadSettings();
  } else {
    LogError(*this, u"Module failed to initialize successfully.");
  }
  // When the new settings cannot be read, settings_ is not touched: messages go on being judged by
  // the earlier ones, and the caller learns of it through false.
  const bool is_done = settings != nullptr;
  if (settings) Take(std::move(settings));
  LogInfo(*this, u"<< CModuleContext::RefreshConfig()");
  return is_done;
}

// Null when a part of them cannot be read. The log has told why, or does so here.
std::unique_ptr<const Settings> Context::ReadSettings() {
  try {
    vouching_.Refresh(db_config().GetConnection());
    return std::make_unique<const Settings>(*this, auto_allow_);
  } catch (const SettingsFailure&) {
  } catch (const framework::HResultException&) {
  } catch (const _com_error& error) {
    framework::LogComError(module().logger(), u"CModuleContext::RefreshConfig", error);
  }
  return nullptr;
}

// Expects a store, which RefreshConfig has made sure of before it reads settings. The changes are
// told before the move, while old and new values can still be compared; at the first load there is
// no old value and nothing is told.
void Context::Take(std::unique_ptr<const Settings> settings) {
  const auto tell_change = [&](const char16_t* line, bool GreylistRow::*is_used) {
    const bool value = settings->row.*is_used;
    if (settings_ && settings_->row.*is_used != value) LogInfo(*this, line, TrueFalse(value));
  };
  tell_change(u"UseIPAllow value changed, new value = [%s].", &GreylistRow::uses_ip_allow);
  tell_change(u"UseEmailWhitelist value changed, new value = [%s].", &GreylistRow::uses_email_whitelist);
  settings_ = std::move(settings);
  is_enabled_ = settings_->state.is_enabled;
  // Covers maintenance that was switched on after the store had been opened, when InitStore does
  // not run again.
  if (settings_->state.is_maintained) store_->StartMaintenance(db_config(), *start_, true);
  hosted_.Want(settings_->perimeters.uses_hosted);
}

void Context::BindMessage(IPropertyBag* bag) {
  CModuleContext::BindMessage(bag);
  com::Variant id;
  const HRESULT result = bag->Read(ORVEL_MTAMSGPROPS_MESSAGE_ID, &id, nullptr);
  // A message whose ID cannot be read is not processed further here, whereas an ID that is merely
  // empty is accepted and just not logged.
  if (FAILED(result)) throw framework::HResultException(u"Failed to retreive Message ID", result, u"MTAM_InitMessage3");
  if (!id.Text().empty()) LogInfo(*this, u"Message ID, [%s].", id.Text());
}

bool Context::ProcessMessage(IPropertyBag* bag, VARIANT* channels, framework::ModuleVerdict* verdict) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  LogInfo(*this, u">> CModuleContext::ProcessMessage()");
  bool asks_for_retry = false;
  if (!is_enabled_) {
    LogInfo(*this, u"Greylisting is disabled.");
  } else if (!store_ || !settings_) {
    LogError(*this, u"Failed to initialise successfully.");
  } else {
    // The triplets object serves one message after another, so the flag is set for each of them;
    // otherwise a trial would keep the next real message from being recorded.
    store_->triplets().SetTrial(IsTrial(bag));
    // Made anew for each message, so that IP, sender and status start empty. The status logged
    // below is still empty if the message passed before a triplet was looked up.
    Decision decision(*this, *start_, *settings_, hosted_, own_domains_, vouching_, store_->triplets());
    asks_for_retry = decision.AsksForRetry(bag, channels);
    const auto passed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
    LogInfo(*this, u"Processing complete: %s: <%d>ms", decision.status(), passed.count());
  }
  LogInfo(*this, asks_for_retry ? u"Inform ASE to send retry code after DATA command."
                                : u"<< CModuleContext::ProcessMessage()");
  // The verdict is filled in for a refusal alone; for a message that passes it is left as the
  // caller handed it over.
  if (asks_for_retry) {
    verdict->reason_id = kReason;
    verdict->neutral_list_type = kSenderList;
    verdict->neutral_list = {lists::SenderOf(message()).text()};
    module().LoadReportString(&verdict->block_report, u"m_greylist", u"ids_greylist_retried");
  }
  return asks_for_retry;
}

}  // namespace
}  // namespace greylisting

namespace framework {

const ModuleForm kModule = WithDashes({
    .log_name = "ase_greylisting",
    .display_name = u"GreyListing",
    .module_id = u"greylisting",
    .plugin_id = 12,
    .takes_trials = true,
    .mark = {.for_hits_only = true},
    .record = {VT_I4, VT_I4, VT_I4, VT_I4},
    .database = u"Initializing config db configuration ...",
    .message_id = u">> Message Initialization",
    .no_message_id = u">> Message Initialization",
});

// Context has no name outside this source file, so the framework gets it through this function and
// uses it as a CModuleContext.
std::unique_ptr<CModuleContext> NewModuleContext(CModuleObject& module) {
  return std::make_unique<greylisting::Context>(module);
}

}  // namespace framework

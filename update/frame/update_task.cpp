#include "update/frame/update_task.h"

#include "outside/relayproxy/relayproxy.h"
#include "outside/scanfw/product_info.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"

namespace update {
namespace {

constexpr SubmissionOption kSubmissionOptions[] = {{PSM_PROP_OPERATIONS_USE_REPLAY_PICKUP_DIR, 0},
                                                   {PSM_PROP_STREAMS_STREAM_TYPE, 1},
                                                   {PSM_PROP_OPERATIONS_ADD_TICKET, 0}};

template <class Value>
Value ReadRegistry(const std::u16string& path, const char16_t* name,
                   std::optional<Value> (sys::RegKey::*read)(std::u16string_view) const) {
  sys::RegKey key;
  if (const DWORD error = key.Open(sys::RegRoot::kLocalMachine, path)) Fail("Failed to open registry key: %ld", error);
  if (const std::optional<Value> value = (key.*read)(name)) return *value;
  DWORD type = REG_NONE;
  const DWORD error = key.Query(name, &type, nullptr, nullptr);
  Fail("Failed to query registry value or unexpected value type: %ld value type=%lu", error, type);
}

}  // namespace

UpdateTask::UpdateTask(const TaskNames& names, std::u16string_view registry_root,
                       std::u16string_view application_folder)
    : names_(names),
      registry_root_(registry_root),
      application_folder_(application_folder),
      log_(names.log_file, names.log_source, kLogLimit) {
  log_.Info("*** Initilaizing %S %s", product_name_, names_.title);
  log_.Info("Using registry root: %S", registry_root_);
  log_.Info("Using application root: %S", application_folder_);
}

bool UpdateTask::OpenConfigDb() {
  const std::u16string path = text::FromUtf8(sys::JoinPath(text::ToUtf8(application_folder_), sys::kConfigDatabase));
  log_.Info("Using MDB: %S", path);
  try {
    database_ = ado::NewConnection();
    database_->Open(ado::FileSource(path));
  } catch (const _com_error& error) {
    log_.Alert("COM error 0x%lx", error.Error());
  }
  if (!database_) log_.Error("Failed to initialize confifuration connection");
  return bool(database_);
}

bool UpdateTask::ReadAll() {
  const bool is_read = Attempt(log_, [this] {
    refresh_counter_ = ReadRefreshCounter();  // first, so that no change slips in between
    ReadAdministratorEmail();
    ReadSettings();
    ReadStandardSchema();
    ReadRegistrySettings();
  });
  if (!is_read) log_.Error("Failed to read from registry/standard schema");
  return is_read;
}

bool UpdateTask::CreatePickupSubmitter() {
  if (Attempt(log_, [this] { notifier_.emplace(registry_root_); })) return true;
  log_.Error("Failed to initialize PickupSM");
  return false;
}

bool UpdateTask::OpenStringTable() {
  log_.Info("Plugin initialized successfully");
  StringTable* table = nullptr;
  if (!VeskInitW(&table, names_.string_table, application_folder_.c_str())) {
    log_.Error("Failed to initialize ZOR system");
    return false;
  }
  strings_.reset(table);
  return true;
}

void UpdateTask::ReadAdministratorEmail() {
  try {
    const com::Variant address = database_->Execute(u"SELECT * FROM administrator")->Field(u"Object_ID").Value();
    administrator_ = address.vt == VT_BSTR ? address.Text() : u"";
  } catch (const _com_error& error) {
    Fail("ReadAdministratorEmail::COM error 0x%lx", error.Error());
  }
  log_.Info("adminemail: %S", administrator_);
}

void UpdateTask::ReadStandardSchema() {
  const HRESULT result = com::Guard([this] {
    HRESULT created = S_OK;
    const com::Ptr<IProductInfo> schema = com::Create<IProductInfo>(CLSID_REGDB, &created);
    com::Check(created);
    com::Check(schema->Initialize(kProductInfoMode, (kRegRootSetting + registry_root_).c_str()));
    product_name_ = scanfw::RuleValue(*schema.As<IProductRules>(), kProductRule, u"SHORT").Text();
    return S_OK;
  });
  Require(result, "Failed to read standard schema: %#x");
}

void UpdateTask::ReadRegistrySettings() {
  build_ = RegistryNumber(u"Build");
  log_.Info("Using build number: %lu", build_);
}

DWORD UpdateTask::ReadRefreshCounter() const {
  return RegistryNumber(relayproxy::kRefreshCounter, relayproxy::kRefreshKey);
}

DWORD UpdateTask::RegistryNumber(const char16_t* name, const char16_t* subkey) const {
  return ReadRegistry(registry_root_ + subkey, name, &sys::RegKey::Number);
}

std::u16string UpdateTask::RegistryText(const char16_t* name) const {
  return ReadRegistry(registry_root_, name, &sys::RegKey::Text);
}

void UpdateTask::Run(sys::Event& stop, DWORD minute) {
  log_.Info("*** starting %S %s", product_name_, names_.title);
  DWORD period = NextPeriod();
  const auto renew_period = [&] {
    const DWORD before = std::exchange(period, NextPeriod());
    TellPeriod(before, period);
  };
  log_.Info("Interval in minutes: %lu", period);
  RunCheck(stop);
  TellPeriod(period, period);
  for (DWORD minutes = 0; !sys::WaitFor(stop, minute);) {
    if (++minutes >= period) {
      minutes = 0;
      RunCheck(stop);
      renew_period();
    }
    const bool was_enabled = enabled_;
    if (!TakeChangedSettings()) continue;
    if (enabled_ && !was_enabled) {
      minutes = 0;
      RunCheck(stop);
    }
    renew_period();
  }
}

void UpdateTask::RunCheck(sys::Event& stop) {
  log_.Info("%s", names_.check_line);
  if (!enabled_) return log_.Info("Update disabled");
  Attempt(log_, [&] { Check(stop); });
}

// The address too: a new installation has none, and whoever switches an update on expects its mail.
bool UpdateTask::TakeChangedSettings() {
  DWORD counter = refresh_counter_;
  Attempt(log_, [&] { counter = ReadRefreshCounter(); });
  if (counter == refresh_counter_) return false;
  log_.Info("Configuration changed");
  const bool has_address = Attempt(log_, [this] { ReadAdministratorEmail(); });
  const bool has_settings = Attempt(log_, [this] { ReadSettings(); });
  if (has_address && has_settings) refresh_counter_ = counter;  // else they are read again in a minute
  return true;
}

void UpdateTask::LogEnd() const {
  log_.Info("*** Ending %S %s", product_name_, names_.title);
}

std::u16string UpdateTask::FormatText(const char16_t* key, DWORD room, text::Args values) const {
  std::u16string buffer(room, u'\0');
  if (strings_ && VeskFormatStringArgsW(strings_.get(), key, buffer.data(), room, values)) return buffer.c_str();
  const std::string id = text::ToUpper(text::ToUtf8(key));
  Fail("Failed to get %s%s", id.starts_with("IDS_") ? "" : "IDS_", id);
}

void UpdateTask::SubmitNotificationMail(const std::u16string& subject, const std::u16string& body,
                                        const char* not_sent) const {
  try {
    notifier_->Send(administrator_, subject, body, kSubmissionOptions);
  } catch (const _com_error& error) {
    log_.Error("%S", com::ReasonOf(error));
    log_.Alert(not_sent, error.Error());
  }
}

}  // namespace update

/*
 * Stands between the callers and the message engine. FinalConstruct opens the log and reads the
 * configuration, Init makes or finds the context of a source, and Scan hands each mail to a
 * MailScan of its own. Contexts are kept by source id under sources_lock_, and callers get that id
 * instead of the engine's context. They are given back when the object is destroyed, not in
 * Uninit.
 */
#include "scanhost/scan_engine.h"

#include "mta/mta.h"
#include "platform/com/error.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "scanhost/mail_scan.h"

namespace {

constexpr size_t kLongestTempPath = 259;
constexpr DWORD kRefreshMilliseconds = 60000;

// Below HKEY_LOCAL_MACHINE; empty when the installation names no key.
std::u16string ConfigKeyPath() {
  // Without this check an empty root would give the path "\config".
  const std::u16string root = sys::ProductKey();
  return root.empty() ? u"" : root + u"\\config";
}

}  // namespace

HRESULT CScanEngine::FinalConstruct() {
  if (!log_.Open(u"scanhost", u"scanhost")) return E_FAIL;
  sys::RegKey config;
  // The result isn't needed: without the key both values below are missing, which means the
  // system's temporary folder and the IIS mode.
  config.Open(sys::RegRoot::kLocalMachine, ConfigKeyPath());
  const std::u16string named = config.Text(u"TEMPPATH").value_or(u"");
  // A path of 259 characters is still used; one of 260 gives way to the system's folder.
  temp_folder_ = named.empty() || named.size() > kLongestTempPath ? sys::TempFolder() : text::ToUtf8(named);
  log_.Write(kLogInfo, u"Using Temp Path [%S]", temp_folder_);
  SetExchangeMode(config.Number(u"modexch"));
  return S_OK;
}

void CScanEngine::SetExchangeMode(std::optional<DWORD> mode) {
  if (!mode) {
    log_.Write(kLogInfo, u"Could not get exchange mode, using default (IIS mode)");
    converter_.SetMode(TCVMODE_IIS);
    return;
  }
  log_.Write(kLogInfo, u"ModExchange value found: %d", *mode);
  // Just 3 and 4 choose the Exchange mode. A 2, for example, is treated like a missing value.
  const bool is_exchange = *mode == 3 || *mode == 4;
  log_.Write(kLogInfo, is_exchange ? u"TNEFCONV:> Exchange 2007/2010 attachment handling mode"
                                   : u"TNEFCONV:> Exchange 2003 / IIS attachment handling mode");
  converter_.SetMode(is_exchange ? TCVMODE_EXCHANGE : TCVMODE_IIS);
}

HRESULT CScanEngine::Init(IPropertyBag* source, DWORD* context) {
  const OperationLog log(log_, u"CScanEngine::Init");
  log.Begin();
  if (!source || !context) return log.End(E_POINTER);
  com::Variant value;
  HRESULT result = source->Read(CONTEXT_SOURCEID, &value, nullptr);
  if (FAILED(result)) {
    log.Error(u"Error: failed to get contextid [0x%X]", result);
    return E_FAIL;
  }
  DWORD id;
  try {
    // Number raises an exception for a value that isn't numeric, such as the text "x". The caller
    // gets E_UNEXPECTED then, but E_FAIL when the value is missing.
    id = DWORD(value.Number());
  } catch (const _com_error& error) {
    log.Error(u"Exception: failed to get contextid [0x%X, %s]", error.Error(), error.Description());
    log.End();
    return E_UNEXPECTED;
  }
  log.Info(u"contextid[%d]", id);

  // Callers that ask at the same time share one context.
  const std::lock_guard hold(sources_lock_);
  *context = id;
  // The lock is held through MTA_Init below, so a second caller with the same id waits and then
  // finds the entry. Two calls for one source give one context with count 2.
  const auto known = sources_.find(id);
  if (known != sources_.end()) {
    ++known->second.count;
    log.Info(u"MTA Init ok (already exists [id:%d][ctx:%d][count:%d])", id, known->second.context, known->second.count);
    return log.End(S_OK);
  }
  SourceEntry entry = {.count = 1};
  result = MTA_INTERFACE::MTA_Init(&entry.context, id);
  if (FAILED(result)) {
    log.Error(u"Error: failed to init MTA [id:%d]", id);
    *context = 0;
    return log.End(result);
  }
  // Stored only after success, so a later Init for this id tries again and FinalRelease has no
  // failed context to give back.
  sources_[id] = entry;
  log.Info(u"MTA Init ok [id:%d][ctx:%d][count:%d]", id, entry.context, entry.count);
  return log.End(result);
}

HRESULT CScanEngine::Scan(IStream* properties, IStream* mail, DWORD context, DWORD* flags) {
  if (!flags) return E_POINTER;
  const OperationLog log(log_, u"CScanEngine::Scan");
  log.Begin();
  return log.End(MailScan(this, properties, mail).ScanInternal(context, flags));
}

std::optional<SourceEntry> CScanEngine::FindSource(DWORD id) {
  const std::lock_guard hold(sources_lock_);
  const auto entry = sources_.find(id);
  // Returns a copy, so a scan doesn't hold the lock while it runs. The copied context stays valid
  // because contexts live as long as the object.
  return entry == sources_.end() ? std::nullopt : std::optional(entry->second);
}

void CScanEngine::RefreshExceptionHandlingStatus() {
  const OperationLog log(log_, u"CScanEngine::RefreshExceptionHandlingStatus");
  log.Begin();
  const std::lock_guard hold(refresh_lock_);
  const DWORD now = sys::TickCount();
  // The unsigned difference stays right when the tick count wraps: from 0xFFFFFFFB to 5 it is 10.
  // After 59,999 milliseconds the old value still holds; at 60,000 it is read again.
  if (last_refresh_ && now - *last_refresh_ < kRefreshMilliseconds) {
    log_.Write(kLogInfo, u"Skipping update [value: %d, tcnt: %d] ...", traps_exceptions_.load(), *last_refresh_);
    return;
  }
  const std::u16string path = ConfigKeyPath();
  log_.Write(kLogInfo, u"Registry Config Path [%s]", path);
  sys::RegKey config;
  if (path.empty() || config.Open(sys::RegRoot::kLocalMachine, path) != ERROR_SUCCESS) {
    log_.Write(kLogError, u"Could not open registry key, defaulting [false]");
    // last_refresh_ stays as it was, so the next call tries the registry again without waiting a
    // minute.
    traps_exceptions_ = false;
    return;
  }
  const std::optional<DWORD> value = config.Number(u"TrapScanExceptions");
  value ? log_.Write(kLogInfo, u"TrapScanExceptions found, value: [%d]", *value)
        : log_.Write(kLogInfo, u"Could not read TrapScanExceptions key, defaulting [false]");
  // An empty optional is unequal to 1, so a missing value means false, as does any number but 1.
  traps_exceptions_ = value == 1u;
  log_.Write(kLogInfo, value == 1u ? u"Exceptions during scanning will be trapped"
                                   : u"Exceptions during scanning won't be trapped");
  last_refresh_ = now;
  log.End();
}

void CScanEngine::FinalRelease() {
  const OperationLog log(log_, u"CScanEngine::FinalRelease");
  log.Begin();
  // Runs from the destructor, when no other call can use the map, so it takes no lock. A failure
  // is logged and the remaining contexts are still given back.
  for (const auto& [id, entry] : sources_) {
    const bool is_ok = SUCCEEDED(MTA_INTERFACE::MTA_Uninit(entry.context));
    const std::u16string_view format =
        is_ok ? u"MTA Uninit ok [id:%d][ctx:%d][count:%d]" : u"Error: failed to uninit MTA [id:%d][ctx:%d][count:%d]";
    is_ok ? log.Info(format, id, entry.context, entry.count) : log.Error(format, id, entry.context, entry.count);
  }
  log.Info(u"MTA map empty");
  log.End();
}

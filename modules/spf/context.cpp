/*
 * Gathers what the SPF module needs for one engine: report texts, settings, exempt senders and
 * test values from the registry. InitContext loads the texts once and then calls RefreshContext,
 * which may be repeated and reloads the rest. Settings or gateways that fail end a refresh; a
 * failing sender list is only logged.
 */
#include "modules/spf/context.h"

#include "common/perimeters/perimeter_servers.h"
#include "modules/framework/db_config.h"
#include "modules/framework/string_section.h"
#include "mta/module.h"
#include "platform/com/error.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace spf {
namespace {

constexpr size_t kLongestReport = 255;

// A pass has no entry, and ReasonOf throws for a result that is missing here.
constexpr struct {
  Result result;
  LONG id;
  const char16_t* key;
} kReasons[] = {
    {Result::kNone, 60001, u"spf_none"},         {Result::kFail, 60002, u"spf_fail"},
    {Result::kSoftFail, 60003, u"spf_softfail"}, {Result::kNeutral, 60004, u"spf_neutral"},
    {Result::kPermError, 60005, u"spf_unknown"}, {Result::kTempError, 60006, u"spf_error"},
};

// The member pointer lets one loop read the values and another apply them. The text in found takes
// the test value, the one in used takes the test value and then the one it replaces.
constexpr struct {
  const char16_t* name;
  std::string Query::*field;
  size_t longest;
  const char* found;
  const char* used;
} kTestValues[] = {
    {u"spftestip", &Query::ip, 15, "Using IP address [%s]", "Note: ! Using IP [%s] instead of IP [%s]"},
    {u"spftestsender", &Query::sender, 255, "Using test sender [%s]", "Note: Using sender [%s] instead of sender [%s]"},
    {u"spftesthelo", &Query::helo, 255, "Using test helo [%s]", "Note: Using helo [%s] instead of helo [%s]"},
};

}  // namespace

HRESULT CSPFContext::InitContext(const VARIANT* channels) {
  log_.Info("InitContext (0x%X)", this);
  if (!LoadReasons()) {
    log_.Error("Failed to initialize common string file.");
    return E_FAIL;
  }
  log_.Info("SPF core Initializing...");
  log_.Info("Setting limit on MX queryies to [%d]", kMostExchangers);
  // RefreshContext indexes the array without a check of its own, so a null must end here.
  if (!channels) {
    log_.Error("Channel is empty! Fail.");
    return E_FAIL;
  }
  const HRESULT result = RefreshContext(channels);
  if (FAILED(result)) log_.Error("RefreshContext Failed (0x%X)", result);
  return result;
}

bool CSPFContext::LoadReasons() {
  framework::StringSection reports;
  if (!reports.Open(u"m_reportstrings")) return false;
  for (const auto& [result, id, key] : kReasons) reasons_[result] = {id, reports.Plain(key).substr(0, kLongestReport)};
  return true;
}

HRESULT CSPFContext::RefreshContext(const VARIANT* channels) {
  const HRESULT result = ReadSettings(com::Variant(channels[QLCHAN_CONFIGDB_CONN]).Object<_Connection>());
  // Set on each refresh, so a later success clears it. A database failure gives S_OK with the flag
  // up, any other failure gives E_FAIL with the flag down.
  needs_refresh_ = framework::IsDatabaseFailure(result);
  return SUCCEEDED(result) || needs_refresh_ ? S_OK : E_FAIL;
}

HRESULT CSPFContext::ReadSettings(const com::Ptr<_Connection>& database) {
  log_.Info("RefreshContext (0x%X)", this);
  log_.Info("Loading settings ...");
  // A missing connection becomes an error code here, before anything uses it.
  if (const HRESULT result = database ? core_.LoadSettings(database) : E_NOINTERFACE; FAILED(result)) {
    log_.Error("RefreshContext: Database failed");
    return result;
  }
  // Although the list only goes to the log, a failure ends the refresh before sender patterns and
  // test values are read. The core has its new settings by then.
  if (const HRESULT result = LoadGateways(database); FAILED(result)) {
    log_.Error("RefreshContext: Retrieving gateways failed");
    return result;
  }
  LoadSenderPatterns(database);
  LoadTestValues();
  log_.Info("RefreshContext Done...");
  return S_OK;
}

// For the log alone: it is the information retriever that looks behind them.
HRESULT CSPFContext::LoadGateways(const com::Ptr<_Connection>& database) const try {
  log_.Info("RefreshContext: loading gateways");
  const IPList gateways = ReadPerimeterServers(database);
  log_.Info("perimeter ips:");
  for (const IPEntry& gateway : gateways) log_.Info("  %s", FormatIPEntry(gateway));
  return S_OK;
} catch (const _com_error& error) {
  return error.Error();
}

void CSPFContext::LoadSenderPatterns(const com::Ptr<_Connection>& database) try {
  log_.Info("Loading Sender whitelist ... ");
  const auto records = ado::NewRecordset();
  records->Open(u"SELECT * FROM spfrecwlist", database);
  // Comes after the table has been opened, so the old patterns survive a failed open. An error
  // further down leaves those added so far.
  sender_patterns_ = {};
  log_.Info(records->Eof() ? "Sender Whitelist is empty ..." : "Sender Whitelist contains [%d] items ...",
            records->RecordCount());
  for (; !records->Eof(); records->MoveNext()) {
    if (records->Field(u"entry").IsNull()) continue;
    const std::u16string entry = records->Field(u"entry").Text();
    log_.Info(" >> [%S]", entry);
    sender_patterns_.AddPattern(PlainEntry(entry));
  }
  log_.Info("Loading Sender whitelist ... ok");
} catch (const _com_error&) {
  log_.Error(" Failed to load SPF sender whitelist entries ");
}

void CSPFContext::LoadTestValues() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, sys::ProductKey());
  for (const auto& test : kTestValues) {
    const std::optional<std::u16string> value = key.Text(test.name);
    if (!value || value->size() > test.longest) continue;
    test_values_.*test.field = text::ToAnsi(*value);
    log_.Error(test.found, test_values_.*test.field);
  }
}

void CSPFContext::ApplyTestValues(Query* query) const {
  for (const auto& test : kTestValues) {
    const std::string& value = test_values_.*test.field;
    // The replacement happens inside the argument: std::exchange stores the test value in the
    // query and returns the mail's own for the log. Without this line nothing would be replaced.
    if (!value.empty()) log_.Info(test.used, value, std::exchange(query->*test.field, value));
  }
}

}  // namespace spf

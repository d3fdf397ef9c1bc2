/*
 * Sets the scoring engine's options from a fixed table, from rows of the configuration database
 * and from the DNS server setting. ApplySdkDefaults has to run before the other two, since its
 * values would otherwise replace theirs for the same names. A value that the engine refuses is
 * logged and does not stop the rows after it. The proxy settings are only read here and handed
 * back; they do not touch the engine.
 */
#include "modules/scorvane/shared/sdk_settings.h"

#include "modules/framework/dns_server.h"
#include "modules/framework/text.h"
#include "modules/scorvane/shared/sdk.h"
#include "outside/scoring/option_names.h"
#include "platform/text/convert.h"

namespace scorvane {
namespace {

using framework::CModuleLogger;
using framework::DebugPrint;
using framework::OrvelQlDbConfig;

constexpr std::pair<std::string_view, std::string_view> kDefaults[] = {
    {"ham_threshold", "0"},
    {"ruleupdate", "0"},
    {"verbose", "yes"},
    {"sntimeout", "10"},
    {"enable_auto_update_data_thread", "no"},
    {"enable_greylisting", "no"},
    {"enable_training_updates", "no"},
    {"enable_legitrepute_cache", "yes"},
    {"enable_country_training", "no"},
    {"enable_domain_cache", "yes"},
    {"dbg_logfile", ""},
    {"netcheck", "no"},
    {"netcheck_threshold", "1:65"},
    {"enable_spf", "no"},
    {"enable_all_spf", "no"},
    {"enable_realtime_spf", "no"},
    {"enable_rules", "yes"},
    {"enable_spamcompiler", "yes"},
    {"enable_spamcompiler_cache", "yes"},
    {"enable_spamcompiler_v5", "yes"},
    {"extended_rules", "yes"},
    {"extended_rules2", "yes"},
    {"enable_fingerprint_cache", "yes"},
    {"livefeed", ""},
};

// A Yes/No value is none.
LONG WholeNumber(ado::Field& field, LONG otherwise) {
  const com::Variant value = field.Value();
  // A null, a text or a 16-bit integer has another type than VT_I4 and gives the fallback as well.
  return value.vt == VT_I4 ? value.lVal : otherwise;
}

}  // namespace

void ApplySdkDefaults(Scorvane& engine) {
  for (const auto& [name, value] : kDefaults) engine.setOption(name, value);
}

std::set<std::string> ApplySdkOverrides(const CModuleLogger& log, const OrvelQlDbConfig& database, Scorvane& engine) {
  std::set<std::string> applied;
  const auto records = database.Query(u"select * from antispam2_spamscore");
  log.WriteInfoF(u"[SSLoadConf] SpamScore config table contains [%d] entries", records->RecordCount());
  // The query asks for no order. Where two rows have the same name, the one read later is set
  // last, while the set of applied names holds it once.
  for (; !records->Eof(); records->MoveNext()) {
    const std::string name = text::ToUtf8(records->Field(u"settingName").Text());
    const std::string value = text::ToUtf8(records->Field(u"settingValue").Text());
    // The comparison is exact, so a name in other letter case is passed over too, without a line
    // in the log.
    if (std::ranges::count(scoring::kPublicOptions, name) == 0) continue;
    log.WriteInfoF(u"[SSLoadConf] Reading [%S] from db (value: [%S])", name, ShownValue(value));
    if (CheckStatus(engine.setOption(name, value))) {
      log.WriteErrorF(u"[SSLoadConf] Failed to set value for [%S]", name);
    } else {
      // Only names that the engine has accepted get here, so the caller can tell which options the
      // database really governs.
      applied.insert(name);
    }
  }
  log.WriteInfoF(u"Setting SDK options override from db ... ok");
  return applied;
}

void ApplyDnsOverride(const CModuleLogger& log, const OrvelQlDbConfig& database, Scorvane& engine) {
  const std::optional<framework::DnsServerSetting> setting = framework::ReadDnsServer(database.GetConnection());
  if (setting) {
    log.WriteInfoF(u"[SSLoadConf] Loading DNS server override settings");
    if (setting->use_default) log.WriteInfoF(u"[SSLoadConf] Using default DNS settings");
  } else {
    log.WriteWarningF(u"[SSLoadConf] Could not load DNS server override settings");
  }
  // The option is set in either case: a setting that could not be read also replaces what the
  // engine had before.
  if (CheckStatus(engine.setOption("dnscache_dns_server", setting ? setting->server() : ""))) {
    log.WriteWarningF(u"Failed to setup dns server override");
  }
}

ProxySettings ProxySettings::Read(const OrvelQlDbConfig& database) {
  // This stands outside the try block, so a table that cannot be opened throws to the caller,
  // while a field that cannot be read only ends the reading.
  const auto record = database.Query(u"select * from proxy_Settings");
  DebugPrint(u"[ProxySettings] Reading proxy settings from db");
  ProxySettings settings;
  try {
    // Any whole number but 0 switches it on, so 1 and -1 do the same; a null gives 0 and leaves it
    // off.
    settings.enabled = WholeNumber(record->Field(u"proxy_enabled"), 0) != 0;
    settings.use_credentials = WholeNumber(record->Field(u"use_credentials"), 0) != 0;
    settings.address = record->Field(u"proxy_address").Text();
    // A null port keeps the 8080 that the struct starts with.
    settings.port = WholeNumber(record->Field(u"proxy_port"), settings.port);
    settings.user_name = record->Field(u"proxy_username").Text();
    settings.password = record->Field(u"proxy_password").Text();
    settings.type = WholeNumber(record->Field(u"proxytype"), 0);
    DebugPrint(u"[ProxySettings] Proxy settings read successfully...");
  } catch (const _com_error& error) {
    DebugPrint(u"[ProxySettings] COM Exception while reading proxy settings");
    DebugPrint(u"[ProxySettings] Com Exception HRESULT: %d", error.Error());
  }
  return settings;
}

}  // namespace scorvane

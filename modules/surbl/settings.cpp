/*
 * Reads the settings of the URL block lists from the configuration database and the registry. Load
 * replaces the name server and the providers together, and gives them a fresh cache when either
 * differs from before. Missing records lead to a warning in the log and a default, or to an empty
 * provider list, which turns the module off.
 */
#include "modules/surbl/settings.h"

#include "modules/framework/dns_server.h"
#include "modules/framework/text.h"

namespace surbl {
namespace {

using framework::CModuleContext;

// Four days in milliseconds: 4 * 24 * 60 * 60 * 1000.
constexpr DWORD kDefaultCacheLife = 345'600'000;
constexpr DWORD kDefaultMostHosts = 20;

DWORD ReadCacheLife(CModuleContext& context) {
  const auto records = context.db_config().Query(u"SELECT surblcachettl FROM surbl_config");
  if (!records->Eof()) return DWORD(records->Field(u"surblcachettl").Number(kDefaultCacheLife));
  LogWarning(context, u"Could not get SURBL Cache TTL, using default (345600000)");
  return kDefaultCacheLife;
}

std::string ReadServer(CModuleContext& context) {
  const auto stored = framework::ReadDnsServer(context.db_config().GetConnection());
  if (!stored) LogWarning(context, u"Could not get DNS server override configuration ...");
  const framework::DnsServerSetting setting = stored.value_or(framework::DnsServerSetting());
  LogInfo(context, u"DNS Server Override: [%s] [%S]", setting.use_default ? u"disabled" : u"enabled", setting.name);
  return setting.server();
}

std::map<LONG, std::u16string> ReadProviders(CModuleContext& context) {
  constexpr LONG kNoId = -1;
  std::map<LONG, std::u16string> providers;
  const auto records = context.db_config().Query(u"SELECT * FROM surbl WHERE enabled <> 0 ORDER BY priority ASC");
  if (records->Eof()) LogWarning(context, u"SURBL address list is empty or none enabled ...");
  for (; !records->Eof(); records->MoveNext()) {
    const LONG id = records->Field(u"id").Number(kNoId);
    const std::u16string zone = records->Field(u"entry").Text();
    // Without its zone a question would go out for the bare domain, whose own address would then
    // pass for a listing.
    if (id != kNoId && !zone.empty()) providers[id] = zone;
  }
  for (const auto& [id, zone] : providers) LogInfo(context, u"Provider [%d][%s]", id, zone);
  return providers;
}

}  // namespace

bool Settings::Load(CModuleContext& context) {
  is_enabled = context.db_config().IsModuleEnabled(u"surbl", u"edt");
  LogInfo(context, u"SURBL status: %s", framework::Enabled(is_enabled));
  cache_life = ReadCacheLife(context);
  LogInfo(context, u"SURBL Cache TTL: %d", cache_life);
  std::string server = ReadServer(context);
  std::map<LONG, std::u16string> lists = ReadProviders(context);
  // Both are read before either is assigned, so an exception in between leaves the old server,
  // lists and cache together.
  const bool has_changed = server != dns_server || lists != providers;
  // A new object rather than a cleared one: mails being scanned hold copies of the settings and go
  // on with the old cache, where their late listings belong.
  if (has_changed) known = std::make_shared<UrlCache>();
  dns_server = std::move(server);
  providers = std::move(lists);
  // Overrides the flag read above, so a module that is turned on without a usable list asks
  // nothing.
  if (providers.empty()) is_enabled = false;
  LogInfo(context, u"SURBL lists enabled: %d", providers.size());
  most_hosts = context.reg_config().ReadNumber(u"surblmaxurls").value_or(kDefaultMostHosts);
  LogInfo(context, u"Maximum Urls procesed by SURBL: %d", most_hosts);
  return has_changed;
}

}  // namespace surbl

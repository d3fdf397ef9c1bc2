/*
 * Reads the block list settings from the configuration database and one switch from the registry.
 * Each group of values is read in a step of its own that catches and logs COM errors, so a failed
 * step leaves the later ones to run. The steps write straight into the existing Settings, which is
 * how values that could not be read survive a reload.
 */
#include "modules/dnsblock/settings.h"

#include "modules/framework/dns_server.h"
#include "modules/framework/exception.h"
#include "platform/text/convert.h"

namespace dnsblock {
namespace {

// Four days: 4 * 86,400,000 ms.
constexpr DWORD kDefaultCacheLife = 345'600'000;

class Loader {
 public:
  Loader(framework::CModuleContext& context, Settings& settings) : context_(context), settings_(settings) {}

  bool Load() {
    Try(u"DNS Server", [&] { settings_.dns_server = framework::LoadDnsServer(context_); });
    Try(u"blacklist", [&] { LoadLists(); });
    return is_database_read_;
  }

 private:
  template <class Step>
  bool Try(const char16_t* subject, Step step) {
    const auto fail = [&](std::u16string_view text, HRESULT code) {
      LogError(context_, u"COM exception while retrieving %s configuration: %s [%#X]", subject, text, code);
      // Other errors are logged too, but only a database failure makes Load return false. The flag
      // is shared, so a failure in a nested step also reaches the caller.
      if (framework::IsDatabaseFailure(code)) is_database_read_ = false;
      return false;
    };
    try {
      step();
      return true;
    } catch (const framework::HResultException& error) {
      return fail(error.text(), error.code());
    } catch (const _com_error& error) {
      return fail(error.ErrorMessage(), error.Error());
    }
  }

  com::Ptr<_Recordset> Retrieve(const char16_t* subject, const char16_t* query) {
    LogInfo(context_, u"Retrieving %s. Executing query [%s]", subject, query);
    return context_.db_config().Query(query);
  }

  void LoadLists() {
    const auto row = Retrieve(u"blacklist configuration",
                              u"SELECT a.dynipcheck_enabled, a.dynip_server, b.checkopenrelay, b.orcachettl "
                              u"FROM edt AS a, antispam2 AS b");
    Try(u"Open Relay", [&] { LoadOpenRelayLists(*row); });
    Try(u"Dynamic IP", [&] { LoadDynamicIpList(*row); });
    const bool has_life = Try(u"cache", [&] { settings_.cache_life = DWORD(row->Field(u"orcachettl").Number()); });
    // The default steps in only when the column could not be read and no earlier life is there to
    // keep. A 0 that was read stays 0.
    if (!has_life && settings_.cache_life == 0) settings_.cache_life = kDefaultCacheLife;
  }

  void LoadOpenRelayLists(_Recordset& row) {
    settings_.lists.checks_open_relays = row.Field(u"checkopenrelay").Number() != 0;
    std::vector<std::string> zones;
    if (settings_.lists.checks_open_relays) {
      LogInfo(context_, u"Open Relay check enabled");
      const auto records = Retrieve(u"DNS Blacklists", u"SELECT entry FROM antispam2_openrelay WHERE enabled = 1");
      for (; !records->Eof(); records->MoveNext()) zones.push_back(text::ToAnsi(records->Field(u"entry").Text()));
    }
    // The zones are collected apart and moved in at the end, so a query that throws halfway leaves
    // the old ones whole. With the check off, the list becomes empty.
    settings_.lists.open_relay_zones = std::move(zones);
  }

  void LoadDynamicIpList(_Recordset& row) {
    settings_.lists.checks_dynamic_ips = row.Field(u"dynipcheck_enabled").Number() != 0;
    // Unlike the open relay zones, the dynamic IP zone keeps its last value while its check is
    // off.
    if (!settings_.lists.checks_dynamic_ips) return;
    LogInfo(context_, u"Dynamic IP check enabled");
    settings_.lists.dynamic_ip_zone = text::ToAnsi(row.Field(u"dynip_server").Text());
  }

  framework::CModuleContext& context_;
  Settings& settings_;
  bool is_database_read_ = true;
};

}  // namespace

bool Settings::Load(framework::CModuleContext& context) {
  const bool is_read = Loader(context, *this).Load();
  checks_all_addresses = context.reg_config().ReadNumber(u"DNSBLOCK_CheckAllIps").value_or(0) != 0;
  if (checks_all_addresses) LogInfo(context, u"DNS Blacklist will check all IPs in received lines");
  return is_read;
}

}  // namespace dnsblock

#include "modules/spf/settings.h"

#include "modules/framework/dns_server.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace spf {
namespace {

// Nothing when the list cannot be read, or has a NULL.
std::optional<std::vector<std::string>> ReadList(const com::Ptr<_Connection>& database, const char16_t* table,
                                                 const char* kind, const Log& log) try {
  std::vector<std::string> entries;
  const auto records = ado::NewRecordset();
  for (records->Open(text::Format(u"SELECT * FROM %s", table), database); !records->Eof(); records->MoveNext()) {
    entries.push_back(text::ToAnsi(records->Field(u"entry").Value().As(VT_BSTR).Text()));
  }
  log.Info("Loaded %s whitelist (%ld entries)", kind, entries.size());
  return entries;
} catch (const _com_error& error) {
  log.Error("Error loading SPF %s whitelist (0x%X)", kind, error.Error());
  return std::nullopt;
}

bool LoadIPList(const com::Ptr<_Connection>& database, const Log& log, IPList* list) {
  const auto entries = ReadList(database, u"spfipwlist", "IP", log);
  if (!entries) return false;
  list->clear();
  for (const std::string& entry : *entries) {
    if (!AddIPEntry(entry, list)) log.Error("IP whitelist entry [%s] is no address, leaving it out", entry);
  }
  return true;
}

bool LoadRecipientList(const com::Ptr<_Connection>& database, const Log& log, std::vector<std::string>* list) {
  auto entries = ReadList(database, u"spfrecwlist", "recipient", log);
  if (entries) *list = std::move(*entries);
  return entries.has_value();
}

bool LoadDNSServer(const com::Ptr<_Connection>& database, const Log& log, std::string* server) try {
  log.Info("[CSPFSettings::LoadDNSServer] SQL: %S", framework::kDnsServerQuery);
  const auto setting = framework::ReadDnsServer(database);
  if (!setting) {
    log.Error("[CAntiSpamContext::LoadPhishcheckConfig] records = 0");
    return false;
  }
  *server = setting->server();
  log.Info("DNS Server: %s", *server);
  return true;
} catch (const _com_error&) {
  log.Error("[CAntiSpamContext::LoadPhishcheckConfig] failed to open: %S", framework::kDnsServerQuery);
  return false;
}

}  // namespace

HRESULT CSPFSettings::LoadMain(const com::Ptr<_Connection>& database, const Log& log) {
  try {
    const auto row = ado::NewRecordset();
    row->Open(u"SELECT * FROM spfmain WHERE id = 1", database);
    rejection_level = row->Field(u"rejlevel").Number();
    trusts_forwarders = row->Field(u"trustedforwarder").Number() == 1;
    excludes_ips = row->Field(u"ipallow").Number() == 1;
    excludes_addresses = row->Field(u"recipwhitelist").Number() == 1;
  } catch (const _com_error& error) {
    log.Error("Error loading spf settings (0x%X)", error.Error());
    return error.Error();
  }
  if (excludes_ips && !LoadIPList(database, log, &excluded_ips)) return E_FAIL;
  if (excludes_addresses && !LoadRecipientList(database, log, &excluded_recipients)) return E_FAIL;
  return LoadDNSServer(database, log, &dns_server) ? S_OK : E_FAIL;
}

}  // namespace spf

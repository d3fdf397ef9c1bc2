/*
 * Loads what is chosen for SPF from the configuration database. The main row comes first, since
 * its flags decide which of the two exclusion lists are read, and the name server comes last. Each
 * list is built apart and assigned only when complete, so a failure on the way leaves the former
 * one in place. Failures are logged where they happen and reach the caller of LoadMain as an
 * HRESULT.
 */
#include "modules/spf/settings.h"

#include "modules/framework/dns_server.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace spf {
namespace {

// A NULL is a failure.
std::vector<std::string> ReadList(const com::Ptr<_Connection>& database, const char16_t* table, const char* kind,
                                  const Log& log) try {
  std::vector<std::string> entries;
  const auto records = ado::NewRecordset();
  for (records->Open(text::Format(u"SELECT * FROM %s", table), database); !records->Eof(); records->MoveNext()) {
    entries.push_back(text::ToAnsi(records->Field(u"entry").Value().As(VT_BSTR).Text()));
  }
  log.Info("Loaded %s whitelist (%ld entries)", kind, entries.size());
  return entries;
} catch (const _com_error& error) {
  log.Error("Error loading SPF %s whitelist (0x%X)", kind, error.Error());
  // Thrown on, so that the caller assigns nothing: a shortened list would look like a complete
  // one.
  throw;
}

IPList LoadIPList(const com::Ptr<_Connection>& database, const Log& log) {
  IPList list;
  for (const std::string& entry : ReadList(database, u"spfipwlist", "IP", log)) {
    // A malformed entry costs only itself, unlike a NULL, which ends the loading of the list.
    if (!AddIPEntry(entry, &list)) log.Error("IP whitelist entry [%s] is no address, leaving it out", entry);
  }
  return list;
}

HRESULT LoadDNSServer(const com::Ptr<_Connection>& database, const Log& log, std::string* server) try {
  log.Info("[CSPFSettings::LoadDNSServer] SQL: %S", framework::kDnsServerQuery);
  const auto setting = framework::ReadDnsServer(database);
  if (!setting) {
    log.Error("[CAntiSpamContext::LoadPhishcheckConfig] records = 0");
    // *server is not touched here, so the name server used before stays.
    return E_UNEXPECTED;
  }
  *server = setting->server();
  log.Info("DNS Server: %s", *server);
  return S_OK;
} catch (const _com_error& error) {
  log.Error("[CAntiSpamContext::LoadPhishcheckConfig] failed to open: %S", framework::kDnsServerQuery);
  return error.Error();
}

}  // namespace

HRESULT CSPFSettings::LoadMain(const com::Ptr<_Connection>& database, const Log& log) {
  try {
    const auto row = ado::NewRecordset();
    row->Open(u"SELECT * FROM spfmain WHERE id = 1", database);
    // The fields are taken over one by one. If ipallow cannot be read, the new rejection_level
    // already holds, while both flags and everything below keep their old values.
    rejection_level = row->Field(u"rejlevel").Number();
    lookups.trusts_forwarders = row->Field(u"trustedforwarder").Number() == 1;
    excludes_ips = row->Field(u"ipallow").Number() == 1;
    excludes_addresses = row->Field(u"recipwhitelist").Number() == 1;
  } catch (const _com_error& error) {
    log.Error("Error loading spf settings (0x%X)", error.Error());
    return error.Error();
  }
  return com::Guard([&] {
    // A list that is turned off is not emptied and may hold old entries, so its flag has to be
    // looked at before the list.
    if (excludes_ips) excluded_ips = LoadIPList(database, log);
    if (excludes_addresses) excluded_recipients = ReadList(database, u"spfrecwlist", "recipient", log);
    return LoadDNSServer(database, log, &lookups.dns_server);
  });
}

}  // namespace spf

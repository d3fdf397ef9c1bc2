/*
 * Reads the DNS setting from the first row that the query brings; LoadDnsServer builds on
 * ReadDnsServer and adds the log lines.
 */
#include "modules/framework/dns_server.h"

#include "modules/framework/module_context.h"
#include "platform/text/convert.h"

namespace framework {

std::optional<DnsServerSetting> ReadDnsServer(const com::Ptr<_Connection>& database) {
  const auto records = ado::NewRecordset();
  records->Open(kDnsServerQuery, database);
  if (records->Eof()) return std::nullopt;
  return DnsServerSetting{.use_default = records->Field(u"use_default").Number(0) != 0,
                          .name = text::ToAnsi(records->Field(u"name").Text())};
}

std::string LoadDnsServer(CModuleContext& context) {
  LogInfo(context, u"Retrieving DNS Server configuration. Executing query [%s]", kDnsServerQuery);
  const std::optional<DnsServerSetting> setting = ReadDnsServer(context.db_config().GetConnection());
  // An empty table thus reaches the caller as a _com_error, like a failed query.
  if (!setting) throw _com_error(ado::kNoCurrentRecord);
  // %S takes the narrow name into a wide text; the text for the default server has no place for
  // it.
  LogInfo(context, setting->use_default ? u"Using default DNS Server" : u"Using DNS Server: %S", setting->name);
  return setting->server();
}

}  // namespace framework

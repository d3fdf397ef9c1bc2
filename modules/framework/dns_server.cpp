#include "modules/framework/dns_server.h"

#include "platform/text/convert.h"

namespace framework {

std::optional<DnsServerSetting> ReadDnsServer(const com::Ptr<_Connection>& database) {
  const auto records = ado::NewRecordset();
  records->Open(kDnsServerQuery, database);
  if (records->Eof()) return std::nullopt;
  return DnsServerSetting{.use_default = records->Field(u"use_default").Number(0) != 0,
                          .name = text::ToAnsi(records->Field(u"name").Text())};
}

}  // namespace framework

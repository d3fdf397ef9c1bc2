#include "command/front_servers.h"

#include "platform/text/convert.h"

FrontServers::FrontServers(smtp::Journal journal)
    : follower_(
          "the servers in front", u"SELECT ip FROM perimetersmtpservers, edt WHERE notperimetersmtp = 1",
          [this](const auto& records) { Read(records); }, std::move(journal)) {}

void FrontServers::Read(const com::Ptr<_Recordset>& records) {
  IPList servers;
  for (; !records->Eof(); records->MoveNext()) AddIPEntry(text::ToAnsi(records->Field(u"ip").Text()), &servers);
  const std::lock_guard hold(lock_);
  servers_ = std::move(servers);
}

bool FrontServers::Has(std::string_view address) const {
  const std::lock_guard hold(lock_);
  return MatchIPList(address, servers_);
}

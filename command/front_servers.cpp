/*
 * Keeps a list of server addresses that is read from the database and replaced under a lock, while
 * Has matches addresses against it.
 */
#include "command/front_servers.h"

#include "common/perimeters/perimeter_servers.h"

FrontServers::FrontServers(smtp::Journal journal)
    : follower_(
          "the servers in front", [this](const auto& config) { Read(config); }, std::move(journal)) {}

void FrontServers::Read(const com::Ptr<_Connection>& config) {
  const bool has_any = !config->Execute(u"SELECT notperimetersmtp FROM edt WHERE notperimetersmtp = 1")->Eof();
  // Without a row that has the flag set, the list is empty and Has finds nobody. Reading is done
  // before the lock is taken, so Has does not wait for the database.
  IPList servers = has_any ? ReadPerimeterServers(config) : IPList();
  const std::lock_guard hold(lock_);
  servers_ = std::move(servers);
}

bool FrontServers::Has(std::string_view address) const {
  const std::lock_guard hold(lock_);
  return MatchIPList(address, servers_);
}

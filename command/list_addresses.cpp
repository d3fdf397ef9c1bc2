#include "command/list_addresses.h"

#include "listrouting/list_folder.h"

ListAddresses::ListAddresses(smtp::Journal journal)
    : follower_(
          "the mailing lists", [this](const auto& config) { Read(config); }, std::move(journal)) {}

void ListAddresses::Read(const com::Ptr<_Connection>& config) {
  std::set<text::Address> addresses;
  for (const auto lists = config->Execute(listroute::kAddressQuery); !lists->Eof(); lists->MoveNext())
    addresses.emplace(lists->Field(u"address").Text());
  const std::lock_guard hold(lock_);
  addresses_ = std::move(addresses);
}

// The mail of a list that has just been deleted would wait for a list server that doesn't take it.
bool ListAddresses::Has(std::string_view address) {
  const text::Address wanted(address);
  if (!Knows(wanted)) return false;
  follower_.NoticeChange();
  return Knows(wanted);
}

bool ListAddresses::Knows(const text::Address& address) const {
  const std::lock_guard hold(lock_);
  return addresses_.contains(address);
}

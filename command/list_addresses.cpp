#include "command/list_addresses.h"

#include "listrouting/list_folder.h"

ListAddresses::ListAddresses(smtp::Journal journal)
    : follower_(
          "the mailing lists", listroute::kAddressQuery, [this](const auto& records) { Read(records); },
          std::move(journal)) {}

void ListAddresses::Read(const com::Ptr<_Recordset>& records) {
  std::set<text::Address> addresses;
  for (; !records->Eof(); records->MoveNext()) addresses.emplace(records->Field(u"address").Text());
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

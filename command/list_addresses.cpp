#include "command/list_addresses.h"

#include "listrouting/list_folder.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

ListAddresses::ListAddresses(smtp::Journal journal)
    : follower_(
          "the mailing lists", listroute::kAddressQuery, [this](const auto& records) { Read(records); },
          std::move(journal)) {}

void ListAddresses::Read(const com::Ptr<_Recordset>& records) {
  std::set<std::u16string> addresses;
  for (; !records->Eof(); records->MoveNext()) addresses.insert(text::ToLower(records->Field(u"address").Text()));
  const std::lock_guard hold(lock_);
  addresses_ = std::move(addresses);
}

// The mail of a list that has just been deleted would wait for a list server that doesn't take it.
bool ListAddresses::Has(std::string_view address) {
  const std::u16string wanted = text::ToLower(text::FromUtf8(address));
  if (!Knows(wanted)) return false;
  follower_.NoticeChange();
  return Knows(wanted);
}

bool ListAddresses::Knows(const std::u16string& address) const {
  const std::lock_guard hold(lock_);
  return addresses_.contains(address);
}

// Users and groups on a page: picked in the address book, stored by their identifier, and shown by their address.
#pragma once

#include <optional>
#include <string>

#include "console/addrbook/address_book.h"

namespace console {

inline constexpr char16_t kAddressBookFailed[] = u"Error initializing address book";

struct PickedUser {
  std::u16string id, shown;
};

// One entry, from the installation's source of users. Nothing when the person cancels, or has been told that the
// address book cannot be opened; `failure_log` is the error line for that.
std::optional<PickedUser> PickUser(DWORD flags, const char16_t* failure_log = kAddressBookFailed);

// The identifier itself, when nobody has it. It may ask the directory: call it on a worker.
std::u16string ShownNameOf(const std::u16string& id);

}  // namespace console

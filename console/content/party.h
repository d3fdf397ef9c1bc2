// A sender or recipient that a disclaimer or a monitoring rule names: a picked user or group, or what was typed.
#pragma once

#include "console/common/user_picker.h"

namespace console {

struct Party {
  enum Type : LONG { kPicked = 0, kTyped = 1 };  // as the columns object_type store it
  static constexpr DWORD kUsersAndGroups = COrvelAddrBook::kUsers | COrvelAddrBook::kGroups;

  static Party Typed(std::u16string_view text) { return {std::u16string(text), kTyped, std::u16string(text)}; }
  // A user who cannot be looked up is shown as he is stored.
  static Party Stored(const std::u16string& id, LONG type) {
    return {id, type, type == kPicked ? ShownNameOf(id) : id};
  }
  // From a table without that column. No identifier has an at sign.
  static Party Stored(const std::u16string& id) {
    return Stored(id, id.empty() || id.find(u'@') != id.npos ? kTyped : kPicked);
  }
  static std::optional<Party> Pick(DWORD flags = kUsersAndGroups, const char16_t* failure_log = kAddressBookFailed) {
    const std::optional<PickedUser> user = PickUser(flags, failure_log);
    return user ? std::optional(Party{user->id, kPicked, user->shown}) : std::nullopt;
  }

  std::u16string Cell(int) const { return shown; }
  std::string Icon() const { return type == kPicked ? "user" : "mail"; }
  bool operator==(const Party&) const = default;

  std::u16string id;
  LONG type = kPicked;
  std::u16string shown = {};
};

}  // namespace console

// A sender or recipient that a disclaimer or a monitoring rule names: a picked user or group, or what was typed.
#pragma once

#include "console/common/user_picker.h"
#include "platform/ui/loop.h"

namespace console {

struct Party {
  enum Type : LONG { kPicked = 0, kTyped = 1 };  // as the columns object_type store it
  static constexpr DWORD kUsersAndGroups = COrvelAddrBook::kUsers | COrvelAddrBook::kGroups;

  static Party Typed(std::u16string_view text) { return {std::u16string(text), kTyped, std::u16string(text)}; }
  // Shown as it is stored, until it is looked up.
  static Party Stored(const std::u16string& id, LONG type) { return {id, type, id}; }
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
  void LookUp() {  // on a worker: it may ask the directory
    if (type == kPicked) shown = ShownNameOf(id);
  }
  Party Named() const {  // while the window waits
    Party named = *this;
    ui::Loop::Await([&] { named.LookUp(); });
    return named;
  }
  bool operator==(const Party& other) const { return id == other.id && type == other.type; }

  std::u16string id;
  LONG type = kPicked;
  std::u16string shown = {};
};

}  // namespace console

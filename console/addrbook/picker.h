// What the pickers have in common.
#pragma once

#include "console/addrbook/address_book.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ui/dialog.h"

namespace addrbook {

struct Picked {
  std::optional<std::u16string> id = {}, display = {}, account = {};
  std::optional<COrvelAddrBook::SecurityUser> security = {};
};

class Picker {
 public:
  virtual ~Picker() = default;
  virtual bool Launch() = 0;
  virtual void Uninitialize() {}

  std::vector<Picked> picked;
  std::function<bool(const std::vector<std::u16string>& new_users)> may_store = [](const auto&) { return true; };
};

// Null when the user database can't be had.
std::unique_ptr<Picker> NewUserPicker(DWORD flags);
std::unique_ptr<Picker> NewDirectoryPicker(DWORD flags, bool for_quarantine);

const ui::Resources& OwnResources();
void ShowMessage(int text_id, std::u16string_view value = {});

// These throw _com_error.
std::u16string IdOf(IUserEntry& entry);
std::optional<std::u16string> PropertyOf(IUserEntry& entry, const char16_t* name);

}  // namespace addrbook

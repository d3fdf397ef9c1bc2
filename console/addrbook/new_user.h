// The dialog that asks for the address of a new user.
#pragma once

#include "platform/ui/dialog.h"

namespace addrbook {

// By syntax alone, and only in ASCII. White space may stand around it.
bool IsValidAddressA(std::string_view text);

class CNewUserAddressDlg final : public ui::Dialog {
 public:
  CNewUserAddressDlg();
  std::u16string address;  // after OK; without the white space around it

 private:
  void OnOK() override;
};

}  // namespace addrbook

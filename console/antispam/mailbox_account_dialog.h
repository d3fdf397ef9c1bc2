// The folder of a mailbox that spam is moved to, for the kind of installation that keeps an account for moving it.
#pragma once

#include <optional>

#include "platform/ui/dialog.h"

namespace console {

struct MailboxAccount {
  std::u16string user, scrambled_password;
};

// Whether a user and a password are stored.
bool CheckUserCredentialsE2K10();

// A new account is stored at once; Cancel puts the old one back.
class CMoveToExchange2010ActionSettings final : public ui::Dialog {
 public:
  CMoveToExchange2010ActionSettings();
  bool IsModified() const { return is_folder_edited_; }

  std::u16string name;  // of the folder

 private:
  void OnInitDialog() override;
  void OnOK() override;
  void OnCancel() override;
  void OnBtSeluseraccount();
  void ShowUser(const std::u16string& user);

  std::optional<MailboxAccount> old_account_;  // nothing when it could not be read
  bool is_folder_edited_ = false, is_account_replaced_ = false;
};

}  // namespace console

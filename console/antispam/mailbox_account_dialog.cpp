/*
 * Lets the user choose the mailbox folder and the account for moving mail to Exchange. The account
 * is a single database row with a scrambled password, and the wizard stores a new one at once,
 * while the outer dialog is still open. The dialog therefore remembers the account it found when
 * it opened, and Cancel writes that one back. The folder is not stored here: OK only leaves it in
 * name for the caller. The credentials check reads the same row and tells whether both parts are
 * filled in, not whether a server accepts them.
 */
#include "console/antispam/mailbox_account_dialog.h"

#include "common/passwords/passwords.h"
#include "console/common/config_database.h"
#include "console/common/entry_dialog.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "console/common/validation.h"

namespace console {
namespace {

enum Field { kChooseAccount = 1090, kUser = 1181, kPassword = 1182, kFolder = 4005 };
enum Message { kNoFolderName = 375, kNoPassword = 457, kNoUser = 473, kNoAccount = 699, kNotStored = 22006 };

constexpr char16_t kRow[] = u"SELECT * FROM move_to_exchange WHERE id =1";
constexpr char16_t kSaveFailed[] = u"CMoveToExchange2010ActionSettings::SaveSettings Error saving settings (0x%X)";

// Returns nothing if reading fails, which differs from an account whose fields are empty. Both
// fields are read before the result is set, so it is never half filled. The caller's name only
// serves the log.
std::optional<MailboxAccount> LoadAccount(const char16_t* caller) {
  std::optional<MailboxAccount> account;
  const std::optional<Failure> failure = FailureOf([&] {
    const com::Ptr<_Recordset> row = OpenConfig(kRow);
    account = {row->Field(u"username").Text(), row->Field(u"password").Text()};
  });
  if (failure) g_consoleSettings.Log(kError, u"%s Error loading credentials (0x%X)", caller, failure->code);
  return account;
}

void StoreAccount(const MailboxAccount& account) {
  ChangeConfig([&] {
    // The fixed id of 1 makes this work whether or not the row exists, and a second account can
    // never pile up beside it. The values travel as parameters, so quotes in them do no harm to
    // the statement.
    ExecuteConfig(u"INSERT OR REPLACE INTO move_to_exchange (id, username, password) VALUES (1, ?, ?)",
                  {com::Variant(account.user), com::Variant(account.scrambled_password)});
  });
}

// Ends with OK only when the account is stored.
class MoveWizard final : public EntryDialog {
 public:
  MoveWizard() : EntryDialog(22000) { Bind(kUser, user); }

  std::u16string user;

 private:
  bool Accept() override {
    if (Trim(kUser).empty()) return Refuse(kNoUser, kUser);
    // The password is not trimmed, because blanks may belong to it.
    if (Edit(kPassword).text().empty()) return Refuse(kNoPassword, kPassword);
    return Attempt(kSaveFailed, kNotStored, [this] {
      // Scrambled before it is put into a MailboxAccount, which holds the password in that form
      // only, just as LoadAccount reads it.
      const std::u16string key = passwords::ScrambleKey(passwords::Kind::kImap);
      StoreAccount({Edit(kUser).text(), passwords::ScramblePassword(key, Edit(kPassword).text())});
    });
  }
};

}  // namespace

bool CheckUserCredentialsE2K10() {
  const std::optional<MailboxAccount> account = LoadAccount(u"CPageAntispamActions::CheckUserCredentialsE2K10");
  return account && !account->user.empty() && !account->scrambled_password.empty();
}

CMoveToExchange2010ActionSettings::CMoveToExchange2010ActionSettings() : Dialog(1245) {
  On(ui::Event::kChanged, {kFolder}, [this] { is_folder_edited_ = true; });
  On(ui::Event::kClicked, {kChooseAccount}, [this] { OnBtSeluseraccount(); });
}

void CMoveToExchange2010ActionSettings::OnInitDialog() {
  Edit(kFolder).SetText(name);
  // Reset after SetText, so that a change event from filling the field would not count as an edit.
  is_folder_edited_ = is_account_replaced_ = false;
  old_account_ = LoadAccount(u"CMoveToExchange2010ActionSettings::LoadCurrentlySpecifiedUser");
  ShowUser(old_account_ ? old_account_->user : u"");
}

void CMoveToExchange2010ActionSettings::OnBtSeluseraccount() {
  MoveWizard wizard;
  if (wizard.DoModal() != ui::kOk) return;
  // Set only after the wizard ended with OK, that is, once the new account is in the database and
  // Cancel has something to undo.
  is_account_replaced_ = true;
  g_consoleSettings.Log(kInfo, u"CMoveToExchange2010ActionSettings::OnThreadFinish updating credentials to: %s",
                        wizard.user);
  ShowUser(wizard.user);
}

void CMoveToExchange2010ActionSettings::ShowUser(const std::u16string& user) {
  Edit(kUser).SetText(user.empty() ? ui::Text(kNoAccount) : user);
}

void CMoveToExchange2010ActionSettings::OnOK() {
  // A name the user has not touched is accepted unchecked, so the account can be changed without
  // having to correct an older folder name.
  if (is_folder_edited_ && !IsValidMailboxFolder(Edit(kFolder).text())) {
    Refuse(kNoFolderName, kFolder);
    return;
  }
  name = Edit(kFolder).text();
  Dialog::OnOK();
}

void CMoveToExchange2010ActionSettings::OnCancel() {
  // The password goes back in the scrambled form in which it was read. If the old account could
  // not be loaded, there is nothing to put back and the new one stays.
  if (is_account_replaced_ && old_account_) Attempt(kSaveFailed, kNotStored, [this] { StoreAccount(*old_account_); });
  Dialog::OnCancel();
}

}  // namespace console

// Picks from the suite's own list of users, and adds new ones to it.
#include <map>

#include "common/log/component_log.h"
#include "common/wildcards/wildcards.h"
#include "console/addrbook/new_user.h"
#include "console/addrbook/picker.h"
#include "outside/linkspec/database_path.h"
#include "outside/linkspec/linkspec.h"
#include "platform/ado/ado.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/list.h"

namespace addrbook {
namespace {

enum { kExistsAlready = 1, kNotAdded = 20001, kNotListed = 20002 };

// The identifier is empty for a user who was just entered and isn't stored yet, and for one whose
// identifier couldn't be read.
struct UserRow {
  std::u16string id, mail;
};

ui::ListSwitches<UserRow> UserSwitches() {
  // The key tells whether two rows are the same user, so adding one twice leaves a single row. The
  // line break keeps identifier and address apart: "a" with "bc" differs from "ab" with "c".
  return {.text = [](const UserRow& row, int) { return row.mail.empty() ? u"unresolved" : row.mail; },
          .key = [](const UserRow& row) { return row.id + u'\n' + row.mail; },
          .rules = {.order = ui::Order::kNoCase},
          .icon = [](const UserRow&) { return "user"; }};
}

// Shows the stored users in one list and, with kSeveral, collects the chosen ones in a second. New
// users are only noted in new_users_ and listed without an identifier; OK stores them, fills in
// their identifiers and then builds picked from the second list.
class CUserpicker final : public Picker, ui::Dialog {
 public:
  explicit CUserpicker(DWORD flags) : Dialog(2000, OwnResources()), several_(flags & COrvelAddrBook::kSeveral) {
    On(ui::Event::kClicked, {kAdd}, [this] { Add(); });
    // With kSeveral a double click only moves the user to the chosen ones; otherwise it is the
    // whole choice and ends the dialog.
    On(ui::Event::kDoubleClicked, {kFound}, [this] { several_ ? Add() : OnOK(); });
    On(ui::Event::kClicked, {kRemove}, [this] { chosen_.RemoveSelected(); });
    On(ui::Event::kClicked, {kNew}, [this] { AddUser(); });
    On(ui::Event::kSelectionChanged, {kFound, kChosen}, [this] { UpdateControls(); });
  }

  bool Init();
  bool Launch() override { return DoModal() == ui::kOk; }

 private:
  enum { kFound = 2000, kChosen = 2001, kAdd = 2002, kRemove = 2003, kNew = 2004, kChosenPart = 2006 };

  void OnInitDialog() override;
  void OnOK() override;
  void UpdateControls();
  HRESULT PolulateUserList();
  UserRow RowOf(IUserEntry& entry) const;
  void Add();
  void AddUser();
  bool StoreNewUsers();

  const bool several_;
  const logging::ComponentLog log_{"smtpaddressbook", "addrbook", 5242880};
  com::Ptr<IORVELDB> directory_;
  std::u16string database_path_;
  std::map<std::u16string, std::u16string> new_users_;  // the identifiers of their addresses, once they are stored
  ui::List<UserRow> found_{*this, kFound, UserSwitches()}, chosen_{*this, kChosen, UserSwitches()};
};

// Has to succeed before Launch. Each step needs the one before: the connection string opens the
// locator's database and also yields the path under which StoreNewUsers opens the same database
// for writing.
bool CUserpicker::Init() {
  log_.Info("SMTP User Picker Initializing.");
  char16_t connection[2 * PATH_MAX];
  if (!ULGetConStr(text::FromUtf8(sys::InstallationFolder()).c_str(), connection, std::size(connection))) {
    log_.Error("Failed to initialzie connection string");
    return false;
  }
  log_.Info("Connection string %S", connection);
  log_.Info("Getting user locator object...");
  if (const HRESULT result = ORVELULGetObject(u"ADO", IORVELDB::kId, directory_.OutVoid()); FAILED(result)) {
    log_.Error("Failed to retrieve user locator (0x%X)", result);
    return false;
  }
  log_.Info("Opening lookups...");
  if (const HRESULT result = directory_->Open(0, connection); FAILED(result)) {
    log_.Error("Failed to open user lookups (0x%X)", result);
    return false;
  }
  database_path_ = UserDatabasePath(connection);
  log_.Info("SMTP User Picker Initializing SUCCESS");
  return true;
}

void CUserpicker::OnInitDialog() {
  log_.Info("CUserpicker::OnInitDialog() ");
  found_.SetSingle(!several_);
  for (const int id : {kChosenPart, kAdd}) Item(id).Show(several_);
  // A failure is logged but doesn't close the dialog, so new users can still be entered.
  if (const HRESULT result = PolulateUserList(); FAILED(result)) {
    log_.Error("Failed to polulate user list (0x%X)", result);
  } else {
    log_.Info("CUserpicker::OnInitDialog() Exit Success");
  }
  UpdateControls();
}

void CUserpicker::UpdateControls() {
  Button(kAdd).Enable(found_.selected_count() > 0);
  Button(kRemove).Enable(chosen_.selected_count() > 0);
}

HRESULT CUserpicker::PolulateUserList() {
  log_.Info("PolulateUserList Enter");
  found_.Clear();
  com::Ptr<IUserEntryEnum> users;
  HRESULT result = directory_.As<IUserLookups>()->FindUsers(kFindUsers, u" ", users.Out());
  // Goes by the enumerator, not by the result alone. Success without an enumerator is turned into
  // E_FAIL, so that the caller doesn't take it for an empty list.
  if (!users) {
    if (SUCCEEDED(result)) result = E_FAIL;
    const _com_error error(result, com::TakeDescription());
    log_.Error("Error finding users (0x%X)", result);
    ShowMessage(kNotListed, com::ReasonOf(error));
    return result;
  }
  std::vector<UserRow> rows;
  com::Ptr<IUserEntry> entry;
  // Stops at the end of the users or at a failure. The rows read so far are listed in both cases,
  // and only then is a failure reported.
  for (ULONG fetched = 0; (result = users->Next(1, entry.Out(), &fetched)) == S_OK;) rows.push_back(RowOf(*entry));
  found_.AddAll(std::move(rows));
  if (FAILED(result)) {
    log_.Error("There was an error enumerating the found users (0x%X)", result);
    return result;
  }
  log_.Info("PolulateUserList Return SUCCESS");
  return S_OK;
}

// Address and identifier are read in separate steps, so a failure in one is logged and leaves just
// that field empty. One broken entry therefore doesn't end the listing.
UserRow CUserpicker::RowOf(IUserEntry& entry) const {
  UserRow row;
  try {
    com::Check(entry.Open());
    row.mail = PropertyOf(entry, u"mail").value_or(u"");
  } catch (const _com_error& error) {
    log_.Error("Error getting the 'mail' property (users) (0x%X)", error.Error());
  }
  try {
    row.id = IdOf(entry);
  } catch (const _com_error& error) {
    log_.Error("Error getting a user ID (0x%X)", error.Error());
  }
  return row;
}

void CUserpicker::Add() {
  std::vector<UserRow> rows;
  for (const size_t position : found_.selection()) rows.push_back(found_.row(position));
  chosen_.AddAll(std::move(rows));
}

void CUserpicker::OnOK() {
  // Storing comes before anything is added or picked: when it is refused or fails, the dialog
  // stays open with its lists as they were. It covers all users entered, not just the selected
  // ones.
  if (found_.selected_count() == 0 || !StoreNewUsers()) return;
  Add();
  picked.clear();
  chosen_.ForEach([this](const UserRow& row) {
    // The row of a new user still has an empty identifier, so the one from the database is looked
    // up by address. A row that has none in either place is left out of picked.
    const auto entered = new_users_.find(row.mail);
    const std::u16string& id = entered == new_users_.end() ? row.id : entered->second;
    if (!id.empty()) picked.push_back({.id = id, .display = row.mail, .account = row.mail});
  });
  EndDialog(ui::kOk);
}

// He is stored with OK.
void CUserpicker::AddUser() {
  CNewUserAddressDlg dialog;
  if (dialog.DoModal() != ui::kOk) return;
  const auto select = [&] {
    // Compares keys instead of texts, so O'Neil@localhost finds the row of o'neil@localhost. The
    // row found is selected, ready for OK.
    for (size_t i = 0; i < found_.size(); ++i)
      if (EntryKey(found_.row(i).mail) == EntryKey(dialog.address)) return found_.Select(i), true;
    return false;
  };
  if (select()) return ShowMessage(kExistsAlready, dialog.address);
  // The empty identifier marks the address as not stored yet; StoreNewUsers replaces it.
  new_users_[dialog.address] = u"";
  found_.Add({u"", dialog.address});
}

// All or none. Whoever another program has added meanwhile is taken as he is.
bool CUserpicker::StoreNewUsers() {
  // Without new users nobody is asked and the database isn't opened.
  if (new_users_.empty()) return true;
  std::vector<std::u16string> addresses;
  for (const auto& [address, id] : new_users_) addresses.push_back(address);
  if (!may_store(addresses)) return false;
  log_.Info("User database: %S", database_path_);
  // Names the step under way for the log. It changes once the database is open, so the handler
  // below reports the right one.
  const char* failure = "Error opening database for user addition (0x%X)";
  try {
    const com::Ptr<_Connection> connection = ado::OpenFile(text::ToUtf8(database_path_));
    failure = "Error adding user to database (0x%X)";
    ado::Transaction transaction(connection);
    // The address is passed as a parameter, so a quote as in o'neil needs no escaping. Case is
    // ignored, which keeps a second spelling from becoming a second user.
    const auto find = ado::NewCommand(connection, u"SELECT ID FROM usertable WHERE mail = ? COLLATE NOCASE");
    const auto insert = ado::NewCommand(connection, u"INSERT INTO usertable (mail) VALUES (?)");
    for (auto& [address, id] : new_users_) {
      const com::Variant mail(address);
      if (find->Execute({mail})->Eof()) insert->Execute({mail});
      // Asked again after the insertion, because the statement gives only the address and the
      // identifier comes from the database. For a user who was there already this gives the
      // existing one.
      id = find->Execute({mail})->Field(u"ID").Text();
    }
    // Reached only when each address has its identifier. After a failure the next OK goes through
    // all of them again and overwrites identifiers from the failed attempt.
    transaction.Commit();
    return true;
  } catch (const _com_error& error) {
    log_.Error(failure, error.Error());
    ShowMessage(kNotAdded, com::ReasonOf(error));
    return false;
  }
}

}  // namespace

std::unique_ptr<Picker> NewUserPicker(DWORD flags) {
  auto picker = std::make_unique<CUserpicker>(flags);
  // Init is kept out of the constructor so that its failure can end in null, which Initialize
  // reports as false.
  return picker->Init() ? std::move(picker) : nullptr;
}

}  // namespace addrbook

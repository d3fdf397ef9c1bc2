// Picks from the suite's own list of users, and adds new ones to it.
#include "common/log/component_log.h"
#include "common/wildcards/wildcards.h"
#include "console/addrbook/new_user.h"
#include "console/addrbook/picker.h"
#include "outside/linkspec/database_path.h"
#include "outside/linkspec/linkspec.h"
#include "platform/ado/ado.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/system/bare_guid.h"
#include "platform/system/installation.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/list.h"

namespace addrbook {
namespace {

enum { kExistsAlready = 1, kNotAdded = 20001, kNotListed = 20002 };

struct UserRow {
  std::u16string id, mail;
};

ui::ListSwitches<UserRow> UserSwitches() {
  return {.text = [](const UserRow& row, int) { return row.mail.empty() ? u"unresolved" : row.mail; },
          .key = [](const UserRow& row) { return row.id + u'\n' + row.mail; },
          .rules = {.order = ui::Order::kNoCase},
          .icon = [](const UserRow&) { return "user"; }};
}

class CUserpicker final : public Picker, ui::Dialog {
 public:
  explicit CUserpicker(DWORD flags) : Dialog(2000, OwnResources()), several_(flags & COrvelAddrBook::kSeveral) {
    On(ui::Event::kClicked, {kAdd}, [this] { Add(); });
    On(ui::Event::kDoubleClicked, {kFound}, [this] { several_ ? void(Add()) : OnOK(); });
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
  bool Add();
  void AddUser();
  bool Insert(const std::u16string& address);

  const bool several_;
  const logging::ComponentLog log_{"smtpaddressbook", "addrbook", 5242880};
  com::Ptr<IORVELDB> directory_;
  std::u16string database_path_;
  ui::List<UserRow> found_{*this, kFound, UserSwitches()}, chosen_{*this, kChosen, UserSwitches()};
};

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
  if (!users) {
    if (SUCCEEDED(result)) result = E_FAIL;
    const _com_error error(result, com::TakeDescription());
    log_.Error("Error finding users (0x%X)", result);
    ShowMessage(kNotListed, com::ReasonOf(error));
    return result;
  }
  std::vector<UserRow> rows;
  com::Ptr<IUserEntry> entry;
  for (ULONG fetched = 0; (result = users->Next(1, entry.Out(), &fetched)) == S_OK;) rows.push_back(RowOf(*entry));
  found_.AddAll(std::move(rows));
  if (FAILED(result)) {
    log_.Error("There was an error enumerating the found users (0x%X)", result);
    return result;
  }
  log_.Info("PolulateUserList Return SUCCESS");
  return S_OK;
}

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

bool CUserpicker::Add() {
  std::vector<UserRow> rows;
  for (const size_t position : found_.selection()) rows.push_back(found_.row(position));
  chosen_.AddAll(std::move(rows));
  return found_.selected_count() > 0;
}

void CUserpicker::OnOK() {
  if (!Add()) return;
  picked.clear();
  chosen_.ForEach([this](const UserRow& row) {
    if (!row.id.empty()) picked.push_back({.id = row.id, .display = row.mail, .account = row.mail});
  });
  EndDialog(ui::kOk);
}

void CUserpicker::AddUser() {
  CNewUserAddressDlg dialog;
  if (dialog.DoModal() != ui::kOk || !Insert(dialog.address)) return;
  if (const HRESULT result = PolulateUserList(); FAILED(result))
    log_.Error("Error populating user list after add (0x%X)", result);
  for (size_t i = 0; i < found_.size(); ++i) {
    if (EntryKey(found_.row(i).mail) == EntryKey(dialog.address)) return found_.Select(i);
  }
}

// Whether the list has the address afterwards.
bool CUserpicker::Insert(const std::u16string& address) {
  log_.Info("User database: %S", database_path_);
  const char* failure = "Error opening database for user addition (0x%X)";
  try {
    const com::Ptr<_Connection> connection = ado::OpenFile(text::ToUtf8(database_path_));
    failure = "Error adding user to database (0x%X)";
    ado::Transaction transaction(connection);
    const auto run = [&](const char16_t* statement, std::vector<com::Variant> values) {
      return ado::NewCommand(connection, statement)->Execute(values);
    };
    if (run(u"SELECT ID FROM usertable WHERE mail = ? COLLATE NOCASE", {com::Variant(address)})->Eof()) {
      const std::u16string id = text::ToLowerAscii(sys::BareGuidText(sys::NewGuid()));
      run(u"INSERT INTO usertable (ID, mail) VALUES (?, ?)", {com::Variant(id), com::Variant(address)});
      transaction.Commit();
      return true;
    }
  } catch (const _com_error& error) {
    log_.Error(failure, error.Error());
    ShowMessage(kNotAdded, com::ReasonOf(error));
    return false;
  }
  log_.Error("User %S already exists in the user database", address);
  ShowMessage(kExistsAlready, address);
  return true;
}

}  // namespace

std::unique_ptr<Picker> NewUserPicker(DWORD flags) {
  auto picker = std::make_unique<CUserpicker>(flags);
  return picker->Init() ? std::move(picker) : nullptr;
}

}  // namespace addrbook

// The page with the suite's own list of users, which lies in userlist.mdb. It writes only what was added and removed,
// since the address book adds users too.
#include <deque>
#include <set>

#include "common/wildcards/wildcards.h"
#include "console/common/address_dialogs.h"
#include "console/common/validation.h"
#include "console/framework/list_page.h"
#include "console/framework/page_conditions.h"
#include "platform/ado/open_file.h"
#include "platform/system/bare_guid.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadUserTable (0x%X)",
                                .save_failed = u"Error SaveUserTable (0x%X)"};

struct UserEntry {
  std::u16string Cell(int) const { return mail; }
  std::u16string Key() const { return EntryKey(mail); }
  bool operator==(const UserEntry&) const = default;

  std::u16string id, mail;
  size_t serial = 0;  // among all that the page has had
};

class CPageUserManager final : public ListPage {
 public:
  CPageUserManager() : ListPage(10040, kLogTexts) {
    BindRows(
        users_, {kList, kAdd, kEdit, kRemove}, [this](const UserEntry& before) { return AskForUser(before); },
        kListedAlready);
    AddBinding({.follow = [this] { Follow(); }});
  }

 private:
  enum { kList = 1059, kAdd = 1120, kRemove = 1121, kEdit = 1122, kListedAlready = 252 };

  struct Known {
    UserEntry user;
    bool is_stored;
  };

  void OpenUserDatabase() {
    database_ = ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), "userlist.mdb"));
    // Up to 64 MB: removing many users touches every page of both indexes again and again.
    database_->ExecuteNative("PRAGMA cache_size = -65536");
  }

  void Load() override {
    OpenUserDatabase();
    known_.clear();
    std::vector<UserEntry> rows = ReadUsers();
    const size_t count = rows.size();
    if (Take(std::move(rows)) < count) g_consoleSettings.Log(kError, u"Cannot add user (dupe)");
  }

  std::vector<UserEntry> ReadUsers() const {
    std::vector<UserEntry> rows;
    const com::Ptr<_Recordset> records = database_->Execute(u"SELECT ID, mail FROM usertable");
    for (; !records->Eof(); records->MoveNext()) {
      UserEntry user{records->Field(u"ID").Text(), records->Field(u"mail").Text()};
      if (!user.mail.empty()) rows.push_back(std::move(user));
    }
    return rows;
  }

  // Into a list that has not been changed since it agreed with the table. How many were new.
  size_t Take(std::vector<UserEntry> rows) {
    for (size_t i = 0; i < rows.size(); ++i) rows[i].serial = known_.size() + i;
    known_.resize(known_.size() + rows.size());
    const size_t added = users_.AddAll(std::move(rows));
    users_.ForEach([this](const UserEntry& user) { known_[user.serial] = {user, true}; });
    return added;
  }

  // Shows whom others have added and removed.
  void Follow() {
    if (modified() || users_.total() > kMostFollowed) return;
    std::vector<UserEntry> rows = ReadUsers();
    const auto name = [](const UserEntry& user) { return std::pair(user.id, user.mail); };
    std::set<std::pair<std::u16string, std::u16string>> present, listed;
    for (const UserEntry& user : rows) present.insert(name(user));
    users_.RemoveIf([&](const UserEntry& user) { return !present.contains(name(user)); });
    users_.ForEach([&](const UserEntry& user) { listed.insert(name(user)); });
    std::erase_if(rows, [&](const UserEntry& user) { return listed.contains(name(user)); });
    Take(std::move(rows));
  }

  // One with another address keeps his id, by which other settings name him. Save adds him in place of the one before.
  std::optional<UserEntry> AskForUser(const UserEntry& before) {
    const std::optional<std::u16string> address = AskForAddress(before.mail);
    if (!address || *address == before.mail) return std::nullopt;
    const std::u16string id = before.id.empty() ? text::ToLowerAscii(sys::BareGuidText(sys::NewGuid())) : before.id;
    return known_.emplace_back(UserEntry{id, *address, known_.size()}, false).user;
  }

  void Save() override {
    std::vector<bool> is_listed(known_.size());
    users_.ForEach([&](const UserEntry& user) { is_listed[user.serial] = true; });

    ado::Transaction transaction(database_);
    const auto remove = ado::NewCommand(database_, u"DELETE FROM usertable WHERE mail = ? COLLATE NOCASE");
    const auto find = ado::NewCommand(database_, u"SELECT ID FROM usertable WHERE mail = ? COLLATE NOCASE");
    const auto insert = ado::NewCommand(database_, u"INSERT INTO usertable (ID, mail) VALUES (?, ?)");
    for (size_t serial = 0; serial < known_.size(); ++serial) {
      const auto& [user, is_stored] = known_[serial];
      if (is_stored == is_listed[serial]) continue;
      const com::Variant mail(user.mail);
      if (is_stored)
        remove->Execute({mail});
      else if (find->Execute({mail})->Eof())
        insert->Execute({com::Variant(user.id), mail});
    }
    transaction.Commit();
    for (size_t serial = 0; serial < known_.size(); ++serial) known_[serial].is_stored = is_listed[serial];
  }

  com::Ptr<_Connection> database_;
  std::deque<Known> known_;  // by serial
  ui::List<UserEntry> users_{
      *this,
      kList,
      {.text = &UserEntry::Cell,
       .key = &UserEntry::Key,
       .rules = {
           .order = ui::Order::kLanguage, .new_row = ui::Place::kInOrder, .before_click = ui::Direction::kDescending}}};
};

const PagePlace kPlace(SheetId::kGeneralSettings, 4, MakePageIf<CPageUserManager, HasOwnUserList>);

}  // namespace
}  // namespace console

// The page with the suite's own list of users, which lies in userlist.mdb. The address book adds users too.
#include "common/wildcards/wildcards.h"
#include "console/common/address_dialogs.h"
#include "console/common/unlisted_users.h"
#include "console/framework/list_page.h"
#include "console/framework/page_conditions.h"
#include "listrouting/list_folder.h"
#include "platform/ado/open_file.h"
#include "platform/system/bare_guid.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadUserTable (0x%X)",
                                .save_failed = u"Error SaveUserTable (0x%X)"};

struct UserEntry {
  static std::optional<UserEntry> Read(_Recordset& record) {
    const UserEntry user = {record.Field(u"ID").Text(), record.Field(u"mail").Text()};
    return user.mail.empty() ? std::nullopt : std::optional(user);
  }
  // The table gives an identifier to whoever has none.
  Values Write() const { return {id.empty() ? com::Variant() : com::Variant(id), com::Variant(mail)}; }
  std::u16string Cell(int) const { return mail; }
  std::u16string Key() const { return EntryKey(mail); }
  bool operator==(const UserEntry&) const = default;

  std::u16string id, mail;
};

class CPageUserManager final : public ListPage {
 public:
  CPageUserManager() : ListPage(10040, kLogTexts) {
    BindList(users_, {.rows = {.table = u"usertable",
                               .columns = {u"ID", u"mail"},
                               .database = [this] { return OpenUserDatabase(); },
                               .is_unordered = true},
                      .read = UserEntry::Read,
                      .write = &UserEntry::Write,
                      .duplicate_log = u"Cannot add user (dupe)"});
    BindRows(
        users_, {kList, kAdd, kEdit, kRemove}, [this](const UserEntry& before) { return AskForUsers(before); },
        kListedAlready);
  }

 private:
  enum {
    kList = 1059,
    kAdd = 1120,
    kRemove = 1121,
    kEdit = 1122,
    kListedAlready = 252,
    kMailingList = 23201,
    kNotRead = 20003
  };

  bool BeforeSave() override {
    std::vector<std::u16string> users;
    users_.ForEach([&](const UserEntry& user) { users.push_back(user.mail); });
    return users.empty() || AgreesToFirstUsers(users);
  }

  com::Ptr<_Connection> OpenUserDatabase() {
    if (!database_) {
      database_ = ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), "userlist.mdb"));
      // Up to 64 MB: removing many users touches every page of both indexes again and again.
      database_->ExecuteNative("PRAGMA cache_size = -65536");
    }
    return database_;
  }

  static bool IsListAddress(const std::u16string& mail) {
    const std::u16string query = text::Format(u"SELECT address FROM (%s) WHERE address = ?", listroute::kAddressQuery);
    return !ExecuteConfig(query, {com::Variant(mail)})->Eof();
  }

  // One with another address keeps his identifier, by which other settings name him.
  std::vector<UserEntry> AskForUsers(const UserEntry& before) {
    std::vector<UserEntry> users;
    std::vector<std::u16string> addresses = AskForAddresses(before.mail);
    std::ranges::stable_partition(addresses,
                                  [&](const std::u16string& each) { return EntryKey(each) == EntryKey(before.mail); });
    const auto look_up = [&] {
      for (const std::u16string& address : addresses) {
        if (address != before.mail && IsListAddress(address)) ui::Warn(kMailingList, address);
        const bool is_new = before.mail.empty() || !users.empty();
        users.push_back({is_new ? IdOfNewUser(address) : before.id, address});
      }
    };
    return Attempt(u"Error looking up a user (0x%X)", kNotRead, look_up) ? users : std::vector<UserEntry>();
  }

  // One who was removed here is the same again, unless his identifier has gone on to another address. The table itself
  // knows those who have left it.
  std::u16string IdOfNewUser(const std::u16string& mail) {
    const auto find = ado::NewCommand(OpenUserDatabase(), u"SELECT ID FROM usertable WHERE mail = ? COLLATE NOCASE");
    const com::Ptr<_Recordset> found = find->Execute({com::Variant(mail)});
    const std::u16string id = found->Eof() ? u"" : found->Field(u"ID").Text();
    bool has_moved = false;
    users_.ForEach([&](const UserEntry& user) { has_moved |= !id.empty() && user.id == id; });
    return has_moved ? text::ToLowerAscii(sys::BareGuidText(sys::NewGuid())) : id;
  }

  com::Ptr<_Connection> database_;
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

// The page of the robot that takes commands by mail: its address, its password, and who may use it.
#include "common/passwords/passwords.h"
#include "console/common/user_picker.h"
#include "console/common/validation.h"
#include "console/framework/list_page.h"

namespace console {
namespace {

// Ties the controls of one page to a settings row in dirrobot_config and its list to the rows of
// dirrobot_users. The constructor declares these bindings; UpdateControls and Validate then work
// from the controls and has_password_. That flag is set when the password column is shown, and
// decides both the hint and whether an empty edit is acceptable. A user goes from the picker to
// the list to the table under a stored name, while the list shows another text for it.
constexpr LogTexts kLogTexts = {.load_failed = u"CPageRCommands: Error Settings (0x%X)",
                                .save_failed = u"CPageRCommands: Error saving settings (0x%X)"};

struct RobotUserItem {
  static std::optional<RobotUserItem> Read(_Recordset& record) {
    // A row without a name yields no item. Otherwise the stored name doubles as the shown text
    // until LookUp replaces it.
    const std::u16string name = record.Field(u"username").Text();
    return name.empty() ? std::nullopt : std::optional(RobotUserItem{name, name});
  }
  Values Write() const {
    // The values follow the column order given to BindList. Read does not keep the four
    // permissions, so a row that held 0 in one of them is written with 1.
    const com::Variant allowed(LONG(1));
    return {com::Variant(name), allowed, allowed, allowed, allowed};
  }
  std::u16string Cell(int) const { return shown; }
  void LookUp() { shown = ShownNameOf(name); }
  // Only the stored name counts; a new shown text does not make the item a different one.
  bool operator==(const RobotUserItem& other) const { return name == other.name; }

  std::u16string name, shown;
};

class CPageRCommands final : public ListPage {
 public:
  CPageRCommands() : ListPage(10047, kLogTexts) {
    Bind(u"SELECT * FROM dirrobot_config",
         {column::TickAtOne(kEnable, u"enable"), column::Trimmed(kAddress, u"robotaddress"),
          column::TickAtOne(kNeedsPassword, u"pwdenabled"), PasswordColumn(), SecurityLevelColumn()});
    BindList(users_, {.rows = {u"dirrobot_users",
                               {u"username", u"blist_allowed", u"spam_allowed", u"keyword_allowed", u"wlist_Allowed"}},
                      .read = RobotUserItem::Read,
                      .write = &RobotUserItem::Write,
                      .look_up = &RobotUserItem::LookUp});
    BindRemove(kList, kRemove);
    OnClick(kAdd, [this] { OnAdd(); });
  }

 private:
  enum { kEnable = 1092, kSettings = 4011, kAddress = 1182, kNeedsPassword = 1105, kPassword = 1006 };
  enum { kOnlyListed = 1001, kUsers = 1097, kList = 1008, kAdd = 1120, kRemove = 1121 };
  enum { kNoAddress = 314, kNoPassword = 366, kPasswordStored = 23240 };

  // The edit is only for a new password; while it is empty, the stored one stays.
  Column PasswordColumn() {
    return {u"passwd",
            [this](Dialog&, ado::Field& field) {
              // Only the fact that a password is stored is kept, never its text.
              has_password_ = !field.Text().empty();
              Edit(kPassword).SetText(u"");
            },
            [this](Dialog&, ado::Field& stored) {
              // With an empty edit the stored text itself goes through StoredForm, so that
              // function must accept its own earlier result.
              const std::u16string& typed = Edit(kPassword).text();
              return com::Variant(passwords::StoredForm(typed.empty() ? stored.Text() : typed));
            }};
  }

  static Column SecurityLevelColumn() {
    Column level = column::Tick(kOnlyListed, u"securitylevel");
    // Any level above 0 ticks the box, so 5 looks the same as 1.
    level.show = [](Dialog& page, ado::Field& field) { page.Button(kOnlyListed).SetChecked(field.Number(0) > 0); };
    return level;
  }

  void UpdateControls() override {
    Item(kSettings).Enable(Button(kEnable).checked());
    Item(kUsers).Enable(Button(kOnlyListed).checked());
    Edit(kPassword).Enable(Button(kNeedsPassword).checked());
    Edit(kPassword).SetHint(has_password_ ? ui::Text(kPasswordStored) : u"");
  }

  bool Validate() override {
    // While the robot is off, an incomplete address or password does not block saving.
    if (!Button(kEnable).checked()) return true;
    if (!IsValidEmailAddressW(Edit(kAddress).text())) return Refuse(kNoAddress, kAddress);
    // Refuse is reached only if a password is needed, none is stored and none is typed.
    return !Button(kNeedsPassword).checked() || has_password_ || !Edit(kPassword).text().empty() ||
           Refuse(kNoPassword, kPassword);
  }

  void OnAdd() {
    const std::optional<PickedUser> user =
        PickUser(COrvelAddrBook::kUsers | COrvelAddrBook::kGroups, u"CPageRCommands: Error initializing address book");
    if (user) AddRowUnlessShown(users_, user->shown, {user->id, user->shown});
  }

  bool has_password_ = false;
  ui::List<RobotUserItem> users_{
      *this,
      kList,
      {.text = &RobotUserItem::Cell, .key = &RobotUserItem::name, .rules = {.order = ui::Order::kLanguage}}};
};

const PagePlace kPlace(SheetId::kAntiSpamSettings, 3, MakePage<CPageRCommands>);

}  // namespace
}  // namespace console

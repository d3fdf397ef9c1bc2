// The pages that switch the check for new senders on, and name the recipients to whom strangers may write.
#include "common/wildcards/wildcards.h"
#include "console/common/address_dialogs.h"
#include "console/common/whitelists_status.h"
#include "console/framework/list_page.h"
#include "platform/text/compare.h"

namespace console {
namespace {

// Both pages bind a column of this one row: the first the switch itself, the second the switch for
// the exceptions.
constexpr char16_t kSwitches[] = u"SELECT * FROM edt";

constexpr LogTexts kSwitchLog = {
    .load_failed = u"CPageGreyList::OnInitDialog() - Error LoadSettings CPageGreyList (0x%X)",
    .save_failed = u"CPageGreyList::OnApply() - Error SaveSettings CPageGreyList (0x%X)",
    .loading = u"CPageGreyList::LoadSettings() >>",
    .loaded = u"CPageGreyList::LoadSettings() <<",
    .saving = u"CPageGreyList::SaveSettings() >>",
    .saved = u"CPageGreyList::SaveSettings() <<"};

class CPageGreyList final : public ConfigPage {
 public:
  CPageGreyList() : ConfigPage(1127, kSwitchLog) { Bind(kSwitches, {column::TickAtOne(kOn, u"firstsender")}); }

 private:
  enum { kOn = 1229, kNoWhitelist = 1230 };

  // The sheet of the whitelists may be open beside this one.
  void OnSetActive() override {
    // The whitelists are looked up again each time the page comes to the front, so a whitelist
    // switched on meanwhile enables the switch without reopening the sheet.
    if (ready()) UpdateControls();
  }

  // Asks the database anew on each call through a fresh checker and keeps nothing. The switch and
  // the notice are opposites: exactly one of them is enabled or shown. A tick stays as it is when
  // the switch is disabled.
  void UpdateControls() override {
    CWhitelistsStatusChecker whitelists;
    whitelists.Refresh(g_spConfigConnection);
    Button(kOn).Enable(whitelists.switches().AnyWhitelist());
    Item(kNoWhitelist).Show(!whitelists.switches().AnyWhitelist());
  }
};

constexpr LogTexts kExceptionsLog = {
    .load_failed = u"CPageGreyListExceptions::OnInitDialog() - Error LoadSettings CPageGreyListExceptions(0x%X)",
    .save_failed = u"CPageGreyListExceptions::OnApply() - Error SaveSettings CPageGreyListExceptions (0x%X)",
    .loading = u"CPageGreyListExceptions::LoadSettings() >>",
    .loaded = u"CPageGreyListExceptions::LoadSettings() <<",
    .saving = u"CPageGreyListExceptions::SaveSettings() >>",
    .saved = u"CPageGreyListExceptions::SaveSettings() <<"};

struct ExceptionItemData {
  static std::optional<ExceptionItemData> Read(_Recordset& record) {
    // Number(0) makes a missing id 0. A row without an address is dropped, which also keeps the
    // empty entry free as the sign of a new row in the edit callback below.
    ExceptionItemData row{record.Field(u"id").Number(0), record.Field(u"entry").Text()};
    return row.entry.empty() ? std::nullopt : std::optional(std::move(row));
  }
  // The order must be that of the columns given to BindList: id, then entry.
  Values Write() const { return {com::Variant(id), com::Variant(entry)}; }
  std::u16string Cell(int) const { return entry; }
  // The id is not part of the key, so the same address counts as a duplicate whatever its id.
  std::u16string Key() const { return EntryKey(entry); }
  bool operator==(const ExceptionItemData&) const = default;

  LONG id;
  std::u16string entry;
};

class CPageGreyListExceptions final : public ListPage {
 public:
  CPageGreyListExceptions() : ListPage(1130, kExceptionsLog) {
    Bind(kSwitches, {column::TickAtOne(kOn, u"firstsender_mimeexceptions")});
    BindList(recipients_, {.rows = {u"firstsender_mimeexceptionlist", {u"id", u"entry"}},
                           .read = ExceptionItemData::Read,
                           .write = &ExceptionItemData::Write});
    // Serves both adding and editing. An empty entry in `before` means a new row, which gets the
    // next id; an edited row keeps its own. Nothing is returned when the address dialog is
    // cancelled, and the list then stays as it is.
    BindRows(recipients_, {kList, kAdd, kEdit, kRemove}, [this](const ExceptionItemData& before) {
      const std::optional<std::u16string> address = AskForAddress(before.entry);
      const LONG id = before.entry.empty() ? GetLargestId() + 1 : before.id;
      return address ? std::optional(ExceptionItemData{id, *address}) : std::nullopt;
    });
  }

 private:
  enum { kAdd = 1090, kOn = 1247, kListAndButtons = 1248, kRemove = 1249, kList = 1250, kEdit = 1251 };
  enum { kNobodyListed = 22310 };

  void Load() override { recipients_.Sort({0, ui::Direction::kAscending}); }
  void UpdateControls() override { Item(kListAndButtons).Enable(Button(kOn).checked()); }
  // An empty list is accepted while the switch is off. With the switch on it is refused, and the
  // user is pointed to the Add button.
  bool Validate() override { return !Button(kOn).checked() || recipients_.total() > 0 || Refuse(kNobodyListed, kAdd); }

  // Of the table and of the rows that are not saved yet.
  LONG GetLargestId() const {
    // MAX over an empty table is NULL, which reads as 1 here, so the first id given out is 2. With
    // 5 and 9 stored and 9 removed but not saved, the table still answers 9 and the next id is 10.
    LONG largest = Open(u"SELECT MAX(id) AS maxid FROM firstsender_mimeexceptionlist")->Field(u"maxid").Number(1);
    // Two rows added before one save would get the same id without this, since the table does not
    // know the first of them yet.
    recipients_.ForEach([&](const ExceptionItemData& row) { largest = std::max(largest, row.id); });
    return largest;
  }

  ui::List<ExceptionItemData> recipients_{
      *this, kList, {.text = &ExceptionItemData::Cell, .key = &ExceptionItemData::Key}};
};

// The places 1 and 2 on the same sheet, so a user can move between the two pages without closing
// it.
const PagePlace kSwitchPlace(SheetId::kNewSenders, 1, MakePage<CPageGreyList>);
const PagePlace kExceptionsPlace(SheetId::kNewSenders, 2, MakePage<CPageGreyListExceptions>);

}  // namespace
}  // namespace console

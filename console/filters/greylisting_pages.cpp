// The pages of greylisting: its switch, and who is never delayed.
#include "console/common/address_dialogs.h"
#include "console/common/host_dialogs.h"
#include "console/common/hyper_link.h"
#include "console/framework/list_page.h"

namespace console {
namespace {

constexpr LogTexts kGeneralLog = {.load_failed = u"CPageGreylistingGeneral::LoadSettings() failed (0x%X)",
                                  .save_failed = u"CPageGreylistingGeneral::SaveSettings() failed (0x%X)",
                                  .loading = u"CPageGreylistingGeneral::LoadSettings() >>",
                                  .loaded = u"CPageGreylistingGeneral::LoadSettings() <<",
                                  .saving = u"CPageGreylistingGeneral::SaveSettings() >>",
                                  .saved = u"CPageGreylistingGeneral::SaveSettings() <<"};
constexpr LogTexts kEmailLog = {
    .load_failed = u"CPageGreylistingEmailExclusions Error opening email greylist list (0x%X)",
    .save_failed = u"CPageGreylistingEmailExclusions Error saving greylist list (0x%X)"};
constexpr LogTexts kIPLog = {.load_failed = u"CPageGreylistingIPExclusion Error opening IP greylist list (0x%X)",
                             .save_failed = u"CPageGreylistingIPExclusion Error saving IP greylist list (0x%X)"};

// Stores one tick in edt. is_behind_others_ is read in LookAround and used at each click on the
// tick box, so the click needs no query.
class CPageGreylistingGeneral final : public ConfigPage {
 public:
  CPageGreylistingGeneral() : ConfigPage(1254, kGeneralLog) {
    Bind(u"SELECT * FROM edt", {column::TickAtOne(kEnable, u"greylist")});
    OnClick(kEnable, [this] { CheckPerimeterServer(); });
  }

 private:
  enum { kEnable = 1502 };

  void LookAround() override {
    is_behind_others_ = Open(u"SELECT * FROM edt")->Field(u"notperimetersmtp").Number(0) == 1;
  }

  // Only informs: the dialog's result is dropped and the tick stays as clicked. Nothing opens when
  // the box ends up unticked.
  void CheckPerimeterServer() {
    if (is_behind_others_ && Button(kEnable).checked()) CLinkInfoDlg().DoModal();
  }

  bool is_behind_others_ = false;
};

// One row of GREYLISTING_EXCLUSIONS. A kind of 0 is an IP address and 2 a recipient; any other
// number is treated as a sender, so a row with Type 1 reads as mail from the address and gets the
// mail-from icon.
struct ExclusionEntry {
  enum : LONG { kIP = 0, kRecipient = 2 };
  enum { kMailToIt = 22610, kMailFromIt = 22611 };

  // A row without text yields nullopt, so a stored row never becomes an entry with an empty text.
  static std::optional<ExclusionEntry> Read(_Recordset& record) {
    ExclusionEntry entry{record.Field(u"String").Text(), record.Field(u"Type").Number()};
    return entry.text.empty() ? std::nullopt : std::optional(std::move(entry));
  }
  Values Write() const { return {com::Variant(text), com::Variant(kind)}; }
  std::u16string Cell(int column) const {
    return column == 0 ? text : ui::Text(kind == kRecipient ? kMailToIt : kMailFromIt);
  }
  // Covers the kind as well as the text, since one address can be excluded both as recipient and
  // as sender.
  std::u16string Key() const { return SignatureOf(Write()); }
  std::string Icon() const { return kind == kIP ? "network" : kind == kRecipient ? "mail-to" : "mail-from"; }
  bool operator==(const ExclusionEntry&) const = default;

  std::u16string text;
  LONG kind;
};

// The two lists share one table.
class ExclusionsPage : public ListPage {
 protected:
  // What sets the two pages apart. own_rows is the SQL condition that picks a page's share of the
  // common table: Type <> 0 and Type = 0 exclude each other, so neither page reads the other's
  // rows. An entry that AskForEntry returns must meet its page's condition, or it would belong to
  // the other page once saved.
  struct Layout {
    int dialog;
    RowControls controls;
    int whitelist_too;
    const char16_t* whitelist_column;
    const char16_t* own_rows;
  };

  ExclusionsPage(const Layout& layout, const LogTexts& log_texts)
      : ListPage(layout.dialog, log_texts),
        entries_(*this, layout.controls.list,
                 {.text = &ExclusionEntry::Cell,
                  .key = &ExclusionEntry::Key,
                  .rules = {.sorting = ui::Sorting::kFirstColumn},
                  .icon = &ExclusionEntry::Icon}) {
    Bind(u"SELECT * FROM GREYLISTING", {column::Tick(layout.whitelist_too, layout.whitelist_column)});
    BindList(
        entries_,
        {.rows = {.table = u"GREYLISTING_EXCLUSIONS", .columns = {u"String", u"Type"}, .condition = layout.own_rows},
         .read = ExclusionEntry::Read,
         .write = &ExclusionEntry::Write});
    OnKey(layout.controls.list, ui::KeyCode::kDelete, [this] {
      if (entries_.selected_count() == 0) ui::Inform(kNothingSelected);
    });
    // The call goes through a lambda because AskForEntry is pure virtual here: it can be reached
    // only once the derived page is constructed, not from within this constructor.
    BindRows(entries_, layout.controls, [this](const ExclusionEntry& before) { return AskForEntry(before); });
  }

 private:
  enum { kNothingSelected = 397 };

  // nullopt means that the dialog was not closed with OK.
  virtual std::optional<ExclusionEntry> AskForEntry(const ExclusionEntry& before) = 0;

  ui::List<ExclusionEntry> entries_;
};

class CPageGreylistingEmailExclusions final : public ExclusionsPage {
 public:
  // The row controls are given as list, add, edit, remove, so 1507 edits and 1506 removes.
  CPageGreylistingEmailExclusions()
      : ExclusionsPage({1255, {1504, 1505, 1507, 1506}, 1511, u"UseEmailWhitelist", u"Type <> 0"}, kEmailLog) {}

 private:
  std::optional<ExclusionEntry> AskForEntry(const ExclusionEntry& before) override {
    CGreylistingExclusionDlg dialog;
    dialog.address = before.text;
    // A new entry, known by its empty text, starts as a recipient instead of taking the kind of
    // the empty one; 0 would not belong on this page.
    dialog.SetEntryType(before.text.empty() ? ExclusionEntry::kRecipient : before.kind);
    if (dialog.DoModal() != ui::kOk) return std::nullopt;
    return ExclusionEntry{dialog.address, dialog.GetEntryType()};
  }
};

class CPageGreylistingIPExclusion final : public ExclusionsPage {
 public:
  CPageGreylistingIPExclusion()
      : ExclusionsPage({1259, {1003, 1005, 1007, 1006}, 1512, u"UseIPAllow", u"Type = 0"}, kIPLog) {}

 private:
  std::optional<ExclusionEntry> AskForEntry(const ExclusionEntry& before) override {
    CIPEntryDlg dialog;
    dialog.address = before.text;
    if (dialog.DoModal() != ui::kOk) return std::nullopt;
    // The kind is fixed at 0 so that the row meets this page's condition, Type = 0.
    return ExclusionEntry{dialog.address, ExclusionEntry::kIP};
  }
};

const PagePlace kGeneralPlace(SheetId::kGreylisting, 1, MakePage<CPageGreylistingGeneral>);
const PagePlace kEmailPlace(SheetId::kGreylisting, 2, MakePage<CPageGreylistingEmailExclusions>);
const PagePlace kIPPlace(SheetId::kGreylisting, 3, MakePage<CPageGreylistingIPExclusion>);

}  // namespace
}  // namespace console

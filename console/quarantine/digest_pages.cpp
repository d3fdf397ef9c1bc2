// The two pages that say when a digest is sent and what it shows: the administrator's, and that of the users.
#include "console/framework/config_page.h"
#include "outside/attendant/digest_settings.h"

namespace console {
namespace {

using attendant::DigestFrequency;
using Items = std::vector<ui::ComboControl::Item>;

// What tells the two pages apart: the dialog and the columns of the digest table. `list` is null
// where the page has no such box, and no column is bound for it then.
struct DigestValues {
  int dialog;
  const char16_t *enabled, *when, *day, *time, *counts, *distribution, *list, *format;
  LogTexts log_texts;
};

// clang-format off
constexpr DigestValues kAdministrator = {
    1183, u"admin_enabled", u"admin_when", u"admin_day", u"admin_time", u"admin_counts", u"admin_distribution",
    nullptr, u"admin_format",
    {.load_failed = u"CSpamDigestAdmin::LoadSettings() - Error getting settings (0x%X) %s",
     .save_failed = u"CSpamDigestAdmin::SaveSettings() - Error saving settings (0x%X) %s",
     .loading = u"CSpamDigestAdmin::LoadSettings() >>", .loaded = u"CSpamDigestAdmin::LoadSettings() <<",
     .saving = u"CSpamDigestAdmin::SaveSettings() >>", .saved = u"CSpamDigestAdmin::SaveSettings() <<"}};
constexpr DigestValues kUsers = {
    1188, u"recips_enabled", u"recips_when", u"recips_day", u"recips_time", u"recips_counts", u"recips_distribution",
    u"recips_list", u"recips_format",
    {.load_failed = u"CSpamDigestRecip::LoadSettings() - Error getting settings (0x%X) %s",
     .save_failed = u"CSpamDigestRecip::SaveSettings() - Error saving settings (0x%X) %s",
     .loading = u"CSpamDigestRecip::LoadSettings() >>", .loaded = u"CSpamDigestRecip::LoadSettings() <<",
     .saving = u"CSpamDigestRecip::SaveSettings() >>", .saved = u"CSpamDigestRecip::SaveSettings() <<"}};
// clang-format on

Items CountedFromOne(std::span<const std::u16string_view> texts) {
  // An item's value is its place counted from one, so three texts get 1, 2 and 3.
  Items items;
  for (const std::u16string_view text : texts) items.push_back({std::u16string(text), int(items.size()) + 1});
  return items;
}

Items Numbers(int first, int last, const char16_t* format) {
  Items items;
  for (int number = first; number <= last; ++number) items.push_back({text::Format(format, number), number});
  return items;
}

// Any frequency but weekly and monthly gives no items, and that emptiness is what disables the
// day's box later.
Items DaysOf(DigestFrequency frequency) {
  if (frequency == DigestFrequency::kWeekly) return CountedFromOne(attendant::kDigestWeekdays);
  return frequency == DigestFrequency::kMonthly ? Numbers(1, attendant::kLastDigestDayOfMonth, u"%d") : Items();
}

// A combo box whose items are made just before its column is shown.
Column ChoiceOf(int combo, const char16_t* name, std::function<Items()> items) {
  Column column = column::Choice(combo, name);
  // The capture copies the old function before the assignment replaces it, so the new one can call
  // it. The items go in first, so that the stored value finds its item.
  column.show = [=, show = column.show](ui::Dialog& page, ado::Field& field) {
    page.Combo(combo).SetItems(items());
    show(page, field);
  };
  return column;
}

class DigestPage : public ConfigPage {
 protected:
  enum { kOn = 1263, kWhen = 1438, kContent = 1439, kFrequency = 1440, kDay = 1441, kTime = 1442, kFormat = 1447 };
  enum { kCounts = 1445, kDistribution = 1450, kSpamList = 1449 };

  explicit DigestPage(const DigestValues& values) : ConfigPage(values.dialog, values.log_texts) {
    Column day = ChoiceOf(kDay, values.day, [this] { return Days(); });
    // A frequency without days leaves the box without a value, and 0 is stored then.
    day.value = [](Dialog& page, ado::Field&) { return com::Variant(LONG(page.Combo(kDay).value().value_or(0))); };
    // The days follow it, also when another console has changed it and not the day.
    Column frequency = column::Choice(kFrequency, values.when);
    // The day is read before the items are replaced and selected again afterwards. If weekly
    // becomes monthly in the table while the day stays 5, the list grows and 5 remains chosen.
    frequency.show = [this, show = frequency.show](Dialog& page, ado::Field& field) {
      show(page, field);
      const std::optional<int> day = Combo(kDay).value();
      Combo(kDay).SetItems(Days());
      if (day) Combo(kDay).SelectValue(*day);
    };
    // The frequency stands before the day, whose items are made from what the frequency's box
    // holds.
    std::vector<Column> columns = {
        column::TickAtOne(kOn, values.enabled),
        frequency,
        day,
        ChoiceOf(kTime, values.time, [] { return Numbers(0, attendant::kDigestHours - 1, u"%02d:00"); }),
        column::TickAtOne(kCounts, values.counts),
        column::TickAtOne(kDistribution, values.distribution),
        ChoiceOf(kFormat, values.format, [] { return CountedFromOne(attendant::kDigestFormats); })};
    if (values.list) columns.push_back(column::TickAtOne(kSpamList, values.list));
    Bind(u"SELECT * FROM digest", std::move(columns));
    On(ui::Event::kSelectionChanged, {kFrequency}, [this] { FillDayList(); });
  }

  // A box without days is disabled even when the digest is on, which also exempts it from the
  // demand for a value in Validate.
  void UpdateControls() override {
    Enable({kWhen, kContent}, Button(kOn).checked());
    Combo(kDay).Enable(!Combo(kDay).items().empty());
  }

 private:
  enum { kNoContent = 646, kNotChosen = 24120 };

  // Without a chosen frequency 0 is passed, which is neither weekly nor monthly, and the list of
  // days is empty.
  Items Days() const { return DaysOf(DigestFrequency(Combo(kFrequency).value().value_or(0))); }

  // A newly chosen frequency begins at its first day, since the same number means something else
  // in each: 5 is a weekday in one and a date in the other. The controls are updated because the
  // list may have become empty or stopped being so.
  void FillDayList() {
    Combo(kDay).SetItems(Days());
    Combo(kDay).Select(0);
    UpdateControls();
  }

  bool HasContent() const {
    // The last box is asked for first, as only a page with a `list` column needs to have it.
    return Button(kCounts).checked() || Button(kDistribution).checked() ||
           (Has(kSpamList) && Button(kSpamList).checked());
  }

  // Disabled boxes are passed over, so a digest that is off can be applied with gaps. A stored
  // value without an item, such as hour 24, leaves its box without a choice and is refused while
  // the digest is on.
  bool Validate() override {
    for (const int combo : {kFrequency, kDay, kTime, kFormat})
      if (Combo(combo).enabled() && !Combo(combo).value()) return Refuse(kNotChosen, combo);
    return !Button(kOn).checked() || HasContent() || Refuse(kNoContent, kCounts);
  }
};

// Adds a note to the common page, shown while the digest is switched on and the administrator has
// no address.
class CSpamDigestAdmin final : public DigestPage {
 public:
  CSpamDigestAdmin() : DigestPage(kAdministrator) {}

 private:
  enum { kNoAddress = 1460 };

  void LookAround() override {
    const com::Ptr<_Recordset> row = Open(u"SELECT Object_ID FROM administrator");
    // A missing row and an empty Object_ID both count as no address; Eof is asked first because
    // without a row there is no field to read.
    has_address_ = !row->Eof() && !row->Field(u"Object_ID").Text().empty();
  }
  void UpdateControls() override {
    DigestPage::UpdateControls();
    Item(kNoAddress).Show(Button(kOn).checked() && !has_address_);
  }

  bool has_address_ = false;
};

class CSpamDigestRecip final : public DigestPage {
 public:
  CSpamDigestRecip() : DigestPage(kUsers) {}
};

const PagePlace kAdministratorPlace(SheetId::kDigest, 1, MakePage<CSpamDigestAdmin>);
const PagePlace kUsersPlace(SheetId::kDigest, 2, MakePage<CSpamDigestRecip>);

}  // namespace
}  // namespace console

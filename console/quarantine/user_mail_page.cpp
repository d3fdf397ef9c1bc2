// The page that says whether, and in which hours, another program is to mail users about their quarantined mail.
#include "console/framework/config_page.h"

namespace console {
namespace {

using Hours = ui::WeekControl::Hours;
constexpr size_t kHoursOfDay = ui::WeekControl::kHours;

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading user quarantine general settings (0x%X) %s",
                                .save_failed = u"Error saving user quarantine settings (0x%X) %s",
                                .loading = u"CPageQuarantineUser::LoadSettings() >>",
                                .loaded = u"CPageQuarantineUser::LoadSettings() <<",
                                .saving = u"CPageQuarantineUser::SaveSettings() >>",
                                .saved = u"CPageQuarantineUser::SaveSettings() <<"};

// The position in this array is also the day number used for the bits in Hours, with Monday as 0.
// Changing the order would tie columns to the hours of other days.
constexpr const char16_t* kDayColumns[] = {u"UserQuarSchedMon", u"UserQuarSchedTue", u"UserQuarSchedWed",
                                           u"UserQuarSchedThu", u"UserQuarSchedFri", u"UserQuarSchedSat",
                                           u"UserQuarSchedSun"};

// A "1" or a "0" for each hour. The hours before a wrong character count.
bool ParseDaySchedule(std::u16string_view text, size_t day, Hours* hours) {
  // A text of the wrong length is turned down before any hour is touched, so the day keeps what it
  // had.
  if (text.size() != kHoursOfDay) return false;
  for (size_t hour = 0; hour < kHoursOfDay; ++hour) {
    if (text[hour] != '0' && text[hour] != '1') return false;
    // Each day takes kHoursOfDay bits in a row. With 24 hours in a day, hour 5 of Tuesday (day 1)
    // is bit 29.
    hours->set(day * kHoursOfDay + hour, text[hour] == '1');
  }
  return true;
}

// The reverse of ParseDaySchedule: it writes one character per hour, so its result passes the
// length check there.
std::u16string FormatDaySchedule(const Hours& hours, size_t day) {
  std::u16string text;
  for (size_t hour = 0; hour < kHoursOfDay; ++hour) text += hours[day * kHoursOfDay + hour] ? u'1' : u'0';
  return text;
}

// It ends with OK only when it has changed the hours.
class CUserQuarScheduleDlg final : public ui::Dialog {
 public:
  // Keeps a reference to the caller's hours and changes them in place, so they must outlive the
  // dialog.
  explicit CUserQuarScheduleDlg(Hours* hours) : Dialog(1253), hours_(*hours) {}

 private:
  enum { kGrid = 1503 };

  void OnInitDialog() override { Week(kGrid).SetHours(hours_); }
  void OnOK() override {
    // exchange stores the grid's hours and hands back the former ones for comparison. Closing with
    // OK but no change ends as a cancel, which spares the page from being marked as changed.
    const Hours before = std::exchange(hours_, Week(kGrid).hours());
    EndDialog(hours_ == before ? ui::kCancel : ui::kOk);
  }

  Hours& hours_;
};

class CPageQuarantineUser final : public ConfigPage {
 public:
  CPageQuarantineUser() : ConfigPage(1248, kLogTexts) {
    std::vector<Column> columns = {column::Tick(kOn, u"UserQuarEnabled"), column::Tick(kPreview, u"UserQuarPreview")};
    for (size_t day = 0; day < std::size(kDayColumns); ++day) columns.push_back(DayColumn(day));
    Bind(u"SELECT * FROM Quarantine", std::move(columns));
    OnClick(kSchedule, [this] {
      if (CUserQuarScheduleDlg(&hours_).DoModal() == ui::kOk) Changed();
    });
  }

 private:
  enum { kOn = 1493, kPreview = 1494, kSchedule = 1501, kSummary = 1502 };
  enum { kEveryHour = 24110, kSomeHours = 24111 };

  Column DayColumn(size_t day) {
    // The lambdas are called after this method has returned, so day is captured by value; hours_
    // is reached through this.
    return {kDayColumns[day],
            [=, this](Dialog&, ado::Field& field) {
              // A bad text is logged and does not fail the load. Of a text of the right length
              // that starts "11x", the first two hours are taken and the others stay as they were.
              if (!ParseDaySchedule(field.Text(), day, &hours_))
                g_consoleSettings.Log(kError, u"Error Invalid schedular format in quarantine email schedule");
            },
            [=, this](Dialog&, ado::Field&) { return com::Variant(FormatDaySchedule(hours_, day)); }};
  }

  void UpdateControls() override {
    Enable({kPreview, kSchedule, kSummary}, Button(kOn).checked());
    // The count goes along with either text; with no hour chosen it is kSomeHours with 0.
    Label(kSummary).SetText(ui::Text(hours_.all() ? kEveryHour : kSomeHours, int(hours_.count())));
  }

  // Starts with every hour set, so a day whose first stored text cannot be read counts as chosen
  // in full.
  Hours hours_ = Hours().set();
};

const PagePlace kPlace(SheetId::kQuarantine, 2, MakePage<CPageQuarantineUser>);

}  // namespace
}  // namespace console

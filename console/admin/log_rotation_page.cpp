// The page that stores when another program is to rotate the logs.
#include "console/framework/config_page.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading CPageLogRotation settings (0x%X)",
                                .save_failed = u"Error saving CPageLogRotation settings (0x%X)",
                                .loading = u"CPageLogRotation::LoadSettings() >>",
                                .loaded = u"CPageLogRotation::LoadSettings() <<",
                                .saving = u"CPageLogRotation::SaveSettings() >>",
                                .saved = u"CPageLogRotation::SaveSettings() <<"};

// The column keeps its value unless this radio button is chosen.
Column OnlyWith(int radio, Column column) {
  // The capture copies the column's own function before the assignment replaces it, so the new
  // function calls the old one and not itself.
  column.value = [radio, value = column.value](ui::Dialog& page, ado::Field& stored) {
    // Handing back the stored value makes the save write what was there. With kBySize chosen,
    // LogRotTimePeriod is left as it was, whatever kPeriod shows.
    return page.Button(radio).checked() ? value(page, stored) : stored.Value();
  };
  return column;
}

class CPageLogRotation final : public ConfigPage {
 public:
  CPageLogRotation() : ConfigPage(1263, kLogTexts) {
    // The two radio buttons share LogRotCriteria, 0 for time and 1 for size, and each limit is
    // taken from the page just for its own criterion.
    Bind(u"SELECT * FROM Log_Settings",
         {column::TickAtOne(kRotate, u"EnableLogRot"), column::Radios({{kByTime, 0}, {kBySize, 1}}, u"LogRotCriteria"),
          OnlyWith(kByTime, column::Choice(kPeriod, u"LogRotTimePeriod")),
          OnlyWith(kBySize, column::Number(kSize, u"LogRotSizeAmount", {.lowest = 1}))});
  }

 private:
  enum { kRotate = 1517, kWhen = 1516, kByTime = 1518, kPeriod = 1519, kBySize = 1023, kSizeRow = 1520, kSize = 1381 };

  // The three conditions do not depend on one another: with kRotate off and kByTime chosen, kWhen
  // is disabled while kPeriod itself is still set to enabled.
  void UpdateControls() override {
    Item(kWhen).Enable(Button(kRotate).checked());
    Item(kPeriod).Enable(Button(kByTime).checked());
    Item(kSizeRow).Enable(Button(kBySize).checked());
  }
};

const PagePlace kPlace(SheetId::kAntiSpamSettings, 4, MakePage<CPageLogRotation>);

}  // namespace
}  // namespace console

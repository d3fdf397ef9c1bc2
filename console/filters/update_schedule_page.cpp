/*
 * Binds the switch, the interval and the two notifications of a schedule to one row of
 * au_profiles, and leaves what the download button does to the derived page. The binding loads,
 * checks and stores them, so the code here only enables controls.
 */
#include "console/filters/update_schedule_page.h"

namespace console {
namespace {

enum { kDownload = 1090, kLink = 1303, kEnabled = 1313, kInterval = 1317, kOnSuccess = 1324, kOnFailure = 1329 };

}  // namespace

UpdateSchedulePage::UpdateSchedulePage(int dialog_id, const LogTexts& log_texts, std::u16string_view profile,
                                       column::Limits interval, int source_help)
    : ConfigPage(dialog_id, log_texts), help_link_(*this, kLink) {
  Bind(ProfileQuery(profile),
       {column::Tick(kEnabled, u"enabled"), column::Number(kInterval, u"interval", interval),
        column::Tick(kOnSuccess, u"enablenotifyonsuccess"), column::Tick(kOnFailure, u"enablenotifyonfail")});
  OnClick(kDownload, [this] { OnBtDownloadNow(); });
  help_link_.SetURL(text::Format(u"help:%d", source_help));
}

// With updates off, the disabled interval also escapes its check, so a number outside the limits
// does not keep anyone from switching them off.
void UpdateSchedulePage::UpdateControls() {
  Enable({kInterval, kOnSuccess, kOnFailure}, Button(kEnabled).checked());
}

std::u16string ProfileQuery(std::u16string_view profile) {
  return text::Format(u"SELECT * FROM au_profiles WHERE id = '%s'", profile);
}

}  // namespace console

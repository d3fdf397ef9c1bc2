// The pages of the scoring engine: its switch, and the updates of its rules.
#include "console/common/services.h"
#include "console/filters/update_schedule_page.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"
#include "platform/ui/host.h"
#include "update/engineupdate/engineupdate.h"

namespace console {
namespace {

class CPageSpamScore final : public ConfigPage {
 public:
  CPageSpamScore() : ConfigPage(1170, kLogTexts) {
    Bind(u"SELECT * FROM edt", {column::TickAtOne(kEnabled, u"spamscore")});
    // The link is a member and so already exists when the constructor's body runs.
    link_.SetURL(u"help:22903");
  }

 private:
  enum { kEnabled = 1263, kLink = 1303 };
  static constexpr LogTexts kLogTexts = {
      .load_failed = u"CPageSpamScore::OnInitDialog() - Error LoadSettings CPageSpamScore (0x%X)",
      .save_failed = u"CPageSpamScore::OnApply() - Error SaveSettings CPageSpamScore (0x%X)",
      .loading = u"CPageSpamScore::LoadSettings() - loading T_EDT settings...",
      .loaded = u"CPageSpamScore::LoadSettings() - loading T_EDT settings...ok",
      .saving = u"CPageSpamScore::SaveSettings() - saving T_EDT settings...",
      .saved = u"CPageSpamScore::SaveSettings() - saving T_EDT settings...ok"};

  CHyperLink link_{*this, kLink};
};

// The values are numbers of texts, and those without one of their own follow the one before:
// kInProgress is 625, kNotStarted 627, kUnknownTime 645. Their order therefore matters.
enum Message {
  kNoneYet = 619,
  kTasksStopped = 624,
  kInProgress,
  kStarted,
  kNotStarted,
  kTaken = 642,
  kDownloadFailed,
  kNotLoaded,
  kUnknownTime,
  kNotAsked = 22933,
  kNoAddress,
};

std::u16string ResultText(LONG result) {
  // The results start at -1, so the index is one higher: -1 gives kNoneYet, 0 kTaken and 2
  // kNotLoaded. Any other number gives an empty text rather than a read outside the table.
  constexpr Message kFromMinusOne[] = {kNoneYet, kTaken, kDownloadFailed, kNotLoaded};
  return result >= -1 && result <= 2 ? ui::Text(kFromMinusOne[result + 1]) : u"";
}

// The updater stores local time.
std::u16string TimeText(const com::Variant& stored) {
  // Anything but a 64-bit integer, such as a null, counts as 0 and so as no download yet.
  const text::FileTime time = stored.vt == VT_I8 ? stored.llVal : 0;
  if (time == 0) return ui::Text(kNoneYet);
  const text::DateTime at = text::FromFileTime(time);
  // Month 0 marks a time that could not be converted. It has to be caught before the name of the
  // month is asked for.
  if (at.month == 0) return ui::Text(kUnknownTime);
  // The month is cut to three letters, and only minutes and seconds are padded: 5 March 2024 at
  // seven past nine reads "5 Mar 2024, 9:07:00".
  return text::Format(u"%d %s %d, %d:%02d:%02d", at.day, text::FromUtf8(text::MonthName(at.month).substr(0, 3)),
                      at.year, at.hour, at.minute, at.second);
}

// The schedule itself is the base class's work, under the profile name given to it. This class
// adds what the last update left behind and the way an update is asked for at once.
class CPageSpamScoreUpdates final : public UpdateSchedulePage {
 public:
  CPageSpamScoreUpdates() : UpdateSchedulePage(1171, kLogTexts, kProfile, kMinutes, kHelpOnAddress) {}

 private:
  enum { kVersion = 1381, kResult, kTime };
  static constexpr int kHelpOnAddress = 22904;
  static constexpr char16_t kProfile[] = u"spamscore";
  static constexpr LogTexts kLogTexts = {
      .load_failed = u"CPageSpamScoreUpdates::LoadSettings - failed to load settings (0x%X)",
      .save_failed = u"CPageSpamScoreUpdates::SaveSettings - failed to save AUP (0x%X)",
      .loading = u"CPageSpamScoreUpdates::LoadSettings >>",
      .loaded = u"CPageSpamScoreUpdates::LoadSettings - spamscore AU settings loaded ok",
      .saving = u"CPageSpamScoreUpdates::SaveSettings >>",
      .saved = u"CPageSpamScoreUpdates::SaveSettings - spamscore AU settings saved ok"};

  void LookAround() override {
    const com::Ptr<_Recordset> row = Open(ProfileQuery(kProfile));
    const std::u16string version = row->Field(u"currentversion").Text();
    // A stored version of "0" means that no rules have been fetched, and is shown as words.
    Edit(kVersion).SetText(version == u"0" ? ui::Text(kNoneYet) : version);
    // Without a stored result the fallback is -1, which ResultText turns into the text for no
    // update yet.
    Edit(kResult).SetText(ResultText(row->Field(u"lastattemptresult").Number(-1)));
    Edit(kTime).SetText(TimeText(row->Field(u"lastsuccessfuldownload").Value()));
  }

  void OnBtDownloadNow() override {
    Attempt(u"CPageSpamScoreUpdates::OnBtDownloadNow() - failed to load settings (0x%X)", kNotAsked, [] {
      const com::Ptr<_Recordset> address = Open(u"SELECT * FROM antispam2_spamscore WHERE settingName = 'livefeed'");
      // Eof is asked first, since without a row there is no field to read. A missing row and an
      // empty address end in the same message, and no update is asked for.
      address->Eof() || address->Field(u"settingValue").Text().empty() ? ui::Inform(kNoAddress) : AskForUpdate();
    });
  }

  // Tries the obstacles in turn and triggers an update only if neither applies. Each way out
  // writes one log line and shows one message.
  static void AskForUpdate() {
    const auto log = [](bool level, const char16_t* line) {
      g_consoleSettings.Log(level, u"CPageSpamScoreUpdates::OnBtDownloadNow() - %s", line);
    };
    // Only a service that is fully stopped ends here; one in another state, such as starting, goes
    // on to the next test.
    if (GetServiceStatus(kTaskService) == SERVICE_STOPPED) {
      log(kInfo, u"Legacy Attendant Service is stopped, unable to update spamscore - informing user");
      ui::Warn(kTasksStopped);
    } else if (engineupdate::IsUpdateInProgress()) {
      log(kInfo,
          u"an update is already in progress, unable to trigger a second update until current updates are complete");
      ui::Inform(kInProgress);
    } else if (engineupdate::TriggerUpdate()) {
      log(kInfo, u"update triggered successfully");
      // This says that the update was triggered, not that it has finished; its result is read from
      // the profile's row when the page looks it up again.
      ui::Inform(kStarted);
    } else {
      log(kError, u"failed to trigger update, check scorehelper logs for more information");
      ui::Warn(kNotStarted);
    }
  }
};

const PagePlace kSwitchPlace(SheetId::kScoring, 1, MakePage<CPageSpamScore>);
const PagePlace kUpdatesPlace(SheetId::kScoring, 2, MakePage<CPageSpamScoreUpdates>);

}  // namespace
}  // namespace console

// The page that switches the Bayesian filter on, and tells whether it has learnt enough to judge.
#include "console/framework/config_page.h"
#include "outside/spamcore/spamcore.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading Bayesian settings (0x%X)",
                                .save_failed = u"CPageBayesianGeneral: Error saving settings (0x%X)"};
constexpr char16_t kQuery[] = u"SELECT * FROM antispam2_spamfilter";

// Runs the check while it is being built, so an object holds one reading of the weights file. The
// other fields mean something only when result is a success, which IsWantedOn tests first.
struct Experience {
  explicit Experience(const std::string& weights_file) {
    DWORD tokens = 0;
    result = SpamcoreLW::FilterableWeightsFile(weights_file.empty() ? nullptr : weights_file.c_str(), &is_enough,
                                               &spam_mails, &good_mails, &tokens);
  }

  HRESULT result;
  // They start at zero so that the page has a defined number to show even if the call fails
  // without writing them.
  DWORD is_enough = 0, spam_mails = 0, good_mails = 0;
};

const std::u16string& ProductName() {
  return g_consoleSettings.m_productInfo.m_productShortName;
}

class CPageBayesianGeneral final : public ConfigPage {
 public:
  CPageBayesianGeneral() : ConfigPage(101, kLogTexts) {
    Bind(kQuery, {column::TickAtOne(kOn, u"enable"), column::TickAtOne(kAutomatic, u"autogen")});
    NotStored({kOn});  // a tick that is taken back is no change
    OnClick(kOn, [this] { OnEnableClicked(); });
  }

 private:
  enum { kMinimum = 1091, kOn = 1092, kAutomatic = 1093, kSpamMails = 1107, kGoodMails = 1108 };
  enum { kMinimumText = 360, kUnreadable = 379, kSwitchOnUntaught = 380, kLeaveOnUntaught = 382 };

  void Load() override { weights_file_ = text::ToUtf8(Open(kQuery)->Field(u"weights_file").Text()); }

  // A filter that is stored as on is questioned while the page opens. If the user says no, the
  // tick is removed and saved at once, without waiting for OK; if that save does not succeed, the
  // page is marked as changed, so the removed tick still counts as unsaved.
  void Loaded() override {
    const Experience experience(weights_file_);
    Label(kMinimum).SetText(ui::Text(kMinimumText, ProductName()));
    Edit(kSpamMails).SetNumber(experience.spam_mails);
    Edit(kGoodMails).SetNumber(experience.good_mails);
    if (!Button(kOn).checked() || IsWantedOn(experience, kLeaveOnUntaught)) return;
    Button(kOn).SetChecked(false);
    if (!SaveNow()) Changed();
  }

  // The tick has already turned when this runs, so checked() means "just switched on". The weights
  // file is read anew on each such click, because training may have gone on since the page was
  // loaded. A refusal returns before Changed() and leaves the page unmodified.
  void OnEnableClicked() {
    if (Button(kOn).checked() && !IsWantedOn(Experience(weights_file_), kSwitchOnUntaught))
      return Button(kOn).SetChecked(false);
    Changed();
  }

  // Asks only about a filter that would judge nothing.
  static bool IsWantedOn(const Experience& experience, int question) {
    if (FAILED(experience.result)) {
      g_consoleSettings.Log(kError, u"CPageBayesianGeneral: FilterableWeightsFile failed (0x%X)", experience.result);
      if (!ui::Ask(kUnreadable)) return false;
    } else if (!experience.is_enough) {
      g_consoleSettings.Log(kInfo, u"CPageBayesianGeneral: Not enough tokens");
      if (!ui::Ask(question, ProductName(), ProductName())) return false;
    } else {
      return true;
    }
    g_consoleSettings.Log(kInfo, u"CPageBayesianGeneral: Enabling anyway");
    return true;
  }

  std::string weights_file_;
};

const PagePlace kPlace(SheetId::kBayesian, 1, MakePage<CPageBayesianGeneral>);

}  // namespace
}  // namespace console

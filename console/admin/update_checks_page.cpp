// The page that tells what is installed, schedules the check for patches, and looks for updates at once.
#include "console/framework/config_page.h"
#include "outside/autocheck/autocheck.h"
#include "outside/patchprobe/patchprobe.h"
#include "platform/com/described.h"
#include "platform/net/url.h"
#include "platform/text/convert.h"
#include "platform/ui/address.h"
#include "platform/ui/host.h"

namespace console {
namespace {

// Shows the installed product and build, keeps the schedule in one row of the patches table, and
// runs a check on demand. For that check OnCheckNow opens CDownloadingDlg, whose worker looks for
// a new build first and for patches second. The worker leaves its result in outcome or failure,
// which the page reads only after DoModal has returned. Announce then turns good news into a
// question or a plain message.
constexpr LogTexts kLogTexts = {.load_failed = u"CPageAutoUpdate::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CPageAutoUpdate::SaveSettings Error saving settings (0x%X)",
                                .loading = u"CPageAutoUpdate::LoadSettings",
                                .saving = u"CPageAutoUpdate::SaveSettings"};

enum Message {
  kNothingNew = 300,
  kNewBuildQuestion = 301,
  kNoBrowser = 302,
  kPatchesQuestion = 303,
  kCheckFailed = 304,
  kBadInterval = 23230,
  kNoAddress = 23231,
  kNoNewBuild = 23232,
  kNoPatch = 23233,
  kNewBuild = 23234,
  kPatches = 23235,
  kAnotherCheck = 23236,
};

DWORD InstalledBuild() {
  // Without a stored value the build counts as 0.
  return g_consoleSettings.ReadRootDword(u"Build").value_or(0);
}

std::u16string AddressIn(const char16_t* setting) {
  return g_consoleSettings.ReadRegString(u"Config", setting).value_or(u"");
}

std::u16string WithoutPassword(std::u16string address) {
  // The password is a view into address, so the difference of the pointers is its position: in
  // u:abc@h it is 2, and the three letters become ***. An empty view need not point into address,
  // hence the test first.
  const std::u16string_view password = net::SplitUrl(address).password;
  return password.empty() ? address : address.replace(password.data() - address.data(), password.size(), u"***");
}

// It is shown while the checks run for which there is an address, and ends itself.
class CDownloadingDlg final : public ui::Dialog {
 public:
  enum class Outcome { kNothingNew, kNewBuild, kPatches };

  CDownloadingDlg() : Dialog(10053) {}

  // The addresses are read once, when the dialog is created, so the page and the worker decide by
  // the same values.
  const std::u16string build_address = AddressIn(u"NewBuildUrl");
  const bool has_patch_list = !AddressIn(u"PatchListUrl").empty();
  Outcome outcome = Outcome::kNothingNew;
  std::optional<Failure> failure;

 private:
  static constexpr DWORD kSeconds = 20;

  void OnInitDialog() override {
    // FailureOf puts what the check throws into failure, so the second function can ignore its
    // argument and end the dialog either way.
    StartWorker([this] { failure = FailureOf([this] { CheckForUpdatesThread(); }); },
                [this](std::exception_ptr) { EndDialog(ui::kOk); });
  }

  void CheckForUpdatesThread() {
    g_consoleSettings.Log(kInfo, u"CDownloadingDlg::CheckForUpdatesThread");
    g_consoleSettings.Log(kInfo, u"Local build: %u", InstalledBuild());
    // Patches are looked for only if there is no new build. An exception from HasNewBuild also
    // skips them.
    if (!build_address.empty() && HasNewBuild())
      outcome = Outcome::kNewBuild;
    else if (has_patch_list && HasPatches())
      outcome = Outcome::kPatches;
  }

  bool HasNewBuild() const {
    // The address may contain a password, which must not get into the log.
    g_consoleSettings.Log(kInfo, u"URL:[%s]", WithoutPassword(build_address));
    g_consoleSettings.Log(kInfo, u"T/o:[%d]", kSeconds);
    const HRESULT result = AdvancedAutoCheck(build_address.c_str(), InstalledBuild(), kSeconds);
    Check(result, u"CDownloadingDlg::AdvancedAutoCheck (%ld, %s)", com::TakeDescription());
    g_consoleSettings.Log(kInfo, u"CHResult:[%d]", result);
    // Check has thrown on any failure code, so only success codes are told apart here.
    const bool is_new = result == AUTOCHECK_NEW_BUILD;
    g_consoleSettings.Log(kInfo, is_new ? u"New build available" : u"No new build availalbe, checking for patches...");
    return is_new;
  }

  static bool HasPatches() {
    PatchProbe* probe = nullptr;
    HRESULT result = APC_Init(&probe);
    Check(result, u"CDownloadingDlg::APC_Init: FAILED! (0x%X) %s",
          result == APC_E_ALREADY_RUNNING ? ui::Text(kAnotherCheck) : u"");
    // The probe is held only after APC_Init has succeeded. From here on APC_Deinit runs on every
    // way out, including an exception from the Check below.
    const std::unique_ptr<PatchProbe, decltype(&APC_Deinit)> open(probe, APC_Deinit);
    DWORD count = 0;
    const std::string product = text::ToUtf8(g_consoleSettings.m_productInfo.m_latestBuildsId);
    result = APC_CheckPatchUpdates(probe, product.c_str(), InstalledBuild(), &count);
    Check(result, u"CDownloadingDlg::APC_CheckPatchUpdates: FAILED! (0x%X) %s", com::TakeDescription());
    g_consoleSettings.Log(kInfo, count > 0 ? u"%ld new patches are available" : u"No new patches are available", count);
    return count > 0;
  }

  // The format must take the code first and the text second. The same text travels in the
  // exception and is what the user finally sees as the reason.
  static void Check(HRESULT result, const char16_t* log_format, const std::u16string& reason) {
    if (SUCCEEDED(result)) return;
    g_consoleSettings.Log(kError, log_format, result, reason);
    throw _com_error(result, reason);
  }
};

// The question needs a download page; without one there is only the news.
void Announce(int question, int news) {
  const std::u16string& page = g_consoleSettings.m_productInfo.m_downloadUrl;
  if (page.empty()) return ui::Inform(news);
  // The error appears both when the address may not be opened and when opening it fails; answering
  // no ends quietly.
  if (ui::Ask(question) && !(ui::MayOpenAddress(page) && ui::host().OpenAddress(page))) ui::ShowError(kNoBrowser, page);
}

class CPageAutoUpdate final : public ConfigPage {
 public:
  CPageAutoUpdate() : ConfigPage(6792, kLogTexts) {
    // An interval below 1 is refused with kBadInterval.
    Bind(u"SELECT * FROM patches WHERE id = 1",
         {column::TickAtOne(kRegularly, u"enable"),
          column::Number(kInterval, u"interval", {.lowest = 1, .refusal = kBadInterval})});
    OnClick(kCheckNow, [this] { OnCheckNow(); });
  }

 private:
  enum { kProduct = 1042, kCompany = 1089, kVersion = 6001, kBuild = 1156 };
  enum { kRegularly = 1092, kIntervalRow = 1134, kInterval = 1133, kCheckNow = 1149 };

  void Load() override {
    const ProductInfo& product = g_consoleSettings.m_productInfo;
    Edit(kProduct).SetText(product.m_productLongName);
    Edit(kCompany).SetText(product.m_companyLongName);
    Edit(kVersion).SetNumber(product.m_majorVersion);
    Edit(kBuild).SetNumber(InstalledBuild());
  }

  void UpdateControls() override { Item(kIntervalRow).Enable(Button(kRegularly).checked()); }

  void OnCheckNow() {
    CDownloadingDlg check;
    // Without any address no check could run, so the dialog is not opened and the user is offered
    // the help instead.
    if (check.build_address.empty() && !check.has_patch_list) {
      if (ui::Ask(kNoAddress)) ui::host().ShowHelp(help());
      return;
    }
    check.DoModal();
    // A failure comes first, because outcome then still says kNothingNew although the check was
    // not completed.
    if (check.failure) return ui::ShowError(kCheckFailed, check.failure->reason);
    if (check.outcome == CDownloadingDlg::Outcome::kNewBuild) return Announce(kNewBuildQuestion, kNewBuild);
    if (check.outcome == CDownloadingDlg::Outcome::kPatches) return Announce(kPatchesQuestion, kPatches);
    // The message names only what was looked for: patches alone, both, or a new build alone.
    ui::Inform(check.build_address.empty() ? kNoPatch : check.has_patch_list ? kNothingNew : kNoNewBuild);
  }
};

const PagePlace kPlace(SheetId::kAutoUpdate, 1, MakePage<CPageAutoUpdate>);

}  // namespace
}  // namespace console

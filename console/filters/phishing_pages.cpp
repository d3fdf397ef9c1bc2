// The pages of anti-phishing: its switch, its keywords, and the updates of its block list.
#include "console/common/file_prompts.h"
#include "console/common/list_xml.h"
#include "console/common/text_dialogs.h"
#include "console/filters/download_config.h"
#include "console/filters/update_schedule_page.h"
#include "console/framework/list_page.h"
#include "console/framework/text_table.h"
#include "outside/updui/updui.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr char16_t kSwitches[] = u"SELECT * FROM edt";

class CPagePhishcheck final : public ConfigPage {
 public:
  CPagePhishcheck() : ConfigPage(1133, kLogTexts) {
    Column blocklist = column::TickAtOne(kEnabled, u"blocklist");
    // Both columns are bound to the same box. Without this empty function the value of blocklist
    // would be shown as well and could overwrite the tick that phishcheck has set. Saving still
    // writes the tick to both, so they agree afterwards.
    blocklist.show = [](ui::Dialog&, ado::Field&) {};
    Bind(kSwitches, {column::TickAtOne(kEnabled, u"phishcheck"), blocklist});
  }

 private:
  enum { kEnabled = 1263 };
  static constexpr LogTexts kLogTexts = {
      .load_failed = u"CPagePhishcheck::OnInitDialog() - Error LoadSettings CPagePhishcheck (0x%X)",
      .save_failed = u"CPagePhishcheck::OnApply() - Error SaveSettings CPagePhishcheck (0x%X)",
      .loading = u"CPagePhishcheck::LoadSettings() - loading T_EDT settings...",
      .loaded = u"CPagePhishcheck::LoadSettings() - loading T_EDT settings...ok",
      .saving = u"CPagePhishcheck::SaveSettings() - saving T_EDT settings...",
      .saved = u"CPagePhishcheck::SaveSettings() - saving T_EDT settings...ok"};
};

// Edits the words in phishing_keywords together with the switch that turns them on. One answer of
// the dialog or one imported line can bring in several words, while export writes what the list on
// the page holds.
class CPagePhishcheckKeywords final : public ListPage {
 public:
  CPagePhishcheckKeywords() : ListPage(1141, kLogTexts) {
    Bind(kSwitches, {column::TickAtOne(kEnabled, u"phishing_keywords")});
    BindList(keywords_, Table());
    BindRows(keywords_, {kList, kAdd, kEdit, kRemove}, [](const std::u16string& before) {
      // The word to edit goes in as keyword and the answer comes back in keywords, which may hold
      // several. An empty vector stands for leaving the dialog without OK.
      CPhishcheckKeywordDlg dialog;
      dialog.keyword = before;
      return dialog.DoModal() == ui::kOk ? dialog.keywords : std::vector<std::u16string>();
    });
    BindImport(
        keywords_, kImport, Table(), [](std::u16string_view line) { return EntriesIn(line); }, ListOf::kWords);
    OnClick(kExport, [this] { OnExport(); });
  }

 private:
  // Names without a value run on from the one before: kBelow is 1286, and after kList come 1308,
  // 1309 and 1310, up to kExport at 1311. A new name in between would shift those after it away
  // from their controls.
  enum { kAdd = 1090, kEnabled = 1285, kBelow, kList = 1307, kEdit, kRemove, kImport, kExport };
  enum { kNoKeywords = 594 };
  static constexpr LogTexts kLogTexts = {
      .load_failed = u"CPagePhishcheckKeywords::OnInitDialog() - Error LoadSettings CPagePhishcheckKeywords (0x%X)",
      .save_failed = u"Error saving CPagePhishcheckKeywords settings (0x%X)",
      .loading = u"CPagePhishcheckKeywords::LoadSettings() >>",
      .loaded = u"CPagePhishcheckKeywords::LoadSettings() <<",
      .saving = u"CPagePhishcheckKeywords::SaveSettings() >>",
      .saved = u"CPagePhishcheckKeywords::SaveSettings() <<"};

  static ListTable<std::u16string> Table() { return TextTable({u"phishing_keywords", {u"entry"}}); }

  void UpdateControls() override { Item(kBelow).Enable(Button(kEnabled).checked()); }

  // An empty list may be saved as long as the keywords are switched off.
  bool Validate() override { return !Button(kEnabled).checked() || keywords_.total() > 0 || Refuse(kNoKeywords, kAdd); }

  void OnExport() {
    const std::optional<std::string> path = PromptSaveFileName(XmlFiles());
    if (!path) return;
    // The rows are taken from the list on the page, so edits not yet applied are exported too.
    const std::vector<std::u16string> rows = AllRows(keywords_);
    Export(*path, rows.size(), [&](const std::string& file) {
      WriteXmlList(file, u"SELECT * FROM phishing_keywords", {u"entry"}, rows, TextValues);
    });
  }

  ui::List<std::u16string> keywords_{*this,
                                     kList,
                                     {.text = [](const std::u16string& word, int) { return word; },
                                      .key = std::identity(),
                                      .rules = {.first_click = ui::Direction::kDescending,
                                                .new_row = ui::Place::kInOrder,
                                                .typing = ui::Typing::kExactCase},
                                      .icon = [](const std::u16string&) { return "keyword"; }}};
};

// The schedule is left to the base class, which is given the profile's name; this class adds the
// immediate download. The same profile name picks the row from which InitPhishingParams takes the
// file names and paths.
class CPagePhishcheckUpdates final : public UpdateSchedulePage {
 public:
  CPagePhishcheckUpdates() : UpdateSchedulePage(1142, kLogTexts, kProfile, kMinutes) {}

 private:
  static constexpr char16_t kProfile[] = u"phishupdate";
  static constexpr LogTexts kLogTexts = {
      .load_failed = u"CPagePhishcheckUpdates::LoadSettings - failed to load AUP (0x%X)",
      .save_failed = u"CPagePhishcheckUpdates::SaveSettings - failed to save AUP (0x%X)",
      .loading = u"CPagePhishcheckUpdates::LoadSettings >>",
      .loaded = u"CPagePhishcheckUpdates::LoadSettings <<",
      .saving = u"CPagePhishcheckUpdates::SaveSettings >>",
      .saved = u"CPagePhishcheckUpdates::SaveSettings <<"};

  // Uses the setters itself instead of LoadUpdateDownloadConfig: the source is always HTTP, every
  // row of au_servers that names a server is added whatever its type, and the FTP mode is not set.
  // The request carries a pointer to the configuration, so config must outlive it.
  static updui::PhishingDownloadRequest InitPhishingParams(DownloadConfig& config) {
    const com::Ptr<_Recordset> profile = Open(ProfileQuery(kProfile));
    config.SetFiles(*profile.get());
    config.SetSource(UPTL_SOURCE_HTTP);
    config.AddServers(*Open(u"SELECT * FROM au_servers").get());
    config.SetIdentity();
    return {.files = {.blocklist_path = Open(kSwitches)->Field(u"blocklistpath").Text(),
                      .file_name = profile->Field(u"filename").Text(),
                      .revision_prefix = profile->Field(u"filename2").Text(),
                      .local_path = profile->Field(u"localpath").Text(),
                      .application_folder = g_consoleSettings.m_moduleFolder},
            .config = &config.get()};
  }

  void OnBtDownloadNow() override {
    Attempt(u"CPagePhishcheckUpdates::InitPhishingParams - failed to load phishing params (0x%X)", kDownloadNotMade,
            [] {
              // The configuration is declared before the request that points to it, so it is
              // destroyed after it. Without a server RequireServer shows its box and the download
              // is left out, but the log line below is still written.
              DownloadConfig config;
              updui::PhishingDownloadRequest request = InitPhishingParams(config);
              if (config.RequireServer()) updui::DownloadBlockList(request);
              g_consoleSettings.Log(kInfo, u"CPagePhishcheckUpdates::OnBtDownloadNow - %s",
                                    request.result == updui::kUpdated ? u"downlooaded and updated"
                                                                      : u"no downloads or updates were performed");
            });
  }
};

const PagePlace kSwitchPlace(SheetId::kPhishing, 1, MakePage<CPagePhishcheck>);
const PagePlace kKeywordsPlace(SheetId::kPhishing, 2, MakePage<CPagePhishcheckKeywords>);
const PagePlace kUpdatesPlace(SheetId::kPhishing, 3, MakePage<CPagePhishcheckUpdates>);

}  // namespace
}  // namespace console

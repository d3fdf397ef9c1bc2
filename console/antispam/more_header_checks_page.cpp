// The second page of the header checks, and its dialog with the recipients who may stand in a subject.
#include "common/wildcards/wildcards.h"
#include "console/common/address_dialogs.h"
#include "console/common/host_check.h"
#include "console/common/remove_question.h"
#include "console/framework/config_page.h"
#include "console/framework/text_table.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"
#include "platform/ui/list.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"3) Error OpenAntispam2Record (0x%X)",
                                .save_failed = u"3) Error SaveAntispam2Record (0x%X)"};

// OK puts the addresses into `entries` in the order in which they are shown.
class CSubjExListDlg final : public ui::Dialog {
 public:
  // A double click, F2 and Delete reach the handlers even while the buttons for them are disabled,
  // so OnEdit and OnRemove test the selection again themselves.
  CSubjExListDlg() : Dialog(1049) {
    On(ui::Event::kClicked, {kAdd}, [this] { OnAdd(); });
    On(ui::Event::kClicked, {kEdit}, [this] { OnEdit(); });
    On(ui::Event::kDoubleClicked, {kList}, [this] { OnEdit(); });
    OnKey(kList, ui::KeyCode::kF2, [this] { OnEdit(); });
    On(ui::Event::kClicked, {kRemove}, [this] { OnRemove(); });
    On(ui::Event::kSelectionChanged, {kList}, [this] { OnItemChanged(); });
    OnKey(kList, ui::KeyCode::kDelete, [this] { OnRemove(); });
  }

  // Input and output of the dialog: the page fills it before DoModal and reads it afterwards. Only
  // OnOK writes to it here, so leaving by Cancel keeps the addresses from before.
  std::vector<std::u16string> entries;

 private:
  enum { kList = 1001, kAdd = 1120, kRemove = 1121, kEdit = 1122 };
  enum { kListedAlready = 230 };

  // The page keeps one dialog object and opens it again and again, so the mark of a change has to
  // be reset on each opening.
  void OnInitDialog() override {
    list_.AddAll(entries);
    changed_ = false;
    OnItemChanged();
  }

  bool HasWork() const override { return changed_; }

  void OnOK() override {
    // Emptied first, since ForEach appends; without this the old addresses would stand in front of
    // the shown ones.
    entries.clear();
    list_.ForEach([this](const std::u16string& address) { entries.push_back(address); });
    Dialog::OnOK();
  }

  void OnItemChanged() {
    Button(kEdit).Enable(list_.selected_count() == 1);
    Button(kRemove).Enable(list_.selected_count() > 0);
  }

  void OnAdd() {
    const std::optional<std::u16string> address = AskForAddress();
    // Add and Replace report whether the address was taken. An address whose EntryKey is in the
    // list already is not, and Took then tells the user instead of marking a change.
    if (address) Took(list_.Add(*address));
  }

  void OnEdit() {
    if (list_.selected_count() != 1) return;
    const size_t position = *list_.first_selected();
    const std::optional<std::u16string> address = AskForAddress(list_.row(position));
    if (address) Took(list_.Replace(position, *address));
  }

  // The cast gives both branches of the conditional the type void, which it needs to compile.
  void Took(bool taken) { taken ? void(changed_ = true) : ui::Inform(kListedAlready); }

  void OnRemove() {
    // The selection is tested before the question, so that nobody is asked about removing nothing.
    // The buttons are set anew at the end, as the removed rows were the selected ones.
    if (list_.selected_count() == 0 || !AskToRemove(list_)) return;
    list_.RemoveSelected();
    changed_ = true;
    OnItemChanged();
  }

  // Rows are compared by EntryKey and ordered by the rules of the language, so the order that OnOK
  // hands back can differ from the one that was read.
  ui::List<std::u16string> list_{*this,
                                 kList,
                                 {.text = [](const std::u16string& address, int) { return address; },
                                  .key = [](const std::u16string& address) { return EntryKey(address); },
                                  .rules = {.order = ui::Order::kLanguage}}};
  bool changed_ = false;
};

class CPageAntiSpam3 final : public ConfigPage {
 public:
  // Binds three sources to one page: a row of antispam2, a row of edt, and the whole table of
  // addresses, which has no control on the page and lives in the dialog's `entries`.
  CPageAntiSpam3() : ConfigPage(10046, kLogTexts) {
    Bind(kChecks, {column::Tick(kDnsLookup, u"checkdnslookup"), column::Tick(kManyDigits, u"enable_numaddr"),
                   column::Number(kMostDigits, u"numaddr", {.lowest = 1, .refusal = kBadCount}),
                   column::Tick(kRecipientInSubject, u"enable_recipientinsubject"),
                   column::Tick(kEncodedIp, u"enable_encodedip")});
    Bind(u"SELECT * FROM edt",
         {column::Tick(kEmbeddedGif, u"embeddedgifblocker_enabled"), column::Tick(kFileSpam, u"checkpdfspam_enabled")});
    const ListTable<std::u16string> table = TextTable({u"antispam2_recinsubjex", {u"mime_email"}});
    // `table` is a local of this constructor, so read and store capture it by copy; a reference
    // would dangle by the time they are called.
    BindWhole<Addresses>({.read = [=] { return ReadRows(table); },
                          .show = [this](const Addresses& stored) { exceptions_.entries = stored; },
                          .shown = [this] { return exceptions_.entries; },
                          .store = [=](const Addresses& addresses) { WriteRows(table, addresses); },
                          .merge = WithChangesOfOthers<std::u16string>});
    // The dialog stores nothing itself. After OK its entries are already the new ones, and
    // Changed() marks the page so that its save writes them.
    OnClick(kExceptions, [this] {
      if (exceptions_.DoModal() == ui::kOk) Changed();
    });
    OnClick(kTest, [this] { RunHostCheck(hostcheck::kSenderDomain, Button(kTest)); });
  }

 private:
  enum {
    kDnsLookup = 1044,
    kTest = 1192,
    kManyDigits = 1020,
    kMostDigits = 1022,
    kRecipientInSubject = 1079,
    kExceptions = 1082,
    kEncodedIp = 1045,
    kEmbeddedGif = 1332,
    kFileSpam = 1383,
  };
  enum { kBadCount = 255 };
  static constexpr char16_t kChecks[] = u"SELECT * FROM antispam2";

  using Addresses = std::vector<std::u16string>;

  // The test asks what is stored.
  void LookAround() override { is_lookup_stored_ = Open(kChecks)->Field(u"checkdnslookup").Number(0) != 0; }

  void UpdateControls() override {
    Edit(kMostDigits).Enable(Button(kManyDigits).checked());
    Button(kExceptions).Enable(Button(kRecipientInSubject).checked());
    // Both must hold: a tick that is set but not yet saved leaves the button disabled, and so does
    // a stored one that has just been cleared.
    Button(kTest).Enable(is_lookup_stored_ && Button(kDnsLookup).checked());
  }

  // Lives as long as the page, because it holds the addresses between two openings and until the
  // save.
  CSubjExListDlg exceptions_;
  bool is_lookup_stored_ = false;
};

const PagePlace kPlace(SheetId::kHeaderCheck, 2, MakePage<CPageAntiSpam3>);

}  // namespace
}  // namespace console

// The first action page of a filter: what becomes of a mail that the filter objects to.
#include "console/antispam/action_page.h"
#include "console/antispam/mailbox_account_dialog.h"
#include "console/antispam/quarantine_site.h"
#include "console/common/text_dialogs.h"
#include "console/framework/page_conditions.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {
    .load_failed = u"CPageAntispamActions::LoadSettings Error loading settings (0x%X)",
    .save_failed = u"CPageAntispamActions::SaveSettings: Error Actions page updating action record (0x%X)"};

bool HasJunkFolder() {
  return RunsInTransport() || g_consoleSettings.m_exchangeMode == 2;
}

class CPageAntispamActions final : public ActionPage {
 public:
  explicit CPageAntispamActions(CFilterNode& filter) : ActionPage(6769, kLogTexts), filter_(filter) {
    // Where a row has several actions of one group of radio buttons, the last one here is shown.
    BindActions(filter.module_key(), filter.m_actionFlags,
                {{kQuarantine, QLS_ACTION_MOVE_TO_QUARANTINE},
                 {kDelete, QLS_ACTION_DELETE},
                 {kMailboxFolder, QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER, true},
                 {kInbox, QLS_ACTION_MOVE_TO_INBOX, true},
                 {kJunk, QLS_ACTION_MOVE_TO_JUNK, true},
                 {kSave, QLS_ACTION_SAVE_TO_FOLDER},
                 {kForward, QLS_ACTION_FORWARD_EMAIL},
                 {kTag, QLS_ACTION_TAG_SUBJECT},
                 {kBlockReport, QLS_ACTION_ADD_BLOCK_REPORT}},
                {column::Held(mailbox_folder_, u"movetoexchangefolder"), column::Text(kFolder, u"movetofolder"),
                 column::Trimmed(kAddress, u"forwardtoemail"), column::Held(tag_, u"tagtext"),
                 column::Held(is_tag_last_, u"tagpos"), column::Held(is_tag_in_header_, u"tagxheader")});
    BindAddress(kForward, kAddress);
    BindFolder(kSave, kFolder, kBrowse);
    // Runs on the click, not on the save, and returns nothing, so the quarantine stays chosen
    // whatever the user answers.
    OnClick(kQuarantine, OfferToPublishQuarantine);
    OnClick(kMailbox, [this] { OnMailbox(); });
    OnClick(kJunk, [] { ui::Inform(g_consoleSettings.HasMailServer() ? kJunkIsMarked : kAboutJunk); });
    OnClick(kNameFolder, [this] { OnExchangeFolder(); });
    OnClick(kTagSettings, [this] { OnTagSettings(); });
  }

 private:
  enum {
    kRefusesInstead = 1051,
    kDelete = 1052,
    kQuarantine = 1054,
    kOther = 1053,
    kOtherActions = 1055,
    kMailbox = 1099,
    kPlaces = 1148,
    kInbox = 1147,
    kJunk = 1146,
    kMailboxFolder = 1103,
    kFolderName = 1104,
    kNameFolder = 1091,
    kOnlyMarked = 1149,
    kSave = 4004,
    kFolder = 4005,
    kBrowse = 4006,
    kForward = 1045,
    kAddress = 4007,
    kTag = 1098,
    kTagSample = 1089,
    kTagSettings = 1090,
    kBlockReport = 1100,
  };
  enum {
    kNoTag = 22000,
    kNoMailboxFolder = 22001,
    kTagFirst = 22002,
    kTagLast = 22003,
    kTagInHeader = 22004,
    kJunkIsMarked = 22005,
    kAboutJunk = 504,
    kNoAction = 665,
    kNoAccount = 698,
  };

  // A box can stay ticked while it is disabled. Such a tick must not demand a folder name or an
  // account, nor count as an action.
  bool Ticked(int id) const { return Button(id).checked() && Button(id).enabled(); }
  bool HasPlace() const {
    return Button(kInbox).checked() || Button(kJunk).checked() || Button(kMailboxFolder).checked();
  }

  // kOther and kMailbox are not bound to an action of their own, so they are derived from the
  // others. A row that only moves to the inbox has neither delete nor quarantine: kOther is
  // chosen, and kMailbox is ticked because kInbox is.
  void ActionsShown() override {
    if (!Button(kDelete).checked() && !Button(kQuarantine).checked()) Button(kOther).Choose();
    Button(kMailbox).SetChecked(HasPlace());
  }

  void LookAround() override {
    Button(kJunk).Enable(HasJunkFolder() && !filter_.limited_mode());
    Button(kMailboxFolder).Enable(HasGlobalActions(filter_));  // which follow a move into such a folder
    // The string_view makes this a comparison of the text and not of addresses.
    Item(kRefusesInstead).Show(filter_.module_key() == std::u16string_view(u"recipchk"));
    Item(kOnlyMarked).Show(g_consoleSettings.HasMailServer());
  }

  void UpdateControls() override {
    ActionPage::UpdateControls();
    Item(kOtherActions).Enable(Button(kOther).checked());
    Item(kPlaces).Enable(Button(kMailbox).checked());
    Enable({kFolderName, kNameFolder}, Ticked(kMailboxFolder));
    Enable({kTagSample, kTagSettings}, Button(kTag).checked());
    // The folder and the tag are held in members and not in controls, so they are written out here
    // on each update.
    Edit(kFolderName).SetText(mailbox_folder_);
    // The header wins over the position: with both flags set, the sample is kTagInHeader.
    const int sample = is_tag_in_header_ ? kTagInHeader : is_tag_last_ ? kTagLast : kTagFirst;
    Edit(kTagSample).SetText(tag_.empty() ? u"" : ui::Text(sample, tag_));
  }

  // Delete and quarantine need no details, so they pass at once. Otherwise a missing folder or tag
  // is named first, and only then the lack of any action.
  bool Validate() override {
    if (!Button(kOther).checked()) return true;
    if (Ticked(kMailboxFolder) && mailbox_folder_.empty()) return Refuse(kNoMailboxFolder, kNameFolder);
    if (Ticked(kTag) && tag_.empty()) return Refuse(kNoTag, kTagSettings);
    const auto is_ticked = [this](int id) { return Ticked(id); };
    // kMailbox stands for its three places, as OnMailbox sees to it that one of them is chosen
    // when the box is ticked.
    return std::ranges::any_of(std::array{kMailbox, kSave, kForward, kTag, kBlockReport}, is_ticked) ||
           Refuse(kNoAction, kMailbox);
  }

  // The conditions are tried from left to right, so the account is looked up only for Exchange
  // 2010 with the mailbox folder ticked. Without an account the save is refused, and the user is
  // pointed to the button whose dialog asks for one.
  bool BeforeSave() override {
    return ActionPage::BeforeSave() && (!g_consoleSettings.m_isExchange2010 || !Ticked(kMailboxFolder) ||
                                        CheckUserCredentialsE2K10() || Refuse(kNoAccount, kNameFolder));
  }

  // Without a default the box could be ticked with no place to move the mail to. A place chosen
  // earlier is kept.
  void OnMailbox() {
    if (Button(kMailbox).checked() && !HasPlace()) Button(kInbox).Choose();
  }

  void OnExchangeFolder() {
    g_consoleSettings.m_isExchange2010 ? AskForFolder<CMoveToExchange2010ActionSettings>()
                                       : AskForFolder<CFolderNameDlg>();
  }

  // FolderDialog must offer `name`, DoModal and IsModified. OK with an unedited folder leaves the
  // page unmodified; an account replaced in the Exchange 2010 dialog needs no save by the page, as
  // that dialog stores it at once.
  template <class FolderDialog>
  void AskForFolder() {
    FolderDialog dialog;
    dialog.name = mailbox_folder_;
    if (dialog.DoModal() != ui::kOk || !dialog.IsModified()) return;
    mailbox_folder_ = dialog.name;
    Changed();
  }

  void OnTagSettings() {
    CTextInputDlg dialog;
    // Both are tuples of references, so assigning one to the other copies the three values: into
    // the dialog before it opens, back into the page after OK. The two must name their members in
    // the same order.
    auto shown = std::tie(dialog.m_tagText, dialog.m_tagPosFlag, dialog.m_xHeaderFlag);
    auto held = std::tie(tag_, is_tag_last_, is_tag_in_header_);
    shown = held;
    if (dialog.DoModal() != ui::kOk || !dialog.IsModified()) return;
    held = shown;
    Changed();
  }

  // Only a reference, so the filter's node must outlive the page.
  const CFilterNode& filter_;
  std::u16string mailbox_folder_, tag_;
  LONG is_tag_last_ = 0, is_tag_in_header_ = 0;
};

// A null result means that the node gets no such page.
const PagePlace kPlace(kFilterSheets, kFirstActionTab, [](CSnapinNode& node) {
  return HasFirstActionPage(node) ? MakeActionPage<CPageAntispamActions>(node) : nullptr;
});

}  // namespace
}  // namespace console

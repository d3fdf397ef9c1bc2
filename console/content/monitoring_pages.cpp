// Mail monitoring, which another program does: its switches, the dialog for a new rule, and the page with the senders
// and recipients whose mail a rule copies.
#include "console/common/address_dialogs.h"
#include "console/common/small_controls.h"
#include "console/common/validation.h"
#include "console/content/party.h"
#include "console/framework/item_folders.h"
#include "console/framework/list_page.h"
#include "platform/text/compare.h"

namespace console {
namespace {

constexpr LogTexts kSwitchLogTexts = {.load_failed = u"Error loading the mail monitoring switches (0x%X)",
                                      .save_failed = u"Error saving the mail monitoring switches (0x%X)"};
constexpr LogTexts kRuleLogTexts = {.load_failed = u"Error loading the mail monitoring rule (0x%X)",
                                    .save_failed = u"Error saving the mail monitoring rule (0x%X)"};

class CPageArc2Node final : public ConfigPage {
 public:
  CPageArc2Node() : ConfigPage(10030, kSwitchLogTexts) {
    Bind(u"SELECT * FROM email_archive_in_settings", {column::Tick(kInbound, u"enabled")});
    Bind(u"SELECT * FROM email_archive_out_settings", {column::Tick(kOutbound, u"enabled")});
  }

 private:
  enum { kInbound = 1036, kOutbound = 1006 };
};

// Asks who is to get the copies.
class CNewMMRuleDlg final : public EntryDialog {
 public:
  CNewMMRuleDlg() : EntryDialog(1037) {
    On(ui::Event::kClicked, {kToAddress, kToUser}, [this] { UpdateControls(); });
  }

  std::optional<ChosenObject> chosen;

 private:
  enum { kToAddress = 1001, kAddress, kToUser };
  enum { kNoAddress = 128 };

  void Prepare() override {
    Button(kToAddress).Choose();
    UpdateControls();
  }

  void UpdateControls() { Edit(kAddress).Enable(Button(kToAddress).checked()); }

  bool Accept() override {
    const bool is_user = Button(kToUser).checked();
    if (!is_user && !IsValidEmailAddressW(Trim(kAddress))) return Refuse(kNoAddress, kAddress);
    const std::optional<Party> party = is_user ? Party::Pick() : Party::Typed(Edit(kAddress).text());
    if (party) chosen = {party->id, party->type};
    return party.has_value();
  }
};

struct Pair {
  static std::optional<Pair> Read(_Recordset& record) {
    return Pair{Party::Stored(record.Field(u"sender").Text()), Party::Stored(record.Field(u"recipient").Text())};
  }
  Values Write() const { return {com::Variant(sender.id), com::Variant(recipient.id)}; }
  std::u16string Cell(int column) const { return column == 0 ? sender.shown : recipient.shown; }
  std::u16string Key() const { return text::FoldCase(SignatureOf(Write())); }
  void LookUp() {
    sender.LookUp();
    recipient.LookUp();
  }
  bool operator==(const Pair&) const = default;

  Party sender, recipient;
};

class PairDialog final : public EntryDialog {
 public:
  PairDialog() : EntryDialog(23802) {
    sender_button_.SetMenu(kMenu);
    recipient_button_.SetMenu(kMenu);
  }

  Pair pair = {Party::Typed(u"*@*"), Party::Typed(u"*@*")};

 private:
  enum { kSender = 1001, kChooseSender, kRecipient, kChooseRecipient };
  enum { kMenu = 23803, kUserItem = 1, kDomainItem, kPatternItem };

  static std::optional<Party> Ask(int item) {
    if (item == kUserItem) return Party::Pick();
    if (item == kDomainItem) {
      CLocalDomainPickerDlg dialog;
      dialog.InitConnection(g_spConfigConnection);
      return dialog.DoModal() == ui::kOk ? std::optional(Party::Typed(dialog.pattern)) : std::nullopt;
    }
    CMMRuleObjectDlg dialog;
    return dialog.DoModal() == ui::kOk ? std::optional(Party::Typed(dialog.object)) : std::nullopt;
  }

  void Choose(Party& side, int item) {
    side = Ask(item).value_or(side);
    ShowPair();
  }

  void ShowPair() {
    Edit(kSender).SetText(pair.sender.shown);
    Edit(kRecipient).SetText(pair.recipient.shown);
  }

  void Prepare() override {
    ShowPair();
    Item(kChooseSender).Focus();
  }
  bool Accept() override { return true; }

  CMenuButton sender_button_{*this, kChooseSender, [this](int item) { Choose(pair.sender, item); }};
  CMenuButton recipient_button_{*this, kChooseRecipient, [this](int item) { Choose(pair.recipient, item); }};
};

class CPageArc2Item final : public ListPage {
 public:
  explicit CPageArc2Item(const ItemNode& rule) : ListPage(10029, kRuleLogTexts), id_(rule.id()) {
    BindList(pairs_, {.rows = {u"mm_rules", {u"sender", u"recipient"}, u"profile_id", id_},
                      .read = Pair::Read,
                      .write = &Pair::Write,
                      .look_up = &Pair::LookUp});
    BindRows(pairs_, {kList, kAdd, kEdit, kRemove}, [](const Pair& before) {
      PairDialog dialog;
      if (!before.sender.id.empty()) dialog.pair = before;
      return dialog.DoModal() == ui::kOk ? std::optional(dialog.pair) : std::nullopt;
    });
  }

 private:
  enum { kSupervisor = 1001, kList = 1056, kAdd = 1120, kRemove = 1121, kEdit = 1122 };

  void Load() override {
    const com::Ptr<_Recordset> row = ExecuteConfig(u"SELECT * FROM mm_profiles WHERE id = ?", {id_});
    const Party supervisor = Party::Stored(row->Field(u"object_id").Text(), row->Field(u"object_type").Number(0));
    Edit(kSupervisor).SetText(supervisor.Named().shown);
    pairs_.Focus();
  }

  const com::Variant id_;
  ui::List<Pair> pairs_{
      *this, kList, {.text = &Pair::Cell, .key = &Pair::Key, .rules = {.order = ui::Order::kLanguage}}};
};

const PagePlace kSwitchPlace(SheetId::kMonitoring, 1, MakePage<CPageArc2Node>);
const PagePlace kRulePlace(SheetId::kMonitoringRule, 1, MakeItemPage<CPageArc2Item>);
const NewItemDialog kNewRulePlace(SheetId::kMonitoringRule, [] {
  CNewMMRuleDlg dialog;
  dialog.DoModal();
  return dialog.chosen;
});

}  // namespace
}  // namespace console

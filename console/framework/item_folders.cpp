#include "console/framework/item_folders.h"

#include <map>

#include "console/common/address_dialogs.h"
#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/user_directory.h"
#include "console/common/validation.h"
#include "console/framework/page_conditions.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using com::Variant;

constexpr LONG kNewCommand = 2, kNewOutboundCommand = 3;
constexpr int kInbound = 236, kOutbound = 237, kNewRuleName = 321, kNewDisclaimerName = 324;
constexpr int kNodeFailed = 20003, kStateHeader = 20026, kOn = 20027, kOff = 20028, kNoText = 20029,
              kSendersHeader = 20033, kNoNextHop = 20034;

std::map<SheetId, NewItemDialog::Ask>& NewItemDialogs() {
  static std::map<SheetId, NewItemDialog::Ask> dialogs;
  return dialogs;
}

std::optional<ChosenObject> AskForObject(SheetId item_sheet) {
  std::optional<ChosenObject> chosen = NewItemDialog::Of(item_sheet)();
  return chosen && !chosen->id.empty() ? chosen : std::nullopt;
}

void AddNewCommand(IContextMenuCallback& menu, int name, int hint, LONG command) {
  menu.AddItem({ui::Text(name), ui::Text(hint), command, CCM_INSERTIONPOINTID_PRIMARY_NEW});
}

// The page of a folder's switch needs its row. An installation has it, unless somebody has deleted it.
bool EnsureSwitchRow(const char16_t* table, const char16_t* log_format) {
  return Attempt(log_format, kNodeFailed, [table] {
    if (OpenConfig(text::Format(u"SELECT * FROM %s", table))->Eof())
      ChangeConfig([table] { ExecuteConfig(text::Format(u"INSERT INTO %s (enabled) VALUES (1)", table)); });
  });
}

class CDisclaimersNode final : public ItemFolder {
 public:
  CDisclaimersNode()
      : ItemFolder({.type = sys::Guid("{2974380E-4C4B-11D2-89D8-000021473128}"),
                    .icon = 1097,
                    .name = 108,
                    .description = 496,
                    .body = 20030,
                    .help = 1220},
                   {.item = {.type = sys::Guid("{5C1D8981-C548-4AC9-A336-CAF618BC0BC3}"),
                             .icon = 1097,
                             .sheet = SheetId::kDisclaimer,
                             .help = 1220},
                    .table = u"disclaimers",
                    .name_column = u"displayname",
                    .dependents = {{u"Disclaimers_Exclusions", u"disclaimerid"}},
                    .headers = {104, kSendersHeader, kStateHeader},
                    .delete_question = 687,
                    .first_page = 1235,  // its HTML: the dialog before has asked what the page General shows
                    .switchable = {{.off_icon = 1109, .switch_off_hint = 328, .switch_on_hint = 330}},
                    .log = {.list_failed = u"Error enumerating disclaimers (0x%X)",
                            .add_failed = u"Error adding new record (0x%X)",
                            .delete_failed = u"Failed to delete disclaimer (0x%X)",
                            .switch_failed = u"Error Enabling/Disabling Disclaimer Item (0x%X)",
                            .name_taken = u"Cannot rename disclaimer since the name already exists"}}) {}

 private:
  std::unique_ptr<ItemNode> NewItem(LONG id) override { return std::make_unique<CDisclaimerItemNode>(*this, id); }

  HRESULT AddMenuItems(IContextMenuCallback& menu) override {
    if (NewItemDialog::Of(SheetId::kDisclaimer)) AddNewCommand(menu, 101, 102, kNewCommand);
    return S_OK;
  }

  HRESULT OnMenuCommand(LONG) override {
    const std::optional<ChosenObject> object = AskForObject(SheetId::kDisclaimer);
    if (!object) return S_FALSE;
    return AddItem(ui::Text(kNewDisclaimerName), {{u"text_disclaimer", Variant(u"")},
                                                  {u"html_disclaimer", Variant(u"")},
                                                  {u"disclaimer_pos", Variant(DisclaimerSettings::kBottom)},
                                                  {u"object_id", Variant(object->id)},
                                                  {u"object_type", Variant(object->type)},
                                                  {u"enabled", Variant(1)},
                                                  {u"encoding_html", Variant(DisclaimerSettings::kUtf8)},
                                                  {u"encoding_text", Variant(DisclaimerSettings::kUtf8)}});
  }
};

class CCopyMailArcNode final : public ItemFolder {
 public:
  CCopyMailArcNode()
      : ItemFolder({.type = sys::Guid("{7AA537F1-9F73-4F7D-8345-5E6933C97F3F}"),
                    .icon = 1072,
                    .name = 207,
                    .description = 498,
                    .body = 20031,
                    .sheet = SheetId::kMonitoring,
                    .help = 1270},
                   {.item = {.type = sys::Guid("{68E9A92A-C620-4361-B420-C322F72D0EB2}"),
                             .icon = 1072,
                             .sheet = SheetId::kMonitoringRule,
                             .help = 1270},
                    .table = u"mm_profiles",
                    .name_column = u"displayname",
                    .dependents = {{u"mm_recipient_exclude", u"profile_id"},
                                   {u"mm_rules", u"profile_id"},
                                   {u"mm_sender_exclude", u"profile_id"}},
                    .headers = {210, 220, kStateHeader},
                    .delete_question = 688,
                    .switchable = {{.off_icon = 1107, .switch_off_hint = 332, .switch_on_hint = 331}},
                    .log = {.list_failed = u"Error enumerating mail monitoring rules (0x%X)",
                            .add_failed = u"Error adding new MM record (0x%X)",
                            .delete_failed = u"Failed to in mail monitor item (0x%X)",
                            .switch_failed = u"Error Enabling/Disabling copymailarc Item (0x%X)",
                            .name_taken = u"Cannot rename MM profile since the name already exists"}}) {}

 private:
  std::unique_ptr<ItemNode> NewItem(LONG id) override { return std::make_unique<CMailMonitorItemNode>(*this, id); }

  HRESULT AddMenuItems(IContextMenuCallback& menu) override {
    if (!NewItemDialog::Of(SheetId::kMonitoringRule)) return S_OK;
    AddNewCommand(menu, 208, 209, kNewCommand);
    AddNewCommand(menu, 218, 219, kNewOutboundCommand);
    return S_OK;
  }

  HRESULT OnMenuCommand(LONG command) override {
    const std::optional<ChosenObject> object = AskForObject(SheetId::kMonitoringRule);
    if (!object) return S_FALSE;
    const LONG direction = command == kNewOutboundCommand;
    return AddItem(ui::Text(kNewRuleName, ui::Text(direction ? kOutbound : kInbound)),
                   {{u"direction", Variant(direction)},
                    {u"enabled", Variant(1)},
                    {u"object_id", Variant(object->id)},
                    {u"object_type", Variant(object->type)}});
  }

  HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) override {
    const bool has_rows =
        EnsureSwitchRow(u"email_archive_in_settings", u"Error creating email arc in configuration record (0x%X)") &&
        EnsureSwitchRow(u"email_archive_out_settings", u"Error creating email arc out configuration record (0x%X)");
    return has_rows ? ItemFolder::CreatePropertyPages(sheet, handle) : E_FAIL;
  }
};

class CReplyNode final : public ItemFolder {
 public:
  CReplyNode()
      : ItemFolder({.type = sys::Guid("{7AA5D7F0-9F73-4F7D-8A45-5E693EC97FDF}"),
                    .icon = 1079,
                    .name = 126,
                    .description = 499,
                    .body = 20032,
                    .sheet = SheetId::kAutoReplies,
                    .help = 1230},
                   {.item = {.type = sys::Guid("{68E9A92C-C640-4361-B470-C322F7BD0EB3}"),
                             .icon = 1079,
                             .sheet = SheetId::kAutoReply,
                             .help = 1230},
                    .table = u"autoreplies",
                    .name_column = u"recipient",
                    .headers = {118},
                    .delete_question = 686,
                    .log = {.list_failed = u"Error enumerating replies (0x%X)",
                            .add_failed = u"(CReplyNode::AddItem) DB Error (0x%X)",
                            .delete_failed = u"Failed to delete reply record (0x%X)"}}) {}

 private:
  HRESULT AddMenuItems(IContextMenuCallback& menu) override {
    AddNewCommand(menu, 116, 117, kNewCommand);
    return S_OK;
  }

  HRESULT OnMenuCommand(LONG) override {
    CEmailEntryDlg dialog;
    if (dialog.DoModal() != ui::kOk) return S_FALSE;
    return AddItem(dialog.address, {{u"auto_reply_from", Variant(dialog.address)},
                                    {u"include_tracking_no", Variant(0)},
                                    {u"include_email_sent", Variant(1)},
                                    {u"include_subject", Variant(0)},
                                    {u"auto_reply_attach", Variant(u"")},
                                    {u"auto_reply_text", Variant(u"")},
                                    {u"auto_reply_subject", Variant(u"")},
                                    {u"subject", Variant(u"")}});
  }

  HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) override {
    const bool has_row = EnsureSwitchRow(u"autoreplies_settings", u"Error creating reply configuration record (0x%X)");
    return has_row ? ItemFolder::CreatePropertyPages(sheet, handle) : E_FAIL;
  }
};

}  // namespace

std::unique_ptr<CSnapinNode> NewDisclaimersNode() {
  return std::make_unique<CDisclaimersNode>();
}

std::unique_ptr<CSnapinNode> NewMonitoringNode() {
  return std::make_unique<CCopyMailArcNode>();
}

std::unique_ptr<CSnapinNode> NewAutoRepliesNode() {
  return std::make_unique<CReplyNode>();
}

void CDisclaimerItemNode::Read(_Recordset& row) {
  ItemNode::Read(row);
  has_text_ = !TrimBlanks(row.Field(u"text_disclaimer").Text()).empty() ||
              !TrimBlanks(row.Field(u"html_disclaimer").Text()).empty();
  const std::u16string id = row.Field(u"object_id").Text();
  if (id == senders_id_) return;
  senders_id_ = senders_ = id;
  constexpr LONG kPicked = 0;  // from the directory
  if (id.empty() || row.Field(u"object_type").Number(kPicked + 1) != kPicked) return;
  std::u16string shown;  // meanwhile the row may be drawn
  ui::Loop::Await([&] { LookupUserMail(g_spUserDirectory.get(), id, &shown); });
  senders_ = std::move(shown);
}

HRESULT CDisclaimerItemNode::GetResultDisplayInfo(RESULTDATAITEM* item) const {
  ItemNode::GetResultDisplayInfo(item);
  if (item->nCol == 1) item->str = senders_;
  if (item->nCol == 2)
    item->str = ui::Text(!has_text_ ? kNoText : !enabled() ? kOff : CanMailLeave() ? kOn : kNoNextHop);
  return item->nCol > 2 ? S_FALSE : S_OK;
}

HRESULT CDisclaimerItemNode::CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) {
  m_settings.id = id();
  m_settings.Load();
  return ItemNode::CreatePropertyPages(sheet, handle);
}

void CMailMonitorItemNode::Read(_Recordset& row) {
  ItemNode::Read(row);
  direction_ = row.Field(u"direction").Number(0);
}

HRESULT CMailMonitorItemNode::GetResultDisplayInfo(RESULTDATAITEM* item) const {
  ItemNode::GetResultDisplayInfo(item);
  if (item->nCol == 1) item->str = ui::Text(direction_ ? kOutbound : kInbound);
  if (item->nCol == 2) item->str = ui::Text(enabled() ? kOn : kOff);
  return item->nCol > 2 ? S_FALSE : S_OK;
}

NewItemDialog::NewItemDialog(SheetId item_sheet, Ask ask) : item_sheet_(item_sheet) {
  NewItemDialogs()[item_sheet] = std::move(ask);
}

NewItemDialog::~NewItemDialog() {
  NewItemDialogs().erase(item_sheet_);
}

const NewItemDialog::Ask& NewItemDialog::Of(SheetId item_sheet) {
  return NewItemDialogs()[item_sheet];
}

}  // namespace console

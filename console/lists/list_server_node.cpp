/*
 * Shows the mailing lists as rows of a console node and renames, deletes and adds them. Each time
 * the node is shown or its views change, ls_settings is read again and merged by listid into
 * items_, which owns the row objects. A change is written to the database first; only then is the
 * object touched and UpdateAllViews called, which brings the views back to that same reading.
 * Items with an open sheet must stay alive, so both deleting and merging look at m_notifyHandle.
 */
#include "console/lists/list_server_node.h"

#include <set>

#include "console/common/config_database.h"
#include "console/common/services.h"
#include "console/common/settings.h"
#include "console/framework/node_place.h"
#include "console/framework/service_check.h"
#include "console/lists/list_wizard.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

using com::Variant;

enum Message {
  kSheetIsOpen = 110,
  kNameHeader = 407,
  kKindHeader = 408,
  kNewsletter = 432,
  kDiscussionList = 433,
  kNoQueuing = 474,
  kDeleteQuestion = 685,
  kListFailed = 20020,
  kAddFailed = 20021,
  kChangeFailed = 20022,
  kDeleteFailed = 20023,
};
// The tests send these commands by number from an enum of their own, so the order here must match
// the one there.
enum Command { kNewNewsletter, kNewDiscussionList };
constexpr int kIcon = 1091, kHelp = 1240;

// The router needs only a list's name and domain, so a row that was entered by hand may have nothing else.
void NameListsWithoutId() {
  const com::Ptr<_Recordset> rows =
      OpenConfig(u"SELECT * FROM ls_settings WHERE listid IS NULL OR listid = ''", ado::Lock::kOptimistic);
  if (rows->Eof()) return;
  ChangeConfig([&] {
    // Each row needs an id of its own, for LoadList would take two rows with the same id for one
    // list. As usual in ADO, MoveNext stores the edit of the row it leaves.
    for (; !rows->Eof(); rows->MoveNext()) rows->Field(u"listid").SetValue(Variant(NewListId()));
  });
}

// Only a to z are folded, to capitals; other characters compare by their code. So "news" comes
// before "O'Talk&co", since N (78) is less than O (79), though a plain n (110) would not be.
bool ComesBefore(const std::unique_ptr<CLSItem>& a, const std::unique_ptr<CLSItem>& b) {
  const auto upper = [](char16_t c) { return c >= 'a' && c <= 'z' ? char16_t(c - 'a' + 'A') : c; };
  return std::ranges::lexicographical_compare(a->GetDisplayName(), b->GetDisplayName(), {}, upper, upper);
}

const NodePlace kPlace(SheetId::kMailingList, [] { return std::make_unique<CLSNode>(); });

}  // namespace

CLSItem::CLSItem(CLSNode& owner, std::u16string list_id, ListKind kind)
    : CSnapinNode({.type = sys::Guid("{58E9A92A-A620-4161-A421-D321F32E01C4}"),
                   .icon = kIcon,
                   .sheet = SheetId::kMailingList,
                   .help = kHelp}),
      owner_(owner),
      list_id_(std::move(list_id)),
      kind_(kind) {}

HRESULT CLSItem::GetResultDisplayInfo(RESULTDATAITEM* item) const {
  const HRESULT result = CSnapinNode::GetResultDisplayInfo(item);
  if (item->nCol == 1) item->str = ui::Text(kind_.is_newsletter() ? kNewsletter : kDiscussionList);
  return result;
}

HRESULT CLSItem::OnSelect(IConsoleVerb& verbs) {
  verbs.EnableVerb(MMC_VERB_RENAME);
  verbs.EnableVerb(MMC_VERB_DELETE);
  return CSnapinNode::OnSelect(verbs);
}

// Changes the displayed name alone; listname, and with it the list's addresses, stays.
// m_displayName is set after the write has succeeded, so a failure leaves the old name in the row.
HRESULT CLSItem::OnRename(std::u16string_view name) {
  name = text::Trim(name);
  if (name.empty()) return E_FAIL;
  const auto rename = [&] {
    const com::Ptr<_Recordset> row = OpenListRow(list_id_);
    row->Field(u"displayname").SetValue(Variant(name));
    row->Update();
  };
  if (!Attempt(u"CLSItem::OnRename error: (0x%X)", kChangeFailed, [&] { ChangeConfig(rename); })) return E_FAIL;
  m_displayName = name;
  owner_.UpdateAllViews();
  return S_OK;
}

HRESULT CLSItem::OnDelete() {
  // An open sheet still works with this object, so it may not be destroyed yet.
  if (m_notifyHandle) {
    ui::Inform(kSheetIsOpen, m_displayName);
    return E_FAIL;
  }
  // Declining is no failure, hence S_OK.
  if (!ui::Ask(kDeleteQuestion, m_displayName)) return S_OK;
  const auto remove = [this] { ChangeConfig([this] { DeleteList(list_id_); }); };
  if (!Attempt(u"CLSItem::OnDelete error (0x%X)", kDeleteFailed, remove)) return E_FAIL;
  // This destroys the object it is called on, so nothing after it may touch a member.
  owner_.Drop(*this);
  return S_OK;
}

CLSNode::CLSNode()
    : CSnapinNode({.type = sys::Guid("{7AA537F2-9F71-4F7E-2345-1E6933D97F4F}"),
                   .icon = kIcon,
                   .name = 409,
                   .description = 495,
                   .body = 23600,
                   .help = kHelp}) {
  queuing_.Load(g_consoleSettings.m_moduleFolder);
}

HRESULT CLSNode::OnShow(const ResultView& view) {
  for (const int finding : FindingsOn(kQueuingService, 518, 519)) ui::Warn(finding);
  for (const int finding : FindingsOn(kListService, 526, 527)) ui::Warn(finding);
  view.message.SetBodyText(ui::Text(m_values.body));
  // The columns have to be there before ShowLists inserts rows.
  for (const int header : {kNameHeader, kKindHeader}) view.header.InsertColumn(ui::Text(header));
  if (const std::optional<Failure> failure = ShowLists(view)) {
    view.message.SetIcon(Icon_Error);
    view.message.SetBodyText(ui::Text(kListFailed, failure->reason));
  }
  return S_OK;
}

HRESULT CLSNode::OnViewChange(const ResultView& view) {
  ShowLists(view);
  return S_OK;
}

// After a failure the rows are still drawn, from the items_ of the last good reading. OnShow puts
// the reason into the message pane, while OnViewChange leaves it at the log entry.
std::optional<Failure> CLSNode::ShowLists(const ResultView& view) {
  const std::optional<Failure> failure = FailureOf([this] { LoadList(); });
  if (failure) g_consoleSettings.Log(kError, u"CLSNode::LoadLoad (0x%X)", failure->code);
  view.rows.DeleteAllRsltItems();
  for (const auto& item : items_) view.rows.InsertRow(item->GetCookie());
  return failure;
}

// Lists keep their objects, for their sheets may be open; such a list also outlives its row. Those that come after the
// first look go last.
void CLSNode::LoadList() {
  // This must come first, since listid is the key by which rows and objects are matched below.
  NameListsWithoutId();
  g_consoleSettings.Log(kInfo, u"CLSNode::Loading lists");
  std::set<std::u16string> listed;
  for (const com::Ptr<_Recordset> rows = OpenConfig(u"SELECT * FROM ls_settings"); !rows->Eof(); rows->MoveNext()) {
    const std::u16string list_id = rows->Field(u"listid").Text(), name = rows->Field(u"displayname").Text();
    auto item = std::ranges::find(items_, list_id, &CLSItem::list_id);
    if (item == items_.end()) {
      const ListKind kind = {rows->Field(u"listmode").Number(0), rows->Field(u"dbtype").Number(0)};
      // The kind is read only when the object is made; a listmode changed in the database later
      // does not reach an existing one.
      item = items_.insert(item, std::make_unique<CLSItem>(*this, list_id, kind));
    }
    (*item)->SetDisplayName({name.empty() ? rows->Field(u"listname").Text() : name, m_componentData, this});
    listed.insert(list_id);
  }
  // Runs after the whole table has been read, so a reading that breaks off removes nothing. An
  // item kept for its open sheet goes with a later reading, once the handle is cleared.
  std::erase_if(items_, [&](const auto& item) { return !listed.contains(item->list_id()) && !item->m_notifyHandle; });
  g_consoleSettings.Log(kInfo, u"CLSNode::LoadList loaded");
  // exchange returns the old value, so sorting happens on the first complete reading alone.
  if (!std::exchange(is_loaded_, true)) std::ranges::sort(items_, ComesBefore);
}

void CLSNode::Drop(const CLSItem& item) {
  std::erase_if(items_, [&](const auto& each) { return each.get() == &item; });
  UpdateAllViews();
}

HRESULT CLSNode::AddMenuItems(IContextMenuCallback& menu) {
  menu.AddItem({ui::Text(403), ui::Text(405), kNewNewsletter, CCM_INSERTIONPOINTID_PRIMARY_NEW});
  menu.AddItem({ui::Text(404), ui::Text(406), kNewDiscussionList, CCM_INSERTIONPOINTID_PRIMARY_NEW});
  return S_OK;
}

HRESULT CLSNode::OnMenuCommand(LONG command) {
  if (command == kNewNewsletter) AddItem(ListKind::kNewsletter);
  if (command == kNewDiscussionList) AddItem(ListKind::kDiscussion);
  return S_OK;
}

// Missing queuing only warns; the wizard still opens. No CLSItem is made here: after the row is
// stored, UpdateAllViews leads to LoadList, which makes it. If storing fails, the subscribers'
// table from the wizard's last step remains.
void CLSNode::AddItem(LONG mode) {
  if (!queuing_.IsInstalled()) ui::Warn(kNoQueuing);
  CLSWizSheet wizard(mode);
  if (wizard.DoModal() != ui::kOk) return g_consoleSettings.Log(kInfo, u"User cancelled wizard");
  const std::u16string list_id = NewListId();
  const auto add = [&] { ChangeConfig([&] { AddList(list_id, wizard.list()); }); };
  if (Attempt(u"CLSNode::AddItem failed to add new item to db (0x%X)", kAddFailed, add)) UpdateAllViews();
}

}  // namespace console

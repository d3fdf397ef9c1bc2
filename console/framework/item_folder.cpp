#include "console/framework/item_folder.h"

#include <map>
#include <set>

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

using com::Variant;

constexpr LONG kSwitchCommand = 1;
constexpr int kSheetIsOpen = 110, kSwitchOff = 327, kSwitchOn = 329;
constexpr int kListFailed = 20020, kAddFailed = 20021, kChangeFailed = 20022, kDeleteFailed = 20023, kNameTaken = 20024,
              kGone = 20025;

}  // namespace

ItemNode::ItemNode(ItemFolder& folder, LONG id) : CSnapinNode(folder.kind_.item), folder_(folder), id_(id) {}

void ItemNode::Read(_Recordset& row) {
  m_displayName = row.Field(folder_.kind_.name_column).Text();
  if (folder_.kind_.switchable) enabled_ = row.Field(u"enabled").Number(0) != 0;
}

int ItemNode::GetImageIndex() const {
  return enabled_ ? m_values.icon : folder_.kind_.switchable->off_icon;
}

HRESULT ItemNode::OnSelect(IConsoleVerb& verbs) {
  CSnapinNode::OnSelect(verbs);
  if (folder_.kind_.switchable) verbs.EnableVerb(MMC_VERB_RENAME);
  verbs.EnableVerb(MMC_VERB_DELETE);
  return S_OK;
}

com::Ptr<_Recordset> ItemNode::OpenRow(ado::Lock lock) const {
  return OpenConfig(text::Format(u"SELECT * FROM %s WHERE id = %ld", folder_.kind_.table, id_), lock);
}

void ItemNode::Store(const char16_t* column, const Variant& value) const {
  const com::Ptr<_Recordset> row = OpenRow(ado::Lock::kOptimistic);
  if (row->Eof()) {
    g_consoleSettings.Log(kError, u"Failed to find record %ld (0x%X)", id_, E_FAIL);
    throw _com_error(E_FAIL, ui::Text(kGone));
  }
  row->Field(column).SetValue(value);
  row->Update();
}

HRESULT ItemNode::OnRename(std::u16string_view name) {
  name = text::Trim(name);
  if (name.empty()) return E_FAIL;
  if (name == m_displayName) return S_OK;
  if (folder_.IsNameTaken(name, id_)) {
    g_consoleSettings.Log(kInfo, folder_.kind_.log.name_taken);
    ui::Warn(kNameTaken, name);
    return E_FAIL;
  }
  const auto rename = [&] { ChangeConfig([&] { Store(folder_.kind_.name_column, Variant(name)); }); };
  if (!Attempt(u"Database error renaming DisplayName (0x%X)", kChangeFailed, rename)) return E_FAIL;
  m_displayName = name;
  folder_.UpdateViews();
  return S_OK;
}

HRESULT ItemNode::OnDelete() {
  if (m_notifyHandle) {
    ui::Inform(kSheetIsOpen, m_displayName);
    return E_FAIL;
  }
  return ui::Ask(folder_.kind_.delete_question, m_displayName) ? folder_.DeleteItem(*this) : S_OK;
}

HRESULT ItemNode::AddMenuItems(IContextMenuCallback& menu) {
  const std::optional<ItemKind::Switch>& texts = folder_.kind_.switchable;
  if (!texts) return S_FALSE;
  menu.AddItem({ui::Text(enabled_ ? kSwitchOff : kSwitchOn),
                ui::Text(enabled_ ? texts->switch_off_hint : texts->switch_on_hint), kSwitchCommand});
  return S_OK;
}

HRESULT ItemNode::OnMenuCommand(LONG command) {
  if (command != kSwitchCommand) return S_FALSE;
  const auto toggle = [this] { ChangeConfig([this] { Store(u"enabled", Variant(LONG(!enabled_))); }); };
  if (!Attempt(folder_.kind_.log.switch_failed, kChangeFailed, toggle)) return E_FAIL;
  enabled_ = !enabled_;
  folder_.UpdateViews();
  return S_OK;
}

// A page may have changed what the row shows.
HRESULT ItemNode::OnPropertyChange() {
  const auto read = [this] {
    const com::Ptr<_Recordset> row = OpenRow(ado::Lock::kReadOnly);
    if (!row->Eof()) Read(*row);
  };
  if (const std::optional<Failure> failure = FailureOf(read))
    g_consoleSettings.Log(kError, folder_.kind_.log.list_failed, failure->code);
  folder_.UpdateViews();
  return S_OK;
}

HRESULT ItemFolder::OnShow(const ResultView& view) {
  view.message.SetBodyText(ui::Text(m_values.body));
  for (const int header : kind_.headers) view.header.InsertColumn(ui::Text(header));
  if (const std::optional<Failure> failure = ListItems(view)) {
    view.message.SetIcon(Icon_Error);
    view.message.SetBodyText(ui::Text(kListFailed, failure->reason));
  }
  return S_OK;
}

HRESULT ItemFolder::OnViewChange(const ResultView& view) {
  ListItems(view);
  return S_OK;
}

std::optional<Failure> ItemFolder::ListItems(const ResultView& view) {
  const std::optional<Failure> failure = FailureOf([this] { RefreshNodeList(); });
  if (failure) g_consoleSettings.Log(kError, kind_.log.list_failed, failure->code);
  view.rows.DeleteAllRsltItems();
  for (const auto& item : items_) view.rows.InsertRow(item->GetCookie());
  return failure;
}

// The folder's own settings are not what a double click is expected to open.
HRESULT ItemFolder::OnSelect(IConsoleVerb& verbs) {
  if (QueryPagesFor() == S_OK) verbs.EnableVerb(MMC_VERB_PROPERTIES);
  return S_OK;
}

HRESULT ItemFolder::OnRemoveChildren() {
  items_.clear();
  return S_OK;
}

// Items keep their objects, for their sheets may be open; such an item also outlives its row.
void ItemFolder::RefreshNodeList() {
  std::map<LONG, ItemNode*> known;
  for (const auto& item : items_) known[item->id()] = item.get();
  const com::Ptr<_Recordset> rows = OpenConfig(text::Format(u"SELECT * FROM %s", kind_.table));
  std::set<LONG> listed;
  for (; !rows->Eof(); rows->MoveNext()) {
    if (rows->Field(u"id").IsNull() || rows->Field(kind_.name_column).Text().empty()) continue;
    const LONG id = rows->Field(u"id").Number();
    ItemNode*& item = known[id];
    if (!item) {
      item = items_.emplace_back(NewItem(id)).get();
      item->SetDisplayName({.name = {}, .componentData = m_componentData, .parent = this});
    }
    item->Read(*rows);
    listed.insert(id);
  }
  std::erase_if(items_, [&](const auto& item) { return !listed.contains(item->id()) && !item->m_notifyHandle; });
}

HRESULT ItemFolder::AddItem(const std::u16string& name, const Fields& fields) {
  LONG id = 0;
  const auto insert = [&] {
    id = NextFreeId();
    DeleteDependents(id);
    const com::Ptr<_Recordset> row =
        OpenConfig(text::Format(u"SELECT * FROM %s WHERE 1 = 0", kind_.table), ado::Lock::kOptimistic);
    row->AddNew();
    row->Field(u"id").SetValue(Variant(id));
    row->Field(kind_.name_column).SetValue(Variant(kind_.switchable ? MakeUniqueName(name) : name));
    for (const auto& [column, value] : fields) row->Field(column).SetValue(value);
    row->Update();
  };
  if (!Attempt(kind_.log.add_failed, kAddFailed, [&] { ChangeConfig(insert); })) return E_FAIL;
  console().SelectScopeItem(scope_item());
  const auto added = std::ranges::find(items_, id, &ItemNode::id);
  return added == items_.end() ? S_OK : console().OpenPropertySheet((*added)->GetCookie(), kind_.first_page);
}

// It ends the item's life.
HRESULT ItemFolder::DeleteItem(ItemNode& item) {
  const auto remove = [&] {
    DeleteDependents(item.id());
    ExecuteConfig(text::Format(u"DELETE FROM %s WHERE id = ?", kind_.table), {Variant(item.id())});
  };
  if (!Attempt(kind_.log.delete_failed, kDeleteFailed, [&] { ChangeConfig(remove); })) return E_FAIL;
  std::erase_if(items_, [&](const auto& each) { return each.get() == &item; });
  UpdateViews();
  return S_OK;
}

void ItemFolder::DeleteDependents(LONG id) const {
  for (const ItemKind::Dependent& rows : kind_.dependents)
    ExecuteConfig(text::Format(u"DELETE FROM %s WHERE %s = ?", rows.table, rows.id_column), {Variant(id)});
}

bool ItemFolder::IsNameTaken(std::u16string_view name, std::optional<LONG> except) const {
  const com::Ptr<_Recordset> rows =
      ExecuteConfig(text::Format(u"SELECT id FROM %s WHERE %s = ?", kind_.table, kind_.name_column), {Variant(name)});
  for (; !rows->Eof(); rows->MoveNext())
    if (rows->Field(u"id").Number(0) != except) return true;
  return false;
}

std::u16string ItemFolder::MakeUniqueName(const std::u16string& name) const {
  std::u16string candidate = name;
  for (LONG n = 1; IsNameTaken(candidate); ++n) candidate = text::Format(u"%s (%ld)", name, n);
  return candidate;
}

// Behind the highest that was ever given out, for another console may still show the item that had it; the first gap
// when that is the last number.
LONG ItemFolder::NextFreeId() const {
  std::set<LONG> taken = {0};
  for (const auto& item : items_) taken.insert(item->id());
  const std::u16string numbers = text::Format(
      u"SELECT id FROM %s UNION SELECT seq FROM sqlite_sequence WHERE name = '%s'", kind_.table, kind_.table);
  for (const com::Ptr<_Recordset> rows = OpenConfig(numbers); !rows->Eof(); rows->MoveNext())
    taken.insert(rows->Field(u"id").Number(0));
  LONG id = *taken.rbegin() == INT32_MAX ? 0 : *taken.rbegin();
  while (taken.contains(id)) ++id;
  return id;
}

}  // namespace console

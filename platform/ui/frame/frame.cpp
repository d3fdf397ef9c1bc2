/*
 * Hosts one snap-in and keeps what a view needs to draw it: the tree of nodes, the pane of the
 * selected node and the actions on offer. Frame forwards to Console, which is also the object that
 * the snap-in calls back. A request such as Select or Do goes out as a notification, and the
 * answer comes back as rows, columns, verbs or texts written into the same state. The observer
 * then hears what kind of change it was. Start has to succeed before any other request, and Stop
 * breaks the mutual references at the end.
 */
#include "platform/ui/frame/frame.h"

#include <map>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/frame/open_sheets.h"
#include "platform/ui/host.h"
#include "platform/ui/scope.h"

namespace ui {
namespace {

constexpr std::u16string_view kLinkScheme = u"console:";
constexpr int kNameColumn = 0, kDescriptionColumn = 1;

// Passes a failure on to com::Check, for a frame is no use without its snap-in. AboutOf creates
// its object without this, since it can do without one.
template <class Interface>
com::Ptr<Interface> Create(const CLSID& id) {
  HRESULT result;
  com::Ptr<Interface> object = com::Create<Interface>(id, &result);
  com::Check(result);
  return object;
}

// Missing registry values count as empty text. Without an About object only the name is filled in.
About AboutOf(const CLSID& snapin) {
  About about;
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, kSnapInsKey + (u"\\" + sys::GuidText(snapin)));
  about.name = key.Text(u"NameString").value_or(u"");
  const std::optional<CLSID> id = sys::ParseGuid<char16_t>(key.Text(u"About").value_or(u""));
  const com::Ptr<ISnapinAbout> object = id ? com::Create<ISnapinAbout>(*id) : nullptr;
  if (!object) return about;
  object->GetSnapinDescription(&about.description);
  object->GetProvider(&about.provider);
  object->GetSnapinVersion(&about.version);
  object->GetSnapinImage(&about.image);
  return about;
}

}  // namespace

// The frame's state, and the object through which the snap-in changes it.
class Frame::Console final
    : public com::Object<IConsole2, IConsoleNameSpace2, IConsoleVerb, IHeaderCtrl2, IResultData, IMessageView> {
 public:
  // The order matters. Initialize hands the snap-in this object to call back, the root gets its id
  // from Describe before Expand sends that id out as the parent for new items, and Show needs the
  // component.
  void Start(com::Ptr<IComponentData> snapin) {
    snapin_ = std::move(snapin);
    sheets.emplace(snapin_);
    com::Check(snapin_->Initialize(static_cast<IConsole2*>(this)));
    com::Check(snapin_->CreateComponent(component_.Out()));
    com::Check(component_->Initialize(this));
    Describe(root);
    Expand(root);
    Show(root);
  }

  // Also ends the ring of references between the snap-in and this object.
  void Stop() {
    // The observer goes first, so that nothing the snap-in does while it is being shut down
    // reaches the view.
    observer = nullptr;
    sheets.reset();
    // Start may have failed at any step, so either pointer can still be null here.
    if (component_) {
      snapin_->Notify(DataOf(root.cookie).get(), MMCN_REMOVE_CHILDREN, 0);
      component_->Destroy();
    }
    if (snapin_) snapin_->Destroy();
    component_.Reset();
    snapin_.Reset();
  }

  // Makes a node the selected one and rebuilds the pane from nothing. The snap-in fills in
  // columns, rows and texts through the callbacks below while it handles MMCN_SHOW.
  void Show(const TreeItem& item) {
    const Counted showing(acting);
    selected = &item;
    pane = {};
    pane.title = item.name;
    std::u16string view;
    component_->GetResultViewType(item.cookie, &view);
    // Two names are known; any other text is taken as the address of a page. A list leaves the
    // pane's kind as it is.
    if (view == kMessageView) {
      pane.kind = Pane::Kind::kMessage;
    } else if (view != kListView) {
      pane.kind = Pane::Kind::kPage;
      pane.address = view;
    }
    // Comes before the notification, because the view may be told of a text during it and should
    // find this node's actions, and before the test for properties further down.
    AskActions();
    Notify(item.cookie, MMCN_SHOW);
    // The node may have selected another meanwhile, or itself anew.
    if (selected != &item) return;
    // A message without settings of its own leads on to the children, too.
    const bool lists_children =
        pane.kind == Pane::Kind::kList || (pane.kind == Pane::Kind::kMessage && !node_actions.Has(MMC_VERB_PROPERTIES));
    // The children are listed only if the snap-in has inserted no rows of its own.
    if (lists_children && pane.rows.empty())
      for (const auto& child : item.children) AddRow(child->cookie, child.get());
    Tell(Change::kPane);
  }

  // A position past the end, such as 5 of 3 rows, clears the selection.
  void SelectRow(std::optional<size_t> row) {
    pane.selected_row = row && *row < pane.rows.size() ? row : std::nullopt;
    AskActions();
    Tell(Change::kSelection);
  }

  // Null means that the node itself is addressed: either it was asked for, or no row is selected.
  // CookieOf then falls back to the node's cookie.
  const Pane::Row* RowOf(Target target) const {
    return target == Target::kSelection && pane.selected_row ? &pane.rows[*pane.selected_row] : nullptr;
  }
  MMC_COOKIE CookieOf(Target target) const { return RowOf(target) ? RowOf(target)->cookie : selected->cookie; }

  HRESULT Notify(MMC_COOKIE node, MMC_NOTIFY_TYPE event, intptr_t param = 0) {
    return component_->Notify(DataOf(node).get(), event, param);
  }
  void Command(MMC_COOKIE node, LONG command) {
    component_.As<IExtendContextMenu>()->Command(command, DataOf(node).get());
  }

  std::u16string TextOf(MMC_COOKIE node, int column) const {
    RESULTDATAITEM cell{.lParam = node, .nCol = column};
    component_->GetDisplayInfo(&cell);
    return cell.str;
  }

  // The title names the folder that holds the node: the parent if the node is the selected one,
  // else the selected node, in whose pane it is a row.
  void OpenSheet(MMC_COOKIE node, int first_page = 0) {
    const TreeItem* const folder = node == selected->cookie ? selected->parent : selected;
    sheets->Open(node, TitleOf(folder, TextOf(node, kNameColumn)), first_page);
  }

  HRESULT SelectScopeItem(HSCOPEITEM item) override {
    // Checked first, because indexing the map with an unknown id would add a null entry.
    if (!items_.contains(item)) return E_INVALIDARG;
    Show(*items_[item]);
    return S_OK;
  }
  HRESULT UpdateAllViews(MMC_COOKIE node) override {
    // Only the selected node's pane is kept, so a change to any other node needs no work.
    if (node != selected->cookie) return S_OK;
    const HRESULT result = UpdatePane();
    Tell(Change::kPane);
    return result;
  }
  // Does nothing while a call for a person is under way or after Stop. The pane is compared with
  // its former state, so that the view hears of a full pane change only when something in it
  // differs.
  HRESULT Refresh() override {
    if (acting > 0 || !sheets) return S_FALSE;
    const Counted refreshing(acting);
    if (!sheets->Refresh()) return S_FALSE;
    const Pane before = pane;
    UpdatePane();
    Tell(pane == before ? Change::kSelection : Change::kPane);
    return S_OK;
  }
  HRESULT OpenPropertySheet(MMC_COOKIE node, int first_page) override {
    if (const std::optional<size_t> row = PositionOf(node)) SelectRow(row);
    OpenSheet(node, first_page);
    return S_OK;
  }

  HRESULT InsertItem(SCOPEDATAITEM* item) override {
    if (!items_.contains(item->relativeID)) return E_INVALIDARG;
    TreeItem& parent = *items_[item->relativeID];
    // Nodes are allocated singly, so the pointers in items_, in rows and in selected stay valid
    // when the vector of children grows.
    TreeItem& child = *parent.children.emplace_back(std::make_unique<TreeItem>());
    child.cookie = item->lParam;
    child.parent = &parent;
    Describe(child);
    // The id is handed out before Expand, during which the snap-in may already insert children
    // under it. Such calls nest, and a branch is complete before its top item is reported.
    item->ID = child.id;
    Expand(child);
    Tell(Change::kTree);
    return S_OK;
  }
  HRESULT DeleteItem(HSCOPEITEM id) override {
    if (!items_.contains(id) || id == root.id) return E_INVALIDARG;
    const TreeItem* item = items_[id];
    TreeItem& parent = *item->parent;
    // Forgetting the branch first makes the next test work: if the selected node's id is gone, it
    // was inside the branch. The nodes themselves are freed only by erase_if, after selected and
    // the pane have let go of them.
    Forget(*item);
    const bool is_shown = selected == &parent || !items_.contains(selected->id);
    if (is_shown) {
      selected = &parent;
      pane = {};
    }
    std::erase_if(parent.children, [item](const auto& child) { return child.get() == item; });
    Tell(Change::kTree);
    // During Stop the sheets are already gone, and no node is shown any more.
    if (is_shown && sheets) Show(parent);
    return S_OK;
  }

  void EnableVerb(MMC_CONSOLE_VERB verb) override { asked_.verbs.push_back(verb); }
  void SetDefaultVerb(MMC_CONSOLE_VERB verb) override { asked_.default_verb = verb; }

  void InsertColumn(std::u16string_view title) override { pane.columns.emplace_back(title); }
  void InsertRow(MMC_COOKIE node) override { AddRow(node, nullptr); }
  // The selection is a position in the rows, so it has to go with them. The columns stay.
  void DeleteAllRsltItems() override {
    pane.rows.clear();
    pane.selected_row.reset();
  }

  // The view hears of each at once, for the node may go on with a dialog.
  void SetTitleText(std::u16string_view text) override { pane.title = text, Tell(Change::kPane); }
  void SetBodyText(std::u16string_view text) override { pane.body = text, Tell(Change::kPane); }
  void SetIcon(IconIdentifier icon) override { pane.icon = icon, Tell(Change::kPane); }

  TreeItem root;
  const TreeItem* selected = &root;
  Pane pane;
  Actions node_actions, row_actions;
  int acting = 0;  // for a person: calls that have not returned
  About about;
  std::optional<OpenSheets> sheets;
  std::function<void(Change)> observer;

 private:
  struct Menu final : IContextMenuCallback {
    void AddItem(const CONTEXTMENUITEM& item) override { items.push_back(item); }
    std::vector<CONTEXTMENUITEM> items;
  };

  void Tell(Change change) const {
    if (observer) observer(change);
  }

  // Callers pass get() of the returned pointer straight on; the temporary keeps the object alive
  // until their call has returned.
  com::Ptr<IDataObject> DataOf(MMC_COOKIE node) const {
    com::Ptr<IDataObject> object;
    snapin_->QueryDataObject(node, object.Out());
    return object;
  }

  void Describe(TreeItem& item) {
    SCOPEDATAITEM info{.lParam = item.cookie};
    snapin_->GetDisplayInfo(&info);
    // Ids start at 1 and are not used again after a deletion, so an old id held by the snap-in is
    // recognized as unknown.
    item.id = ++last_id_;
    item.name = info.displayname;
    item.image = info.nImage;
    items_[item.id] = &item;
  }
  void Expand(const TreeItem& item) { snapin_->Notify(DataOf(item.cookie).get(), MMCN_EXPAND, item.id); }
  // Removes the ids of a whole branch from the map, but frees no node.
  void Forget(const TreeItem& item) {
    items_.erase(item.id);
    for (const auto& child : item.children) Forget(*child);
  }

  Pane::Row RowFor(MMC_COOKIE node, const TreeItem* item) const {
    Pane::Row row{.cookie = node, .cells = {}, .item = item};
    // A row for a tree node has at least a name and a description, even in a pane without columns;
    // other rows have at least a name. With three columns both kinds get three cells.
    for (size_t column = 0; column < std::max<size_t>(pane.columns.size(), item ? 2 : 1); ++column) {
      RESULTDATAITEM cell{.lParam = node, .nCol = int(column)};
      component_->GetDisplayInfo(&cell);
      if (column == kNameColumn) row.image = cell.nImage;
      row.cells.push_back(std::move(cell.str));
    }
    return row;
  }
  void AddRow(MMC_COOKIE node, const TreeItem* item) { pane.rows.push_back(RowFor(node, item)); }
  HRESULT UpdatePane() {
    const Counted updating(acting);
    // The cookie is remembered, not the position, since the snap-in may rebuild or reorder the
    // rows.
    const MMC_COOKIE row = CookieOf(Target::kSelection);
    const HRESULT result = Notify(selected->cookie, MMCN_VIEW_CHANGE);
    // Rows that stand for child nodes were added by Show, so their texts are fetched again here.
    for (Pane::Row& each : pane.rows)
      if (each.item) each = RowFor(each.cookie, each.item);
    pane.selected_row = PositionOf(row);
    AskActions();
    return result;
  }
  std::optional<size_t> PositionOf(MMC_COOKIE node) const {
    const auto found = std::ranges::find(pane.rows, node, &Pane::Row::cookie);
    return found == pane.rows.end() ? std::nullopt : std::optional<size_t>(found - pane.rows.begin());
  }

  // The snap-in answers MMCN_SELECT by calling EnableVerb and SetDefaultVerb, which write to
  // asked_. It is therefore emptied before the question and read after it.
  Actions ActionsOf(MMC_COOKIE node) {
    asked_ = {};
    Notify(node, MMCN_SELECT);
    Menu menu;
    component_.As<IExtendContextMenu>()->AddMenuItems(DataOf(node).get(), &menu);
    asked_.commands = std::move(menu.items);
    return asked_;
  }
  void AskActions() {
    node_actions = ActionsOf(selected->cookie);
    const Pane::Row* row = RowOf(Target::kSelection);
    row_actions = row ? ActionsOf(row->cookie) : Actions();
    // A double click leads to the node that a row stands for.
    if (!row || !row->item) return;
    row_actions.verbs.insert(row_actions.verbs.begin(), MMC_VERB_OPEN);
    row_actions.default_verb = MMC_VERB_OPEN;
  }

  com::Ptr<IComponentData> snapin_;
  com::Ptr<IComponent> component_;
  std::map<HSCOPEITEM, TreeItem*> items_;
  HSCOPEITEM last_id_ = 0;
  Actions asked_;  // what the node that is being asked has answered so far
};

// With a folder "Rules" below the root, "Spam" becomes "Rules – Spam", while "Rules for mail"
// stays as it is. The root's name is not put in front.
std::u16string TitleOf(const TreeItem* folder, const std::u16string& name) {
  const bool is_named_after_it = folder && name.starts_with(folder->name);
  return folder && folder->parent && !is_named_after_it ? folder->name + u" – " + name : name;
}

Frame::Frame(const CLSID& snapin) : Frame(Create<IComponentData>(snapin)) {
  console_->about = AboutOf(snapin);
}

Frame::Frame(com::Ptr<IComponentData> snapin) : console_(com::Make<Console>()) {
  try {
    console_->Start(std::move(snapin));
  } catch (...) {
    // The destructor does not run when this constructor throws, so the ring of references has to
    // be broken here.
    console_->Stop();
    throw;
  }
}

Frame::~Frame() {
  console_->Stop();
}

void Frame::Observe(std::function<void(Change)> observer) {
  console_->observer = std::move(observer);
}

const TreeItem& Frame::root() const {
  return console_->root;
}

// Walks down by names parted by slashes, without regard to case; the first match among siblings
// wins. An empty path is the root. For "A/B" the first round takes "A" and removes two characters,
// and the last removes just "B", which no slash follows.
const TreeItem* Frame::Find(std::u16string_view path) const {
  const TreeItem* item = &root();
  while (!path.empty()) {
    const std::u16string_view name = path.substr(0, path.find('/'));
    path.remove_prefix(std::min(path.size(), name.size() + 1));
    const auto found = std::ranges::find_if(item->children,
                                            [name](const auto& child) { return text::EqualNoCase(child->name, name); });
    if (found == item->children.end()) return nullptr;
    item = found->get();
  }
  return item;
}

const TreeItem& Frame::selected() const {
  return *console_->selected;
}

const Pane& Frame::pane() const {
  return console_->pane;
}

const Actions& Frame::actions(Target target) const {
  return console_->RowOf(target) ? console_->row_actions : console_->node_actions;
}

std::u16string Frame::status() const {
  const Pane::Row* row = console_->RowOf(Target::kSelection);
  // Only a row that stands for a tree node has its own description shown; for other rows it is the
  // selected node's.
  return console_->TextOf(row && row->item ? row->cookie : selected().cookie, kDescriptionColumn);
}

About Frame::about() const {
  return console_->about;
}

void Frame::Select(const TreeItem& item) {
  console_->Show(item);
}

void Frame::SelectRow(std::optional<size_t> row) {
  console_->SelectRow(row);
}

// A verb that the target does not offer is ignored. The count in acting holds back Refresh until
// the snap-in has returned, which may be after a dialog.
void Frame::Do(MMC_CONSOLE_VERB verb, Target target) {
  if (!actions(target).Has(verb)) return;
  const Counted acting(console_->acting);
  console_->sheets->DropClosed();
  const Pane::Row* row = console_->RowOf(target);
  if (verb == MMC_VERB_PROPERTIES) console_->OpenSheet(console_->CookieOf(target));
  if (verb == MMC_VERB_DELETE) console_->Notify(console_->CookieOf(target), MMCN_DELETE);
  // Show empties the pane and with it this row, but the node it refers to belongs to the tree and
  // lives on.
  if (verb == MMC_VERB_OPEN && row && row->item) Select(*row->item);
}

void Frame::DoDefault(Target target) {
  Do(actions(target).default_verb, target);
}

void Frame::DoCommand(LONG command, Target target) {
  const std::vector<CONTEXTMENUITEM>& offered = actions(target).commands;
  // The snap-in is sent only commands that it has itself put into the target's menu.
  if (std::ranges::find(offered, command, &CONTEXTMENUITEM::lCommandID) == offered.end()) return;
  const Counted acting(console_->acting);
  console_->sheets->DropClosed();
  console_->Command(console_->CookieOf(target), command);
}

bool Frame::Rename(std::u16string_view name) {
  if (!actions().Has(MMC_VERB_RENAME)) return false;
  const Counted acting(console_->acting);
  // The view need not end in a null character, but the snap-in gets a bare pointer, so a
  // terminated copy is kept until the call returns.
  const std::u16string terminated(name);
  const auto param = reinterpret_cast<intptr_t>(terminated.c_str());
  // Success codes other than S_OK, such as S_FALSE, also count as a refusal.
  return console_->Notify(console_->CookieOf(Target::kSelection), MMCN_RENAME, param) == S_OK;
}

void Frame::Help() {
  console_->Notify(console_->CookieOf(Target::kSelection), MMCN_CONTEXTHELP);
}

// Returns whether the address was meant for the console, even if its node does not exist.
// "console:A/B#3" selects node A/B and opens page 3 of its sheet; without a "#" the page is 0.
bool Frame::FollowLink(std::u16string_view address) {
  if (!address.starts_with(kLinkScheme)) return false;
  address.remove_prefix(kLinkScheme.size());
  const std::u16string_view path = address.substr(0, address.find('#'));
  const int page = path == address ? 0 : std::atoi(text::ToUtf8(address.substr(path.size() + 1)).c_str());
  const TreeItem* item = Find(path);
  if (!item) return true;
  Select(*item);
  OpenPage(page);
  return true;
}

std::vector<PageSummary> Frame::pages() const {
  std::vector<PageSummary> summaries;
  if (!actions(Target::kNode).Has(MMC_VERB_PROPERTIES)) return summaries;
  // A page without a guide element gets an empty summary text.
  console_->sheets->VisitPages(selected().cookie, [&](const Page& page) {
    const std::vector<Element>& lines = page.element().children;
    const auto guide = std::ranges::find(lines, Kind::kGuide, &Element::kind);
    summaries.push_back({page.id(), page.title(), guide == lines.end() ? u"" : guide->text});
  });
  return summaries;
}

void Frame::OpenPage(int id) {
  const Counted acting(console_->acting);
  // Quietly does nothing for a node without properties.
  if (actions(Target::kNode).Has(MMC_VERB_PROPERTIES)) console_->OpenSheet(selected().cookie, id);
}

Sheet* Frame::sheet(Target target) const {
  return console_->sheets->Find(console_->CookieOf(target));
}

bool Frame::Close() {
  // The question comes only if a sheet has changes. Agreeing to it is not enough, as CloseAll can
  // still report failure.
  if (console_->sheets->modified() && !Ask(kDiscardQuestion)) return false;
  return console_->sheets->CloseAll();
}

}  // namespace ui

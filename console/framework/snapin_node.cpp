#include "console/framework/snapin_node.h"

#include "console/framework/component_data.h"
#include "console/framework/property_page.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kNameHeader = 484, kDescriptionHeader = 485;

std::u16string TextOrNone(int id) {
  return id ? ui::Text(id) : u"";
}

}  // namespace

CSnapinNode::~CSnapinNode() = default;

HRESULT CSnapinNode::SetDisplayName(const NodeInitData& data) {
  m_displayName = data.name.empty() ? TextOrNone(m_values.name) : data.name;
  m_componentData = data.componentData;
  m_parent = data.parent;
  m_children.clear();
  CreateChildren();
  return S_OK;
}

CSnapinNode& CSnapinNode::AddChild(std::unique_ptr<CSnapinNode> child, std::u16string name) {
  CSnapinNode& added = *m_children.emplace_back(std::move(child));
  added.SetDisplayName({std::move(name), m_componentData, this});
  return added;
}

IConsole2& CSnapinNode::console() const {
  return m_componentData->console();
}

HRESULT CSnapinNode::GetScopeDisplayInfo(SCOPEDATAITEM* item) const {
  item->displayname = m_displayName;
  item->nImage = GetImageIndex();
  return S_OK;
}

HRESULT CSnapinNode::OnExpand(HSCOPEITEM item) {
  m_scopeItem = item;
  DeleteScopeItems();
  HRESULT result = S_FALSE;
  for (const auto& child : m_children) {
    SCOPEDATAITEM inserted{.lParam = child->GetCookie(), .relativeID = item};
    if (child->m_shown) result = m_componentData->name_space().InsertItem(&inserted);
    child->m_scopeItem = inserted.ID;
  }
  return result;
}

void CSnapinNode::DeleteScopeItems() {
  for (const auto& child : m_children)
    if (child->m_scopeItem) m_componentData->name_space().DeleteItem(std::exchange(child->m_scopeItem, 0));
}

HRESULT CSnapinNode::OnRemoveChildren() {
  for (const auto& child : m_children) child->OnRemoveChildren();
  DeleteScopeItems();
  m_children.clear();
  return S_OK;
}

std::u16string CSnapinNode::GetResultViewType() {
  return std::u16string(m_children.empty() ? kMessageView : kListView);
}

HRESULT CSnapinNode::GetResultDisplayInfo(RESULTDATAITEM* item) const {
  item->nImage = GetImageIndex();
  if (item->nCol > 1) return S_FALSE;
  item->str = item->nCol == 0 ? m_displayName : TextOrNone(m_values.description);
  return S_OK;
}

HRESULT CSnapinNode::OnShow(const ResultView& view) {
  if (m_values.title) view.message.SetTitleText(ui::Text(m_values.title));
  view.message.SetBodyText(TextOrNone(m_values.body ? m_values.body : m_values.description));
  if (m_children.empty()) {
    view.message.SetIcon(Icon_Information);
    return S_OK;
  }
  view.header.InsertColumn(ui::Text(kNameHeader));
  view.header.InsertColumn(ui::Text(kDescriptionHeader));
  return S_OK;
}

HRESULT CSnapinNode::OnSelect(IConsoleVerb& verbs) {
  if (QueryPagesFor() != S_OK) return S_OK;
  verbs.EnableVerb(MMC_VERB_PROPERTIES);
  verbs.SetDefaultVerb(MMC_VERB_PROPERTIES);
  return S_OK;
}

HRESULT CSnapinNode::OnContextHelp() const {
  if (!m_values.help && m_parent) return m_parent->OnContextHelp();
  ui::host().ShowHelp(m_values.help);
  return S_OK;
}

HRESULT CSnapinNode::QueryPagesFor() {
  return PagePlace::MakersOf(m_values.sheet).empty() ? S_FALSE : S_OK;
}

HRESULT CSnapinNode::CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle) {
  bool has_pages = false;
  for (const PagePlace::Maker& make : PagePlace::MakersOf(m_values.sheet)) {
    std::unique_ptr<CMMCPropertyPage> page = make(*this);
    if (!page) continue;
    page->m_pNode = this;
    if (!page->help()) page->SetHelp(m_values.help);
    sheet.AddPage(std::move(page));
    has_pages = true;
  }
  if (!has_pages) return S_FALSE;
  m_notifyHandle = handle;
  return S_OK;
}

}  // namespace console

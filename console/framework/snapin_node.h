// What every entry of the console's tree, and every row of its lists, is. As it stands it is a feature or a folder that
// a row of values describes: it explains itself, lists its children if it has any, and opens the pages of its sheet.
// An operation may throw; the failure is then logged and shown.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "console/framework/page_place.h"
#include "platform/ui/frame/snapin.h"

namespace console {

class CComponentData;

// All numbers but `icon` and `help` are ids of texts; 0 is none.
struct NodeValues {
  GUID type = {};
  int icon = 0;
  int name = 0;
  int description = 0;
  int title = 0;  // of the message in the result pane
  int body = 0;
  SheetId sheet = SheetId::kNone;
  int help = 0;
};

struct NodeInitData {
  std::u16string name;  // empty for that of the node's values
  CComponentData* componentData = nullptr;
  CSnapinNode* parent = nullptr;
};

// The parts of the result pane, which is empty when a node is to be shown.
struct ResultView {
  IMessageView& message;
  IHeaderCtrl2& header;
  IResultData& rows;
};

class CSnapinNode {
 public:
  explicit CSnapinNode(const NodeValues& values) : m_values(values) {}
  virtual ~CSnapinNode();
  CSnapinNode(const CSnapinNode&) = delete;
  CSnapinNode& operator=(const CSnapinNode&) = delete;

  MMC_COOKIE GetCookie() { return reinterpret_cast<MMC_COOKIE>(this); }
  const GUID& GetNodeType() const { return m_values.type; }
  const std::u16string& GetDisplayName() const { return m_displayName; }
  virtual int GetImageIndex() const { return m_values.icon; }
  // The first call that a node gets: it takes its name and makes its children.
  virtual HRESULT SetDisplayName(const NodeInitData& data);

  // The tree.
  HRESULT GetScopeDisplayInfo(SCOPEDATAITEM* item) const;
  HRESULT OnExpand(HSCOPEITEM item);  // inserts the children whose m_shown is set
  virtual HRESULT OnRemoveChildren();

  // The result pane.
  virtual std::u16string GetResultViewType();  // kListView with children, else kMessageView; or a page's address
  virtual HRESULT GetResultDisplayInfo(RESULTDATAITEM* item) const;  // name and description
  virtual HRESULT OnShow(const ResultView& view);                    // title and body, and the columns for the children
  virtual HRESULT OnViewChange(const ResultView&) { return E_NOTIMPL; }

  // What a person can do.
  virtual HRESULT OnSelect(IConsoleVerb& verbs);  // Properties, and as the default, while QueryPagesFor is S_OK
  virtual HRESULT OnRename(std::u16string_view) { return S_FALSE; }
  virtual HRESULT OnDelete() { return E_NOTIMPL; }
  virtual HRESULT AddMenuItems(IContextMenuCallback&) { return S_FALSE; }
  virtual HRESULT OnMenuCommand(LONG) { return S_FALSE; }
  HRESULT OnContextHelp() const;

  // The sheet: the pages that have a PagePlace in that of the node's values.
  virtual HRESULT QueryPagesFor();
  virtual HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, DWORD handle);
  virtual HRESULT OnPropertyChange() { return S_OK; }  // after a page has saved

  bool m_shown = true;
  DWORD m_notifyHandle = 0;  // not 0 while the sheet is open

 protected:
  virtual void CreateChildren() {}
  // For CreateChildren. The child gets its SetDisplayName here.
  CSnapinNode& AddChild(std::unique_ptr<CSnapinNode> child, std::u16string name = {});
  template <class Node, class... T>
  Node& AddChild(T&&... arguments) {
    return static_cast<Node&>(AddChild(std::make_unique<Node>(std::forward<T>(arguments)...)));
  }

  // Not before the frame has expanded the node, or shown its row.
  IConsole2& console() const;
  HSCOPEITEM scope_item() const { return m_scopeItem; }

  const NodeValues m_values;
  std::u16string m_displayName;
  CComponentData* m_componentData = nullptr;
  CSnapinNode* m_parent = nullptr;

 private:
  void DeleteScopeItems();

  std::vector<std::unique_ptr<CSnapinNode>> m_children;
  HSCOPEITEM m_scopeItem = 0;
};

// The top of the tree. Its SetDisplayName opens the configuration database.
std::unique_ptr<CSnapinNode> NewRootNode();

}  // namespace console

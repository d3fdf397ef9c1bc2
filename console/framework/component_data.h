// The two objects through which the frame reaches the nodes: one for the tree, one for the result pane. They only pass
// each call on to the node that it concerns.
#pragma once

#include "console/framework/snapin_node.h"

namespace console {

class CConsoleApp;

// What both of them answer.
template <class Main>
class NodeRouter : public com::Object<Main, IExtendPropertySheet2, IExtendContextMenu> {
 public:
  HRESULT QueryPagesFor(IDataObject* node) override;
  HRESULT CreatePropertyPages(IPropertySheetCallback* sheet, DWORD handle, IDataObject* node) override;
  HRESULT AddMenuItems(IDataObject* node, IContextMenuCallback* menu) override;
  HRESULT Command(LONG command, IDataObject* node) override;
};

class CComponentData final : public NodeRouter<IComponentData> {
 public:
  CComponentData();  // builds all nodes
  ~CComponentData() override;

  HRESULT Initialize(IUnknown* console) override;
  HRESULT CreateComponent(IComponent** component) override;
  HRESULT Notify(IDataObject* node, MMC_NOTIFY_TYPE event, intptr_t param) override;
  HRESULT Destroy() override;
  HRESULT QueryDataObject(MMC_COOKIE node, IDataObject** object) override;
  HRESULT GetDisplayInfo(SCOPEDATAITEM* item) override;
  HRESULT CompareObjects(IDataObject* a, IDataObject* b) override;

  // Between Initialize and Destroy.
  IConsole2& console() const { return *console_; }
  IConsoleNameSpace2& name_space() const { return *name_space_; }
  CSnapinNode& NodeOf(MMC_COOKIE cookie) const { return cookie ? *reinterpret_cast<CSnapinNode*>(cookie) : *root_; }

 private:
  const std::shared_ptr<CConsoleApp> app_;
  const std::unique_ptr<CSnapinNode> root_;
  com::Ptr<IConsole2> console_;
  com::Ptr<IConsoleNameSpace2> name_space_;
};

com::Ptr<IComponentData> NewComponentData();

}  // namespace console

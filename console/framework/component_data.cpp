/*
 * Passes the calls of the management console on to the nodes of the tree. CComponentData owns the
 * tree and serves its pane, each CComponent serves one view, and NodeRouter has what both share:
 * sheets and menus. The node comes from a data object, a cookie or the parameter of the event, and
 * its work mostly runs inside Call, which turns an exception into a message and an error code.
 * Initialize fetches the interfaces of the frame that the events use, and Destroy gives them up.
 */
#include "console/framework/component_data.h"

#include "console/common/failure.h"
#include "console/common/settings.h"
#include "console/framework/console_app.h"
#include "console/framework/data_object.h"
#include "platform/system/trace.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kNodeFailed = 20003;

// No exception of a node reaches the frame, and none goes unseen.
HRESULT Call(CSnapinNode* node, const std::function<HRESULT(CSnapinNode&)>& operation) {
  // An object without a node is no error: S_FALSE says that nothing was done.
  if (!node) return S_FALSE;
  HRESULT result = S_OK;
  // An error code that the node returns goes back as it is. Only an exception is logged and shown,
  // and its code then takes the place of the result.
  const std::optional<Failure> failure = FailureOf([&] { result = operation(*node); });
  if (!failure) return result;
  g_consoleSettings.Log(kError, u"The node %s failed (0x%X) %s", node->GetDisplayName(), failure->code,
                        failure->reason);
  ui::ShowError(kNodeFailed, failure->reason);
  return failure->code;
}

CSnapinNode* NodeOfEvent(const char* receiver, IDataObject* object, MMC_NOTIFY_TYPE event, intptr_t param) {
  // This event names its node in the parameter, not by a data object, so whoever sends it has to
  // pass a CSnapinNode that still exists.
  CSnapinNode* node =
      event == MMCN_PROPERTY_CHANGE ? reinterpret_cast<CSnapinNode*>(param) : NodeFromDataObject(object);
  // The text is put together only while someone traces, as this runs for each event.
  if (node && sys::IsTracing())
    sys::Trace(text::Format(u"%S::Notify( %s ) - %04X\n", receiver, node->GetDisplayName(), DWORD(event)));
  return node;
}

class CComponent final : public NodeRouter<IComponent> {
 public:
  explicit CComponent(CComponentData& owner) : owner_(&owner) {}

  HRESULT Initialize(IConsole2* console) override {
    const com::Ptr<IConsole2> frame = console;
    verbs_ = frame.As<IConsoleVerb>();
    message_ = frame.As<IMessageView>();
    header_ = frame.As<IHeaderCtrl2>();
    rows_ = frame.As<IResultData>();
    // All four are required, because the events dereference them without looking.
    return verbs_ && message_ && header_ && rows_ ? S_OK : E_NOINTERFACE;
  }

  HRESULT Notify(IDataObject* object, MMC_NOTIFY_TYPE event, intptr_t param) override {
    return Call(NodeOfEvent("IComponent", object, event, param), [&](CSnapinNode& node) {
      switch (event) {
        case MMCN_DELETE:
          return node.OnDelete();
        case MMCN_PROPERTY_CHANGE:
          return node.OnPropertyChange();
        case MMCN_RENAME:
          return node.OnRename(reinterpret_cast<const char16_t*>(param));
        case MMCN_SELECT:
          return node.OnSelect(*verbs_);
        case MMCN_SHOW:
          return node.OnShow({*message_, *header_, *rows_});
        case MMCN_VIEW_CHANGE:
          return node.OnViewChange({*message_, *header_, *rows_});
        case MMCN_CONTEXTHELP:
          return node.OnContextHelp();
        default:
          // Tells the frame that the event was not handled, so it does what it does by default.
          return S_FALSE;
      }
    });
  }

  // Gives the references up now and not in the destructor, since the frame and the view could
  // otherwise keep each other alive.
  HRESULT Destroy() override {
    verbs_.Reset();
    message_.Reset();
    header_.Reset();
    rows_.Reset();
    return S_OK;
  }

  HRESULT GetResultViewType(MMC_COOKIE cookie, std::u16string* view) override {
    return Call(&owner_->NodeOf(cookie), [view](CSnapinNode& node) { return *view = node.GetResultViewType(), S_OK; });
  }

  HRESULT GetDisplayInfo(RESULTDATAITEM* item) override {
    return Call(&owner_->NodeOf(item->lParam), [item](CSnapinNode& node) { return node.GetResultDisplayInfo(item); });
  }

 private:
  // A counted reference, so the tree outlives each view that still asks it for nodes.
  const com::Ptr<CComponentData> owner_;
  com::Ptr<IConsoleVerb> verbs_;
  com::Ptr<IMessageView> message_;
  com::Ptr<IHeaderCtrl2> header_;
  com::Ptr<IResultData> rows_;
};

}  // namespace

template <class Main>
HRESULT NodeRouter<Main>::QueryPagesFor(IDataObject* object) {
  return Call(NodeFromDataObject(object), [](CSnapinNode& node) { return node.QueryPagesFor(); });
}

template <class Main>
HRESULT NodeRouter<Main>::CreatePropertyPages(IPropertySheetCallback* sheet, DWORD handle, IDataObject* object) {
  return Call(NodeFromDataObject(object), [&](CSnapinNode& node) {
    // What a node does for the opening of its sheet is left out when none opens.
    if (handle == IExtendPropertySheet2::kNoSheet) return node.CSnapinNode::CreatePropertyPages(*sheet, handle);
    // The virtual call, unlike the qualified one above, reaches what the node's own class adds.
    return node.CreatePropertyPages(*sheet, handle);
  });
}

template <class Main>
HRESULT NodeRouter<Main>::AddMenuItems(IDataObject* object, IContextMenuCallback* menu) {
  return Call(NodeFromDataObject(object), [menu](CSnapinNode& node) { return node.AddMenuItems(*menu); });
}

template <class Main>
HRESULT NodeRouter<Main>::Command(LONG command, IDataObject* object) {
  return Call(NodeFromDataObject(object), [command](CSnapinNode& node) { return node.OnMenuCommand(command); });
}

// The templates are defined here, so other files can link to this one only if it is instantiated.
// The one for IComponent comes about through CComponent.
template class NodeRouter<IComponentData>;

// The name is set in the body, when app_ and root_ both exist. Going through Call keeps a failure
// from leaving the constructor.
CComponentData::CComponentData() : app_(CConsoleApp::Get()), root_(NewRootNode()) {
  Call(root_.get(), [this](CSnapinNode& root) {
    return root.SetDisplayName({.name = g_consoleSettings.m_productInfo.m_productShortName, .componentData = this});
  });
}

CComponentData::~CComponentData() = default;

HRESULT CComponentData::Initialize(IUnknown* console) {
  const com::Ptr<IUnknown> frame = console;
  name_space_ = frame.As<IConsoleNameSpace2>();
  console_ = frame.As<IConsole2>();
  return name_space_ && console_ ? S_OK : E_NOINTERFACE;
}

HRESULT CComponentData::CreateComponent(IComponent** component) {
  // The temporary pointer holds the new object until the end of the statement, so Give can hand
  // out a reference before that one is dropped.
  return com::Give(com::Make<CComponent>(*this).get(), component);
}

HRESULT CComponentData::Notify(IDataObject* object, MMC_NOTIFY_TYPE event, intptr_t param) {
  return Call(NodeOfEvent("IComponentData", object, event, param), [&](CSnapinNode& node) {
    switch (event) {
      case MMCN_EXPAND:
        return node.OnExpand(param);
      case MMCN_PROPERTY_CHANGE: {
        // The node acts first, so that the refresh shows its new state. The refresh does not alter
        // the result.
        const HRESULT result = node.OnPropertyChange();
        console_->Refresh();
        return result;
      }
      case MMCN_REMOVE_CHILDREN:
        return node.OnRemoveChildren();
      default:
        return S_FALSE;
    }
  });
}

HRESULT CComponentData::Destroy() {
  // After this the frame must send no more property changes, as they use console_.
  name_space_.Reset();
  console_.Reset();
  return S_OK;
}

// Makes a new object for each request, even for the same node.
HRESULT CComponentData::QueryDataObject(MMC_COOKIE node, IDataObject** object) {
  return com::Give(com::Make<CSnapinDataObject>(NodeOf(node)).get(), object);
}

HRESULT CComponentData::GetDisplayInfo(SCOPEDATAITEM* item) {
  return NodeOf(item->lParam).GetScopeDisplayInfo(item);
}

HRESULT CComponentData::CompareObjects(IDataObject* a, IDataObject* b) {
  const CSnapinNode* node = NodeFromDataObject(a);
  // Compares the nodes, because two objects for one node are never the same object. The test for
  // null keeps two objects without a node from counting as equal.
  return node && node == NodeFromDataObject(b) ? S_OK : S_FALSE;
}

com::Ptr<IComponentData> NewComponentData() {
  return com::Make<CComponentData>();
}

}  // namespace console

// What the frame of the console and the library that fills it, the snap-in, know of each other. The snap-in names each
// of its nodes by a cookie, or by a data object that it makes from one.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/com/unknown.h"

namespace ui {
class Page;
}

using MMC_COOKIE = intptr_t;  // 0 is the root
using HSCOPEITEM = intptr_t;  // a place in the tree; never 0

// A node in the tree. Its name and image are asked for whenever they are needed.
struct SCOPEDATAITEM {
  MMC_COOKIE lParam = 0;
  HSCOPEITEM relativeID = 0;  // the parent
  HSCOPEITEM ID = 0;          // given by InsertItem
  std::u16string displayname = {};
  int nImage = 0;
};

// One cell of a row in the result pane.
struct RESULTDATAITEM {
  MMC_COOKIE lParam = 0;
  int nCol = 0;
  std::u16string str = {};
  int nImage = 0;
};

enum MMC_CONSOLE_VERB {
  MMC_VERB_NONE = 0,
  MMC_VERB_OPEN = 0x8000,
  MMC_VERB_DELETE = 0x8003,
  MMC_VERB_PROPERTIES = 0x8004,
  MMC_VERB_RENAME = 0x8005,
};

enum MMC_NOTIFY_TYPE {
  MMCN_DELETE = 0x8009,
  MMCN_EXPAND = 0x800B,           // param: the node's HSCOPEITEM
  MMCN_PROPERTY_CHANGE = 0x8010,  // without a data object; param: the node's cookie
  MMCN_REMOVE_CHILDREN = 0x8013,  // only at the end, to the root, when all sheets are closed
  MMCN_RENAME = 0x8014,           // param: the new name, a const char16_t*
  MMCN_SELECT = 0x8015,
  MMCN_SHOW = 0x8016,
  MMCN_VIEW_CHANGE = 0x8017,
  MMCN_CONTEXTHELP = 0x8019,
};

// What a node shows in the result pane: its rows, its message, or else the page at the address that it gives.
constexpr std::u16string_view kListView = u"";
constexpr std::u16string_view kMessageView = u"{80F94176-FCCC-11D2-B991-00C04F8ECD78}";

enum IconIdentifier { Icon_None = 0, Icon_Error = 32513, Icon_Warning = 32515, Icon_Information = 32516 };

enum MenuInsertionPoint : DWORD {
  CCM_INSERTIONPOINTID_PRIMARY_TOP = 0xA0000000,
  CCM_INSERTIONPOINTID_PRIMARY_NEW = 0xA0000001,  // makes a new item; also a button of the pane
};

struct CONTEXTMENUITEM {
  std::u16string strName;
  std::u16string strStatusBarText;
  LONG lCommandID = 0;
  MenuInsertionPoint lInsertionPointID = CCM_INSERTIONPOINTID_PRIMARY_TOP;
};

constexpr char CCF_DISPLAY_NAME[] = "CCF_DISPLAY_NAME";      // UTF-16 with its terminator
constexpr char CCF_NODETYPE[] = "CCF_NODETYPE";              // a GUID
constexpr char CCF_SZNODETYPE[] = "CCF_SZNODETYPE";          // the same as text
constexpr char CCF_SNAPIN_CLASSID[] = "CCF_SNAPIN_CLASSID";  // a GUID
constexpr HRESULT DV_E_FORMATETC = HRESULT(0x80040064);

struct IDataObject : IUnknown {
  static constexpr IID kId = sys::Guid("{0000010E-0000-0000-C000-000000000046}");
  virtual HRESULT GetDataHere(std::string_view format, std::string* bytes) = 0;
};

// The frame's side. One object answers the first six.

struct IConsole2 : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E301}");
  // Shows the node anew, also when it is the selected one.
  virtual HRESULT SelectScopeItem(HSCOPEITEM item) = 0;
  // A node that is being shown gets MMCN_VIEW_CHANGE.
  virtual HRESULT UpdateAllViews(MMC_COOKIE node) = 0;
  // After a change to what nodes and pages show, whoever has made it: the node that is shown gets MMCN_VIEW_CHANGE, the
  // texts of its children are asked for anew, and the open pages follow. S_FALSE asks for another call in a moment: a
  // node or a page is at work on what a person has asked for, or a page has to ask a server first.
  virtual HRESULT Refresh() = 0;
  // Selects the node's row, if it has one, and opens its sheet, with that page in front if it is not 0.
  virtual HRESULT OpenPropertySheet(MMC_COOKIE node, int first_page) = 0;
};

struct IConsoleNameSpace2 : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E302}");
  virtual HRESULT InsertItem(SCOPEDATAITEM* item) = 0;  // as the last child
  virtual HRESULT DeleteItem(HSCOPEITEM item) = 0;      // with all below it
};

// For the answer to MMCN_SELECT, before which all verbs are off.
struct IConsoleVerb : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E303}");
  virtual void EnableVerb(MMC_CONSOLE_VERB verb) = 0;
  virtual void SetDefaultVerb(MMC_CONSOLE_VERB verb) = 0;
};

struct IHeaderCtrl2 : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E304}");
  virtual void InsertColumn(std::u16string_view title) = 0;  // as the last
};

// The rows of a list besides the node's children in the tree, which the frame lists by itself.
struct IResultData : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E305}");
  virtual void InsertRow(MMC_COOKIE node) = 0;  // as the last
  virtual void DeleteAllRsltItems() = 0;
};

// A list has a message too, which stands above its rows.
struct IMessageView : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E306}");
  virtual void SetTitleText(std::u16string_view text) = 0;
  virtual void SetBodyText(std::u16string_view text) = 0;
  virtual void SetIcon(IconIdentifier icon) = 0;
};

// These two live only as long as the call that gets them.
struct IContextMenuCallback {
  virtual void AddItem(const CONTEXTMENUITEM& item) = 0;

 protected:
  ~IContextMenuCallback() = default;
};

struct IPropertySheetCallback {
  virtual void AddPage(std::unique_ptr<ui::Page> page) = 0;  // it goes when its sheet has closed

 protected:
  ~IPropertySheetCallback() = default;
};

// Tells the snap-in that a page of the sheet with this handle was applied, and gives its answer.
PLATFORM_API HRESULT MMCPropertyChangeNotify(DWORD handle, MMC_COOKIE node);

// The snap-in's side. Both of its objects also answer IExtendPropertySheet2 and IExtendContextMenu.

// The result pane.
struct IComponent : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E311}");
  virtual HRESULT Initialize(IConsole2* console) = 0;
  virtual HRESULT Notify(IDataObject* node, MMC_NOTIFY_TYPE event, intptr_t param) = 0;
  virtual HRESULT Destroy() = 0;
  virtual HRESULT GetResultViewType(MMC_COOKIE node, std::u16string* view) = 0;
  virtual HRESULT GetDisplayInfo(RESULTDATAITEM* item) = 0;
};

// The tree; the object of the snap-in's class.
struct IComponentData : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E312}");
  virtual HRESULT Initialize(IUnknown* console) = 0;
  virtual HRESULT CreateComponent(IComponent** component) = 0;
  virtual HRESULT Notify(IDataObject* node, MMC_NOTIFY_TYPE event, intptr_t param) = 0;
  virtual HRESULT Destroy() = 0;
  virtual HRESULT QueryDataObject(MMC_COOKIE node, IDataObject** object) = 0;
  virtual HRESULT GetDisplayInfo(SCOPEDATAITEM* item) = 0;
  virtual HRESULT CompareObjects(IDataObject* a, IDataObject* b) = 0;  // S_OK for the same node
};

struct IExtendPropertySheet2 : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E313}");
  virtual HRESULT QueryPagesFor(IDataObject* node) = 0;  // S_OK when it has any
  // A sheet opens only after S_OK, and only with pages. With kNoSheet they are only read, and nothing else may happen.
  static constexpr DWORD kNoSheet = 0;
  virtual HRESULT CreatePropertyPages(IPropertySheetCallback* sheet, DWORD handle, IDataObject* node) = 0;
};

struct IExtendContextMenu : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E314}");
  virtual HRESULT AddMenuItems(IDataObject* node, IContextMenuCallback* menu) = 0;
  virtual HRESULT Command(LONG command, IDataObject* node) = 0;
};

struct ISnapinAbout : IUnknown {
  static constexpr IID kId = sys::Guid("{6B0E5C11-52A7-4D3E-8C19-7F40A1D2E315}");
  virtual HRESULT GetSnapinDescription(std::u16string* description) = 0;
  virtual HRESULT GetProvider(std::u16string* name) = 0;
  virtual HRESULT GetSnapinVersion(std::u16string* version) = 0;
  virtual HRESULT GetSnapinImage(int* image) = 0;
};

// Below HKEY_LOCAL_MACHINE, with a key for each snap-in: its class id, with the values "NameString" and "About".
constexpr char16_t kSnapInsKey[] = u"SOFTWARE\\Microsoft\\MMC\\SnapIns";

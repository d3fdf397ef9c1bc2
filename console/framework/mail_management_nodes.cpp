// The branch of the tree for all that is done with mail besides filtering it.
#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/framework/item_folders.h"
#include "console/framework/node_place.h"
#include "console/framework/nodes.h"
#include "console/framework/page_conditions.h"
#include "console/framework/web_nodes.h"
#include "platform/ui/resources.h"

namespace console {
namespace {

using enum SheetId;
using sys::Guid;

// Type; icon; the texts of name, description, title and body; sheet; help.
// clang-format off
constexpr NodeValues
    kFolder          = {Guid("{42B8B010-1501-434F-6CBE-B9AACD96E368}"), 1085, 463, 487},
    kNoArchiveFolder = {Guid("{950F131E-403D-4D98-AB08-41B48E2DCD77}"), 1085, 463, 487},
    kArchivingFolder = {Guid("{41B8B010-1521-434F-3CBE-49AACD96E368}"), 1092, 111, 497,   264, 265, kArchiving, 1230},
    kSearch          = {Guid("{53F8DEA8-7828-45A9-9A52-3E454BED06B4}"), 1101, 464, 20240, 465, 466, kArchiveSearch};
// clang-format on
constexpr int kNoSearchTitle = 599, kNoSearchBody = 600, kSearchIsThere = 20241;

// The archive's search, which is a web site of another program.
class CStaticNodeMAILARC final : public CSnapinNode {
 public:
  CStaticNodeMAILARC() : CSnapinNode(kSearch) {}

  // Reads the address anew at each call and keeps in has_address_ which kind of view it chose.
  // OnShow relies on that, so the two must agree on one reading.
  std::u16string GetResultViewType() override {
    const std::u16string address = GetURL();
    has_address_ = IsWebAddress(address);
    return has_address_ ? address : std::u16string(kMessageView);
  }

  HRESULT OnShow(const ResultView& view) override {
    const HRESULT result = CSnapinNode::OnShow(view);
    // The base class has filled in the node's usual texts by now. Only the body changes when the
    // site is there; without an address, title and body are replaced in the transport case, and
    // otherwise the usual texts stay.
    if (has_address_) {
      view.message.SetBodyText(ui::Text(kSearchIsThere));
    } else if (RunsInTransport()) {
      view.message.SetTitleText(ui::Text(kNoSearchTitle));
      view.message.SetBodyText(ui::Text(kNoSearchBody));
    }
    return result;
  }

  // S_FALSE tells the console that there are no property pages, so in the transport case the node
  // offers none.
  HRESULT QueryPagesFor() override { return RunsInTransport() ? S_FALSE : CSnapinNode::QueryPagesFor(); }
  // Selecting the node again makes the console ask for the view type once more, which picks up a
  // changed address.
  HRESULT OnPropertyChange() override { return console().SelectScopeItem(scope_item()); }

 private:
  static std::u16string GetURL() {
    g_consoleSettings.Log(kInfo, u"CStaticNodeMAILARC::GetURL");
    std::u16string address;
    // The assignment comes last, so a failure on the way leaves `address` as it was created. The
    // failure is logged and goes no further, and the caller judges the result with IsWebAddress.
    if (const auto failure = FailureOf([&] { address = OpenConfig(u"SELECT * FROM awi")->Field(u"url").Text(); }))
      g_consoleSettings.Log(kError, u"CStaticNodeMAILARC::GetURL failed to load settings (0x%X)", failure->code);
    else
      g_consoleSettings.Log(kInfo, u"CStaticNodeMAILARC::GetURL: %s", address);
    return address;
  }

  // Set by GetResultViewType and read by OnShow.
  bool has_address_ = false;
};

class CArchivingFolderNode final : public CMessageFolder {
 public:
  CArchivingFolderNode() : CMessageFolder(kArchivingFolder) {}

 private:
  void CreateChildren() override {
    AddChild<CStaticNodeMAILARC>();
    AddChild(NewArchivePageNode());
  }
};

// One flag decides both the node's values, with their own GUID for each case, and whether the
// archiving folder is among its children.
class CMailManagementNode final : public CSnapinNode {
 public:
  explicit CMailManagementNode(bool has_archive)
      : CSnapinNode(has_archive ? kFolder : kNoArchiveFolder), has_archive_(has_archive) {}

 private:
  void CreateChildren() override {
    // Make can give no node, and then the branch goes without this entry; the same holds for
    // reporting below. The order of the calls is the order in which the children are added.
    if (auto lists = NodePlace::Make(kMailingList)) AddChild(std::move(lists));
    AddChild(NewDisclaimersNode());
    if (has_archive_) AddChild<CArchivingFolderNode>();
    AddChild(NewMonitoringNode());
    AddChild(NewAutoRepliesNode());
    if (auto reporting = NodePlace::Make(kReporting)) AddChild(std::move(reporting));
  }

  // Kept because CreateChildren needs it after the constructor has finished.
  const bool has_archive_;
};

}  // namespace

std::unique_ptr<CSnapinNode> NewMailManagementFolder() {
  // Only the value 1 hides the archive; 0 or any other number leaves it in the tree. The setting
  // is read once, when the node is made.
  return std::make_unique<CMailManagementNode>(g_consoleSettings.ReadRegDword(u"Config", u"HideMailArchiving") != 1u);
}

}  // namespace console

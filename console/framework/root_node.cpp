// The top of the tree, which opens the configuration database.
#include "console/common/config_database.h"
#include "console/common/settings.h"
#include "console/framework/item_folders.h"
#include "console/framework/snapin_ids.h"
#include "console/framework/snapin_node.h"

namespace console {
namespace {

class SettingsFolder final : public CSnapinNode {
 public:
  SettingsFolder(int icon, SheetId sheet) : CSnapinNode({.icon = icon}), sheet_(sheet) {}

 private:
  void CreateChildren() override {
    AddChild(std::make_unique<CSnapinNode>(NodeValues{.icon = 1225, .sheet = sheet_}), u"Settings");
  }

  const SheetId sheet_;
};

class CMailManagementNode final : public CSnapinNode {
 public:
  CMailManagementNode() : CSnapinNode({.icon = 1085}) {}

 private:
  void CreateChildren() override {
    AddChild(NewDisclaimersNode());
    AddChild(NewMonitoringNode());
    AddChild(NewAutoRepliesNode());
  }
};

class CRootNode final : public CSnapinNode {
 public:
  CRootNode() : CSnapinNode({.type = CLSID_Snapin, .icon = 1065}) {}
  ~CRootNode() override { g_spConfigConnection.Reset(); }

 private:
  void CreateChildren() override {
    g_spConfigConnection = ado::NewConnection();
    g_spConfigConnection->Open(u"Data Source=" +
                               ado::ConnectionValue(g_consoleSettings.m_moduleFolder + u"/config.mdb"));
    AddChild(std::make_unique<SettingsFolder>(1168, SheetId::kAntiSpamSettings), u"Anti-spam");
    AddChild(std::make_unique<CMailManagementNode>(), u"Mail management");
    AddChild(std::make_unique<SettingsFolder>(1093, SheetId::kGeneralSettings), u"General");
  }
};

}  // namespace

std::unique_ptr<CSnapinNode> NewRootNode() {
  return std::make_unique<CRootNode>();
}

}  // namespace console

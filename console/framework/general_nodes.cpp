// The branch of the tree for the installation as a whole.
#include "console/framework/nodes.h"

namespace console {
namespace {

using enum SheetId;
using sys::Guid;

// Type; icon; the texts of name, description, title and body; sheet; help.
// clang-format off
constexpr NodeValues
    kFolder       = {Guid("{41B8B121-7A08-434F-6CBE-B9AACD96E368}"), 1093, 192, 488},
    kSettings     = {Guid("{A8099DEB-2C1B-4F17-ADA5-4D55D43292EB}"), 1225, 660, 659, 273, 274, kGeneralSettings, 1290},
    kUpdateChecks = {Guid("{1234CB4B-153E-4C5F-602E-778F8EA8B26F}"), 1094, 194, 501, 194, 195, kAutoUpdate, 20204};
// clang-format on

class CGeneralSettingsNode final : public CSnapinNode {
 public:
  CGeneralSettingsNode() : CSnapinNode(kFolder) {}

 private:
  void CreateChildren() override {
    AddChild<CSnapinNode>(kSettings);
    AddChild<CSnapinNode>(kUpdateChecks);
    AddChild(NewPatchCheckNode());
  }
};

}  // namespace

std::unique_ptr<CSnapinNode> NewGeneralFolder() {
  return std::make_unique<CGeneralSettingsNode>();
}

}  // namespace console

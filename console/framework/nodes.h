// The branches of the tree below its root.
#pragma once

#include "console/framework/snapin_node.h"

namespace console {

std::unique_ptr<CSnapinNode> NewAntiSpamFolder();
std::unique_ptr<CSnapinNode> NewMailManagementFolder();
std::unique_ptr<CSnapinNode> NewGeneralFolder();

std::unique_ptr<CSnapinNode> NewFilterOrderNode();
std::unique_ptr<CSnapinNode> NewPatchCheckNode();

// A folder whose pane has its message in place of the list of its children.
class CMessageFolder : public CSnapinNode {
 public:
  using CSnapinNode::CSnapinNode;

  std::u16string GetResultViewType() override { return std::u16string(kMessageView); }
  HRESULT OnShow(const ResultView& view) override {
    view.message.SetIcon(Icon_Information);
    return CSnapinNode::OnShow(view);
  }
};

}  // namespace console

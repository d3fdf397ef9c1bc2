// The nodes whose pane is a page: one of the resource library, which the pane shows, or one on the web, to which it
// leads.
#pragma once

#include "console/framework/snapin_node.h"

namespace console {

class CWebPageNode : public CSnapinNode {
 public:
  CWebPageNode(const NodeValues& values, std::u16string address) : CSnapinNode(values), address_(std::move(address)) {}

  std::u16string GetResultViewType() override { return address_; }

 private:
  const std::u16string address_;
};

// The first steps.
class CHomePageNode final : public CWebPageNode {
 public:
  CHomePageNode();
  void Select() { console().SelectScopeItem(scope_item()); }
};

std::unique_ptr<CSnapinNode> NewWebFolder();
std::unique_ptr<CSnapinNode> NewFeedbackNode();
std::unique_ptr<CSnapinNode> NewArchivePageNode();

std::u16string ArchiveProductAddress();  // empty at first

// Whether it is an http or https address. The pane would take anything else for the name of a file.
bool IsWebAddress(std::u16string_view address);

}  // namespace console

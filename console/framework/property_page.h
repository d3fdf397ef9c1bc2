// What ties a page to its node: the node knows while its sheet is open, and hears of every apply.
#pragma once

#include "console/framework/snapin_node.h"
#include "platform/ui/sheet.h"

namespace console {

class CMMCPropertyPage : public ui::Page {
 public:
  using Page::Page;

  CSnapinNode* m_pNode = nullptr;  // set after the construction

 protected:
  // The node as what it is known to be, for what its pages share; std::bad_cast for any other.
  template <class Node>
  Node& node() const {
    return dynamic_cast<Node&>(*m_pNode);
  }

  bool OnApply() override {
    return !m_pNode || SUCCEEDED(MMCPropertyChangeNotify(m_pNode->m_notifyHandle, m_pNode->GetCookie()));
  }
  void OnDestroy() override {
    if (m_pNode) m_pNode->m_notifyHandle = 0;
  }
};

}  // namespace console

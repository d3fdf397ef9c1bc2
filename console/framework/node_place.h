// A node that lives in a folder of pages hangs itself into the tree as they do into their sheets. It is known by its
// sheet, or that of its items:
//
//   const NodePlace kPlace(SheetId::kMailingList, [] { return std::make_unique<CLSNode>(); });
#pragma once

#include <map>

#include "console/framework/snapin_node.h"

namespace console {

class NodePlace {
 public:
  using Maker = std::function<std::unique_ptr<CSnapinNode>()>;

  NodePlace(SheetId sheet, Maker make) { Makers()[sheet] = std::move(make); }

  // Null in a program without that folder.
  static std::unique_ptr<CSnapinNode> Make(SheetId sheet) {
    const Maker& make = Makers()[sheet];
    return make ? make() : nullptr;
  }

 private:
  static std::map<SheetId, Maker>& Makers() {
    static std::map<SheetId, Maker> makers;
    return makers;
  }
};

}  // namespace console

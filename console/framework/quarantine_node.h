// The quarantine in the tree. Where it has been published on a web site its pane leads there; its child has the
// settings.
#pragma once

#include <optional>

#include "console/framework/nodes.h"

namespace console {

// Where the quarantine's web folder is published.
struct VirtualDirectory {
  LONG site = 1;
  std::u16string name = u"SpamQuarantine";
  bool operator==(const VirtualDirectory&) const = default;
};
// Both fail by an exception. Storing belongs into a transaction; it also stores the address, and returns it.
std::optional<VirtualDirectory> StoredVirtualDirectory();
std::u16string StoreVirtualDirectory(const VirtualDirectory& directory);

// g_consoleSettings.m_quarantineWebNode is the one that lives.
class CQuarantineNode final : public CMessageFolder {
 public:
  CQuarantineNode();
  ~CQuarantineNode() override;

  // Finds the address anew from the stored site and name. It counts when the node is next shown.
  void RefreshUrl();

  std::u16string GetResultViewType() override;
  HRESULT OnShow(const ResultView& view) override;

  std::u16string m_url;  // also a local file's path, or empty, while there is no address to show
  bool m_urlValid = false;

 private:
  void CreateChildren() override;
};

}  // namespace console

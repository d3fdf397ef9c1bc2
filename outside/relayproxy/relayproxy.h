// How whoever has changed settings tells those who read them: he raises a counter in the registry, which they watch.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace relayproxy {

constexpr char16_t kRefreshKey[] = u"\\Engines\\ENGCFG";  // behind the product's key
constexpr char16_t kRefreshCounter[] = u"refresh";
constexpr char16_t kRefreshPeriod[] = u"RefreshPeriod";  // milliseconds between a reader's looks at the counter

}  // namespace relayproxy

class CTriggerRefresh {
 public:
  // Names the folder whose registrykey.ini tells the product's key. Without one it is the installation's.
  void init(std::u16string_view product_folder);
  void uninit() { product_folder_.clear(); }

  // Raises the counter by one, also while other processes do. It does not wait for the readers.
  HRESULT triggerGlobalRefresh() const;

 private:
  std::string product_folder_;
};

// Where the service's settings live, and what it is called. It is read once, before there are threads.
#pragma once

#include <string>

#include "platform/system/registry.h"

namespace pullsvc {

// Values of the service's key, by which the configuration tool asks for something: 1 is a request.
constexpr char16_t kDownloadNow[] = u"DownloadNow";
constexpr char16_t kStopNow[] = u"StopNow";

class CScheme {
 public:
  // The debug log tells why it has failed.
  bool Init();

  const std::u16string& registry_root() const { return registry_root_; }
  const std::u16string& service_name() const { return service_name_; }
  const std::string& temp_folder() const { return temp_folder_; }  // the product's
  // The key Fetchwell; not open when it is missing.
  sys::RegKey ServiceKey() const;

 private:
  bool GetRegistryHome();
  bool ReadServiceName();

  std::u16string registry_root_;
  std::u16string service_name_;
  std::string temp_folder_;
};

}  // namespace pullsvc

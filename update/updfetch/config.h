// A download's configuration, as updfetch holds it while the download runs. Texts are UTF-8.
#pragma once

#include <vector>

#include "update/updfetch/context.h"

namespace updfetch {

struct ServerEntry {
  std::string server;
  LONG port;
  std::string user;
  std::string password;
  bool proxy_enabled;
  std::string proxy_address;
  LONG proxy_port;
  bool proxy_credentials;
  std::string proxy_user;
  std::string proxy_password;
  LONG proxy_type;
};

struct DownloadConfig {
  std::string file_name;
  std::string remote_path;
  std::string local_path;
  LONG source;
  LONG ftp_mode;
  size_t preferred_server;  // an index of `servers`, if there are any
  std::string admin_email;
  std::string product_code;
  std::string install_id;
  ULONG product_version;
  ULONG build;
  std::vector<ServerEntry> servers;
};

// What is required and cannot be read raises a _com_error.
DownloadConfig ReadDownloadConfig(const UpdateConfig* config, const DownloadStateContext& context);

}  // namespace updfetch

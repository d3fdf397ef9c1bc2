// Where the files of a download come from: a web server or an FTP server. What fails throws a Failure.
#pragma once

#include "update/updfetch/link.h"

namespace updfetch {

class Source {
 public:
  virtual ~Source() = default;

  // Settles on a server.
  virtual void Connect() = 0;
  // Fails for a file name without an extension.
  virtual void FetchVersionFile(const net::Client::Take& take) = 0;
  virtual void FetchFile(const net::Client::Take& take) = 0;
};

std::unique_ptr<Source> NewHttpSource(const DownloadStateContext& context, const DownloadConfig& config, Link& link);
std::unique_ptr<Source> NewFtpSource(const DownloadStateContext& context, const DownloadConfig& config, Link& link);

}  // namespace updfetch

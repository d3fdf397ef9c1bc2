// A real proxy on the loopback address, tinyproxy. It answers 407 to no credentials, but 401 to wrong ones.
#pragma once

#include "platform/testing/server_process.h"
#include "platform/text/format.h"

namespace testing_support {

class ProxyServer {
 public:
  static constexpr char kUser[] = "porter";
  static constexpr char kPassword[] = "proxy-secret";

  ProxyServer() {
    const std::string settings =
        text::Format("Port %d\nListen 127.0.0.1\nBasicAuth %s %s\nLogLevel Connect\n", port(), kUser, kPassword);
    process_.Start({"/usr/bin/tinyproxy", "-d", "-c", process_.Write("tinyproxy.conf", settings)});
  }

  WORD port() const { return process_.port(); }
  std::string address() const { return process_.address(); }
  std::string Log() const { return process_.Output(); }  // it has the first line of each request

 private:
  ServerProcess process_;
};

}  // namespace testing_support

// A real FTP server on the loopback address, pyftpdlib, for active and passive transfers.
#pragma once

#include "platform/system/path.h"
#include "platform/testing/server_process.h"

namespace testing_support {

class FtpServer {
 public:
  static constexpr char kUser[] = "fred";
  static constexpr char kPassword[] = "ftp p%41ss";

  FtpServer() {
    Publish("welcome", "");
    process_.Start({"/usr/bin/python3", "-m", "pyftpdlib", "--debug", "-i", "127.0.0.1", "-p", std::to_string(port()),
                    "-d", kPublished, "-u", kUser, "-P", kPassword});
  }

  WORD port() const { return process_.port(); }
  void Publish(const std::string& name, std::string_view content) const {
    process_.Write(sys::JoinPath(kPublished, name), content);
  }
  std::string Log() const { return process_.Output(); }  // it has each command, as in "<- QUIT"

 private:
  static constexpr char kPublished[] = "published";

  ServerProcess process_;
};

}  // namespace testing_support

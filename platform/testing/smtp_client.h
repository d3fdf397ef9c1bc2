// A mail client as tests need it: it says what it is told and hands back the answers.
//
//   testing_support::SmtpClient client(service.address());
//   EXPECT_THAT(client.SendMail("ann@example.org", {"bob@localhost"}, "Subject: x\r\n\r\n"), StartsWith("250"));
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/testing/line_socket.h"

namespace testing_support {

class SmtpClient {
 public:
  // To a port, "127.0.0.1:25" or "[::1]:25", or to the path of a socket. `own_address` is another one of this machine,
  // such as 127.0.0.2. Reads the greeting.
  explicit SmtpClient(const std::string& server, const std::string& own_address = {});

  const std::string& greeting() const { return greeting_; }

  // Lines of an answer are joined by "\n". It is empty once the connection is closed.
  std::string Ask(std::string_view command);
  std::string ReadAnswer();
  bool Write(std::string_view bytes) { return socket_.Write(bytes); }

  // The answer that decides: the first refusal, or the one to the whole mail. Dots in the text are taken care of.
  std::string SendMail(const std::string& sender, const std::vector<std::string>& recipients, std::string_view text);

 private:
  LineSocket socket_;
  std::string greeting_;
  bool has_said_hello_ = false;
};

}  // namespace testing_support

// A mail server on this machine that takes or refuses mail by a table, so that no test needs another one.
//
//   testing_support::MailServer server;
//   server.Set("RCPT TO:<eve@example.org>", "550 5.1.1 No such user");
//   settings.next_hop = "smtp://" + server.address();
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <vector>

namespace testing_support {

struct TakenMail {
  std::string sender = {};                   // with its brackets
  std::vector<std::string> recipients = {};  // those that it took
  std::string text = {};
  bool is_encrypted = false;  // on its way
};

class MailServer {
 public:
  // As an answer: it says nothing more on this connection until the client has gone or HangUp.
  static constexpr char kSilence[] = "(silence)";

  MailServer();
  ~MailServer();
  MailServer(const MailServer&) = delete;
  MailServer& operator=(const MailServer&) = delete;

  std::string address() const;  // 127.0.0.1 and the port

  // The answer to all commands that begin so, in place of an earlier one; "." is the end of a mail's text, and "" the
  // greeting. An empty answer closes the connection. Other commands are welcome.
  void Set(const std::string& command, const std::string& answer, std::chrono::milliseconds delay = {});
  // From now on it offers and takes STARTTLS, with the certificate that a ServerProcess has made in this folder.
  // Without one there the encryption fails.
  void OfferTls(const std::string& folder);
  // Each further recipient of a mail hears this.
  void LimitRecipients(size_t most, const std::string& answer);
  std::vector<TakenMail> mails() const;
  size_t connections() const;  // that there have been
  void HangUp();               // on all clients for whom it is silent, or will be

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace testing_support

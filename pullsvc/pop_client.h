// The POP3 commands of a visit to a mailbox. Each operation returns a result code; mails are numbered from 1.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "pullsvc/client_socket.h"
#include "pullsvc/message.h"
#include "pullsvc/server_address.h"

namespace pullsvc {

using UniqueIds = std::map<int, std::string>;  // by the mails' numbers

class COrvelPopClient {
 public:
  COrvelPopClient(const net::Patience& patience, CSessionLog& log) : socket_(patience, log) {}

  // With TLS wherever the server offers it. When that fails, no login is sent.
  int Login(const std::string& server, const std::string& user, const std::string& password);
  bool has_sent_plain_login() const { return has_sent_plain_login_; }
  const std::string& tls_failure() const { return tls_failure_; }  // the reason for POP3_E_TLS
  // Only this makes the deletions count, unless it fails.
  int Logout();

  int GetMessageCount(int* count);
  int GetUniqueIds(UniqueIds* ids);                                  // those that the server gives, which may be none
  int GetMessageSize(int number, ULONGLONG* size);                   // as the server tells it, which is not exact
  int GetMessage(int number, size_t limit, COrvelMessage* message);  // fails at `limit` bytes
  int DeleteMessage(int number, bool* is_refused = nullptr);         // a refusal is no failure

 private:
  // The debug lines for a command that cannot be sent, and for a reply that does not come.
  struct Lines {
    const char* writing;
    const char* reading;
  };
  int Ask(const std::string& command, const Lines& lines, std::string* reply, std::string_view secret = {});

  int Open(const ServerAddress& server);
  int StartTls();
  int StartTlsIfOffered();
  int FailTls(std::string reason);
  int Authenticate(const std::string& user, const std::string& password);
  int CheckLoggedIn(const char* function) const;
  int CheckNumber(const char* function, int number);

  COrvelClientSocket socket_;
  bool is_logged_in_ = false;
  std::optional<int> count_;
  bool has_sent_plain_login_ = false;
  std::string tls_failure_;
};

}  // namespace pullsvc

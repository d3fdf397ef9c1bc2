// A real mailbox server on the loopback address: Dovecot, with POP3. A test program that uses it links `pop_servers`.
// It takes a second to end, so a test makes few.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/testing/server_process.h"

namespace testing_support {

struct DovecotOptions {
  std::vector<std::string> users = {"ann"};
  // The subjectAltName of its certificate. Without one it offers no TLS.
  std::string certificate_name = "IP:127.0.0.1";
  std::string listens_at = "127.0.0.1";  // further addresses follow after commas
};

class Dovecot {
 public:
  static constexpr char kPassword[] = "Gr\xC3\xBCn & <\"s3cret\">";  // of every user

  explicit Dovecot(const DovecotOptions& options = {});

  WORD port() const { return process_.port(); }         // offers STLS
  WORD tls_port() const { return tls_port_.number(); }  // begins with TLS
  std::string address() const { return process_.address(); }
  std::string tls_address() const { return "pop3s://127.0.0.1:" + std::to_string(tls_port()); }

  std::string certificate_file() const;
  // From now on it is an authority for this process and for those that it starts.
  void Trust() const;

  void Put(const std::string& user, std::string_view mail);  // behind those that are there
  bool IsEmpty(const std::string& user) const;
  // Only this tells whether a login was encrypted: its line then says "TLS".
  std::string Log() const;

 private:
  std::string MakeCertificate(const std::string& name) const;
  std::string Maildir(const std::string& user) const;

  const ReservedPort tls_port_;
  ServerProcess process_;
  int mails_ = 0;
};

}  // namespace testing_support

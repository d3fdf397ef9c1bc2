// A real mailbox server on the loopback address: Dovecot, with POP3 or IMAP. A test program that uses it links
// `pop_servers`. It takes a second to end, so a test makes few.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/testing/server_process.h"

namespace testing_support {

struct DovecotOptions {
  enum Protocol { kPop3, kImap };

  std::vector<std::string> users = {"ann"};
  // The subjectAltName of its certificate. Without one it offers no TLS.
  std::string certificate_name = "IP:127.0.0.1";
  std::string listens_at = "127.0.0.1";  // further addresses follow after commas
  Protocol protocol = kPop3;
  std::string password = {};  // in place of kPassword

  // With IMAP there is the shared namespace "Public/". It is empty, or shows a Maildir of the test, which is opened to
  // the server's group.
  bool has_shared_namespace = true;
  std::string shared_maildir = {};
};

class Dovecot {
 public:
  static constexpr char kPassword[] = "Gr\xC3\xBCn & <\"s3cret\">";  // of every user

  explicit Dovecot(const DovecotOptions& options = {});

  WORD port() const { return process_.port(); }         // offers STLS or STARTTLS
  WORD tls_port() const { return tls_port_.number(); }  // begins with TLS
  std::string address() const { return process_.address(); }
  std::string tls_address() const { return "pop3s://127.0.0.1:" + std::to_string(tls_port()); }

  std::string certificate_file() const;
  // From now on it is an authority for this process and for those that it starts.
  void Trust() const;

  void Put(const std::string& user, std::string_view mail);  // behind those that are there
  bool IsEmpty(const std::string& user) const;
  const std::string& shared_maildir() const { return shared_maildir_; }
  // Only this tells whether a login was encrypted: its line then says "TLS".
  std::string Log() const;

 private:
  std::string MakeCertificate(const std::string& name) const;
  std::string MakeNamespaces(const DovecotOptions& options);
  std::string Maildir(const std::string& user) const;

  const ReservedPort tls_port_;
  ServerProcess process_;
  std::string shared_maildir_;
  int mails_ = 0;
};

}  // namespace testing_support

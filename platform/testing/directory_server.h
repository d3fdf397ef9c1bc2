// A real directory for a test: slapd, with the usual attributes and those of Windows. Link `directory_server`.
//
//   DirectoryServer directory({.entries = DirectoryServer::User("ann", "mail: ann@localhost\ntitle: Boss\n") +
//                                         DirectoryServer::Group("staff", {"ann"})});
//   configuration->Execute(directory.SettingsStatement());
#pragma once

#include <string>
#include <vector>

#include "platform/testing/server_process.h"

namespace testing_support {

struct DirectoryOptions {
  std::string entries = {};   // in LDIF, below the base
  std::string settings = {};  // further lines for the database, such as "access to ..." or "sizelimit 3"
  // For ldaps: the subjectAltName of its certificate, "IP:127.0.0.1" for the right one. Of several certificates this
  // process and those that it starts trust the latest.
  std::string certificate_name = {};
};

class DirectoryServer {
 public:
  static constexpr char kBase[] = "dc=example,dc=org";
  static constexpr char kReader[] = "cn=reader,dc=example,dc=org", kPassword[] = "a;user=secret";  // of an account

  // Entries, which may have further attributes: any, each in a line of LDIF with its "\n".
  static std::string User(const std::string& uid, const std::string& attributes = {});
  static std::string Group(const std::string& name, const std::vector<std::string>& uids,
                           const std::string& attributes = {});
  static std::string NameOf(const std::string& uid) { return "uid=" + uid + "," + kBase; }

  explicit DirectoryServer(const DirectoryOptions& options);  // running
  ~DirectoryServer();
  DirectoryServer(const DirectoryServer&) = delete;
  DirectoryServer& operator=(const DirectoryServer&) = delete;

  WORD port() const { return process_.port(); }
  std::string Url() const { return (is_encrypted_ ? "ldaps://" : "ldap://") + process_.address(); }
  // Puts it into the table ldap_settings, with an anonymous bind. `enabled` stays as it is.
  std::u16string SettingsStatement() const;

  // While it runs without TLS. In LDIF: entries to add, or records with a changetype.
  void Change(const std::string& ldif) const;

  void Start();
  void Stop() { process_.Stop(); }
  void Freeze() const { process_.Freeze(); }
  void Thaw() const { process_.Thaw(); }

 private:
  std::string MakeCertificate(const std::string& name) const;

  ServerProcess process_;
  const bool is_encrypted_;
};

}  // namespace testing_support

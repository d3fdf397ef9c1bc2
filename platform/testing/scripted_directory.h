// An LDAP server on the loopback address that lets anybody in, and answers each search as a test tells it. A test
// program that uses it links `directory_server`.
//
//   ScriptedDirectory directory({ldap::Entry("cn=ann", ldap::Attribute("mail", {"ann@localhost"})), ldap::End()});
#pragma once

#include <string>
#include <vector>

#include "platform/system/threads.h"
#include "platform/testing/line_socket.h"

namespace testing_support {

// The parts of an answer, as they are sent.
namespace ldap {
std::string Attribute(const std::string& name, const std::vector<std::string>& values);
std::string Entry(const std::string& name, const std::string& attributes);
// With a code of LDAP, 0 for success. Where a cookie is given, there is a next page.
std::string End(char code = 0, const std::string& words = "", const std::string& cookie = "");
}  // namespace ldap

class ScriptedDirectory {
 public:
  explicit ScriptedDirectory(std::vector<std::string> answer);
  ~ScriptedDirectory() { ends_.Set(); }

  WORD port() const { return port_; }

 private:
  void Talk(LineSocket& client);

  const std::vector<std::string> answer_;
  LineSocket listener_;
  const WORD port_;
  sys::Event ends_{true};
  sys::Thread thread_;
};

}  // namespace testing_support

// Which directory is asked, and as whom: the row of the table ldap_settings, and the connection text that is made of
// it. The library is `ldap_settings`. What fails raises a _com_error.
//
//   server=ldap.example.org;port=636;version=3;basedn=dc=example,dc=org;ssl=1;bind=simple;user=cn=mail;password=a;b
//
// Only a known key begins a new pair, and the password runs to the end.
#pragma once

#include <functional>
#include <string>

#include "platform/ado/ado.h"
#include "platform/com/error.h"

namespace userlocator {

com::Ptr<_Recordset> QueryLdapSettings(const com::Ptr<_Connection>& configuration);

struct ConnectionText {
  std::u16string text;
  std::u16string shown;  // for logs: without the password
};
// A column that cannot be read is told to the function, and left out.
using ColumnFailure = std::function<void(std::u16string_view column, const _com_error& error)>;
ConnectionText ConnectionTextOf(_Recordset& row, const ColumnFailure& on_failure);

// A connection text's values, in UTF-8.
struct LdapSettings {
  std::string server;
  std::string port;
  std::string version;
  std::string base;
  std::string ssl;
  std::string bind = "anonymous";
  std::string user;
  std::string password;

  bool operator==(const LdapSettings&) const = default;
  bool is_encrypted() const { return !ssl.empty() && ssl != "0"; }
};
LdapSettings ReadConnectionText(std::u16string_view text);
LdapSettings ConfiguredLdapSettings();

}  // namespace userlocator

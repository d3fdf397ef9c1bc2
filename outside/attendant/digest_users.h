// Who exists, and not only in the mail of those who guess names.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "modules/recipcheck/known_users.h"
#include "platform/smtp/seen_recipients.h"
#include "platform/smtp/service/remote_server.h"

namespace attendant {

class DigestUsersCheck {
 public:
  explicit DigestUsersCheck(const com::Ptr<_Connection>& config);

  // Whom the user list or the directory knows, or the server that has the mailboxes; where they are here, whoever has
  // one, but nobody whom the recipient check would turn away. In a domain with a catch-all address, and behind "ann+",
  // that server knows any name: there whoever has written mail himself. Raises MustWait while the server cannot be
  // asked.
  bool Exists(const text::Address& address);

 private:
  bool IsOneOfAny(const text::Address& address);
  bool IsTaken(const std::string& address);
  bool HasWritten(const text::Address& address);

  const recipcheck::KnownUsers users_;
  smtp::RemoteServer mail_server_;
  const smtp::SeenRecipients seen_recipients_;
  std::map<std::string, bool> takes_any_;           // by what is fixed of an address: ann+@example.com
  std::optional<std::set<text::Address>> writers_;  // once they are needed
};

}  // namespace attendant

// Who exists, and not only in the mail of those who guess names.
#pragma once

#include <optional>

#include "modules/recipcheck/known_users.h"
#include "platform/smtp/service/inquiry.h"

namespace attendant {

class DigestUsersCheck {
 public:
  explicit DigestUsersCheck(const com::Ptr<_Connection>& config);

  // Whom the user list or the directory knows, or the server that has the mailboxes; where they are here, whoever has
  // one. Nobody whom the recipient check would turn away. Raises MustWait while that server cannot be asked.
  bool Exists(const text::Address& address);

 private:
  const recipcheck::KnownUsers users_;
  std::optional<smtp::Inquiry> mail_server_;
};

}  // namespace attendant

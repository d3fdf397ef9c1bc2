// The mails of one run of a digest: made from the reporting engine's XML, and put into the pickup folder.
#pragma once

#include "outside/attendant/chore.h"
#include "outside/attendant/digest_settings.h"
#include "platform/com/error.h"
#include "platform/xml/xslt.h"

namespace attendant {

struct Period {
  Moment start;
  Moment end;  // the first second that belongs to the next one
};

// Nobody's digest can go out now.
struct MustWait : _com_error {
  using _com_error::_com_error;
};

// Everything here raises its failures.
class DigestMailer {
 public:
  DigestMailer(const DigestSettings& settings, Period period, const std::u16string& own_domain);

  void SendToAdministrator(const std::u16string& address) const;
  bool SendToUser(const std::u16string& address) const;  // false, and no mail, when he had no spam

 private:
  void Send(const xml::Document& digest, const std::u16string& address, const char16_t* title) const;

  const DigestSettings settings_;
  const Period period_;
  const std::u16string own_domain_;
  const xml::Stylesheet text_, html_;
};

// Those of all logged addresses that the settings admit; also strangers.
std::vector<std::u16string> UsersToAsk(DigestUsers choice, const std::u16string& listed);
// Who has ever sent a mail to others.
std::vector<std::u16string> Writers();

void RequireLoggingDatabase();

}  // namespace attendant

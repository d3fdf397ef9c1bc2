// Sends one of the two spam digests when its time has come: the administrator's, or those of the users.
//
// How far it has got stands in the registry, below the product's key in Digests\Administrator or Digests\Users, as long
// as the digest is switched on:
//
//   Since      when it was found switched on
//   End        where the last digest ended, and the next one begins
//   Running    the end of the period whose mails are going out
//   LastUser   the last who has got one of these
#pragma once

#include <functional>

#include "outside/attendant/digest_mail.h"
#include "platform/system/registry.h"

namespace attendant {

class Digest {
 public:
  enum Kind { kAdministrator, kUsers };

  Digest(Kind kind, const logging::ComponentLog& log, std::function<bool()> is_stopping)
      : kind_(kind), log_(log), trouble_(log), is_stopping_(std::move(is_stopping)) {}

  // A failure is logged, and later calls try again. A transfer is complete when it has emptied its cache.
  void AfterTransfer(Moment transfer_began, bool is_complete);

 private:
  // What keeps the digest from being sent until the administrator mends it; else empty.
  std::string Attend(Moment transfer_began, bool is_complete);
  std::optional<Period> DuePeriod(const DigestSettings& settings, const sys::RegKey& state, Moment transfer_began,
                                  bool is_complete);
  bool SendToUsers(const DigestMailer& mailer, DigestUsers choice, _Connection& config, const sys::RegKey& state) const;

  const Kind kind_;
  const logging::ComponentLog& log_;
  LastingTrouble trouble_;
  const std::function<bool()> is_stopping_;
  std::optional<Moment> first_transfer_;  // the scheduled moment after which one of the two caches has been emptied
};

}  // namespace attendant

// What the service knows of each party (networks.h). However many connections it makes, they add up.
#pragma once

#include <string>
#include <utility>

#include "platform/smtp/service/counts.h"
#include "platform/smtp/service/turns.h"

namespace smtp {

struct Parties {
  static constexpr ULONGLONG kLately = 10 * 60 * 1000;  // milliseconds
  static constexpr ULONGLONG kDay = 24 * 60 * 60 * 1000;

  // One good mail must not buy patience for any number of guessed names.
  Claim ClaimOf(const std::string& party, bool is_own) {
    const bool is_welcome = good_mails.Of(party) > unknown_recipients.Of(party);
    return {party, is_own ? Standing::kOwn : is_welcome ? Standing::kWelcome : Standing::kStranger};
  }

  Counts good_mails{kDay};             // that have arrived, and to which no filter has objected
  Counts waiting_mails;                // in the queue
  Counts room;                         // that these and unfinished ones take on the disk, in bytes
  Counts room_in_mailboxes{kDay};      // that others have taken since, where the mailboxes are here
  Counts unknown_recipients{kLately};  // that it has named
  Counts next_guesses{kLately};        // the uptime before which none is asked for
  Counts idle_times{kLately};          // milliseconds of ended connections, without a mail
};

// What a party has of something as long as this lives.
class PartyShare {
 public:
  PartyShare(Counts& counts, std::string party) : counts_(counts), party_(std::move(party)) {}
  ~PartyShare() { Set(0); }
  PartyShare(const PartyShare&) = delete;
  PartyShare& operator=(const PartyShare&) = delete;

  void Set(LONGLONG count) { counts_.Add(party_, count - std::exchange(count_, count)); }

 private:
  Counts& counts_;
  const std::string party_;
  LONGLONG count_ = 0;
};

}  // namespace smtp

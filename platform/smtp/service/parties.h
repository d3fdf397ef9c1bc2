// What the service knows of each party (networks.h). However many connections it makes, they add up.
#pragma once

#include <string>

#include "platform/smtp/service/counts.h"

namespace smtp {

struct Parties {
  static constexpr ULONGLONG kLately = 10 * 60 * 1000;  // milliseconds
  static constexpr ULONGLONG kHour = 60 * 60 * 1000;
  static constexpr ULONGLONG kDay = 24 * kHour;
  static constexpr LONGLONG kMailsForName = 10;  // a large provider's customers bring as many, and err once
  static constexpr LONGLONG kFewNames = 10;

  // Then it waits for each further answer about an unknown name, and for no other: others may send their mail from the
  // same address.
  bool MayBeGuessing(const std::string& party) { return unknown_names.Of(party) > kFewNames * kMailsForName; }

  // For a stranger of whom nobody knows whether the mail was his: twenty an hour.
  bool MayReport(const std::string& id) { return doubtful_reports.IsAmongFirst(20, id); }

  Counts waiting_mails;            // in the queue
  Counts room{kDay};               // on the disk, in bytes, but for mail that has left for other servers
  Counts unknown_names{kLately};   // that it has heard of, each worth so many mails, less those that it has brought
  Counts idle_times{kLately};      // milliseconds of ended connections, without a mail
  Counts doubtful_reports{kHour};  // by the mails' ids
};

}  // namespace smtp

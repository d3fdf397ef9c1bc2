// The one row of the table `digest` in config.mdb, and what its numbers mean. The columns of the administrator's digest
// begin with "admin_", those of the users' digest with "recips_".
#pragma once

#include <chrono>
#include <string_view>

#include "platform/text/types.h"

namespace attendant {

enum class DigestFrequency : LONG { kDaily = 1, kWeekly, kMonthly };  // "when"
enum class DigestFormat : LONG { kHtml = 1, kPlainText };             // "format"
enum class DigestUsers : LONG { kOnlyListed = 1, kAllButListed };     // "reciplist"; the list is `digest_recipients`

// "day" counts from 1: these for a weekly digest, the days of the month for a monthly one.
constexpr std::u16string_view kDigestWeekdays[] = {u"Monday", u"Tuesday",  u"Wednesday", u"Thursday",
                                                   u"Friday", u"Saturday", u"Sunday"};
constexpr LONG kLastDigestDayOfMonth = 28;
// "time" is the hour in local time, from 0.
constexpr LONG kDigestHours = 24;
// "format" counts from 1.
constexpr std::u16string_view kDigestFormats[] = {u"HTML, with plain text as its alternative", u"Plain text"};

struct DigestSettings {
  // False for a number outside its range. A daily digest has no day.
  bool IsValid() const;
  // The latest moment for a digest that is not after `now`.
  std::chrono::local_seconds LastMoment(std::chrono::local_seconds now) const;

  DigestFrequency frequency;
  LONG day;
  LONG hour;
  DigestFormat format;
  bool has_totals;        // "counts"
  bool has_distribution;  // "distribution"
  bool has_list = false;  // "list"
  DigestUsers users = DigestUsers::kAllButListed;
};

}  // namespace attendant

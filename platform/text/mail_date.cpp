/*
 * Writes a UTC time as local time, with the zone offset that holds at that very moment.
 */
#include "platform/text/mail_date.h"

#include "platform/text/format.h"

namespace text {

std::string MailDate(FileTime utc) {
  const DateTime local = ToLocal(utc);
  const int offset = ZoneOffsetMinutes(utc);
  // The sign is printed apart: -210 minutes become 210, then -0330.
  const int distance = offset < 0 ? -offset : offset;
  return Format("%s, %02d %s %04d %02d:%02d:%02d %c%02d%02d", DayName(local.weekday).substr(0, 3), local.day,
                MonthName(local.month).substr(0, 3), local.year, local.hour, local.minute, local.second,
                offset < 0 ? '-' : '+', distance / 60, distance % 60);
}

}  // namespace text

/*
 * Builds the record of one message and the two lines that the monitor gets of it. The constructor
 * fixes the id, the source and the arrival time, and the texts are filled in from outside.
 * SetResult must run before GetVerdictLine, which takes the code and the time from it.
 */
#include "mta/message_info.h"

#include "mta/mta.h"
#include "platform/system/clock.h"
#include "platform/system/guid.h"
#include "platform/text/format.h"
#include "platform/text/join.h"

namespace {

std::u16string ListOf(const std::vector<std::u16string>& items) {
  return items.empty() ? u"N\\A" : text::Join(items, u", ");
}

std::u16string FormatMoment(const text::DateTime& time) {
  return text::Format(u"%.4d-%.2d-%.2dT%.2d:%.2d:%.2d.%.3d", time.year, time.month, time.day, time.hour, time.minute,
                      time.second, time.millisecond);
}

}  // namespace

CIMessageInfo::CIMessageInfo(DWORD engine_id)
    : unique_id(sys::GuidText(sys::NewGuid())), source_id(engine_id), arrival_time(sys::LocalTime()) {}

std::u16string CIMessageInfo::GetArrivalLine() const {
  std::u16string line = text::Format(u"%d\t1\t%s\t1\t%s\t%s\t%s", source_id, unique_id, FormatMoment(arrival_time),
                                     ListOf(senders), ListOf(recipients));
  if (source_id != kSourceEndOfData) line += u'\t' + message_id + u'\t' + subject;
  return line;
}

std::u16string CIMessageInfo::GetVerdictLine() const {
  std::u16string line = text::Format(u"%d\t2\t%s\t%d\t%s\t%s", source_id, unique_id, DWORD(result_code),
                                     FormatMoment(verdict_time), status_text);
  // Code 4 with the status "Processing failed:" and the module "broken" gives "Processing failed:
  // broken". With kResultOk the name is left out.
  if (result_code != kResultOk) line += u' ' + module_name;
  line += u'\t';
  if (source_id != kSourceEndOfData) line += message_id;
  return line;
}

void CIMessageInfo::SetResult(MessageResult code) {
  result_code = code;
  verdict_time = sys::LocalTime();
}

std::u16string BlankControls(std::u16string_view text) {
  std::u16string clean(text);
  // One blank for each control character keeps the length, so "a\tb" becomes "a b". U+00A0 is the
  // first character after the second range and stays.
  std::replace_if(
      clean.begin(), clean.end(), [](char16_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0); }, u' ');
  return clean;
}

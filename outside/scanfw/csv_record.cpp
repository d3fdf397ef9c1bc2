#include "outside/scanfw/csv_record.h"

#include "platform/system/clock.h"
#include "platform/text/convert.h"
#include "platform/text/escape.h"
#include "platform/text/format.h"
#include "platform/text/join.h"

namespace scanfw {
namespace {

std::string WithoutControls(std::u16string text) {
  for (char16_t& c : text) {
    if (c < 0x20 || (c >= 0x7F && c < 0xA0)) c = u' ';
  }
  return text::ToUtf8(text);
}

// Strangers write these texts, and spreadsheets run formulas. One that separates by semicolons finds cells inside
// a text.
std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  while (true) {
    const std::string_view cell = text.substr(0, text.find(';'));
    const size_t start = cell.find_first_not_of(" \"");
    if (start != cell.npos && cell.find_first_of("=+-@", start) == start) quoted += '\'';
    quoted += text::Doubled(cell, "\"");
    if (cell.size() == text.size()) return quoted + "\",";
    quoted += ';';
    text.remove_prefix(cell.size() + 1);
  }
}

}  // namespace

std::string MakeCsvRecord(const Request& request) {
  const text::DateTime now = sys::LocalTime();
  std::string line = text::Format("\"%04d-%02d-%02d\",\"%02d:%02d:%02d\",", now.year, now.month, now.day, now.hour,
                                  now.minute, now.second);
  line += Quoted(request.sender) + Quoted(text::Join(request.recipients, ", "));
  for (const std::u16string* text : {&request.subject, &request.module_id, &request.block_report}) {
    line += Quoted(WithoutControls(*text));
  }
  // The action comes with its quotes doubled. Global actions have none of their own: they follow a move.
  const bool is_move = request.csv_action.empty() && request.Wants(QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER);
  const std::u16string action = is_move ? u"Move to Exchange Folder" : request.csv_action;
  return line + '"' + WithoutControls(action) + "\"\r\n";
}

}  // namespace scanfw

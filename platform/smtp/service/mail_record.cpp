/*
 * Turns a mail's record into lines of text and back. Writing and reading share one rule about
 * order: lines about a recipient follow the line that starts it, and properties before the first
 * recipient are the mail's. Values are escaped so that none can end its line, and a fixed last
 * line shows that the text is complete.
 */
#include "platform/smtp/service/mail_record.h"

#include <charconv>

#include "platform/text/escape.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

// Each line is a word and a value. Properties belong to the recipient above them, the first ones to the mail.
constexpr std::string_view kFirstLine = "quillon mail 1\n";
constexpr std::string_view kLastLine = "end\n";

// Line ends, percent signs and bytes outside of printable ASCII become %XX. A blank may stay,
// because only the first one in a line separates word and value.
std::string Escape(std::string_view bytes) {
  return text::PercentEncodedUnless(bytes, [](BYTE c) { return c >= ' ' && c < 0x7F && c != '%'; });
}

template <class Number>
bool ReadNumber(std::string_view text, Number* number, int base = 10) {
  const auto result = std::from_chars(text.data(), text.data() + text.size(), *number, base);
  return result.ec == std::errc() && result.ptr == text.data() + text.size();
}

bool Unescape(std::string_view text, std::string* bytes) {
  for (size_t i = 0; i < text.size(); ++i) {
    BYTE c = BYTE(text[i]);
    if (c == '%') {
      // Both digits must be there: for "%4", i + 2 is 2 and equals the size, so it fails, while
      // "%41" gives the byte 0x41.
      if (i + 2 >= text.size() || !ReadNumber(text.substr(i + 1, 2), &c, 16)) return false;
      i += 2;
    }
    *bytes += char(c);
  }
  return true;
}

void WriteProperties(const Properties& properties, std::string* text) {
  for (const auto& [id, value] : properties.values()) *text += text::Format("property %lX %s\n", id, Escape(value));
}

bool ReadProperty(std::string_view text, Properties* properties) {
  const size_t blank = std::min(text.find(' '), text.size());
  DWORD id = 0;
  std::string value;
  if (!ReadNumber(text.substr(0, blank), &id, 16) || blank == text.size()) return false;
  if (!Unescape(text.substr(blank + 1), &value)) return false;
  properties->Put(id, value);
  return true;
}

bool ReadLine(std::string_view word, std::string_view value, MailRecord* record) {
  // The last recipient so far owns the property, which makes the order of the lines part of the
  // format.
  Properties& properties = record->recipients.empty() ? record->properties : record->recipients.back().properties;
  if (word == "property") return ReadProperty(value, &properties);
  if (word == "content") return Unescape(value, &record->content);
  if (word == "folder") return Unescape(value, &record->mailbox_folder);
  if (word == "attempts") return true;  // which older versions wrote
  if (word == "tried") return ReadNumber(value, &record->seconds_tried);
  if (word == "submitted") return record->is_submitted = true;
  if (word == "failure") return !record->recipients.empty() && Unescape(value, &record->recipients.back().failure);
  if (word == "answer") return !record->recipients.empty() && Unescape(value, &record->recipients.back().last_answer);
  if (word == "handler") return !record->recipients.empty() && (record->recipients.back().is_for_handler = true);
  if (word != "recipient") return false;
  // The recipient is added before its value is checked. That does no harm, since ReadMailRecord
  // gives up the whole record on false.
  record->recipients.emplace_back().is_done = value == "done";
  return value == "done" || value == "waiting";
}

}  // namespace

std::string WriteMailRecord(const MailRecord& record) {
  std::string text(kFirstLine);
  text += "content " + Escape(record.content) + "\n";
  if (record.is_submitted) text += "submitted yes\n";
  if (record.seconds_tried) text += text::Format("tried %I64u\n", record.seconds_tried);
  if (!record.mailbox_folder.empty()) text += "folder " + Escape(record.mailbox_folder) + "\n";
  // This has to come before the loop: behind a recipient's line, the reader would give these
  // properties to that recipient.
  WriteProperties(record.properties, &text);
  for (const Recipient& recipient : record.recipients) {
    text += recipient.is_done ? "recipient done\n" : "recipient waiting\n";
    if (recipient.is_for_handler) text += "handler yes\n";
    if (!recipient.failure.empty()) text += "failure " + Escape(recipient.failure) + "\n";
    if (!recipient.is_done && !recipient.last_answer.empty()) text += "answer " + Escape(recipient.last_answer) + "\n";
    WriteProperties(recipient.properties, &text);
  }
  return text.append(kLastLine);
}

std::optional<MailRecord> ReadMailRecord(std::string_view text) {
  if (!text.starts_with(kFirstLine)) return std::nullopt;
  MailRecord record;
  // Ends only when exactly the last line is left. A text that was cut off runs out of line ends or
  // of blanks first, and text behind the last line makes it an ordinary line, which fails.
  for (text.remove_prefix(kFirstLine.size()); text != kLastLine;) {
    const size_t end = text.find('\n');
    const size_t blank = text.find(' ');
    // A line without a blank finds the blank of a later line, or npos; both are greater than end.
    if (end == text.npos || blank > end) return std::nullopt;
    if (!ReadLine(text.substr(0, blank), text.substr(blank + 1, end - blank - 1), &record)) return std::nullopt;
    text.remove_prefix(end + 1);
  }
  if (record.content.empty()) return std::nullopt;
  return record;
}

}  // namespace smtp

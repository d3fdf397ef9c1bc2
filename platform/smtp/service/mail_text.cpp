/*
 * Completes the line ends of a mail and reads its header, both with state carried from piece to
 * piece, so that pieces must come in order but may be cut anywhere, even between CR and LF.
 */
#include "platform/smtp/service/mail_text.h"

#include <algorithm>

#include "platform/smtp/pickup.h"
#include "platform/text/compare.h"

namespace smtp {

std::string LineEnds::Complete(std::string_view piece) {
  std::string text;
  text.reserve(piece.size() + piece.size() / 32);
  while (!piece.empty()) {
    const size_t end = piece.find('\n');
    const std::string_view line = piece.substr(0, end);
    // An empty line keeps the flag: after a piece "a\r", the next piece "\nb" gets no second CR.
    if (!line.empty()) is_after_cr_ = line.back() == '\r';
    text += line;
    if (end == piece.npos) break;
    text += is_after_cr_ ? "\n" : "\r\n";
    is_after_cr_ = false;
    piece.remove_prefix(end + 1);
  }
  return text;
}

void HeaderReader::Read(std::string_view piece) {
  while (is_in_header_ && !piece.empty()) {
    const size_t end = std::min(piece.find('\n'), piece.size());
    // Cut at 1024 bytes, so the subtraction can't wrap; the rest up to the LF is dropped.
    line_ += piece.substr(0, std::min(end, kMostOfLine - line_.size()));
    if (end == piece.size()) return;
    EndLine();
    line_.clear();
    piece.remove_prefix(end + 1);
  }
}

void HeaderReader::EndLine() {
  const std::string_view line = line_;
  const std::string_view value = text::Trim(line);
  if (value.empty()) {
    is_in_header_ = !line.empty() && line != "\r";
  } else if (text::IsSpace(line.front())) {
    // Many a long Message-ID stands in the line below its name.
    if (is_message_id_ && message_id_.empty()) message_id_ = value;
  } else {
    const std::string_view name = text::Trim(line.substr(0, line.find(':')));
    if (text::EqualNoCaseAscii(name, "received")) ++received_fields_;
    is_fetched_ |= text::EqualNoCaseAscii(name, kFetchedField);
    is_message_id_ = message_id_.empty() && text::EqualNoCaseAscii(name, "message-id");
    // Without a colon, npos + 1 would be 0 and make the name its own value; the bound gives an
    // empty one.
    if (is_message_id_) message_id_ = text::Trim(line.substr(std::min(line.find(':'), line.size() - 1) + 1));
  }
}

}  // namespace smtp

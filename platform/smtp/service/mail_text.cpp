#include "platform/smtp/service/mail_text.h"

#include <algorithm>

#include "platform/text/compare.h"

namespace smtp {

void DataReader::Take(std::string_view* input, std::string* text, size_t limit) {
  while (!input->empty() && text->size() < limit && !is_complete()) {
    const char c = input->front();
    switch (state_) {
      case State::kLineStart:
        state_ = c == '.' ? State::kDot : State::kText;
        if (c == '.') input->remove_prefix(1);
        break;
      case State::kDot:
        state_ = c == '\r' ? State::kDotCr : State::kText;
        if (c == '\r') input->remove_prefix(1);
        break;
      case State::kDotCr:
        state_ = c == '\n' ? State::kComplete : State::kCr;
        if (c == '\n') input->remove_prefix(1);
        if (c != '\n') *text += '\r';
        break;
      case State::kCr:
        state_ = c == '\n' ? State::kLineStart : State::kText;
        if (c == '\n') input->remove_prefix(1);
        if (c == '\n') *text += '\n';
        break;
      case State::kText: {
        const size_t room = std::min(limit - text->size(), input->size());
        const size_t cr = input->substr(0, room).find('\r');
        const size_t size = cr == input->npos ? room : cr + 1;
        text->append(input->substr(0, size));
        input->remove_prefix(size);
        if (cr != input->npos) state_ = State::kCr;
        break;
      }
      case State::kComplete:
        break;
    }
  }
}

std::string LineEnds::Complete(std::string_view piece) {
  std::string text;
  text.reserve(piece.size() + piece.size() / 32);
  while (!piece.empty()) {
    const size_t end = piece.find('\n');
    const std::string_view line = piece.substr(0, end);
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
    is_message_id_ = message_id_.empty() && text::EqualNoCaseAscii(name, "message-id");
    if (is_message_id_) message_id_ = text::Trim(line.substr(std::min(line.find(':'), line.size() - 1) + 1));
  }
}

}  // namespace smtp

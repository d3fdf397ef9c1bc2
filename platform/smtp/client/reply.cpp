#include "platform/smtp/client/reply.h"

#include <algorithm>

#include "platform/text/compare.h"
#include "platform/text/types.h"

namespace smtp {
namespace {

constexpr size_t kMostOfReply = 500;  // as long as a line that a client may hear; a server may send thousands

}  // namespace

void Reply::Read(std::string_view piece) {
  while (!piece.empty()) {
    const size_t size = std::min(piece.find('\n'), piece.size() - 1) + 1;
    line_ += piece.substr(0, std::min(size, kMostOfReply - std::min(kMostOfReply, line_.size())));
    if (piece[size - 1] == '\n') AddLine(std::exchange(line_, {}));
    piece.remove_prefix(size);
  }
}

void Reply::AddLine(std::string_view line) {
  const bool is_next = std::exchange(goes_on_, line.size() > 3 && line[3] == '-');
  std::string text(text::Trim(line));
  std::ranges::replace_if(
      text, [](char c) { return BYTE(c) < ' '; }, ' ');
  if (!is_next) {
    text_ = text;
    if (text_.size() > 3) text_[3] = ' ';
  } else if (text_.size() + text.size() <= kMostOfReply) {
    text_ += ' ' + text.substr(std::min<size_t>(4, text.size()));  // the code is that of the first line
  }
}

bool IsRefusal(std::string_view reply) {
  return reply.starts_with('4') || reply.starts_with('5');
}

bool HasEnough(const Answer& answer) {
  return answer.kind == Answer::kAway || answer.text.starts_with("421") || answer.text.starts_with("432");
}

// With 421 the server hangs up, maybe only on a connection that it has had for long. With 530 it asks for encryption or
// a login, whatever the mail is.
Answer AnswerIn(const std::string& reply) {
  if (reply.starts_with('2')) return {Answer::kTaken, reply};
  if (!IsRefusal(reply) || reply.starts_with("421")) return {Answer::kNone, reply};
  return {reply.starts_with('5') && !reply.starts_with("530") ? Answer::kRefused : Answer::kLater, reply};
}

std::string_view StatusIn(std::string_view reply) {
  const std::string_view rest = reply.substr(std::min<size_t>(reply.size(), 4));
  const std::string_view word = rest.substr(0, rest.find(' '));
  const bool is_status = word.size() >= 5 && IsRefusal(word) && std::ranges::count(word, '.') == 2 &&
                         word.find_first_not_of("0123456789.") == word.npos;
  return is_status ? word : std::string_view();
}

bool IsAboutName(const Answer& refusal) {
  const std::string_view status = StatusIn(refusal.text);
  // 5.1.0 is what Postfix says of a sender whom it doesn't know, and 5.4.1 what Exchange says of a recipient.
  const std::string_view detail = status.substr(std::min<size_t>(1, status.size()));
  return detail == ".4.1" || (detail.starts_with(".1.") && detail != ".1.0" && detail != ".1.7" && detail != ".1.8");
}

}  // namespace smtp

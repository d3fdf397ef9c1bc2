// Reads a mail as SMTP and POP3 send it: with a dot in front of each line that has one, and a lone dot at its end.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace smtp {

// The text as it came. Only CR LF, dot, CR LF ends it, and only a dot after CR LF is taken out: what
// another server calls a line of text must never be the end of the mail here.
class PLATFORM_API DataReader {
 public:
  // Takes from the front of `input`, up to the end of the text, and appends to `text` until that has `limit` bytes.
  void Take(std::string_view* input, std::string* text, size_t limit);
  bool is_complete() const { return state_ == State::kComplete; }

 private:
  enum class State { kLineStart, kDot, kDotCr, kText, kCr, kComplete };

  State state_ = State::kLineStart;
};

}  // namespace smtp

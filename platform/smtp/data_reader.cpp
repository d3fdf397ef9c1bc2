#include "platform/smtp/data_reader.h"

#include <algorithm>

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

}  // namespace smtp

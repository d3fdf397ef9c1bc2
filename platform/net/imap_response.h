// One response of an IMAP server: a line, with the literals that interrupt it.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "platform/net/client_connection.h"

namespace net {

class ImapResponse {
 public:
  static constexpr size_t kLongestLine = 1 << 20;
  static constexpr size_t kLongestLiteral = 256 << 20;  // all of a response together

  // Reads the next one, or throws a ConnectionError.
  explicit ImapResponse(ClientConnection& server);

  const std::string& line() const { return line_; }  // a literal shows as its announcement

  // These take from the line's start on, and pass over blanks.
  std::string_view TakeAtom();  // with what it has in square brackets; empty when something else follows
  bool Take(char c);
  // An atom, a string, or the text of a list in parentheses. Nothing for NIL.
  std::optional<std::string> TakeValue();
  std::string_view Rest();

 private:
  void SkipBlanks();
  std::string TakeQuoted();
  void SkipList();

  std::string line_;
  std::map<size_t, std::string> literals_;  // by the place of their "{" in the line
  size_t position_ = 0;
};

}  // namespace net

/*
 * Reads one response from the connection, then hands it out value by value. The constructor joins
 * the pieces of the line into one string and files each literal under the place of its "{". The
 * Take methods share one position in that string, which only moves forward, and TakeValue finds a
 * literal by the place where it stands.
 */
#include "platform/net/imap_response.h"

#include <charconv>

#include "platform/text/compare.h"

namespace net {
namespace {

constexpr size_t kPiece = 64 * 1024;

// All other responses end in words for people, which announce nothing.
bool CarriesData(std::string_view line) {
  if (!line.starts_with("* ")) return false;
  // Without a second space the count is npos - 2, still far behind the end, so the word is the
  // rest of the line.
  const std::string_view word = line.substr(2, line.find(' ', 2) - 2);
  return std::ranges::none_of(std::array{"OK", "NO", "BAD", "BYE", "PREAUTH"},
                              [&](const char* status) { return text::EqualNoCaseAscii(word, status); });
}

std::optional<size_t> AnnouncedSize(std::string_view piece) {
  const size_t brace = piece.rfind('{');
  if (brace == piece.npos || !piece.ends_with('}')) return std::nullopt;
  size_t size = SIZE_MAX;  // stays for a number that is too large
  const auto [end, error] = std::from_chars(&piece[brace + 1], &piece.back(), size);
  // "{}" and "{12+}" announce nothing. A number out of range passes with SIZE_MAX, which the
  // constructor then refuses as larger than its room.
  if (error == std::errc::invalid_argument || end != &piece.back()) return std::nullopt;
  return size;
}

// A large mail may take its time, as long as it keeps coming.
std::string ReadLiteral(ClientConnection& server, size_t size) {
  std::string literal = server.ReadBytes(std::min(size, kPiece));
  while (literal.size() < size) {
    server.ProlongCountdown();
    literal += server.ReadBytes(std::min(size - literal.size(), kPiece));
  }
  return literal;
}

}  // namespace

ImapResponse::ImapResponse(ClientConnection& server) {
  for (size_t room = kLongestLiteral;;) {
    const std::string piece = server.ReadLine(kLongestLine);
    line_ += piece;
    if (line_.size() > kLongestLine) throw ConnectionError(ConnectionError::kBroken, "a line is too long");
    // Asks the new piece, not line_: if nothing follows a literal, line_ still ends in the old
    // announcement, which would count twice.
    const std::optional<size_t> size = AnnouncedSize(piece);
    if (!size || !CarriesData(line_)) return;
    if (*size > room) throw ConnectionError(ConnectionError::kBroken, "the server announces more than 256 MB");
    // The limit holds for the sum: after a literal of 200 MB, one of 100 MB is refused before it
    // is read.
    room -= *size;
    literals_[line_.rfind('{')] = ReadLiteral(server, *size);
  }
}

void ImapResponse::SkipBlanks() {
  // At the end npos becomes the size, since substr in Rest would throw for a place behind it.
  position_ = std::min(line_.find_first_not_of(' ', position_), line_.size());
}

std::string_view ImapResponse::Rest() {
  SkipBlanks();
  return std::string_view(line_).substr(position_);
}

bool ImapResponse::Take(char c) {
  const bool follows = Rest().starts_with(c);
  position_ += follows;
  return follows;
}

std::string_view ImapResponse::TakeAtom() {
  const std::string_view rest = Rest();
  size_t end = rest.find_first_of(" ()\"{[");
  // Blanks and parentheses within the brackets belong to the atom, as in BODY[HEADER.FIELDS
  // (FROM)]. If "]" is missing, it takes all the rest.
  if (end != rest.npos && rest[end] == '[') end = rest.find_first_of(" ()", rest.find(']', end));
  const std::string_view atom = rest.substr(0, end);
  position_ += atom.size();
  return atom;
}

std::string ImapResponse::TakeQuoted() {
  std::string value;
  while (position_ < line_.size()) {
    const char c = line_[position_++];
    if (c == '"') break;
    // Behind a backslash a quote is text and does not end the string.
    value += c == '\\' && position_ < line_.size() ? line_[position_++] : c;
  }
  return value;
}

void ImapResponse::SkipList() {
  // Starts at 1 because TakeValue has taken the opening parenthesis. Quoted strings are passed
  // over whole, so a parenthesis in them does not count.
  for (size_t depth = 1; depth > 0 && position_ < line_.size();) {
    const char c = line_[position_++];
    if (c == '"') TakeQuoted();
    depth += (c == '(') - (c == ')');
  }
}

std::optional<std::string> ImapResponse::TakeValue() {
  SkipBlanks();
  const size_t start = position_;
  if (Take('"')) return TakeQuoted();
  if (Take('(')) {
    SkipList();
    return line_.substr(start, position_ - start);
  }
  if (const auto literal = literals_.find(start); literal != literals_.end()) {
    position_ = line_.find('}', start) + 1;
    // Moved out, not copied, as a literal may be large and the position never returns to it.
    return std::move(literal->second);
  }
  // In front of ")" or at the end this is empty and the position stays, so a caller's loop must
  // look for the end itself.
  const std::string_view atom = TakeAtom();
  if (text::EqualNoCaseAscii(atom, "NIL")) return std::nullopt;
  return std::string(atom);
}

}  // namespace net

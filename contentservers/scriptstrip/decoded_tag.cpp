/*
 * Turns a tag into the text that its reader sees and keeps the way back to the document. Read goes
 * through the tokens and starts a new piece wherever the decoded text stops running parallel to
 * the source. PlaceOf finds the piece and adds the distance from its start. Its cursor only moves
 * forward, so places must be asked for in rising order until the next Read.
 */
#include "contentservers/scriptstrip/decoded_tag.h"

#include <charconv>

#include "contentservers/scriptstrip/tokens.h"
#include "platform/text/compare.h"

namespace scriptstrip {
namespace {

struct Reference {
  size_t length = 0;  // 0 for anything else
  char letter = 0;    // 0 for a control character, which readers pass over
};

// Reads "&#106;" or "&#x6A;".
Reference ReadReference(std::string_view text) {
  if (text.size() < 4 || !text.starts_with("&#")) return {};
  const bool hexadecimal = text::ToLowerAscii(text[2]) == 'x';
  const char* const digits = text.data() + (hexadecimal ? 3 : 2);
  const char* const end = text.data() + text.size();
  DWORD value = 0;
  const auto number = std::from_chars(digits, end, value, hexadecimal ? 16 : 10);
  // Without digits, with a number too large for a DWORD or without the semicolon, the text stays
  // as it is written.
  if (number.ec != std::errc() || number.ptr == end || *number.ptr != ';') return {};
  const size_t length = number.ptr + 1 - text.data();
  if (value > 0 && value < ' ') return {length};
  // The upper limit is tested first, so the cast to char loses nothing. A reference to a digit or
  // a colon is left undecoded.
  if (value > 'z' || !text::IsLetter(char(value))) return {};
  return {length, char(value)};
}

}  // namespace

void DecodedTag::Read(std::string_view text, size_t begin) {
  text_ = text[begin];
  pieces_ = {{0, begin}};
  asked_ = 0;
  bool is_torn = false;
  for (size_t at = begin + 1, end; at < text.size(); at = end) {
    end = TokenEnd(text, at);
    const std::string_view token = text.substr(at, end - at);
    const Reference reference = token == "&" ? ReadReference(text.substr(at)) : Reference();
    if (reference.length > 0) {
      end = at + reference.length;
      if (reference.letter) {
        // The letter is placed at the "#", inside its reference. With "a&#106;b" from place 10,
        // the text is "ajb", "j" comes from 12 and "b" from 17.
        pieces_.push_back({text_.size(), at + 1});
        text_ += reference.letter;
      }
      is_torn = true;
    } else if (IsLineBreak(token)) {
      is_torn = true;
    } else {
      if (is_torn) pieces_.push_back({text_.size(), at});
      is_torn = false;
      // Both are one character long, so the places behind it stay right.
      text_ += token == "<" ? ">" : token;  // which is never taken for a part of the word beside it
    }
  }
}

size_t DecodedTag::PlaceOf(size_t at) {
  while (asked_ + 1 < pieces_.size() && pieces_[asked_ + 1].at <= at) ++asked_;
  return pieces_[asked_].place + (at - pieces_[asked_].at);
}

}  // namespace scriptstrip

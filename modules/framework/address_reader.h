// Bare e-mail addresses out of the text of address fields.
#pragma once

#include <set>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace framework {

// Reads the address in a text such as `"Ann" <ann@example.com>` or `ann@example.com`, one character after the other.
class AddressReader {
 public:
  void Take(char16_t character);
  // The address in what was taken until now, or "" when that holds none.
  std::u16string Address() const;

 private:
  enum State : BYTE { kOutside, kInBrackets, kInQuotes };

  std::u16string text_;  // since the last opening bracket
  State state_ = kOutside;
  State outside_quotes_ = kOutside;
  bool is_over_ = false;  // what follows counts no more
  bool is_invalid_ = false;
  bool has_blank_ = false;
  bool has_at_ = false;
  bool has_odd_character_ = false;
  bool follows_dot_ = false;
};

std::u16string ExtractInfoFunction(std::u16string_view text);

// Adds each address of a To, Cc or Bcc field. A piece up to a comma that holds none is read together with the next one,
// since the comma may belong to a name.
void AddAddresses(std::u16string_view field, std::set<std::u16string>* addresses);

}  // namespace framework

// Domains and e-mail addresses, each a type of its own. All ways to write one make the same value: capitals, letters
// beyond ASCII or their xn-- form, blanks and comments between its parts, needless quotes, a dot at its end. Whoever
// compares, sorts or looks up an address does it by this type, and no other text becomes one by accident. What is
// longer than mail and DNS can bear is none. They have an order and no hash: strangers fill the tables that hold them.
#pragma once

#include <compare>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// Of a mail domain or a host, also with wildcards.
class PLATFORM_API Domain {
 public:
  static constexpr size_t kLongest = 255, kLongestLabel = 63;  // a label stands between two dots

  Domain() = default;
  explicit Domain(std::u16string_view name);
  explicit Domain(std::string_view name);  // in UTF-8, or as older programs write it

  // As it stands in mail and in DNS, in small letters; "" for a text that can name no host.
  const std::u16string& text() const { return name_; }
  std::string utf8() const;
  bool empty() const { return name_.empty(); }
  // Whether it is that domain, or lies below it.
  bool IsWithin(const Domain& other) const;

  friend auto operator<=>(const Domain&, const Domain&) = default;

 private:
  std::u16string name_;
};

class PLATFORM_API Address {
 public:
  static constexpr size_t kLongest = 320;

  Address() = default;  // nobody's, as the sender of a bounce
  // What an envelope, a table, a setting or a person says, also with a name: Ann <ann@example.com>. A user of this
  // machine needs no domain. Any other text is nobody's address.
  explicit Address(std::u16string_view text);
  explicit Address(std::string_view text);  // in UTF-8, or as older programs write it
  // The local part as it is meant, without quotes.
  Address(std::u16string_view local, std::u16string_view domain);

  // With the capitals that it was written with, and otherwise as mail has it: quotes only where they are needed, and a
  // domain that DNS knows.
  const std::u16string& text() const { return text_; }
  std::string utf8() const;
  std::u16string Lower() const;  // the text in small letters, as tables and records hold it
  bool empty() const { return text_.empty(); }
  std::u16string_view local() const;  // with its quotes
  Domain domain() const;              // empty when it has none
  // Whether the strictest server takes it in an envelope: a local part and a domain as RFC 5321 has them.
  bool IsMailbox() const;

  // Capitals make no other address. Only the server with the mailboxes may see that otherwise (`text`).
  friend PLATFORM_API bool operator==(const Address& a, const Address& b);
  friend PLATFORM_API std::weak_ordering operator<=>(const Address& a, const Address& b);

 private:
  std::u16string text_;
};

}  // namespace text

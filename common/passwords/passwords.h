// Passwords as the suite stores them. One with which it logs in somewhere has to be read back, and is scrambled; one
// that it only checks is kept as a salted hash. The library is `passwords`. What fails raises a _com_error.
//
//   const std::u16string key = passwords::ScrambleKey(passwords::Kind::kLdap);
//   const std::u16string password = passwords::UnscramblePassword(key, row->Field(u"password").Text());
#pragma once

#include <string>
#include <string_view>

namespace passwords {

enum class Kind {
  kLogDatabase,  // and the archive's
  kListDatabase,
  kImap,
  kLdap,
};

// The installation's setting, which all who write or read that kind of password share. A missing one is a failure.
std::u16string ScrambleKey(Kind kind);

// Two printable characters for each one, of which only the low byte is kept, and other ones at every call. It hides a
// password from a glance, and from nobody who has the key.
std::u16string ScramblePassword(std::u16string_view key, std::u16string_view password);
std::u16string UnscramblePassword(std::u16string_view key, std::u16string_view stored);

// What is stored for a password that is only checked: a mark, a new salt and the hash, fewer than 128 characters. An
// empty text and one that has this form already stay as they are.
std::u16string StoredForm(std::u16string_view text);
// Whether it is the password of a stored form, in constant time. A hash takes some hundredths of a second. Nothing is
// the password of any other text.
bool IsPassword(std::u16string_view password, std::u16string_view stored);

}  // namespace passwords

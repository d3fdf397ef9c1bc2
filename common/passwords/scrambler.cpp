// A character's byte and the key's are added. The second character of a pair tells the sum within a range of 90, the
// two lowest bits of the first one tell the range, and its other bits are noise.
#include <random>

#include "common/passwords/passwords.h"
#include "platform/com/error.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"

namespace passwords {
namespace {

constexpr unsigned kBase = '!';
constexpr unsigned kWidth = 90;
constexpr unsigned kRangeBits = 3;
constexpr unsigned kLastRange = 2;  // written as 2 or 3

constexpr const char16_t* kKeyNames[] = {u"LogDatabase", u"ListDatabase", u"Imap", u"Ldap"};  // by Kind

BYTE KeyByte(std::u16string_view key, size_t position) {
  return key.empty() ? 0 : BYTE(key[position % key.size()]);
}

}  // namespace

std::u16string ScrambleKey(Kind kind) {
  const std::u16string product = sys::ProductKey();
  const std::u16string path = product + u"\\ScrambleKeys";
  const char16_t* const name = kKeyNames[size_t(kind)];
  sys::RegKey keys;
  keys.Open(sys::RegRoot::kLocalMachine, path);
  if (const auto key = keys.Text(name)) return *key;
  throw _com_error(HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND), u"The setting " + path + u"\\" + name + u" is missing");
}

std::u16string ScramblePassword(std::u16string_view key, std::u16string_view password) {
  std::random_device random;
  std::u16string stored;
  for (size_t i = 0; i < password.size(); ++i) {
    const BYTE sum = BYTE(password[i] + KeyByte(key, i));
    const unsigned range = sum / kWidth;
    const unsigned noise = (random() % kWidth & ~kRangeBits) | (range == kLastRange ? random() % 2 : 0);
    stored += char16_t(kBase + (noise | range));
    stored += char16_t(kBase + sum % kWidth);
  }
  return stored;
}

std::u16string UnscramblePassword(std::u16string_view key, std::u16string_view stored) {
  std::u16string password;
  for (size_t i = 0; i < stored.size() / 2; ++i) {
    const unsigned range = std::min((stored[2 * i] - kBase) & kRangeBits, kLastRange);
    password += char16_t(BYTE(range * kWidth + stored[2 * i + 1] - kBase - KeyByte(key, i)));
  }
  return password;
}

}  // namespace passwords

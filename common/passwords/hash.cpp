// A stored form is "$pbkdf2-sha256$ROUNDS$SALT$HASH", the last two in hexadecimal digits. It names its rounds, so that
// their number can grow.
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <charconv>

#include "common/passwords/passwords.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/hex.h"

namespace passwords {
namespace {

constexpr std::string_view kMark = "$pbkdf2-sha256$";
constexpr int kRounds = 100'000;
// Bounds the time that one check of a stored text can take, since the rounds are read from that
// text.
constexpr int kMostRounds = 10'000'000;
constexpr size_t kSaltSize = 16;
constexpr size_t kHashSize = 32;

struct Form {
  int rounds = 0;
  std::string salt;
  std::string hash;
};

std::optional<Form> ReadForm(std::u16string_view stored) {
  const std::string text = text::ToUtf8(stored);
  if (!text.starts_with(kMark)) return std::nullopt;
  // Stays 0 when no number follows the mark or it does not fit an int, because from_chars then
  // leaves it alone; the range check below refuses it.
  int rounds = 0;
  const std::string_view rest(std::from_chars(text.data() + kMark.size(), text.data() + text.size(), rounds).ptr,
                              text.data() + text.size());
  // After the rounds come "$", 32 salt digits, "$" and 64 hash digits: the hash starts at 34 and
  // the rest is 98 long. The length is checked first, so that the fixed positions below lie inside
  // the text.
  constexpr size_t kHashAt = 2 + 2 * kSaltSize;
  if (rounds < 1 || rounds > kMostRounds || rest.size() != kHashAt + 2 * kHashSize) return std::nullopt;
  const auto salt = text::FromHex(rest.substr(1, 2 * kSaltSize));
  const auto hash = text::FromHex(rest.substr(kHashAt));
  if (rest[0] != '$' || rest[kHashAt - 1] != '$' || !salt || !hash) return std::nullopt;
  return Form{rounds, *salt, *hash};
}

BYTE* Bytes(std::string& text) {
  return reinterpret_cast<BYTE*>(text.data());
}

// The salt is a copy because Bytes needs a string it may change. Both callers pass the password
// through here, so it is hashed as the same UTF-8 bytes when stored and when checked.
std::string Hash(std::u16string_view password, std::string salt, int rounds) {
  const std::string bytes = text::ToUtf8(password);
  std::string hash(kHashSize, '\0');
  if (!PKCS5_PBKDF2_HMAC(bytes.data(), int(bytes.size()), Bytes(salt), int(salt.size()), rounds, EVP_sha256(),
                         int(hash.size()), Bytes(hash))) {
    throw _com_error(E_UNEXPECTED, u"A password could not be hashed");
  }
  return hash;
}

}  // namespace

std::u16string StoredForm(std::u16string_view text) {
  if (text.empty() || ReadForm(text)) return std::u16string(text);
  std::string salt(kSaltSize, '\0');
  if (RAND_bytes(Bytes(salt), int(salt.size())) != 1) throw _com_error(E_UNEXPECTED, u"There are no random numbers");
  // With six digits for the rounds this makes 15 + 6 + 1 + 32 + 1 + 64 = 119 characters.
  return text::Format(u"%S%d$%S$%S", kMark, kRounds, text::ToHex(salt), text::ToHex(Hash(text, salt, kRounds)));
}

bool IsPassword(std::u16string_view password, std::u16string_view stored) {
  const std::optional<Form> form = ReadForm(stored);
  // The rounds come from the form, not from kRounds, so forms stored with another number can still
  // be checked.
  return form && CRYPTO_memcmp(Hash(password, form->salt, form->rounds).data(), form->hash.data(), kHashSize) == 0;
}

}  // namespace passwords

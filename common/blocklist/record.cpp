/*
 * Derives the name under which a host's record is filed, and opens the record's value. Both rest
 * on an MD5 that begins with the key string: the name digests key string and host, the cipher key
 * digests key string, salt and host. A record therefore opens only with the host and key string it
 * was made for.
 */
#include "common/blocklist/record.h"

#include <openssl/evp.h>

#include <numeric>

#include "platform/text/base64.h"

namespace blocklist {
namespace {

constexpr size_t kSaltSize = 8;

using Digest = std::array<BYTE, 16>;

Digest Md5(std::string_view text) {
  static const std::unique_ptr<EVP_MD, decltype(&EVP_MD_free)> kMethod(EVP_MD_fetch(nullptr, "MD5", nullptr),
                                                                       EVP_MD_free);
  Digest digest;
  if (!EVP_Digest(text.data(), text.size(), digest.data(), nullptr, kMethod.get(), nullptr)) {
    throw std::runtime_error("OpenSSL offers no MD5");
  }
  return digest;
}

// OpenSSL has this cipher only in a provider that is not loaded.
std::string Rc4Crypt(const Digest& key, std::string bytes) {
  std::array<BYTE, 256> state;
  std::iota(state.begin(), state.end(), 0);
  // Mixes the 16 key bytes, repeated, into the table before any output is drawn from it.
  for (size_t i = 0, j = 0; i < state.size(); ++i) {
    j = (j + state[i] + key[i % key.size()]) % state.size();
    std::swap(state[i], state[j]);
  }
  // As bytes these wrap from 255 to 0, which keeps them inside the table.
  BYTE i = 0, j = 0;
  for (char& byte : bytes) {
    j += state[++i];
    std::swap(state[i], state[j]);
    byte ^= char(state[BYTE(state[i] + state[j])]);
  }
  return bytes;
}

}  // namespace

std::string RecordKey(const std::string& key_string, std::string_view host) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string key;
  // Gives 32 upper-case digits, 0x3A becoming "3A". The store compares keys byte by byte, so the
  // case matters.
  for (const BYTE byte : Md5(key_string + std::string(host))) key += {kDigits[byte >> 4], kDigits[byte & 15]};
  return key;
}

std::vector<std::string> ReadRecord(const std::string& key_string, std::string_view host, std::string_view value) {
  const std::string bytes = text::FromBase64(value);
  if (bytes.size() < kSaltSize) return {};
  // The first 8 bytes are the salt, which goes into the key between key string and host; the rest
  // is the cipher text.
  const std::string plain =
      Rc4Crypt(Md5(key_string + bytes.substr(0, kSaltSize).append(host)), bytes.substr(kSaltSize));
  std::vector<std::string> patterns(1);
  // Going through c_str() ends the text at its first zero byte. "a\tb" gives the patterns "a" and
  // "b".
  for (const char c : std::string_view(plain.c_str())) {
    c == '\t' ? void(patterns.emplace_back()) : patterns.back().push_back(c);
  }
  return patterns;
}

}  // namespace blocklist

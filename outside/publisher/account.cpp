#include "outside/publisher/account.h"

#include <openssl/crypto.h>
#include <openssl/sha.h>

#include "common/passwords/passwords.h"
#include "platform/text/convert.h"

namespace publisher {
namespace {

std::string DigestOf(const std::string& text) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const BYTE*>(text.data()), text.size(), reinterpret_cast<BYTE*>(digest.data()));
  return digest;
}

}  // namespace

bool Account::Admits(const std::string& user, const std::string& password) {
  const std::string digest = DigestOf(user + ':' + password);
  if (is_known_ && CRYPTO_memcmp(digest.data(), admitted_digest_.data(), digest.size()) == 0) return true;

  const std::lock_guard lock(hashing_lock_);
  if (!passwords::IsPassword(text::FromUtf8(password), password_hash_) || text::FromUtf8(user) != user_) return false;
  if (!is_known_) admitted_digest_ = digest;
  is_known_ = true;
  return true;
}

}  // namespace publisher

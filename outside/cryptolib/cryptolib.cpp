// What is stored is, in base64, a random nonce, the text's UTF-8 under AES-256-GCM, and the tag. The cipher's key is
// the SHA-256 of the key text.
#include "outside/cryptolib/cryptolib.h"

#include <openssl/evp.h>
#include <openssl/rand.h>
#include <openssl/sha.h>

#include <memory>
#include <optional>

#include "platform/system/product_key.h"
#include "platform/system/registry.h"

namespace cryptolib {
namespace {

constexpr size_t kNonceSize = 12;
constexpr size_t kTagSize = 16;
constexpr DWORD kPasswordRoom = 1024;

BYTE* Bytes(std::string& text) {
  return reinterpret_cast<BYTE*>(text.data());
}

std::string ToBase64(std::string bytes) {
  // Base64 needs four letters for every three bytes begun, and EVP_EncodeBlock adds a final zero:
  // one byte takes 5 of the 6 places. The returned length leaves the zero out.
  std::string letters(bytes.size() * 2 + 4, '\0');
  letters.resize(size_t(EVP_EncodeBlock(Bytes(letters), Bytes(bytes), int(bytes.size()))));
  return letters;
}

// Empty for what ToBase64 cannot have made.
std::string FromBase64(std::string letters) {
  std::string bytes(letters.size(), '\0');
  const int size = EVP_DecodeBlock(Bytes(bytes), Bytes(letters), int(letters.size()));
  // EVP_DecodeBlock counts padding as bytes: "YQ==" yields 3, of which only 1 is real. Its -1 for
  // a failure becomes a size of 0.
  const int padding = letters.ends_with("==") ? 2 : letters.ends_with('=');
  bytes.resize(size_t(std::max(size - padding, 0)));
  // Encoding again and comparing turns away spellings the decoder tolerates, such as surrounding
  // blanks, so each sealed text has just one stored form.
  return ToBase64(bytes) == letters ? bytes : "";
}

// The values are those EVP_CipherInit_ex expects for its last argument.
enum Direction { kDecrypt, kEncrypt };

// Changes the text between nonce and tag in its place, and writes or checks the tag.
bool RunCipher(Direction direction, std::u16string_view key_text, std::string& sealed) {
  std::string key_bytes = text::ToUtf8(key_text);
  BYTE key[SHA256_DIGEST_LENGTH];
  SHA256(Bytes(key_bytes), key_bytes.size(), key);

  BYTE* const content = Bytes(sealed) + kNonceSize;
  // The caller has to make sure that nonce and tag are there, or the subtraction wraps around. For
  // a text of 6 bytes `sealed` has 34: the text starts at 12 and the tag at 18.
  const int size = int(sealed.size() - kNonceSize - kTagSize);
  BYTE* const tag = content + size;
  const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  int written = 0;
  // When decrypting, the tag has to be set before the final call, which compares it; when
  // encrypting, it can be read only after that call. GCM keeps the length of the text and the
  // final call writes no bytes, so working in place is possible.
  return cipher && EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key, Bytes(sealed), direction) == 1 &&
         EVP_CipherUpdate(cipher.get(), content, &written, content, size) == 1 &&
         (direction == kEncrypt || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, kTagSize, tag) == 1) &&
         EVP_CipherFinal_ex(cipher.get(), tag, &written) == 1 &&
         (direction == kDecrypt || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, kTagSize, tag) == 1);
}

std::optional<std::string> Encrypt(std::u16string_view key, const std::string& plain) {
  std::string sealed = std::string(kNonceSize, '\0') + plain + std::string(kTagSize, '\0');
  // The nonce is drawn anew for each text, since GCM loses its protection when a key meets the
  // same nonce twice.
  if (RAND_bytes(Bytes(sealed), kNonceSize) != 1 || !RunCipher(kEncrypt, key, sealed)) return {};
  return ToBase64(sealed);
}

std::optional<std::string> Decrypt(std::u16string_view key, const std::string& stored) {
  std::string sealed = FromBase64(stored);
  // This length check has to come before RunCipher, which subtracts both sizes.
  if (sealed.size() < kNonceSize + kTagSize || !RunCipher(kDecrypt, key, sealed)) return {};
  return sealed.substr(kNonceSize, sealed.size() - kNonceSize - kTagSize);
}

Result Convert(Direction direction, std::u16string_view key, std::u16string_view input, char16_t* output, DWORD* size) {
  if (!output || !size) return kBadArgument;
  // The length is 0 from here on, so every later failure reports an empty text without further
  // care.
  const DWORD room = std::exchange(*size, 0);
  // Without room not even the final zero may be written, so this comes before the first write to
  // `output`.
  if (room == 0) return kNoRoom;
  const std::string bytes = text::ToUtf8(input);
  *output = 0;
  // Comes before the check of the key, so that an empty text passes even where no key is set.
  if (bytes.empty()) return kDone;
  if (key.empty()) return kBadArgument;

  const std::optional<std::string> converted = direction == kEncrypt ? Encrypt(key, bytes) : Decrypt(key, bytes);
  if (!converted) return direction == kEncrypt ? kCipherFailed : kNotDecrypted;
  const std::u16string result = text::FromUtf8(*converted);
  // Equal is too little, for the final zero needs a place: "secret" takes a room of 7.
  if (result.size() >= room) return kNoRoom;
  std::copy_n(result.c_str(), result.size() + 1, output);
  *size = DWORD(result.size());
  return kDone;
}

}  // namespace

std::u16string ProxyPasswordKey() {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  return config.Text(u"ProxyPasswordKey").value_or(u"");
}

Result DecryptProxyPassword(const std::u16string& stored, std::u16string* password) {
  char16_t plain[kPasswordRoom];
  DWORD size = kPasswordRoom;
  const Result result = Convert(kDecrypt, ProxyPasswordKey(), stored, plain, &size);
  // After a failure `size` is 0, so the password becomes empty and the unwritten buffer is not
  // read.
  password->assign(plain, size);
  return result;
}

}  // namespace cryptolib

int SimpleEncryptW(const char16_t* key, const char16_t* plain, char16_t* output, DWORD* size) {
  return Convert(cryptolib::kEncrypt, text::View(key), text::View(plain), output, size);
}

int SimpleDecryptW(const char16_t* key, const char16_t* stored, char16_t* output, DWORD* size) {
  return Convert(cryptolib::kDecrypt, text::View(key), text::View(stored), output, size);
}

// Encrypts a short text, such as the proxy's password, into printable characters, and back. The library is `cryptolib`.
//
// `*size` is the room of `output` in characters, and becomes the length of the text written, without its final zero.
// The result is 0 for success; after a failure `output` is empty. The empty text stands for itself, both ways.
#pragma once

#include <string>

#include "platform/text/types.h"

// Other characters at every call. Those for 150 bytes of UTF-8 fit into a room of 250.
int SimpleEncryptW(const char16_t* key, const char16_t* plain, char16_t* output, DWORD* size);
int SimpleDecryptW(const char16_t* key, const char16_t* stored, char16_t* output, DWORD* size);

namespace cryptolib {

enum Result : int {
  kDone = 0,
  kBadArgument = 1,
  kNoRoom = 2,
  kNotDecrypted = 3,  // a wrong key, or a damaged text
  kCipherFailed = 4,
};

// The installation's key for proxy_settings.proxy_password. Empty when the setting is missing, and no key is.
std::u16string ProxyPasswordKey();

// SimpleDecryptW with that key.
Result DecryptProxyPassword(const std::u16string& stored, std::u16string* password);

}  // namespace cryptolib

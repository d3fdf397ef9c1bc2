// The client's side of TLS, without a socket: bytes go in and come out. Whatever fails throws a ConnectionError.
#pragma once

#include <openssl/types.h>

#include <memory>
#include <string>
#include <string_view>

namespace net {

class TlsSession {
 public:
  explicit TlsSession(const std::string& host);

  // Both are false while they need more from the server.
  bool Shake();
  bool Decrypt(std::string* text);  // appends
  void Encrypt(std::string_view text);

  // Of the server's certificate, after the handshake.
  std::string Subject() const;
  std::string Issuer() const;

  void PutReceived(std::string_view bytes);
  std::string TakeOutgoing();

 private:
  std::string Reason() const;

  std::unique_ptr<SSL, void (*)(SSL*)> ssl_;
};

}  // namespace net

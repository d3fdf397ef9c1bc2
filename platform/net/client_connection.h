// A client's connection to a server that talks in lines, with or without TLS. Whoever uses it links the static library
// "client_connection". One thread uses it at a time; whatever fails throws a ConnectionError.
//
//   net::ClientConnection server("pop.example.com", 995, {.timeout = 30s, .stop = &stop});
//   server.StartTls();
//   const std::string greeting = server.ReadLine();
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/net/waiting.h"
#include "platform/system/local_socket.h"

namespace net {

class TlsSession;

struct CertificateNames {
  std::string subject;
  std::string issuer;
};

class ClientConnection {
 public:
  static constexpr size_t kLongestLine = 64 * 1024;

  // Tries every address of the host, which is a name or an IPv4 or IPv6 address. `on_found` is called once they
  // are known.
  ClientConnection(std::string host, WORD port, const Patience& patience, const std::function<void()>& on_found = {});
  ~ClientConnection();

  // The certificate has to come from an authority of the system's store, and to name the host. What has arrived but
  // has not been read is dropped: anybody on the way could have written it.
  void StartTls();
  bool is_encrypted() const { return tls_ != nullptr; }
  CertificateNames Certificate() const;  // of an encrypted connection

  // What the system takes without a wait is sent even after the stop.
  void Write(std::string_view bytes);

  std::string ReadLine(size_t longest = kLongestLine);  // without its line end
  std::string ReadBytes(size_t count);
  // For other forms: what has arrived and has not been read, at least one byte; and how much of that counts as read.
  std::string_view Peek();
  void Skip(size_t count) { read_ += count; }

  // Against a server that is never silent and never done: until the next call, all waits together have one time-out.
  void StartCountdown() { waiter_.StartCountdown(); }
  // While a large answer keeps coming: they have one more time-out from now on, up to thirty since the countdown began.
  void ProlongCountdown() { waiter_.ProlongCountdown(); }
  // For a last exchange: from now on the stop ends the waits only when this time has passed too.
  void OutlastStop(std::chrono::milliseconds time) { waiter_.OutlastStop(time); }

 private:
  void Connect(WORD port, const std::function<void()>& on_found);
  void Send(std::string_view bytes);
  std::string_view Receive();

  const std::string host_;
  Waiter waiter_;
  sys::Socket socket_;
  std::unique_ptr<TlsSession> tls_;
  std::string piece_;  // room for what the socket gives at a time
  std::string input_;
  size_t read_ = 0;  // of the input
};

}  // namespace net

/*
 * Opens a non-blocking TCP connection to the first address of the host that accepts one, and
 * carries bytes over it, plain or, after StartTls, encrypted. Writing ends in Send, and reading
 * goes through Peek, which refills input_ from the socket once read_ has reached its end. Where
 * the socket is not ready, waiter_ waits for it, and its time-out and stop apply there. The TLS
 * session never touches the socket: its bytes are carried by Send and Receive.
 */
#include "platform/net/client_connection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <system_error>

#include "platform/net/host_addresses.h"
#include "platform/net/tls_session.h"

namespace net {
namespace {

constexpr size_t kPiece = 64 * 1024;

ConnectionError ErrorOf(int error) {
  const bool is_closed = error == EPIPE || error == ECONNRESET;
  return {is_closed ? ConnectionError::kClosed : ConnectionError::kBroken, std::generic_category().message(error)};
}

sys::Socket ConnectTo(const SocketAddress& address, Waiter& waiter) {
  sys::Socket server(socket(address.bytes.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  const auto* const name = reinterpret_cast<const sockaddr*>(&address.bytes);
  // When there is no socket, connect is not called and errno is still that of socket.
  int error = server.is_open() && connect(server.descriptor(), name, address.size) == 0 ? 0 : errno;
  // A connect without blocking goes on in the background. The socket becomes writable when it is
  // over, and SO_ERROR then replaces EINPROGRESS by the outcome, 0 for success.
  if (error == EINPROGRESS) {
    waiter.Wait(server.descriptor(), POLLOUT);
    socklen_t size = sizeof error;
    getsockopt(server.descriptor(), SOL_SOCKET, SO_ERROR, &error, &size);
  }
  if (error != 0) {
    throw ConnectionError(error == ETIMEDOUT ? ConnectionError::kTimedOut : ConnectionError::kRefused,
                          std::generic_category().message(error));
  }
  const int on = 1;
  setsockopt(server.descriptor(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return server;
}

}  // namespace

ClientConnection::ClientConnection(std::string host, WORD port, const Patience& patience,
                                   const std::function<void()>& on_found)
    : host_(std::move(host)), waiter_(patience), piece_(kPiece, '\0') {
  Connect(port, on_found);
}

ClientConnection::~ClientConnection() = default;

void ClientConnection::Connect(WORD port, const std::function<void()>& on_found) {
  const std::vector<SocketAddress> addresses = AddressesOf(host_, port, waiter_);
  if (on_found) on_found();
  for (const SocketAddress& address : addresses) {
    try {
      socket_ = ConnectTo(address, waiter_);
      return;
    } catch (const ConnectionError& error) {
      // A stop holds for all addresses, so it ends the loop at once. Other failures lead to the
      // next address, and the last one's failure reaches the caller.
      if (error.kind() == ConnectionError::kStopped || &address == &addresses.back()) throw;
    }
  }
}

void ClientConnection::StartTls() {
  read_ = input_.size();
  tls_ = std::make_unique<TlsSession>(host_);
  // What the session wants to send goes out before the wait, or both sides would wait for each
  // other.
  while (!tls_->Shake()) {
    Send(tls_->TakeOutgoing());
    tls_->PutReceived(Receive());
  }
  // The step that completes the handshake can leave bytes that the server still needs.
  Send(tls_->TakeOutgoing());
}

CertificateNames ClientConnection::Certificate() const {
  return {tls_->Subject(), tls_->Issuer()};
}

void ClientConnection::Write(std::string_view bytes) {
  if (!tls_) return Send(bytes);
  tls_->Encrypt(bytes);
  Send(tls_->TakeOutgoing());
}

std::string ClientConnection::ReadLine(size_t longest) {
  std::string line;
  while (!line.ends_with('\n')) {
    // Checked before more is read, so a line can exceed the limit by what one Peek gives, and
    // passes if its end is in there.
    if (line.size() > longest) throw ConnectionError(ConnectionError::kBroken, "a line has no end");
    const std::string_view input = Peek();
    // Without a line end, find gives npos and the whole input is taken. "ab\ncd" gives min(2, 4) +
    // 1 = 3 bytes, "abc" gives min(npos, 2) + 1 = 3. Peek never returns an empty view here, so
    // size() - 1 cannot wrap.
    const size_t size = std::min(input.find('\n'), input.size() - 1) + 1;
    line += input.substr(0, size);
    Skip(size);
  }
  line.resize(line.size() - (line.ends_with("\r\n") ? 2 : 1));
  return line;
}

std::string ClientConnection::ReadBytes(size_t count) {
  std::string bytes;
  while (bytes.size() < count) {
    const std::string_view input = Peek().substr(0, count - bytes.size());
    bytes += input;
    Skip(input.size());
  }
  return bytes;
}

std::string_view ClientConnection::Peek() {
  if (read_ < input_.size()) return std::string_view(input_).substr(read_);
  input_.clear();
  read_ = 0;
  // The bytes are copied into input_, because the next Receive overwrites piece_.
  if (!tls_) return input_ = Receive();
  while (!tls_->Decrypt(&input_)) {
    Send(tls_->TakeOutgoing());
    tls_->PutReceived(Receive());
  }
  return input_;
}

void ClientConnection::Send(std::string_view bytes) {
  while (!bytes.empty()) {
    // The system may take a part, and the loop goes on with the rest. Without MSG_NOSIGNAL a
    // closed connection would raise SIGPIPE, which by default ends the process, instead of giving
    // EPIPE.
    const ssize_t count = send(socket_.descriptor(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count >= 0) {
      bytes.remove_prefix(count);
    } else if (errno == EAGAIN) {
      waiter_.Wait(socket_.descriptor(), POLLOUT);
    } else {
      throw ErrorOf(errno);
    }
  }
}

// The wait comes first, so that the stop is seen also while the server never pauses.
std::string_view ClientConnection::Receive() {
  while (true) {
    waiter_.Wait(socket_.descriptor(), POLLIN);
    const ssize_t count = recv(socket_.descriptor(), piece_.data(), piece_.size(), 0);
    if (count > 0) return {piece_.data(), size_t(count)};
    if (count == 0) throw ConnectionError(ConnectionError::kClosed, "the server has closed the connection");
    if (errno != EAGAIN) throw ErrorOf(errno);
  }
}

}  // namespace net

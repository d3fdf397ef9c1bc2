/*
 * Sends parcels over a stream socket, each behind its size, so that the reader knows where one
 * ends. On top of that, Caller speaks the serving side of a call: questions and notices while it
 * runs, then one answer. Its lock keeps the parcels of several threads apart, and the answer takes
 * the connection away from it.
 */
#include "platform/com/remote/connection.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <cerrno>

#include "platform/com/local_server.h"

namespace com {
namespace {

bool ReceiveAll(int socket, char* data, size_t size) {
  while (size > 0) {
    const ssize_t received = recv(socket, data, size, MSG_WAITALL);
    if (received < 0 && errno == EINTR) continue;
    // Zero means that the other side has closed, so a parcel that breaks off in the middle counts
    // as a failure.
    if (received <= 0) return false;
    data += received;
    size -= size_t(received);
  }
  return true;
}

}  // namespace

bool Connection::Send(const Parcel& parcel) const {
  ULONGLONG size = parcel.bytes_.size();
  iovec parts[] = {{&size, sizeof size}, {const_cast<char*>(parcel.bytes_.data()), parcel.bytes_.size()}};
  msghdr message = {};
  message.msg_iov = parts;
  message.msg_iovlen = std::size(parts);
  while (message.msg_iovlen > 0) {
    // Nobody may be left who reads: that is an error here, not a signal.
    ssize_t sent = sendmsg(socket_.descriptor(), &message, MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0) return false;
    // Steps over the parts that are out. With a parcel of 100 bytes and 50 sent, the size takes 8,
    // and the parcel goes on at byte 42 with 58 left. An empty parcel is passed too, as 0 >= 0.
    for (; message.msg_iovlen > 0 && size_t(sent) >= message.msg_iov->iov_len; --message.msg_iovlen) {
      sent -= ssize_t(message.msg_iov++->iov_len);
    }
    if (message.msg_iovlen == 0) break;
    message.msg_iov->iov_base = static_cast<char*>(message.msg_iov->iov_base) + sent;
    message.msg_iov->iov_len -= size_t(sent);
  }
  return true;
}

bool Connection::Receive(Parcel* parcel) const {
  ULONGLONG size;
  if (!ReceiveAll(socket_.descriptor(), reinterpret_cast<char*>(&size), sizeof size)) return false;
  parcel->taken_ = 0;
  parcel->bytes_.resize(size);
  return ReceiveAll(socket_.descriptor(), parcel->bytes_.data(), size);
}

bool Connection::is_lost() const {
  pollfd entry = {socket_.descriptor(), POLLIN, 0};
  return poll(&entry, 1, 0) != 0;
}

void Connection::ShutDown() const {
  shutdown(socket_.descriptor(), SHUT_RDWR);
}

HRESULT Caller::Ask(const Parcel& request, Parcel* answer) {
  const std::lock_guard hold(lock_);
  if (!connection_) return RPC_E_DISCONNECTED;
  // The lock is held for the whole round trip, so no notice or final answer gets between request
  // and reply.
  if (!connection_->Send(request) || !connection_->Receive(answer)) return RPC_S_CALL_FAILED;
  return HRESULT(answer->TakeNumber());
}

void Caller::TellLongWait(bool waits) {
  Parcel notice;
  notice.AddNumber(waits ? kCallWaits : kCallGoesOn);
  const std::lock_guard hold(lock_);
  if (connection_) connection_->Send(notice);
}

bool Caller::Answer(HRESULT result, const Parcel& results) {
  Parcel answer;
  answer.AddNumber(kCallIsOver);
  answer.AddNumber(ULONGLONG(result));
  answer.AddAll(results);
  const std::lock_guard hold(lock_);
  // Only the first answer goes out. After it a further one returns false, Ask gives
  // RPC_E_DISCONNECTED, and notices are dropped.
  const Connection* const connection = std::exchange(connection_, nullptr);
  return connection && connection->Send(answer);
}

bool Caller::has_ended() {
  const std::lock_guard hold(lock_);
  return !connection_;
}

}  // namespace com

// A connection between two processes that send each other parcels.
//
// A client's first parcel says what the connection is for. With kNewClient it is the one on which all that the client
// holds hangs: the answer is the client's id, and then it sends the ids of objects that it gives up. With the client's
// id it is for calls, one at a time. The client sends
//
//   kNewObject, class id               or
//   object's id, method, arguments
//
// and gets, after any number of call-backs,
//
//   n, request                         for call-back n, whose answer is its result and whatever it brings
//   kCallGoesOn                        when it begins; without an answer, as the next
//   kCallWaits or kCallGoesOn          when it begins and ends to wait for another machine
//   kCallIsOver, result, out-values
#pragma once

#include "platform/com/remote_class.h"
#include "platform/system/local_socket.h"

namespace com {

constexpr GUID kNewClient = {};
constexpr ULONGLONG kNewObject = 0;
constexpr ULONGLONG kCallIsOver = 0;
constexpr ULONGLONG kCallWaits = ULONGLONG(-1);
constexpr ULONGLONG kCallGoesOn = ULONGLONG(-2);

// The answer to a request for a new object when the process takes no more clients.
constexpr HRESULT CO_E_SERVER_STOPPING = HRESULT(0x80080008);

class Connection {
 public:
  explicit Connection(sys::Socket socket) : socket_(std::move(socket)) {}

  // False when the other process is gone.
  bool Send(const Parcel& parcel) const;
  bool Receive(Parcel* parcel) const;
  bool is_lost() const;   // for one on which nothing is to be received
  void ShutDown() const;  // whoever uses it finds it lost

 private:
  sys::Socket socket_;
};

}  // namespace com

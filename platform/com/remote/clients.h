// The processes that hold objects of this one, and what they hold.
#pragma once

#include <map>

#include "platform/com/local_server.h"
#include "platform/com/remote_class.h"

namespace com {

struct HeldObject {
  Ptr<IUnknown> object;
  const RemoteClass* type = nullptr;
};

class Client {
 public:
  ULONGLONG Add(HeldObject held);
  HeldObject Find(ULONGLONG id);  // without an object when there is none
  void Release(ULONGLONG id);

 private:
  std::mutex lock_;  // guards what follows
  std::map<ULONGLONG, HeldObject> objects_;
  ULONGLONG last_ = 0;
};

class Clients {
 public:
  explicit Clients(LocalServer::Ending ending) : ending_(ending) {}

  // An id for a new client; nothing when the process takes no more.
  std::optional<GUID> Admit();
  std::shared_ptr<Client> Find(const GUID& id);
  void Dismiss(const GUID& id);

  void Close();
  void CloseWithoutClients();  // unless the process stays without them
  sys::Event& closed() { return closed_; }
  bool is_closed();

 private:
  const LocalServer::Ending ending_;
  sys::Event closed_{true};
  std::mutex lock_;  // guards what follows
  bool is_closed_ = false;
  std::map<GUID, std::shared_ptr<Client>> clients_;
};

}  // namespace com

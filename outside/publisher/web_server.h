// Answers the slaves' requests, each connection on a thread of its own: GET gives a file of the shelf, PUT puts an
// archive there, and both need the account.
#pragma once

#include <list>
#include <memory>
#include <mutex>

#include "common/log/component_log.h"
#include "outside/publisher/account.h"
#include "outside/publisher/shelf.h"

struct MHD_Daemon;

namespace publisher {

class WebServer {
 public:
  // Takes over the listening socket. When the object goes, the requests that run are cut off.
  WebServer(int listener, Account& account, const Shelf& shelf, const logging::ComponentLog& log);
  bool is_running() const { return daemon_ != nullptr; }

 private:
  class Exchange;

  void Greet(int client);
  void Forget(int client);  // that has sent a request, or gone

  Account& account_;
  const Shelf& shelf_;
  const logging::ComponentLog& log_;
  std::mutex silent_lock_;  // guards the next one
  std::list<int> silent_;   // sockets of clients that have sent no request yet, the oldest first
  std::unique_ptr<MHD_Daemon, void (*)(MHD_Daemon*)> daemon_;
};

}  // namespace publisher

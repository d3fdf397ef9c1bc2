// The network's side of the service: it listens, and decides who is connected and who gives way.
#pragma once

#include <memory>
#include <string>

#include "platform/smtp/service/session.h"

namespace smtp {

class Server {
 public:
  // Listens at the settings' address and on submit.sock when it returns; throws a std::runtime_error otherwise. The
  // rules must outlive it.
  Server(const ServiceSettings& settings, const SessionRules& rules);
  ~Server();  // takes no new mail; what has arrived as a whole still gets its answer

  std::string address() const;

 private:
  struct State;

  const std::unique_ptr<State> state_;
};

}  // namespace smtp

// The SMTP service: takes mail from clients, from the socket submit.sock and from the pickup folder, keeps it in its
// queue, lets event handlers judge it, and delivers it into mailboxes or to the next hop. Mail that was answered with
// 250 is safe, whenever the process ends.
//
//   smtp::Service service(settings, smtp::LoadEventHandlers(key, report), is_local, report);
//   ... wait until it is asked to stop
//   service.Stop();
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/smtp/events.h"

namespace smtp {

struct ServiceSettings {
  std::string listen = "127.0.0.1:2525";  // port 0: the system chooses one. IPv6 as [::1]:2525
  std::string next_hop = {};              // smtp://host:port or smtps://...; without one no mail leaves
  std::vector<std::string> relay_networks = {"127.0.0.0/8", "::1"};  // whose clients may send mail to anybody
  DWORD largest_message = 50 * 1024 * 1024;
  DWORD connections = 1000;  // at a time; one more is told to come back later
  DWORD queue_workers = 8;
};

// From the values below HKEY_LOCAL_MACHINE; the settings above hold where there is none.
ServiceSettings ReadServiceSettings(std::u16string_view registry_key);

// Both are called from many threads.
using IsLocal = std::function<bool(std::string_view address)>;
using Report = std::function<void(std::string_view line)>;  // one for each thing that happens to a mail

class Service {
 public:
  // Listens and works when it returns. Otherwise it throws a std::runtime_error that says why in plain words: the
  // address is taken, another service has the queue.
  Service(const ServiceSettings& settings, const EventHandlers& handlers, IsLocal is_local, Report report);
  ~Service();  // as Stop
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;

  std::string address() const;  // where it listens, with the port

  // Takes no new mail and returns when the events and deliveries that run have ended.
  void Stop();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace smtp

// The SMTP service: takes mail from clients, from the socket submit.sock and from the pickup folder, keeps it in its
// queue, lets event handlers judge it, and delivers it into mailboxes or to the next hop. Mail that was answered with
// 250 is safe, whenever the process ends.
//
//   smtp::Service service(settings, smtp::LoadEventHandlers(key, journal), is_local, journal);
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

// From the values Listen, NextHop, RelayNetworks (a text with commas), LargestMessage, Connections and QueueWorkers of
// a key below HKEY_LOCAL_MACHINE; the settings above hold where there is none.
ServiceSettings ReadServiceSettings(const std::u16string& registry_key);

// The next hop as people may see it: without the account and the password that it may hold.
std::string WithoutAccount(const std::string& next_hop);

// Whether an address has its mailbox here. It is asked from any thread, for each recipient while its client waits, so
// it has to answer at once.
using IsLocal = std::function<bool(std::string_view address)>;

class Service {
 public:
  // Listens and works when it returns. Otherwise it throws a std::runtime_error that says why in plain words: the
  // address is taken, another service has the queue.
  Service(const ServiceSettings& settings, const EventHandlers& handlers, IsLocal is_local, Journal journal);
  ~Service();  // as Stop
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;

  const std::string& address() const { return address_; }  // where it listens, with the port

  // Takes no new mail and returns when the events and deliveries that run have ended.
  void Stop();

 private:
  struct State;
  std::unique_ptr<State> state_;
  std::string address_;
};

}  // namespace smtp

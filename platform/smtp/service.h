// The SMTP service: takes mail from clients, from the socket submit.sock and from the pickup folder, keeps it in its
// queue, lets event handlers judge it, and delivers it into mailboxes, to the mail server that has them, or to the
// next hop. Mail that was answered with 250 is safe, whenever the process ends.
//
//   smtp::Service service(settings, smtp::LoadEventHandlers(key, journal), is_local, journal);
//   ... wait until it is asked to stop
//   service.Stop();
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/smtp/events.h"

namespace smtp {

struct ServiceSettings {
  std::string listen = "127.0.0.1:2525";  // port 0: the system chooses one. IPv6 as [::1]:2525
  std::string next_hop = {};              // smtp://host:port or smtps://...; without one no mail leaves
  std::string mail_server = {};           // the same for the server that has the mailboxes; without one they are here
  std::vector<std::string> relay_networks = {"127.0.0.0/8", "::1"};  // whose clients may send mail to anybody
  DWORD largest_message = 50 * 1024 * 1024;
  DWORD connections = 1000;           // at a time; one more is told to come back later
  DWORD connections_per_client = 50;  // of one address outside the relay networks; in IPv6 of one /48
  DWORD queue_workers = 8;            // for the queue itself, and as many for each server that gets mail
  // Beside the service's own: folders into which others write with a Successor. What they left there is removed.
  std::vector<std::string> swept_folders = {};

  bool operator==(const ServiceSettings&) const = default;
};

// From the values Listen, NextHop, MailServer, RelayNetworks (a text with commas), LargestMessage, Connections,
// ConnectionsPerClient and QueueWorkers of a key below HKEY_LOCAL_MACHINE; the settings above hold where there is none.
ServiceSettings ReadServiceSettings(const std::u16string& registry_key);

// Both throw a std::runtime_error that says what is wrong. No service starts with such settings.
void RequireUsable(const ServiceSettings& settings);
void RequireServer(const std::string& name, const std::string& url);  // smtp://host:port or smtps://...

// A server as people may see it: without the account and the password that it may hold.
std::string WithoutAccount(const std::string& next_hop);

// Whether an address is one of our own. It is asked from any thread, for each recipient while its client waits, so
// it has to answer at once.
using IsLocal = std::function<bool(std::string_view address)>;

// Whether an address that is not local is one whose mail the handler of the submission event takes; asked in the same
// way. Only clients that may relay can write to it, and the mail goes nowhere for this recipient. Unless the handler
// removes the mail or sets kRecipientIsTaken, the sender gets a report.
using IsForHandler = std::function<bool(std::string_view address)>;

// Whether an address is that of a mailing list: it has no mailbox. The handler of the submission event takes the mail
// off for it. When it cannot, the mail waits for the list, and comes to that event again. Asked in the same way.
using IsList = std::function<bool(std::string_view address)>;

// Whether a local address is that of a user; nothing when that cannot be found out. It is asked where no mail server
// has an answer, from any thread, while a client waits: it may take a few seconds.
using HasUser = std::function<std::optional<bool>(std::string_view address)>;

// Whether the client with that IP address is a server that hands on what others have sent. It may write to addresses
// that don't exist, for it would return the mail to a sender who is often forged. Asked in the same way as the first
// one.
using HandsOn = std::function<bool(std::string_view client)>;

class Service {
 public:
  // Listens and works when it returns. Otherwise it throws a std::runtime_error that says why in plain words: the
  // address is taken, another service has the queue.
  Service(const ServiceSettings& settings, const EventHandlers& handlers, IsLocal is_local, Journal journal,
          IsForHandler is_for_handler = {}, IsList is_list = {}, HasUser has_user = {}, HandsOn hands_on = {});
  ~Service();  // as Stop
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;

  const std::string& address() const { return address_; }  // where it listens, with the port

  // Takes no new mail and returns when the events and deliveries that run have ended. Transfers to other servers get a
  // few seconds.
  void Stop();

 private:
  struct State;
  std::unique_ptr<State> state_;
  std::string address_;
};

}  // namespace smtp

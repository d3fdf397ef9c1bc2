// The SMTP service: takes mail from clients, from the socket submit.sock and from the pickup folder, keeps it in its
// queue, lets event handlers judge it, and delivers it into mailboxes, to the mail server that has them, or to the
// next hop. Mail that was answered with 250 is safe, whenever the process ends.
//
//   smtp::Service service(settings, smtp::LoadEventHandlers(key, journal), {.is_local = ..., .journal = journal});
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
#include "platform/smtp/neighbours.h"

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

// Who brought a mail, and in whose name.
struct Bringer {
  std::string client_address;
  std::string helo_name;
  std::string sender;  // of the envelope
};

// Whether the sender's domain lets the server that brought a mail send in its name.
enum class Vouched { kYes, kNo, kUnknown };

using IsLocal = std::function<bool(std::string_view address)>;
using IsForHandler = std::function<bool(std::string_view address)>;
using IsList = std::function<bool(std::string_view address)>;
using HasUser = std::function<std::optional<bool>(std::string_view address)>;
using HandsOn = std::function<bool(std::string_view client)>;
using Vouches = std::function<Vouched(const Bringer& bringer, std::string_view header)>;

// What the service asks and tells, from any thread; all but the first two may be left out. Where nothing else is said,
// a client waits for the answer to each of its recipients, so it has to come at once.
struct Callbacks {
  static bool No(std::string_view) { return false; }

  // Whether an address is one of our own.
  IsLocal is_local;

  Journal journal;

  // Whether an address that is not local is one whose mail the handler of the submission event takes. Only clients that
  // may relay can write to it, and the mail goes nowhere for this recipient. Unless the handler removes the mail or
  // sets kRecipientIsTaken, the sender gets a report.
  IsForHandler is_for_handler = No;

  // Whether an address is that of a mailing list: it has no mailbox. The handler of the submission event takes the mail
  // off for it. When it cannot, the mail waits for the list, and comes to that event again.
  IsList is_list = No;

  // Whether a local address is that of a user; nothing when that cannot be found out. It is asked where no mail server
  // has an answer, and may take a few seconds.
  HasUser has_user = {};

  // Whether the client with that IP address is a server that hands on what others have sent. It may write to addresses
  // that don't exist, for it would return the mail to a sender who is often forged.
  HandsOn hands_on = No;

  // Nobody waits for this one: it may ask other servers. `header` is that of the mail as it came, with the fields of
  // the servers that had it before.
  Vouches vouches = [](const Bringer&, std::string_view) { return Vouched::kUnknown; };
};

class Service {
 public:
  // Listens and works when it returns. Otherwise it throws a std::runtime_error that says why in plain words: the
  // address is taken, another service has the queue.
  Service(const ServiceSettings& settings, const EventHandlers& handlers, Callbacks callbacks);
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

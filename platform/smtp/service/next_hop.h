// A mail server to which the service passes mail on: the one for other places, or the one that has the mailboxes.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/smtp/events.h"
#include "platform/smtp/service/reply.h"
#include "platform/system/machine.h"

namespace smtp {

struct OutgoingMail {
  std::string id;  // for the journal
  std::string sender;
  std::vector<std::string> recipients;
  com::Ptr<IStream> text;
};

class NextHop {
 public:
  // smtp://host:port or smtps://...; empty for none. Throws as RequireServer for anything else. `name` is what
  // people call it, as in "next hop". The journal tells of transfers that it keeps waiting. The server is greeted as
  // `own_name`, unless the address has another name for its path.
  NextHop(std::string name, std::string url, Journal journal, const std::string& own_name = sys::FullyQualifiedName());
  ~NextHop();

  const std::string& name() const { return name_; }
  bool exists() const { return !url_.empty(); }

  // One answer for each recipient; the mail goes there once, for all whom the server takes. A server that was away a
  // moment ago still is.
  std::vector<Answer> Transfer(const OutgoingMail& mail);

  // Waits for the transfers that run. Those that still do at the deadline end then, and are to be repeated; so is each
  // later one.
  void Stop(std::chrono::steady_clock::time_point deadline);

 private:
  class Client;
  struct Transfers;

  const std::string name_;
  const std::string url_;
  const std::unique_ptr<Transfers> transfers_;
  std::mutex lock_;                       // guards all below
  std::optional<Answer> absence_;         // as long as it is away
  ULONGLONG end_of_absence_ = 0;          // the uptime from which on it may be back
  std::optional<ULONGLONG> last_answer_;  // the uptime at which a mail was begun last
};

}  // namespace smtp

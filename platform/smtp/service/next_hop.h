// A mail server to which the service passes mail on: the one for other places, or the one that has the mailboxes.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "platform/smtp/events.h"
#include "platform/system/machine.h"

namespace smtp {

struct Answer {
  enum Kind {
    kTaken,
    kRefused,
    kLater,
    kNone,     // it has said nothing more
    kAway,     // it takes no mail now, whichever it is: it can't be reached, or has not let us begin
    kStopped,  // by Stop, which says nothing about the mail
  };
  Kind kind;
  std::string text;  // what the server said, or why it said nothing; on one line
};
// By a server that does not welcome MAIL, RCPT or DATA.
Answer RefusalBy(const std::string& reply);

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

  bool exists() const { return !url_.empty(); }

  // One answer for each recipient; the mail goes there once, for all whom the server takes.
  std::vector<Answer> Transfer(const OutgoingMail& mail);

  // Waits for the transfers that run. Those that still do at the deadline end then, and are to be repeated; so is each
  // later one.
  void Stop(std::chrono::steady_clock::time_point deadline);

 private:
  class Client;
  struct Transfers;

  const std::string url_;
  const std::unique_ptr<Transfers> transfers_;
};

}  // namespace smtp

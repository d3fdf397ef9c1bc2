// Asks the mail server that has the mailboxes whether it would take a mail for a recipient. The connections stay open.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/smtp/service/next_hop.h"
#include "platform/system/threads.h"

namespace smtp {

// Whether nobody has the recipient's address. Other refusals may concern the sender, or this moment.
bool IsAboutName(const Answer& refusal);

// Whether a server may refuse the sender for how his address is written, as many do with ann@123 or -ann@example.com.
bool IsOddSender(const std::string& sender);

class Inquiry {
 public:
  // The address is one that a NextHop takes. The journal tells when the server cannot be asked.
  Inquiry(std::string url, Journal journal, const std::string& own_name = sys::FullyQualifiedName());
  ~Inquiry();

  // What it would say if the mail came now: kTaken, kRefused, or one of the others when that isn't known. From any
  // thread, and within seconds. A server that cannot be reached is left alone for half a minute.
  Answer Ask(const std::string& sender, const std::string& recipient);

  // Each question that waits, and each later one, gets no answer.
  void Stop() { is_stopped_ = true; }

 private:
  class Connection;

  void EndIdleConnections();
  bool TakePlace(std::unique_ptr<Connection>* idle);
  void GivePlaceBack(std::unique_ptr<Connection> connection);
  std::unique_ptr<Connection> Connect();

  const std::string url_;
  const Journal journal_;
  std::atomic<bool> is_stopped_ = false;
  std::mutex lock_;  // guards all below
  std::condition_variable has_place_;
  size_t asking_ = 0;  // threads
  std::vector<std::unique_ptr<Connection>> idle_;
  std::optional<DWORD> failure_;  // when it could not be reached, since it last could
  sys::TimerQueue timers_;        // needs the others
};

}  // namespace smtp

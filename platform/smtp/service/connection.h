// The connection of one client, and the SMTP session on it.
#pragma once

#include <array>
#include <atomic>
#include <boost/asio.hpp>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "platform/smtp/service/schedule.h"
#include "platform/smtp/service/session.h"
#include "platform/system/clock.h"

namespace smtp {

class Connection;

// What a connection needs of its server.
struct Reception {
  explicit Reception(const SessionRules& session_rules) : rules(session_rules) {}
  void Remove(const std::shared_ptr<Connection>& connection) {  // that has ended
    connections.erase(connection);
    if (is_closing && connections.empty()) keeps_running.reset();
  }

  const SessionRules& rules;
  // Both have to be done before a client gets an answer.
  Schedule questions;
  Schedule texts;
  // Served by one thread, which alone uses what follows. It is also held by whoever is about to hand something over.
  const std::shared_ptr<boost::asio::io_context> context = std::make_shared<boost::asio::io_context>(1);
  std::optional<boost::asio::executor_work_guard<boost::asio::io_context::executor_type>> keeps_running{
      context->get_executor()};
  std::set<std::shared_ptr<Connection>> connections;
  bool is_closing = false;
};

// What a client has taken of our time, in milliseconds. What he waits for us doesn't count.
class ClientTime {
 public:
  DWORD taken() const { return stopped_.value_or(sys::TickCount() - since_); }
  DWORD waited() const { return stopped_ ? sys::TickCount() - since_ - *stopped_ : 0; }  // since it was stopped
  void Start(DWORD taken) { since_ = sys::TickCount() - taken, stopped_.reset(); }
  void Stop() { stopped_ = taken(); }
  void GiveBack(DWORD time) { since_ += std::min(time, taken()); }

 private:
  DWORD since_ = sys::TickCount();
  std::optional<DWORD> stopped_;
};

// Reads, lets the session answer, writes, and reads again. The socket is used by the server's thread only; a session
// that has to work does so on another one, and then nothing else happens here.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  using Socket = boost::asio::generic::stream_protocol::socket;
  static constexpr char kServiceEnds[] = "421 The service ends\r\n";

  Connection(Reception& server, Socket socket, const Client& client)
      : server_(server), socket_(std::move(socket)), session_(server.rules, client) {
    for_mail_.Start(DWORD(server.rules.parties.idle_times.Of(client.party)));
  }

  void Start() {
    output_ = session_.Greeting();
    Write();
  }
  void End(std::string_view farewell);  // unless something is done for it now
  const Client& client() const { return session_.client(); }
  bool has_brought_text() const { return work_ != kNone && session_.is_in_text(); }
  void GiveUpQuestion();  // that has waited for too long
  void EndPause();        // once it is over
  DWORD time_for_answer() const { return for_answer_.taken(); }
  DWORD time_for_mail() const { return for_mail_.taken(); }
  DWORD time_for_text() const { return session_.is_in_text() ? for_text_.taken() : 0; }

 private:
  static constexpr size_t kInputSize = 32 * 1024;
  static constexpr DWORD kNone = 0, kBegun = ~0u;  // of `work_`

  void Read();
  void Answer();
  void LineUp();
  bool LeaveQueue();
  void Work();
  void EndWork(HRESULT result);
  void Write();

  Reception& server_;
  Socket socket_;
  Session session_;
  std::array<char, kInputSize> buffer_;
  std::string_view input_;
  std::string output_;
  bool is_last_ = false;             // the output ends the conversation
  ULONGLONG pause_end_ = 0;          // the uptime until which the output waits; or 0
  DWORD last_work_ = kNone;          // the number of the last one that has waited
  std::atomic<DWORD> work_ = kNone;  // the same, as long as it waits and is wanted
  ClientTime for_answer_;
  ClientTime for_text_;  // since the last answer, too, but at the pace that it needs when all places are taken
  ClientTime for_mail_;  // since its last one, whatever it has said, with that of its earlier connections
};

}  // namespace smtp

// A small IMAP4rev1 client. Whoever uses it links the static library "imap_client". One thread uses it at a time, and
// the stop event ends its waits. Whatever fails throws an ImapError; unless the server has merely refused a command,
// the connection is then gone.
//
// Mailbox names are in modified UTF-7, without quotes. Messages keep the numbers that they had when their mailbox was
// selected: the client follows every EXPUNGE, and gives the server the number of the moment.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/net/client_connection.h"

namespace net {

class ImapResponse;

class ImapError : public std::runtime_error {
 public:
  enum Code {
    kConnection = 270,  // it could not be made, or is lost
    kStopped = 271,
    kRefused = 273,  // NO, or BAD
    kNoData = 274,   // the message is gone, or the server has not sent what was asked for
    kMailboxExists = 280,
  };

  ImapError(Code code, const std::string& reason) : std::runtime_error(reason), code_(code) {}
  Code code() const { return code_; }

 private:
  Code code_;
};

struct ImapAccount {
  std::string server;
  int port = -1;
  bool use_tls = false;  // from the connection's start on
  std::string user;
  std::string password;
};

enum class ImapStep { kResolving, kConnecting, kStartingTls, kGreeting, kLoggingIn };

// Told on the thread of the call that is running. Each may be missing.
struct ImapEvents {
  std::function<void(const ImapError& error)> error = {};  // before it is thrown
  std::function<void(const std::string& name, const std::string& delimiter, const std::string& flags)> mailbox = {};
  std::function<void(bool is_from_server, const std::string& line)> trail = {};  // without literals and password
  std::function<void(const CertificateNames& accepted)> certificate = {};
  std::function<void(ImapStep step)> step = {};  // of Connect, when it begins
};

struct ImapMessageInfo {
  bool is_deleted;
  std::string fields;  // From, To, Cc, Subject and Content-Type, as a header
};

class ImapClient {
 public:
  ImapClient(const Patience& patience, ImapEvents events) : patience_(patience), events_(std::move(events)) {}

  void Connect(const ImapAccount& account);  // and logs in
  void Disconnect();                         // never fails
  bool is_connected() const { return server_.has_value(); }
  bool has_server_hung_up() const { return has_server_hung_up_; }  // which is how the last connection was lost
  // From now on the stop leaves this connection so much time to finish what it has begun.
  void OutlastStop(std::chrono::milliseconds time);

  // Gives what follows the command's name in its untagged answers, one behind the other.
  std::string SendCommand(std::string_view command);
  bool HasCapability(std::string_view name);
  void ListMailboxes(std::string_view pattern);  // to the event
  void CreateMailbox(std::string_view name);

  DWORD Select(std::string_view mailbox);  // the number of its messages; fails unless it can be changed
  std::optional<DWORD> PresentNumber(DWORD message) const;  // nothing for one that is gone
  // Of fields beyond 4 MB, and of a header or text beyond 64 MB, these three give the beginning.
  ImapMessageInfo FetchInfo(DWORD message);
  std::string FetchHeader(DWORD message);  // with its empty line
  std::string FetchText(DWORD message);
  void Copy(DWORD message, std::string_view mailbox);
  void MarkAsDeleted(DWORD message);
  void CloseMailbox();  // which removes the marked messages

 private:
  struct Request {
    std::string_view command;
    std::vector<std::string_view> strings = {};  // its further arguments
    // Gets each untagged answer, behind its "*", or behind its number when it has one.
    std::function<void(ImapResponse& answer, std::optional<DWORD> number)> listen = {};
  };
  using Items = std::map<std::string, std::optional<std::string>>;  // by their names in small letters

  [[noreturn]] void Fail(ImapError::Code code, const std::string& reason);
  template <class Talk>
  auto OverConnection(Talk talk);
  bool Greet(const ImapAccount& account);
  std::string Execute(const Request& request);
  std::optional<std::string> ReadAnswers(const Request& request);
  void ReadUntagged(ImapResponse& answer, const Request& request);
  void NoteExpunge(DWORD present_number);
  DWORD NumberFor(DWORD message);
  Items Fetch(DWORD message, std::string_view what, DWORD most_bytes);  // of the section at the end of `what`
  std::string TakeBody(Items& items);
  std::string WithoutPassword(std::string line) const;

  const Patience patience_;
  const ImapEvents events_;
  std::optional<ClientConnection> server_;
  bool has_server_hung_up_ = false;
  std::string password_;  // only during the login
  std::string tag_;       // of the running command
  DWORD commands_ = 0;
  DWORD selected_count_ = 0;
  std::vector<DWORD> expunged_;  // in ascending order
};

}  // namespace net

/*
 * Holds a POP3 session with one server, from connecting to QUIT. Login opens the connection,
 * encrypts it where the address or the server's offer asks for that, and then sends user and
 * password; the mail commands refuse to work before it has succeeded. Ask carries each command and
 * its one-line reply, and ReadText must fetch the lines that follow a longer one before the next
 * command is sent. Methods return 0 or an error code, and results come back through pointers. The
 * number of mails is asked once and kept until Logout.
 */
#include "pullsvc/pop_client.h"

#include <ranges>
#include <sstream>

#include "platform/text/compare.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {
namespace {

// Cut off or skipped before a reply's figures are read: "+OK 2 320" leaves "2 320".
constexpr size_t kStatusSize = 4;  // "+OK "
constexpr size_t kMostFigures = 100;
constexpr size_t kLongestCapabilities = 64 * 1024;
constexpr size_t kLongestIdList = 16 * 1024 * 1024;  // for hundreds of thousands of mails

int Fail(int code, When when, std::string_view line) {
  DebugLog(when, line);
  return code;
}

// Whatever does not begin with '-' passes as success, even an empty line. DeleteMessage is
// stricter and wants a '+'.
bool IsError(std::string_view reply) {
  return reply.starts_with('-');
}

// That of the digits in front; nothing without any, the largest one for too many.
std::optional<ULONGLONG> NumberAt(std::string_view text) {
  text = text::Trim(text);
  // Keeps out a sign, since strtoull would take "-1" and turn it into the largest number.
  if (text.empty() || !text::IsDigit(text.front())) return std::nullopt;
  return std::strtoull(std::string(text).c_str(), nullptr, 10);
}

bool OffersTls(std::string_view capabilities) {
  return std::ranges::any_of(std::views::split(capabilities, '\n'), [](const auto& characters) {
    const std::string_view line = text::Trim(std::string_view(characters.begin(), characters.end()));
    // Compares the first word of a line, so that parameters behind it do not matter, nor STLS as a
    // parameter of something else.
    return text::EqualNoCaseAscii(line.substr(0, line.find(' ')), "STLS");
  });
}

int CheckParameter(const std::string& text) {
  if (text.size() > kLongestParameter) {
    return Fail(POP3_E_BAD_PARAMETER, kAlways, "COrvelPopClient::Login - Parameter string to long");
  }
  // The length of 3 is needed, as the NUL would otherwise end the set. A line break inside a user
  // name would end the USER line early, and the server would take the rest for another command.
  if (text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos) return 0;
  return Fail(POP3_E_BAD_PARAMETER, kAlways, "COrvelPopClient::Login - Parameter string holds a line break or NUL");
}

}  // namespace

// 0 means that a reply has come, not that the server has agreed: callers must still look at it
// with IsError.
int COrvelPopClient::Ask(const std::string& command, const Lines& lines, std::string* reply, std::string_view secret) {
  if (const int error = socket_.Write(command, secret)) return Fail(error, kInDebugMode, lines.writing);
  if (const int error = socket_.Read(reply, secret)) return Fail(error, kInDebugMode, lines.reading);
  return 0;
}

int COrvelPopClient::Login(const std::string& server, const std::string& user, const std::string& password) {
  const FunctionTrace trace("COrvelPopClient::Login");
  if (is_logged_in_) return Fail(POP3_E_ALREADY_LOGGED_IN, kAlways, "COrvelPopClient::Login() - already logged in");
  // Checked before connecting, so a bad parameter never reaches the network.
  for (const std::string* parameter : {&server, &user, &password}) {
    if (const int error = CheckParameter(*parameter)) return error;
  }
  const std::optional<ServerAddress> address = ParseServerAddress(server);
  if (!address) return Fail(POP3_E_HOST_NOT_FOUND, kAlways, "COrvelPopClient::Login - no server's name: " + server);
  if (const int error = Open(*address)) return error;
  if (const int error = Authenticate(user, password)) return error;
  // Set only now, so after a failed login the mail commands and Logout() answer
  // POP3_E_NOT_LOGGED_IN.
  is_logged_in_ = true;
  return 0;
}

int COrvelPopClient::Open(const ServerAddress& server) {
  DebugLog(kInDebugMode, "COrvelPopClient::Login(): before connect");
  const int result = socket_.Connect(server.host, server.port);
  DebugLog(kInDebugMode, "COrvelPopClient::Login(): after connect");
  if (result != 0) return Fail(result, kInDebugMode, "COrvelPopClient::Login(): error connecting");
  // Where TLS comes first, the greeting itself is already encrypted, so the handshake has to
  // precede reading it. Otherwise the greeting is read in plain text and STLS is tried afterwards.
  if (const int error = server.begins_with_tls ? StartTls() : 0) return error;

  std::string greeting;
  if (const int error = socket_.Read(&greeting)) {
    return Fail(error, kInDebugMode, "COrvelPopClient::Login() - error reading 0");
  }
  if (IsError(greeting)) {
    return Fail(POP3_E_AUTHENTICATION, kAlways, "COrvelPopClient::Login(): Bad initial response from server");
  }
  return server.begins_with_tls ? 0 : StartTlsIfOffered();
}

// A server that refuses CAPA or does not list STLS gets the login unencrypted. Once it has offered
// STLS there is no way back to plain text: a refusal or a failed handshake ends the login before
// the user name is sent.
int COrvelPopClient::StartTlsIfOffered() {
  constexpr Lines kLines = {"COrvelPopClient::Login() - error writing (TLS)",
                            "COrvelPopClient::Login() - error reading (TLS)"};
  std::string reply, capabilities;
  if (const int error = Ask("CAPA", kLines, &reply)) return error;
  if (IsError(reply)) return 0;
  // The list has to be read to its end, or its lines would be taken for the reply to the next
  // command.
  if (const int error = socket_.ReadText(&capabilities, kLongestCapabilities)) return error;
  if (!OffersTls(capabilities)) return 0;
  // A connection that breaks at this point counts as a failure of TLS, with the socket's reason
  // kept in tls_failure_; other errors are passed on as they are.
  if (const int error = Ask("STLS", kLines, &reply)) return error == POP3_E_SOCKET ? FailTls(socket_.failure()) : error;
  return IsError(reply) ? FailTls("the server has refused STLS") : StartTls();
}

int COrvelPopClient::StartTls() {
  const int result = socket_.StartTls();
  // Other codes than POP3_E_TLS are handed through and leave tls_failure_ alone.
  return result == POP3_E_TLS ? FailTls(socket_.failure()) : result;
}

int COrvelPopClient::FailTls(std::string reason) {
  tls_failure_ = std::move(reason);
  return Fail(POP3_E_TLS, kAlways, "COrvelPopClient::Login(): TLS failed, no login is sent: " + tls_failure_);
}

int COrvelPopClient::Authenticate(const std::string& user, const std::string& password) {
  constexpr Lines kUser = {"COrvelPopClient::Login() - error writing", "COrvelPopClient::Login() - error reading"};
  constexpr Lines kPass = {"COrvelPopClient::Login() - error writing 2", "COrvelPopClient::Login() - error reading 2"};
  // Noted before USER goes out, so it holds even when the server refuses the login or the
  // connection breaks in between.
  has_sent_plain_login_ = !socket_.is_encrypted();
  std::string reply;
  if (const int error = Ask("USER " + user, kUser, &reply)) return error;
  if (IsError(reply)) {
    return Fail(POP3_E_AUTHENTICATION, kInDebugMode, "COrvelPopClient::Login(): POP3 error(bad user): ");
  }
  if (const int error = Ask("PASS " + password, kPass, &reply, password)) return error;
  if (!IsError(reply)) return 0;
  return Fail(POP3_E_AUTHENTICATION, kInDebugMode,
              "COrvelPopClient::Login(): authentication error; server replied: " + reply);
}

int COrvelPopClient::Logout() {
  if (!is_logged_in_) return Fail(POP3_E_NOT_LOGGED_IN, kInDebugMode, "COrvelPopClient::Logout() - not logged in");
  // DELE only marks a mail; the server removes the marked ones after QUIT. The result therefore
  // tells the caller whether the deletions of this session count.
  if (const int error = socket_.Write("QUIT")) return error;
  std::string reply;
  const int result = socket_.ReadLastReply(&reply);
  is_logged_in_ = false;
  // The next login may find another number of mails, so GetMessageCount has to ask again.
  count_.reset();
  socket_.Disconnect();
  return result == 0 && IsError(reply) ? POP3_E_SERVER_ERROR : result;
}

int COrvelPopClient::CheckLoggedIn(const char* function) const {
  if (is_logged_in_) return 0;
  return Fail(POP3_E_NOT_LOGGED_IN, kAlways, text::Format("COrvelPopClient::%s() - not logged in", function));
}

// Mails are numbered from 1: with 3 of them, 1 to 3 pass, while 0 and 4 are refused without a
// command for that mail. The first call in a session may send STAT to learn the count.
int COrvelPopClient::CheckNumber(const char* function, int number) {
  int count = 0;
  if (const int error = CheckLoggedIn(function)) return error;
  if (const int error = GetMessageCount(&count)) return error;
  if (number >= 1 && number <= count) return 0;
  return Fail(POP3_E_BAD_PARAMETER, kAlways,
              text::Format("COrvelPopClient::%s - p_nMessage is out of range", function));
}

int COrvelPopClient::GetMessageCount(int* count) {
  constexpr Lines kLines = {"COrvelPopClient::GetMessageCount() - error while writing",
                            "COrvelPopClient::GetMessageCount() - error while reading"};
  if (const int error = CheckLoggedIn("GetMessageCount")) return error;
  // Asking again after a deletion would give too few. Numbers stay as they are during a session,
  // but STAT leaves out marked mails: with 3 mails and the first one deleted it says 2, and
  // CheckNumber would refuse mail 3.
  if (!count_) {
    std::string reply;
    if (const int error = Ask("STAT", kLines, &reply)) return error;
    if (IsError(reply))
      return Fail(POP3_E_SERVER_ERROR, kAlways, "COrvelPopClient::GetMessageCount: POP3 server error ");
    reply.erase(0, kStatusSize);
    const std::string figures = reply.substr(0, reply.find(' '));
    if (figures.size() > kMostFigures) {
      return Fail(POP3_E_SERVER_ERROR, kAlways,
                  "COrvelPopClient::GetMessageCount: Jesus!!! the server just replied with a number with more the 100 "
                  "figures!");
    }
    // A reply without figures counts as an empty mailbox. The cap is one below the largest int, so
    // that the count plus one still fits into an int.
    count_ = int(std::min<ULONGLONG>(NumberAt(figures).value_or(0), std::numeric_limits<int>::max() - 1));
  }
  *count = *count_;
  return 0;
}

int COrvelPopClient::GetUniqueIds(UniqueIds* ids) {
  constexpr Lines kLines = {"COrvelPopClient::GetUniqueIds() - error while writing",
                            "COrvelPopClient::GetUniqueIds() - error while reading"};
  std::string reply, list;
  if (const int error = CheckLoggedIn("GetUniqueIds")) return error;
  if (const int error = Ask("UIDL", kLines, &reply)) return error;
  // UIDL is optional in POP3, so a refusal is no error; the caller's map simply gets no ids.
  if (IsError(reply)) return 0;
  if (const int error = socket_.ReadText(&list, kLongestIdList)) return Fail(error, kInDebugMode, kLines.reading);
  int number;
  std::istringstream lines(std::move(list));
  // Each line is a number and an id, as in "2 abc"; the CR at its end is skipped as white space.
  // The first entry that does not begin with a number ends the loop, and of two ids for one number
  // the later one stays.
  for (std::string id; lines >> number >> id;) ids->insert_or_assign(number, std::move(id));
  return 0;
}

int COrvelPopClient::GetMessageSize(int number, ULONGLONG* size) {
  constexpr Lines kLines = {"COrvelPopClient::GetMessageSize() - error while writing",
                            "COrvelPopClient::GetMessageSize() - error while reading"};
  *size = 0;
  std::string reply;
  if (const int error = CheckNumber("GetMessageSize", number)) return error;
  if (const int error = Ask("LIST " + std::to_string(number), kLines, &reply)) return error;
  if (IsError(reply)) {
    return Fail(POP3_E_SERVER_ERROR, kInDebugMode, "COrvelPopClient::GetMessageSize: POP3 server error ");
  }
  // The reply repeats the mail's number before its size. In "+OK 2 200" the search starts at the 2
  // and finds the blank behind it, which leaves 200.
  const size_t blank = reply.find(' ', kStatusSize);
  if (blank == reply.npos) {
    return Fail(POP3_E_SERVER_ERROR, kAlways,
                "COrvelPopClient::GetMessageSize(): Parsing error in response; SPACE not found");
  }
  const std::optional<ULONGLONG> told = NumberAt(std::string_view(reply).substr(blank));
  if (!told) return Fail(POP3_E_SERVER_ERROR, kAlways, "COrvelPopClient::GetMessageSize(): Parsing error in response");
  *size = *told;
  return 0;
}

int COrvelPopClient::GetMessage(int number, size_t limit, COrvelMessage* message) {
  constexpr Lines kLines = {"COrvelPopClient::GetMessage() error writing",
                            "COrvelPopClient::GetMessage() error reading"};
  if (const int error = CheckNumber("GetMessage", number)) return error;
  ULONGLONG size;
  if (const int error = GetMessageSize(number, &size)) {
    return Fail(error, kInDebugMode, "COrvelPopClient::GetMessage() error while getting the size of the message");
  }
  std::string reply, text;
  if (const int error = Ask("RETR " + std::to_string(number), kLines, &reply)) return error;
  if (IsError(reply)) {
    DebugLog(kAlways, "COrvelPopClient::GetMessage() error while retrieving the message; dumping server's reply:");
    return Fail(POP3_E_BAD_RETR_REPLY, kAlways, reply);
  }
  if (const int error = socket_.ReadText(&text, limit)) return Fail(error, kInDebugMode, kLines.reading);
  // Reached only when the whole text has come within the limit, so on an error the caller's
  // message is unchanged.
  message->SetMessage(std::move(text));
  return 0;
}

int COrvelPopClient::DeleteMessage(int number, bool* is_refused) {
  constexpr Lines kLines = {"COrvelPopClient::DeleteMessage() error writing",
                            "COrvelPopClient::DeleteMessage() error reading"};
  std::string reply;
  if (const int error = CheckNumber("DeleteMessage", number)) return error;
  if (const int error = Ask("DELE " + std::to_string(number), kLines, &reply)) return error;
  const bool is_done = reply.starts_with('+');
  if (!is_done) DebugLog(kAlways, "COrvelPopClient::DeleteMessage: POP3 server error in reply");
  // A refusal is not an error code, since the session can go on after it. Callers who need to know
  // pass a pointer, which is set only when the server has replied; others may pass null.
  if (is_refused) *is_refused = !is_done;
  return 0;
}

}  // namespace pullsvc

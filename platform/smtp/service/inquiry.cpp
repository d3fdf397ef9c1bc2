#include "platform/smtp/service/inquiry.h"

#include <poll.h>

#include <charconv>
#include <csignal>

#include "platform/com/error.h"
#include "platform/smtp/service/server_handle.h"
#include "platform/system/uptime.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/starts.h"

namespace smtp {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Until the server is ready, and again for each question: a busy one greets late, and some let whoever names an unknown
// recipient wait for five seconds.
constexpr auto kLongestAnswer = 10s;
constexpr DWORD kPresence = 6'000;  // milliseconds after an answer to anybody, in which the server is there
constexpr DWORD kPause = 30'000;    // milliseconds, after which a server that was away is tried again
// Of one connection. Many servers slow down or hang up on whoever is refused more often, or never sends a mail.
constexpr DWORD kLongestUse = 5'000;  // milliseconds
constexpr DWORD kMostQuestions = 8;
constexpr size_t kMostOfLine = 500;  // which the client may hear
constexpr int kTick = 100;           // milliseconds

}  // namespace

// After its greeting, the encryption and the login, which are the library's.
class Inquiry::Connection {
 public:
  Connection(const std::string& url, const std::atomic<bool>& is_stopped) : handle_(url), is_stopped_(is_stopped) {}
  ~Connection();

  std::string Open();  // why it failed; else empty
  bool was_reached() const;
  ULONGLONG largest_mail() const { return largest_mail_; }
  Answer Ask(const std::string& sender, const std::string& recipient);
  bool is_silent() const { return Clock::now() >= deadline_; }
  bool is_used_up() const { return sys::Uptime() - start_ > kLongestUse || questions_ >= kMostQuestions; }

 private:
  static size_t NoteLine(char* line, size_t size, size_t count, void* connection);
  std::string Say(const std::string& command);
  bool Wait(short events) const;
  curl_socket_t Socket() const;

  ServerHandle handle_;
  const std::atomic<bool>& is_stopped_;
  ULONGLONG largest_mail_ = kAnySize;
  std::optional<std::string> mail_;  // the command with which one has been begun
  Clock::time_point deadline_;       // of the question
  const ULONGLONG start_ = sys::Uptime();
  DWORD questions_ = 0;
};

// The library hangs up without a word, and the server would report a lost connection.
Inquiry::Connection::~Connection() {
  constexpr std::string_view kLeave = "QUIT\r\n";
  size_t sent = 0;
  curl_easy_send(handle_.get(), kLeave.data(), kLeave.size(), &sent);
}

curl_socket_t Inquiry::Connection::Socket() const {
  curl_socket_t socket = CURL_SOCKET_BAD;
  curl_easy_getinfo(handle_.get(), CURLINFO_ACTIVESOCKET, &socket);
  return socket;
}

// What the server says before it is asked. 0 is no limit.
size_t Inquiry::Connection::NoteLine(char* line, size_t size, size_t count, void* connection) {
  constexpr std::string_view kSize = "SIZE ";
  const char* const end = line + size * count;
  const char* const word = line + std::min<size_t>(4, size * count);  // behind the code
  ULONGLONG limit = 0;
  if (text::StartsNoCaseAscii({word, end}, kSize)) std::from_chars(word + kSize.size(), end, limit);
  if (limit > 0) static_cast<Connection*>(connection)->largest_mail_ = limit;
  return size * count;
}

std::string Inquiry::Connection::Open() {
  char error[CURL_ERROR_SIZE] = "";
  handle_.Set(CURLOPT_HEADERFUNCTION, &Connection::NoteLine);
  handle_.Set(CURLOPT_HEADERDATA, this);
  handle_.Set(CURLOPT_CONNECT_ONLY, 1L);
  handle_.Set(CURLOPT_TIMEOUT_MS, long(std::chrono::milliseconds(kLongestAnswer).count()));
  handle_.Set(CURLOPT_ERRORBUFFER, error);
  const CURLcode result = curl_easy_perform(handle_.get());
  handle_.Set(CURLOPT_ERRORBUFFER, static_cast<char*>(nullptr));
  return result == CURLE_OK ? "" : *error ? error : curl_easy_strerror(result);
}

bool Inquiry::Connection::was_reached() const {
  curl_off_t time = 0;
  curl_easy_getinfo(handle_.get(), CURLINFO_CONNECT_TIME_T, &time);
  return time > 0;
}

bool Inquiry::Connection::Wait(short events) const {
  pollfd ready = {Socket(), events, 0};
  while (!is_stopped_ && Clock::now() < deadline_) {
    if (poll(&ready, 1, kTick) > 0) return true;
  }
  return false;
}

// The reply, or nothing.
std::string Inquiry::Connection::Say(const std::string& command) {
  const std::string line = command + "\r\n";
  for (size_t sent = 0; sent < line.size();) {
    size_t size = 0;
    const CURLcode result = curl_easy_send(handle_.get(), line.data() + sent, line.size() - sent, &size);
    if (result == CURLE_AGAIN ? !Wait(POLLOUT) : result != CURLE_OK) return "";
    sent += size;
  }
  Reply reply;
  while (!reply.is_whole()) {
    char piece[1000];
    size_t size = 0;
    const CURLcode result = curl_easy_recv(handle_.get(), piece, sizeof piece, &size);
    if (result == CURLE_AGAIN ? !Wait(POLLIN) : result != CURLE_OK || size == 0) return "";
    if (Clock::now() > deadline_) return "";  // it never ends
    reply.Read({piece, size});
  }
  return reply.text().substr(0, kMostOfLine);
}

Answer Inquiry::Connection::Ask(const std::string& sender, const std::string& recipient) {
  ++questions_;
  deadline_ = Clock::now() + kLongestAnswer;
  const bool is_plain = text::IsAscii(sender) && text::IsAscii(recipient);
  const std::string mail = "MAIL FROM:<" + sender + (is_plain ? ">" : "> SMTPUTF8");
  std::string reply;
  if (mail_ != mail) {
    if (std::exchange(mail_, std::nullopt) && !Say("RSET").starts_with('2')) return {Answer::kNone, ""};
    reply = Say(mail);
    if (reply.starts_with('2')) mail_ = mail;
  }
  if (mail_) reply = Say("RCPT TO:<" + recipient + ">");
  return AnswerIn(reply);
}

Inquiry::Inquiry(std::string url, Journal journal, const std::string& own_name)
    : url_(WithGreeting(std::move(url), own_name)), journal_(std::move(journal)) {
  signal(SIGPIPE, SIG_IGN);  // a server that hangs up in an encrypted connection ends only that
  timers_.Add([this] { EndOldConnections(); }, kLongestUse, kLongestUse);
}

Inquiry::~Inquiry() = default;

void Inquiry::EndOldConnections() {
  std::vector<std::unique_ptr<Connection>> ended;  // takes its time once the lock is free
  const std::lock_guard hold(lock_);
  const auto are_old = std::ranges::partition(idle_, [](const auto& each) { return !each->is_used_up(); });
  std::ranges::move(are_old, std::back_inserter(ended));
  idle_.erase(are_old.begin(), are_old.end());
}

// While the server is away one question at a time tries again, and nobody else waits for that.
bool Inquiry::MayTry() {
  const std::lock_guard hold(lock_);
  if (is_stopped_ || (is_away_ && sys::Uptime() < next_try_)) return false;
  next_try_ = sys::Uptime() + kPause;
  return true;
}

std::unique_ptr<Inquiry::Connection> Inquiry::TakeIdleConnection() {
  std::unique_ptr<Connection> connection;
  do {
    connection.reset();  // without the lock
    const std::lock_guard hold(lock_);
    if (idle_.empty()) return nullptr;
    connection = std::move(idle_.back());
    idle_.pop_back();
  } while (connection->is_used_up());
  return connection;
}

// One that has answered.
void Inquiry::Keep(std::unique_ptr<Connection> connection) {
  if (connection->is_used_up()) connection.reset();
  const std::lock_guard hold(lock_);
  is_away_ = false;
  last_answer_ = sys::Uptime();
  if (connection) idle_.push_back(std::move(connection));
}

// A server that takes no more connections, or is slow with one name, is not away: a flood of questions could otherwise
// open the door for mail to any name.
Answer Inquiry::NoteFailure(const std::string& failure, bool was_reached) {
  const std::lock_guard hold(lock_);
  if (is_stopped_) return {Answer::kStopped, ""};
  if (was_reached && last_answer_ && sys::Uptime() - *last_answer_ < kPresence) return {Answer::kNone, failure};
  if (!std::exchange(is_away_, true)) {
    journal_("The mail server cannot be asked for its users, and mail is taken for any name meanwhile: " + failure);
  }
  next_try_ = sys::Uptime() + kPause;
  return {Answer::kAway, failure};
}

Answer Inquiry::Ask(const std::string& sender, const std::string& recipient) {
  Answer answer = {Answer::kAway, ""};
  com::Guard([&] {
    if (MayTry()) answer = AskNow(sender, recipient);
    return S_OK;
  });
  return answer;
}

Answer Inquiry::AskNow(const std::string& sender, const std::string& recipient) {
  Answer answer = {Answer::kNone, ""};
  std::unique_ptr<Connection> connection = TakeIdleConnection();
  if (connection) answer = connection->Ask(sender, recipient);
  // The server may have ended a connection that it has had for a while.
  if (!connection || (answer.kind == Answer::kNone && !connection->is_silent())) {
    connection = std::make_unique<Connection>(url_, is_stopped_);
    const std::string failure = connection->Open();
    if (!failure.empty()) return NoteFailure(failure, connection->was_reached());
    largest_mail_ = connection->largest_mail();
    answer = connection->Ask(sender, recipient);
  }
  if (answer.kind == Answer::kNone) return connection->is_silent() ? NoteFailure("it is silent", true) : answer;
  Keep(std::move(connection));
  return answer;
}

}  // namespace smtp

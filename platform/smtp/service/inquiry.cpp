#include "platform/smtp/service/inquiry.h"

#include <poll.h>

#include <charconv>
#include <csignal>

#include "platform/com/error.h"
#include "platform/smtp/service/server_handle.h"
#include "platform/system/clock.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/starts.h"

namespace smtp {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kLongestGreeting = 4s;   // until the server is ready
constexpr auto kLongestQueue = 5s;      // while others ask; so whoever waits hears that it cannot be reached
constexpr auto kLongestAnswer = 8s;     // some let whoever names an unknown recipient wait for five
constexpr auto kQuickAnswer = 500ms;    // for which nobody has to wait
constexpr DWORD kPresence = 10'000;     // milliseconds after an answer, in which a refused connection is one too many
constexpr DWORD kPause = 30'000;        // milliseconds, after which a server that could not be reached is tried again
constexpr int kMostConnections = 8;     // many servers take no more than 20, and mail needs some, too
constexpr DWORD kMostQuestions = 80;    // of one connection; many servers hang up on whoever never sends a mail
constexpr DWORD kLongestIdle = 30'000;  // milliseconds
constexpr size_t kMostOfLine = 500;     // which the client may hear
constexpr int kTick = 100;              // milliseconds

}  // namespace

bool IsOddSender(const std::string& sender) {
  if (sender.empty()) return false;
  const text::Address address(sender);
  const std::string domain = address.domain().utf8();
  return !address.IsMailbox() || sender.starts_with('-') || !text::IsLetter(domain[domain.rfind('.') + 1]);
}

// After its greeting, the encryption and the login, which are the library's.
class Inquiry::Connection {
 public:
  Connection(const std::string& url, const std::atomic<bool>& is_stopped) : handle_(url), is_stopped_(is_stopped) {}
  ~Connection();

  std::string Open();  // why it failed; else empty
  bool was_reached() const;
  ULONGLONG largest_mail() const { return largest_mail_; }
  Answer Ask(const std::string& sender, const std::string& recipient);
  void SetDeadline() { deadline_ = Clock::now() + kLongestAnswer; }
  DWORD questions() const { return questions_; }
  DWORD refusals() const { return refusals_; }
  bool is_slow() const { return is_slow_; }  // in refusing
  bool has_idled_long() const { return sys::TickCount() - last_used_ > kLongestIdle; }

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
  DWORD questions_ = 0;
  DWORD refusals_ = 0;
  bool is_slow_ = false;
  DWORD last_used_ = 0;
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
  handle_.Set(CURLOPT_TIMEOUT_MS, long(std::chrono::milliseconds(kLongestGreeting).count()));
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
  const bool is_plain = text::IsAscii(sender) && text::IsAscii(recipient);
  const std::string mail = "MAIL FROM:<" + sender + (is_plain ? ">" : "> SMTPUTF8");
  std::string reply;
  if (mail_ != mail) {
    if (std::exchange(mail_, std::nullopt) && !Say("RSET").starts_with('2')) return {Answer::kNone, ""};
    reply = Say(mail);
    if (reply.starts_with('2')) mail_ = mail;
  }
  if (mail_) reply = Say("RCPT TO:<" + recipient + ">");
  last_used_ = sys::TickCount();
  const Answer answer = AnswerIn(reply);
  if (answer.kind == Answer::kRefused) {
    ++refusals_;
    is_slow_ = Clock::now() > deadline_ - kLongestAnswer + kQuickAnswer;
  }
  return answer;
}

Inquiry::Inquiry(std::string url, Journal journal, const std::string& own_name)
    : url_(WithGreeting(std::move(url), own_name)), journal_(std::move(journal)), places_(kMostConnections) {
  signal(SIGPIPE, SIG_IGN);  // a server that hangs up in an encrypted connection ends only that
  timers_.Add([this] { EndIdleConnections(); }, kLongestIdle, kLongestIdle);
}

Inquiry::~Inquiry() = default;

void Inquiry::EndIdleConnections() {
  std::vector<std::unique_ptr<Connection>> ended;  // takes its time once the lock is free
  const std::lock_guard hold(lock_);
  const auto are_idle = std::ranges::partition(idle_, [](const auto& each) { return !each->has_idled_long(); });
  std::ranges::move(are_idle, std::back_inserter(ended));
  idle_.erase(are_idle.begin(), are_idle.end());
}

// After a failure one question at a time tries again, and nobody else waits for that.
bool Inquiry::MayTry() {
  const std::lock_guard hold(lock_);
  if (is_stopped_ || (failure_ && sys::TickCount() - *failure_ < kPause)) return false;
  if (failure_) failure_ = sys::TickCount();
  return true;
}

std::unique_ptr<Inquiry::Connection> Inquiry::TakeIdleConnection() {
  const std::lock_guard hold(lock_);
  if (idle_.empty()) return nullptr;
  std::unique_ptr<Connection> connection = std::move(idle_.back());
  idle_.pop_back();
  return connection;
}

std::unique_ptr<Inquiry::Connection> Inquiry::Connect() {
  auto connection = std::make_unique<Connection>(url_, is_stopped_);
  const std::string failure = connection->Open();
  if (failure.empty()) {
    largest_mail_ = connection->largest_mail();
    return connection;
  }
  const std::lock_guard hold(lock_);
  if (connection->was_reached() && last_answer_ && sys::TickCount() - *last_answer_ < kPresence) return nullptr;
  if (!failure_ && !is_stopped_) {
    journal_("The mail server cannot be asked for its users, and mail is taken for any name meanwhile: " + failure);
  }
  failure_ = sys::TickCount();
  return nullptr;
}

// One that has answered.
void Inquiry::Keep(std::unique_ptr<Connection> connection) {
  // The next ones end in time. After one refusal less the server would still let our farewell wait, and so keep them.
  if (connection->is_slow()) {
    most_refusals_ = std::clamp<DWORD>(std::max<DWORD>(connection->refusals(), 3) - 2, 1, most_refusals_);
  }
  if (connection->questions() >= kMostQuestions || connection->refusals() >= most_refusals_) connection.reset();
  const std::lock_guard hold(lock_);
  failure_.reset();
  last_answer_ = sys::TickCount();
  if (connection) idle_.push_back(std::move(connection));
}

std::optional<Answer> Inquiry::Ask(const std::string& sender, const std::string& recipient, const std::string& party) {
  std::optional<Answer> answer = Answer{Answer::kNone, ""};
  if (!places_.Take(party, kLongestQueue)) return std::nullopt;
  const auto start = Clock::now();
  com::Guard([&] {
    if (MayTry()) answer = AskNow(sender, recipient);
    return S_OK;
  });
  places_.GiveBack();
  if (Clock::now() < start + kQuickAnswer) places_.Forgive(party);
  return answer;
}

std::optional<Answer> Inquiry::AskNow(const std::string& sender, const std::string& recipient) {
  Answer answer = {Answer::kNone, ""};
  std::unique_ptr<Connection> connection = TakeIdleConnection();
  // Many questions share a mail that comes from nobody: each one that is begun and given up costs the server time. But
  // some refuse such mail, or some recipients of it, and an odd sender has to be asked about himself.
  const auto ask = [&] {
    connection->SetDeadline();
    answer = connection->Ask("", recipient);
    const bool depends_on_sender = (answer.kind == Answer::kTaken && IsOddSender(sender)) ||
                                   (answer.kind == Answer::kRefused && !IsAboutName(answer));
    if (depends_on_sender) answer = connection->Ask(sender, recipient);
  };
  const auto start = Clock::now();
  if (connection) ask();
  // The server may have ended a connection that nobody has used for long.
  if (answer.kind == Answer::kNone && Clock::now() < start + 1s) {
    if ((connection = Connect())) {
      ask();
    } else if (const std::lock_guard hold(lock_); !failure_) {
      return std::nullopt;
    }
  }
  if (answer.kind != Answer::kNone) Keep(std::move(connection));
  return answer;
}

}  // namespace smtp

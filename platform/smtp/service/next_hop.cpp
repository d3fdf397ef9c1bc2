/*
 * Hands mails to another SMTP server through libcurl and works out an answer for each recipient.
 * Transfer builds a Client, whose Send runs libcurl; the callbacks supply the text and pass
 * commands and replies to a Conversation, which is asked for the answers afterwards. Running
 * clients are registered in Transfers, under whose lock the timer looks for silent servers and
 * Stop cuts the connections. A server found away is remembered for ten seconds, in which Transfer
 * answers without trying it.
 */
#include "platform/smtp/service/next_hop.h"

#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <set>

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/server_handle.h"
#include "platform/smtp/service/smtp_path.h"
#include "platform/system/clock.h"
#include "platform/system/threads.h"
#include "platform/system/uptime.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/starts.h"

namespace smtp {
namespace {

constexpr long kConnectSeconds = 60;
constexpr long kAnswerSeconds = 600;       // a server may think for ten minutes about a mail
constexpr DWORD kNotableSilence = 30'000;  // in milliseconds
constexpr DWORD kTick = 1000;
constexpr ULONGLONG kShortAbsence = 10'000;
constexpr char kStopped[] = "the service ends";
constexpr char kHungUp[] = "the server has ended the connection";
constexpr char kNoTls[] = "the server offers no encryption, and the password does not go out in the clear";
constexpr char kNoUtf8[] =
    "553 5.6.7 The next server takes only plain letters in the addresses of sender and recipient";

using List = std::unique_ptr<curl_slist, FreeHandle>;

List ListOf(const std::vector<std::string>& texts) {
  List list;
  for (const std::string& text : texts) {
    curl_slist* const longer = curl_slist_append(list.get(), text.c_str());
    if (!longer) throw std::bad_alloc();
    // Appending returns the same head once the list has one, so the old pointer is let go, not
    // freed. When appending fails, `list` still owns what there is and frees it.
    list.release();
    list.reset(longer);
  }
  return list;
}

// What was said on a connection, as far as it decides what becomes of the mail.
class Conversation {
 public:
  void NoteCommand(std::string_view line);
  void NoteReply(std::string_view line);                                    // with its end
  bool is_without_utf8() const { return has_begun_mail_ && !takes_utf8_; }  // in addresses
  // `failure` is empty when the server has taken the mail.
  Answer AnswerFor(size_t recipient, const std::string& failure) const;

 private:
  bool is_leaving_ = false;    // what is said then does not count
  std::string command_;        // the first word of the last one
  Reply reply_;                // to that
  bool follows_text_ = false;  // the reply is about the mail's text
  bool takes_utf8_ = false;
  bool has_begun_mail_ = false;
  std::vector<std::string> recipient_replies_;
};

void Conversation::NoteCommand(std::string_view line) {
  if ((is_leaving_ = line == "QUIT")) return;
  command_ = line.substr(0, line.find(' '));
  reply_ = {};
  follows_text_ = false;
  // Opened with the command, so that replies line up with the recipients in the order they are
  // asked, even if one gets no reply.
  if (command_ == "RCPT") recipient_replies_.emplace_back();
  // After STARTTLS the server is greeted again and may offer something else.
  if (command_ == "EHLO") takes_utf8_ = false;
  if (command_ == "MAIL") has_begun_mail_ = true;
}

void Conversation::NoteReply(std::string_view line) {
  if (is_leaving_) return;
  // Looked at before the new line is read: after a whole 354 comes the text and no command, so the
  // next reply is about the text.
  follows_text_ |= command_ == "DATA" && reply_.is_whole() && reply_.text().starts_with("354");
  reply_.Read(line);
  if (command_ == "RCPT") recipient_replies_.back() = reply_.text();
  // Skips code and separator: "250-SMTPUTF8" leaves "SMTPUTF8". A line shorter than four
  // characters leaves nothing.
  if (command_ == "EHLO") takes_utf8_ |= text::Trim(line.substr(std::min<size_t>(4, line.size()))) == "SMTPUTF8";
}

Answer Conversation::AnswerFor(size_t recipient, const std::string& failure) const {
  const std::string own = recipient < recipient_replies_.size() ? recipient_replies_[recipient] : "";
  const std::string& last = reply_.text();
  // The recipient's own refusal goes first, whatever became of the mail. With 250 and 550 to two
  // recipients and 250 to the text, the first is taken and the second gets its 550.
  if (IsRefusal(own)) {
    Answer answer = AnswerIn(own);
    answer.is_for_recipient = true;
    return answer;
  }
  // For the library only 250 takes a mail, but any 2xx does.
  if (failure.empty() || (follows_text_ && last.starts_with('2')))
    return own.starts_with('2') ? Answer{Answer::kTaken, last} : Answer{Answer::kLater, "no answer"};
  // Without a MAIL command the mail was never offered, so the failure concerns the server and not
  // the mail.
  if (!has_begun_mail_) return {Answer::kAway, IsRefusal(last) ? last : failure};
  if (!IsRefusal(last)) return {Answer::kNone, failure};
  // Another recipient says nothing about this one.
  return command_ == "MAIL" || command_ == "DATA" ? AnswerIn(last) : Answer{Answer::kLater, last};
}

}  // namespace

// Those that run. The library cannot be asked to give up while it waits for the answer to a mail's end, so they are
// ended by their sockets.
struct NextHop::Transfers {
  // Part of a Client, and in `running` as long as that lives. `id` refers to the mail, which must
  // outlive the transfer; `last_sign` is atomic because Watch writes it without the lock.
  struct Running {
    const std::string& id;
    std::atomic<DWORD> last_sign = sys::TickCount();
    bool is_told = false;
    std::set<int> sockets = {};
  };

  Transfers(std::string name, Journal journal) : name(std::move(name)), journal(std::move(journal)) {}
  void TellOfSilence();

  const std::string name;
  const Journal journal;
  std::atomic<bool> is_stopped = false;
  std::mutex lock;  // guards `running` and what it points to
  std::condition_variable one_ended;
  std::set<Running*> running;
  std::optional<sys::TimerQueue> timers;
};

void NextHop::Transfers::TellOfSilence() {
  const std::lock_guard hold(lock);
  for (Running* const transfer : running) {
    // Read before the clock: a sign newer than the tick count would make the unsigned difference
    // wrap to a huge silence. is_told is set only once the silence is long enough, and then for
    // good, so a transfer is told of once.
    const DWORD last_sign = transfer->last_sign;
    if (sys::TickCount() - last_sign < kNotableSilence || std::exchange(transfer->is_told, true)) continue;
    journal(text::Format("%s: waits for the %s, which has said nothing for %lu seconds", transfer->id, name,
                         kNotableSilence / 1000));
  }
}

// One connection, on which one mail goes out.
class NextHop::Client {
 public:
  Client(Transfers& transfers, const OutgoingMail& mail, const std::string& url);
  ~Client();
  std::vector<Answer> Send();

 private:
  void SetUp();
  CURLcode Perform(const std::vector<std::string>& recipients);
  bool LacksUtf8() const;  // the server, for this mail
  static size_t ReadMail(char* data, size_t size, size_t count, void* client);
  static int Watch(CURL*, curl_infotype type, char* data, size_t size, void* client);
  static int MustEnd(void* client, curl_off_t, curl_off_t, curl_off_t, curl_off_t);
  static curl_socket_t OpenSocket(void* client, curlsocktype, curl_sockaddr* address);
  static int CloseSocket(void* client, curl_socket_t socket);

  Transfers& transfers_;
  const OutgoingMail& mail_;
  Transfers::Running state_;
  Conversation conversation_;
  char error_[CURL_ERROR_SIZE] = "";
  const std::string sender_;
  List recipients_;
  bool needs_utf8_ = false;
  ServerHandle handle_;
};

NextHop::Client::Client(Transfers& transfers, const OutgoingMail& mail, const std::string& url)
    : transfers_(transfers),
      mail_(mail),
      state_{.id = mail.id},
      sender_(mail.sender == "<>" ? "" : AddressText(mail.sender)),
      handle_(url) {
  // Registered last: if a member's constructor throws, the destructor doesn't run, and a dangling
  // pointer would stay in the set.
  const std::lock_guard hold(transfers_.lock);
  transfers_.running.insert(&state_);
}

NextHop::Client::~Client() {
  // Closing may call CloseSocket, which takes the same lock, so it has to be over before the lock
  // is held here.
  handle_.Close();
  const std::lock_guard hold(transfers_.lock);
  transfers_.running.erase(&state_);
  transfers_.one_ended.notify_all();
}

void NextHop::Client::SetUp() {
  handle_.Set(CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  handle_.Set(CURLOPT_SERVER_RESPONSE_TIMEOUT, kAnswerSeconds);
  handle_.Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  handle_.Set(CURLOPT_LOW_SPEED_TIME, kAnswerSeconds);
  // Without this, one refused recipient would end the mail for the others.
  handle_.Set(CURLOPT_MAIL_RCPT_ALLLOWFAILS, 1L);
  handle_.Set(CURLOPT_ERRORBUFFER, error_);
  handle_.Set(CURLOPT_UPLOAD, 1L);
  handle_.Set(CURLOPT_READFUNCTION, &Client::ReadMail);
  // Only a verbose handle calls Watch; without it the Conversation would stay empty. In the same
  // way MustEnd needs NOPROGRESS at 0.
  handle_.Set(CURLOPT_VERBOSE, 1L);
  handle_.Set(CURLOPT_DEBUGFUNCTION, &Client::Watch);
  handle_.Set(CURLOPT_NOPROGRESS, 0L);
  handle_.Set(CURLOPT_XFERINFOFUNCTION, &Client::MustEnd);
  handle_.Set(CURLOPT_OPENSOCKETFUNCTION, &Client::OpenSocket);
  handle_.Set(CURLOPT_CLOSESOCKETFUNCTION, &Client::CloseSocket);
  for (const CURLoption data :
       {CURLOPT_READDATA, CURLOPT_DEBUGDATA, CURLOPT_XFERINFODATA, CURLOPT_OPENSOCKETDATA, CURLOPT_CLOSESOCKETDATA}) {
    handle_.Set(data, this);
  }
}

size_t NextHop::Client::ReadMail(char* data, size_t size, size_t count, void* client) {
  const auto& self = *static_cast<Client*>(client);
  ULONG read = 0;
  const HRESULT result = self.mail_.text->Read(data, ULONG(size * count), &read);
  // A count of 0 means the end of the mail, so a failed read has to abort, or a part would pass
  // for the whole.
  return FAILED(result) || self.LacksUtf8() ? CURL_READFUNC_ABORT : read;
}

int NextHop::Client::Watch(CURL*, curl_infotype type, char* data, size_t size, void* client) {
  auto& self = *static_cast<Client*>(client);
  self.state_.last_sign = sys::TickCount();
  if (type == CURLINFO_HEADER_OUT) self.conversation_.NoteCommand(text::Trim(std::string_view(data, size)));
  if (type == CURLINFO_HEADER_IN) self.conversation_.NoteReply({data, size});
  return 0;
}

int NextHop::Client::MustEnd(void* client, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  const auto& self = *static_cast<Client*>(client);
  return self.transfers_.is_stopped || self.LacksUtf8();
}

curl_socket_t NextHop::Client::OpenSocket(void* client, curlsocktype, curl_sockaddr* address) {
  auto& self = *static_cast<Client*>(client);
  const std::lock_guard hold(self.transfers_.lock);
  // Stop sets the flag and walks the sockets under this same lock, so a socket is either in the
  // set for Stop to shut down or is never opened.
  if (self.transfers_.is_stopped) return CURL_SOCKET_BAD;
  const int made = self.handle_.OpenSocket(*address);
  if (made >= 0) self.state_.sockets.insert(made);
  return made;
}

int NextHop::Client::CloseSocket(void* client, curl_socket_t socket) {
  auto& self = *static_cast<Client*>(client);
  const std::lock_guard hold(self.transfers_.lock);
  // Erased and closed under one lock: once closed, the number may belong to another connection,
  // which Stop would then shut down.
  self.state_.sockets.erase(socket);
  return close(socket);
}

bool NextHop::Client::LacksUtf8() const {
  return needs_utf8_ && conversation_.is_without_utf8();
}

CURLcode NextHop::Client::Perform(const std::vector<std::string>& recipients) {
  // This may run more than once for a mail, so text and conversation start afresh; AnswerFor would
  // otherwise count replies from an earlier run.
  com::Check(mail_.text->Seek(0, STREAM_SEEK_SET, nullptr));
  conversation_ = {};
  needs_utf8_ = !text::IsAscii(sender_) || !std::ranges::all_of(recipients, text::IsAscii);
  // libcurl keeps only the pointer, so the list has to stay alive in a member.
  recipients_ = ListOf(recipients);
  handle_.Set(CURLOPT_MAIL_RCPT, recipients_.get());
  return curl_easy_perform(handle_.get());
}

std::vector<Answer> NextHop::Client::Send() {
  ULONGLONG size = 0;
  com::Check(com::SizeOf(mail_.text.get(), &size));
  SetUp();
  handle_.Set(CURLOPT_INFILESIZE_LARGE, curl_off_t(size));
  handle_.Set(CURLOPT_MAIL_FROM, sender_.c_str());
  std::vector<std::string> recipients;
  for (const std::string& recipient : mail_.recipients) recipients.push_back(AddressText(recipient));
  CURLcode result = Perform(recipients);
  // The handshake comes before any MAIL command, so nothing of the mail has gone out and a second
  // try cannot deliver it twice.
  if (result == CURLE_SSL_CONNECT_ERROR && handle_.may_go_in_clear() && !transfers_.is_stopped) {
    transfers_.journal(text::Format("%s: goes in the clear, for the %s offers an encryption that fails: %s", mail_.id,
                                    transfers_.name, error_));
    handle_.Set(CURLOPT_USE_SSL, long(CURLUSESSL_NONE));
    result = Perform(recipients);
  }
  // Kept now, for the next Perform resets what it is read from, while is_too_much is asked again
  // below.
  const bool lacks_utf8 = LacksUtf8();
  const auto is_too_much = [&](const std::string& recipient) {
    return lacks_utf8 && (!text::IsAscii(sender_) || !text::IsAscii(AddressText(recipient)));
  };
  // If one of two recipients needs UTF-8 and the server lacks it, the first run was aborted for
  // both; the other now goes alone. A sender that needs it rules out all recipients, and nothing
  // runs again.
  if (std::erase_if(recipients, is_too_much) > 0 && !recipients.empty()) result = Perform(recipients);

  std::string failure;
  if (result != CURLE_OK) failure = transfers_.is_stopped ? kStopped : *error_ ? error_ : curl_easy_strerror(result);
  // For the end of a connection the library names an error number that has nothing to do with it.
  if (failure.starts_with("response reading failed")) failure = kHungUp;
  if (result == CURLE_USE_SSL_FAILED) failure = kNoTls;
  std::vector<Answer> answers;
  // Counts only the recipients of the last run, as the replies do; those refused for UTF-8 take no
  // place in it.
  size_t asked = 0;
  for (const std::string& recipient : mail_.recipients) {
    Answer answer =
        is_too_much(recipient) ? Answer{Answer::kRefused, kNoUtf8} : conversation_.AnswerFor(asked++, failure);
    // After a stop, taken and refused remain valid; whatever else came out is put down to the
    // stop.
    if (answer.kind != Answer::kTaken && answer.kind != Answer::kRefused && transfers_.is_stopped)
      answer.kind = Answer::kStopped;
    answers.push_back(std::move(answer));
  }
  return answers;
}

NextHop::NextHop(std::string name, std::string url, Journal journal, const std::string& own_name)
    : name_(std::move(name)),
      url_(WithGreeting(std::move(url), own_name)),
      transfers_(std::make_unique<Transfers>(name_, std::move(journal))) {
  if (!exists()) return;
  RequireServer(name_, url_);
  curl_global_init(CURL_GLOBAL_DEFAULT);  // while no other thread uses it
  transfers_->timers.emplace().Add([this] { transfers_->TellOfSilence(); }, kTick, kTick);
}

NextHop::~NextHop() {
  // The timer's work goes through transfers_, so it is ended while that member is still whole.
  transfers_->timers.reset();
}

std::vector<Answer> NextHop::Transfer(const OutgoingMail& mail) {
  {
    const std::lock_guard hold(lock_);
    if (absence_ && sys::Uptime() < end_of_absence_) return {mail.recipients.size(), *absence_};
  }
  // Sent without the lock, so that several mails can be on their way at once.
  std::vector<Answer> answers = Client(*transfers_, mail, url_).Send();
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  const bool is_away = !answers.empty() && answers[0].kind == Answer::kAway;
  absence_.reset();
  if (!is_away) {
    last_answer_ = now;
  } else if (!last_answer_ || now - *last_answer_ >= kShortAbsence) {  // else it has no place for another connection
    absence_ = answers[0];
    end_of_absence_ = now + kShortAbsence;
  }
  return answers;
}

void NextHop::Stop(std::chrono::steady_clock::time_point deadline) {
  std::unique_lock hold(transfers_->lock);
  // Waiting releases the lock, so clients can still open sockets and sign off until the deadline.
  // What runs on after that is cut, and Stop returns without waiting for it.
  transfers_->one_ended.wait_until(hold, deadline, [this] { return transfers_->running.empty(); });
  transfers_->is_stopped = true;
  for (const Transfers::Running* transfer : transfers_->running) {
    // Shut down but not closed: that wakes a transfer waiting on the socket, while the descriptor
    // stays its own until CloseSocket.
    for (const int socket : transfer->sockets) shutdown(socket, SHUT_RDWR);
  }
}

}  // namespace smtp

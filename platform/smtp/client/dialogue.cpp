#include "platform/smtp/client/dialogue.h"

#include <poll.h>
#include <sys/socket.h>

#include <charconv>
#include <cstdlib>

#include "platform/net/this_machine.h"
#include "platform/net/url.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/neighbours.h"
#include "platform/system/clock.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"
#include "platform/text/starts.h"

namespace smtp {
namespace {

constexpr std::chrono::seconds kLongestOpening{60};
constexpr int kTick = 100;  // milliseconds
constexpr int kMostTicksOfEnd = 10;
constexpr char kSilent[] = "the server is silent";
constexpr char kHungUp[] = "the server has ended the connection";
constexpr char kNoTls[] = "the server offers no encryption, and the password does not go out in the clear";
// All that need no more than a name and a password. Where the name has an @ the library would prefer Kerberos.
constexpr char kLogins[] =
    "AUTH=SCRAM-SHA-256;AUTH=SCRAM-SHA-1;AUTH=DIGEST-MD5;AUTH=CRAM-MD5;AUTH=NTLM;AUTH=PLAIN;AUTH=LOGIN";

}  // namespace

Dialogue::Dialogue(const std::string& url, std::chrono::seconds patience, MayWait may_wait)
    : patience_(patience), may_wait_(std::move(may_wait)) {
  Set(CURLOPT_URL, WithoutAccount(url).c_str());
  Set(CURLOPT_PROTOCOLS_STR, "smtp,smtps");
  Set(CURLOPT_PROXY, "");  // whatever the environment says
  // As for every other TLS connection of the suite.
  if (const char* const trusted = getenv("SSL_CERT_FILE")) Set(CURLOPT_CAINFO, trusted);
  const net::UrlParts account = net::SplitUrl(url);
  if (!account.user.empty()) {
    // Not within the address, where the library takes the first @ for the end of the account.
    Set(CURLOPT_USERNAME, net::UnescapeUrl(account.user).c_str());
    Set(CURLOPT_PASSWORD, net::UnescapeUrl(account.password).c_str());
    Set(CURLOPT_LOGIN_OPTIONS, kLogins);
  }
  Set(CURLOPT_USE_SSL, long(CURLUSESSL_TRY));
  // Mail servers know each other by no authority: any certificate is better than none. A password is for the right
  // server only.
  may_go_in_clear_ = account.user.empty() && text::StartsNoCaseAscii(url, "smtp:");
  Set(CURLOPT_SSL_VERIFYPEER, long(!may_go_in_clear_));
  Set(CURLOPT_SSL_VERIFYHOST, may_go_in_clear_ ? 0L : 2L);
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_QUICK_EXIT, 1L);  // a stop does not wait for a name server
  const curl_opensocket_callback open = [](void* dialogue, curlsocktype, curl_sockaddr* address) {
    return static_cast<const Dialogue*>(dialogue)->OpenSocket(*address);
  };
  Set(CURLOPT_OPENSOCKETFUNCTION, open);
  Set(CURLOPT_OPENSOCKETDATA, this);
  Set(CURLOPT_CONNECT_ONLY, 1L);
  Set(CURLOPT_TIMEOUT, long(std::min(patience, kLongestOpening).count()));
  Set(CURLOPT_HEADERFUNCTION, &Dialogue::NoteLine);
  Set(CURLOPT_HEADERDATA, this);
  Set(CURLOPT_NOPROGRESS, 0L);
  Set(CURLOPT_XFERINFOFUNCTION, &Dialogue::MustEnd);
  Set(CURLOPT_XFERINFODATA, this);
}

curl_socket_t Dialogue::OpenSocket(const curl_sockaddr& address) const {
  if (!may_go_in_clear_ && !net::IsOnThisMachine(address.addr, address.addrlen))
    Set(CURLOPT_USE_SSL, long(CURLUSESSL_ALL));
  return socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol);
}

// The library hangs up without a word, and the server would report a lost connection. It may take the next mail only
// when it has ended this connection itself; clients, who want an answer, don't wait for that.
Dialogue::~Dialogue() {
  constexpr std::string_view kLeave = "QUIT\r\n";
  size_t size = 0;
  if (!failure_.empty() || curl_easy_send(handle_.get(), kLeave.data(), kLeave.size(), &size) != CURLE_OK) return;
  pollfd ready = {CURL_SOCKET_BAD, POLLIN, 0};
  curl_easy_getinfo(handle_.get(), CURLINFO_ACTIVESOCKET, &ready.fd);
  const int ticks = patience_ < kLongestOpening ? 0 : kMostTicksOfEnd;
  for (int i = 0; i < ticks && poll(&ready, 1, kTick) >= 0; ++i) {
    char piece[1000];
    const CURLcode result = curl_easy_recv(handle_.get(), piece, sizeof piece, &size);
    if (result != CURLE_AGAIN && (result != CURLE_OK || size == 0)) return;
  }
}

bool Dialogue::was_silent() const {
  return failure_ == kSilent;
}

// What the server says before it is asked.
size_t Dialogue::NoteLine(char* line, size_t size, size_t count, void* dialogue) {
  auto& self = *static_cast<Dialogue*>(dialogue);
  const std::string_view text(line, size * count);
  self.greeting_.Read(text);
  const std::string_view word = text::Trim(text.substr(std::min<size_t>(4, text.size())));  // behind the code
  self.takes_utf8_ |= word == "SMTPUTF8";
  if (!text::StartsNoCaseAscii(word, "SIZE")) return text.size();
  self.takes_size_ = true;
  ULONGLONG limit = 0;
  std::from_chars(word.data() + std::min<size_t>(5, word.size()), word.data() + word.size(), limit);
  if (limit > 0) self.largest_mail_ = limit;  // 0 is no limit
  return text.size();
}

int Dialogue::MustEnd(void* dialogue, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return !static_cast<const Dialogue*>(dialogue)->GoesOn();
}

void Dialogue::StartClock() {
  deadline_ = std::chrono::steady_clock::now() + patience_;
  last_word_ = sys::TickCount();
}

bool Dialogue::GoesOn() const {
  return std::chrono::steady_clock::now() < deadline_ && may_wait_(sys::TickCount() - last_word_);
}

Answer Dialogue::Open() {
  char error[CURL_ERROR_SIZE] = "";
  Set(CURLOPT_ERRORBUFFER, error);
  StartClock();
  CURLcode result = curl_easy_perform(handle_.get());
  if (result == CURLE_SSL_CONNECT_ERROR && may_go_in_clear_) {
    failed_encryption_ = error;
    Set(CURLOPT_USE_SSL, long(CURLUSESSL_NONE));
    result = curl_easy_perform(handle_.get());
  }
  Set(CURLOPT_ERRORBUFFER, static_cast<char*>(nullptr));
  if (result == CURLE_OK) return {Answer::kTaken, ""};
  failure_ = *error ? error : curl_easy_strerror(result);
  // For the end of a connection the library names an error number that has nothing to do with it.
  if (failure_.starts_with("response reading failed")) failure_ = kHungUp;
  if (result == CURLE_USE_SSL_FAILED) failure_ = kNoTls;
  is_login_refused_ = result == CURLE_LOGIN_DENIED && greeting_.text().starts_with('5');
  return {Answer::kAway, IsRefusal(greeting_.text()) ? greeting_.text() : failure_};
}

void Dialogue::Wait(short events) {
  pollfd ready = {CURL_SOCKET_BAD, events, 0};
  curl_easy_getinfo(handle_.get(), CURLINFO_ACTIVESOCKET, &ready.fd);
  while (failure_.empty() && poll(&ready, 1, kTick) <= 0) {
    if (!GoesOn()) failure_ = kSilent;
  }
}

void Dialogue::Write(std::string_view text) {
  StartClock();
  while (!text.empty() && failure_.empty()) {
    size_t size = 0;
    const CURLcode result = curl_easy_send(handle_.get(), text.data(), text.size(), &size);
    if (result == CURLE_AGAIN) {
      Wait(POLLOUT);
    } else if (result != CURLE_OK) {
      failure_ = kHungUp;
    }
    text.remove_prefix(size);
  }
}

// The reply, or nothing.
std::string Dialogue::Say(const std::string& command) {
  Write(command + "\r\n");
  Reply reply;
  while (failure_.empty() && !reply.is_whole()) {
    char piece[1000];
    size_t size = 0;
    const CURLcode result = curl_easy_recv(handle_.get(), piece, sizeof piece, &size);
    if (result == CURLE_AGAIN) {
      Wait(POLLIN);
    } else if (result != CURLE_OK || size == 0) {
      failure_ = kHungUp;
    } else if (!GoesOn()) {
      failure_ = kSilent;  // it may say something, but comes to no end
    }
    reply.Read({piece, size});
  }
  return failure_.empty() ? reply.text() : "";
}

Answer Dialogue::AnswerTo(const std::string& command) {
  const std::string reply = Say(command);
  return failure_.empty() ? AnswerIn(reply) : Answer{Answer::kNone, failure_};
}

Answer Dialogue::BeginMail(const std::string& sender, ULONGLONG size, bool needs_utf8) {
  std::string command = "MAIL FROM:<" + sender + ">";
  if (takes_size_ && size > 0) command += text::Format(" SIZE=%I64u", size);
  Answer answer = AnswerTo(needs_utf8 ? command + " SMTPUTF8" : command);
  answer.is_for_sender = true;
  return answer;
}

Answer Dialogue::AddRecipient(const std::string& recipient) {
  if (!failure_.empty()) return Unasked();
  Answer answer = AnswerTo("RCPT TO:<" + recipient + ">");
  answer.is_for_recipient = true;
  return answer;
}

// A line that begins with a dot gets another one.
Answer Dialogue::SendText(IStream* text) {
  if (!failure_.empty()) return Unasked();
  const Answer answer = AnswerTo("DATA");
  if (!answer.text.starts_with("354"))
    return answer.kind == Answer::kTaken ? Answer{Answer::kNone, answer.text} : answer;
  char last = '\n';
  ReadInPieces(text, [&](std::string_view piece) {
    std::string lines(last == '\n' && piece.starts_with('.'), '.');
    last = piece.back();
    for (size_t end; (end = piece.find("\n.")) != piece.npos; piece.remove_prefix(end + 1))
      lines.append(piece.substr(0, end + 1)) += '.';
    Write(lines.append(piece));
  });
  if (!failure_.empty()) return {Answer::kNone, failure_};
  Answer end = AnswerTo(last == '\n' ? "." : "\r\n.");
  end.may_have_text = !failure_.empty();
  return end;
}

}  // namespace smtp

#include "platform/smtp/service/remote_server.h"

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/smtp_path.h"
#include "platform/system/uptime.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

using namespace std::chrono_literals;

// A busy server greets late, and some let whoever names an unknown recipient wait for five seconds.
constexpr auto kPatienceOfClients = 10s;
constexpr auto kPatienceOfMail = 600s;  // a server may think for ten minutes about one
// In milliseconds: who has answered anybody so lately is not away, and who is gets no other try sooner. It is less than
// the patience, so that a server which falls silent is so for all whom it has kept waiting.
constexpr ULONGLONG kMoment = 8'000;
constexpr char kNoUtf8[] =
    "553 5.6.7 The next server takes only plain letters in the addresses of sender and recipient";

// Without a path the library greets with the first label of the machine's name, for which strict servers refuse mail.
std::string WithGreeting(std::string url, const std::string& own_name) {
  const size_t scheme_end = url.find("://");
  if (scheme_end == url.npos) return url;
  if (url.find('/', scheme_end + 3) == url.npos) url += '/';
  return url.ends_with('/') ? url + own_name : url;
}

// One answer for each recipient.
std::vector<Answer> Offer(Dialogue* server, const OutgoingMail& mail) {
  const auto is_taken = [](const Answer& answer) { return answer.kind == Answer::kTaken; };
  const auto can_write = [&](const std::string& address) { return server->takes_utf8() || text::IsAscii(address); };
  const Answer no_utf8 = {Answer::kRefused, kNoUtf8};
  const std::string sender = mail.sender == "<>" ? "" : AddressText(mail.sender);
  std::vector<std::string> recipients;
  std::ranges::transform(mail.recipients, std::back_inserter(recipients), AddressText);
  ULONGLONG size = 0;
  if (mail.text) com::Check(com::SizeOf(mail.text.get(), &size));
  const bool needs_utf8 =
      server->takes_utf8() && !(text::IsAscii(sender) && std::ranges::all_of(recipients, text::IsAscii));
  const Answer beginning = can_write(sender) ? server->BeginMail(sender, size, needs_utf8) : no_utf8;
  std::vector<Answer> answers;
  for (const std::string& recipient : recipients) {
    answers.push_back(!is_taken(beginning)   ? beginning
                      : can_write(recipient) ? server->AddRecipient(recipient)
                                             : no_utf8);
  }
  if (mail.text && std::ranges::any_of(answers, is_taken))
    std::ranges::replace_if(answers, is_taken, server->SendText(mail.text.get()));
  return answers;
}

}  // namespace

RemoteServer::RemoteServer(std::string name, std::string url, Journal journal, const std::string& own_name)
    : name_(std::move(name)), url_(WithGreeting(std::move(url), own_name)), journal_(std::move(journal)) {
  if (!exists()) return;
  RequireServer(name_, url_);
  curl_global_init(CURL_GLOBAL_DEFAULT);  // while no other thread uses it
}

// One at a time tries again, and nobody else waits for that. Whether the server is silent is up to the names and texts
// that strangers send, so that holds up no mail.
std::optional<Answer> RemoteServer::WhyNotTry(bool is_question) {
  const std::lock_guard hold(lock_);
  if (!absence_ || (is_open_ && !is_question)) return std::nullopt;
  if (sys::Uptime() < next_try_) return absence_;
  next_try_ = sys::Uptime() + kMoment;
  return std::nullopt;
}

bool RemoteServer::is_away() {
  const std::lock_guard hold(lock_);
  return absence_ && !is_open_;
}

void RemoteServer::NoteAnswer() {
  const std::lock_guard hold(lock_);
  last_answer_ = sys::Uptime();
  absence_.reset();
}

// A server that takes no more connections, or is slow with one name, is not away: a flood of questions could otherwise
// open the door for mail to any name.
void RemoteServer::NoteFailure(const std::string& reason) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (last_answer_ && now - *last_answer_ < kMoment) return;
  if (!absence_) journal_(text::Format("The %s is away: %s", name_, reason));
  absence_ = {Answer::kAway, reason};
  next_try_ = now + kMoment;
}

bool RemoteServer::MayWaitFor(const OutgoingMail& mail) const {
  const Time end = end_;
  return end == Time::max() || (mail.text && std::chrono::steady_clock::now() < end);
}

// Without a text it is only asked.
std::vector<Answer> RemoteServer::Converse(const OutgoingMail& mail, std::chrono::seconds patience) {
  bool is_told = !mail.text;
  Dialogue server(url_, patience, [&](DWORD silence) {
    if (silence >= kNotableSilence && !std::exchange(is_told, true)) {
      journal_(text::Format("%s: waits for the %s, which has said nothing for %lu seconds", mail.id, name_,
                            kNotableSilence / 1000));
    }
    return MayWaitFor(mail);
  });
  const Answer opening = server.Open();
  if (mail.text && !server.failed_encryption().empty()) {
    journal_(text::Format("%s: goes in the clear, for the %s offers an encryption that fails: %s", mail.id, name_,
                          server.failed_encryption()));
  }
  const bool is_open = is_open_ = opening.kind == Answer::kTaken;
  if (is_open) largest_mail_ = server.largest_mail();
  std::vector<Answer> answers = is_open ? Offer(&server, mail) : std::vector(mail.recipients.size(), opening);
  if (!MayWaitFor(mail)) {
    const auto is_undecided = [](const Answer& each) {
      return each.kind != Answer::kTaken && each.kind != Answer::kRefused;
    };
    std::ranges::replace_if(answers, is_undecided, Answer{Answer::kStopped, "the service ends"});
  } else if (!is_open || server.was_silent()) {
    NoteFailure(is_open ? "it is silent" : opening.text);
  } else {
    NoteAnswer();
  }
  return answers;
}

Answer RemoteServer::Ask(const std::string& sender, const std::string& recipient) {
  if (const std::optional<Answer> absence = WhyNotTry(true)) return *absence;
  Answer answer =
      Converse({.id = {}, .sender = sender, .recipients = {recipient}, .text = {}}, kPatienceOfClients).front();
  if (answer.kind != Answer::kAway && answer.kind != Answer::kNone) return answer;
  const std::lock_guard hold(lock_);
  return absence_.value_or(Answer{Answer::kNone, answer.text});
}

std::vector<Answer> RemoteServer::Transfer(const OutgoingMail& mail) {
  if (const std::optional<Answer> absence = WhyNotTry(false)) return {mail.recipients.size(), *absence};
  return Converse(mail, kPatienceOfMail);
}

}  // namespace smtp

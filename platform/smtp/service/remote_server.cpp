#include "platform/smtp/service/remote_server.h"

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/net/url.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/smtp_path.h"
#include "platform/system/clock.h"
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
// In milliseconds too: how soon one mail asks for all others whether the server takes them again.
constexpr ULONGLONG kShortestPause = 2'000, kLongestPause = 20'000;
constexpr ULONGLONG kShortestLoginPause = 120'000, kLongestLoginPause = 30 * 60'000;
constexpr auto kLongestQueue = 15s;  // for clients whose question finds no free connection
constexpr DWORD kPauseOfQuestion = 100;
constexpr ULONGLONG kTellingPeriod = 60 * 60'000, kNewsPeriod = 60'000;
constexpr auto kLongWork = 10s;
constexpr size_t kMostTooMany = 5;
constexpr char kNoUtf8[] =
    "553 5.6.7 The next server takes only plain letters in the addresses of sender and recipient";

// Without a path the library greets with the first label of the machine's name, for which strict servers refuse mail.
std::string WithGreeting(std::string url, const std::string& own_name) {
  const size_t scheme_end = url.find("://");
  if (scheme_end == url.npos) return url;
  if (url.find('/', scheme_end + 3) == url.npos) url += '/';
  return url.ends_with('/') ? url + own_name : url;
}

// Who says 421 or 432, or lets nobody begin, may take the same mail when he has fewer.
bool HasEnough(const Answer& answer) {
  return answer.kind == Answer::kAway || answer.text.starts_with("421") || answer.text.starts_with("432");
}

// Then it is no reason to keep others waiting: a user whose mailbox is full, or a sender whom nobody finds.
bool IsAboutAddress(const Answer& answer) {
  const std::string_view status = StatusIn(answer.text);
  return status.starts_with("4.1.") || status.starts_with("4.2.");
}

// Neither greylisting nor a fault of the server, which would be 451.
bool NamesLimit(const Answer& answer) {
  return !answer.is_for_recipient && !answer.text.starts_with("451") && StatusIn(answer.text).starts_with("4.7.");
}

// Some servers refuse whoever is beyond the most recipients of a mail for ever. He may have a full mailbox instead, and
// hears so when he is asked for without the others.
bool MayBeOneTooMany(const Answer& answer) {
  const std::string_view status = StatusIn(answer.text);
  return answer.text.starts_with("552") || status == "5.5.3";
}

struct Counted {
  explicit Counted(std::atomic<DWORD>& number) : count(number) { ++count; }
  ~Counted() { --count; }
  std::atomic<DWORD>& count;
};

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
  size_t too_many = 0;  // in a row
  for (const std::string& recipient : recipients) {
    answers.push_back(!is_taken(beginning)       ? beginning
                      : too_many >= kMostTooMany ? answers.back()  // more would count as faults of ours
                      : can_write(recipient)     ? server->AddRecipient(recipient)
                                                 : no_utf8);
    const bool is_put_off = answers.back().kind == Answer::kLater || MayBeOneTooMany(answers.back());
    const bool is_one_more = is_put_off && std::ranges::any_of(answers, is_taken);
    if (is_one_more) answers.back().kind = Answer::kLater;
    too_many = is_one_more ? too_many + 1 : 0;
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
  refuses_login_ = !net::SplitUrl(url_).user.empty();
  if (refuses_login_) absence_ = {Answer::kNone, "nobody has logged in yet"};
}

// Until the first login has succeeded one at a time tries it.
void RemoteServer::Start(DWORD most_connections) {
  appetite_ = Appetite(most_connections);
  if (refuses_login_) appetite_.Close(sys::Uptime());
  mails_.Start(most_connections, 0, kLongWork);
  Look();
}

// Who cannot even begin leaves the next try to others for a while, and nobody waits for that one.
std::optional<Answer> RemoteServer::WhyNotTry(bool is_question) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  const std::optional<Answer>& reason = is_question ? absence_ : trouble_;
  ULONGLONG& next = is_question && !refuses_login_ ? next_greeting_ : next_try_;
  if (reason && (is_question || reason->kind == Answer::kAway) && now < next) return reason;
  if (now >= next) next = now + (&next == &next_try_ ? Pause(now) : kMoment);
  return std::nullopt;
}

// Who is locked out for wrong passwords may be so with his whole office.
ULONGLONG RemoteServer::Pause(ULONGLONG now) const {
  const ULONGLONG closed = appetite_.TimeClosed(now);
  return refuses_login_ ? std::clamp(closed, kShortestLoginPause, kLongestLoginPause)
                        : std::clamp(closed / 12, kShortestPause, kLongestPause);
}

// Where a server takes no recipient for longer than a limit lasts, it may want to see each mail once, and take it
// later.
bool RemoteServer::WantsToSeeEach(ULONGLONG now) const {
  return trouble_ && trouble_->is_for_recipient && !appetite_.MayBeFull(now);
}

// While it has enough, each sender may find out once whether that concerns him, too. Then one mail asks for all now and
// then, by turns of their senders.
void RemoteServer::SetLimits(ULONGLONG now) {
  const bool is_closed = appetite_.is_closed(), may_ask = is_closed && now >= next_try_;
  DWORD places = is_closed ? 1 : appetite_.places();
  if (may_ask) places = std::min(mails_.at_work() + 1, appetite_.most_places());
  mails_.Limit(places - std::min<DWORD>(places, waiting_questions_), appetite_.PauseFor(mails_.waiting()),
               is_closed && !may_ask && !WantsToSeeEach(now));
}

void RemoteServer::Look() {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  const size_t count = mails_.waiting();
  const bool is_told = trouble_ && trouble_->text == told_trouble_;
  if (trouble_ && count > 0 && now >= last_telling_ + (is_told ? kTellingPeriod : kNewsPeriod)) {
    journal_(text::Format("Mail waits for the %s, %lu in all: %s", name_, DWORD(count), trouble_->text));
    told_trouble_ = trouble_->text;
    last_telling_ = now;
  }
  appetite_.Look(now);
  SetLimits(now);
  const bool waits_for_each = appetite_.is_closed() && WantsToSeeEach(now);
  if (!waits_for_each || now >= next_try_) mails_.TryEarlier(!waits_for_each);
}

// Of a mail that it has put off before while it took others, only a fault of the server itself says something about it.
// As long as it takes others, a connection that fails says nothing, nor does a stranger's mail: he may send any number
// of those that it puts off.
void RemoteServer::Learn(const OutgoingMail& mail, DWORD decisions_before, std::vector<Answer>* answers) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  const Answer first = answers->front();
  const auto is_decided = [](const Answer& each) {
    return each.kind == Answer::kTaken || each.kind == Answer::kRefused;
  };
  if (std::ranges::any_of(*answers, is_decided)) {
    last_decision_ = now;
    ++decisions_;
    if (appetite_.is_closed()) mails_.TryEarlier(true);  // so whoever has asked for all others goes with them
    appetite_.NoteDecision(now, trouble_ && NamesLimit(*trouble_));
    trouble_.reset();
  } else {
    const bool is_common = HasEnough(first) || first.text.starts_with("451");
    const bool is_exception = !IsRefusal(first.text) || (!mail.is_own && !HasEnough(first));
    const bool is_for_mail =
        IsAboutAddress(first) || (mail.is_odd && !is_common) || (is_exception && now - last_decision_ < kMoment);
    // What it has taken meanwhile was there beside this one.
    const DWORD others = std::max(connections_ - 1, decisions_ - decisions_before);
    const bool is_for_all = !is_for_mail && appetite_.NotePutOff(now, HasEnough(first), others);
    if (appetite_.is_closed() && !trouble_) {
      next_try_ = now + Pause(now);
      mails_.BeginRound();
    }
    if (appetite_.is_closed()) trouble_ = first;
    // Whoever was not let in is tried again at once, unless it is closed by now.
    for (Answer& each : *answers) each.is_for_all = is_for_all || first.kind == Answer::kAway;
  }
  SetLimits(now);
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
  if (refuses_login_) {
    appetite_.Close(now);
    next_try_ = now + Pause(now);
  } else if (last_answer_ && now - *last_answer_ < kMoment) {
    return;
  }
  if (!absence_ || absence_->kind != Answer::kAway) journal_(text::Format("The %s is away: %s", name_, reason));
  absence_ = {Answer::kAway, reason};
  next_greeting_ = now + kMoment;
}

bool RemoteServer::MayWaitFor(const OutgoingMail& mail) const {
  const Time end = end_;
  return end == Time::max() || (mail.text && std::chrono::steady_clock::now() < end);
}

// Without a text it is only asked.
std::vector<Answer> RemoteServer::Converse(const OutgoingMail& mail, std::chrono::seconds patience) {
  const DWORD decisions_before = decisions_;
  const Counted connection(connections_);
  bool is_told = !mail.text;
  Dialogue server(url_, patience, [&](DWORD silence) {
    if (silence >= kNotableSilence && !std::exchange(is_told, true)) {
      journal_(text::Format("%s: waits for the %s, which has said nothing for %lu seconds", mail.id, name_,
                            kNotableSilence / 1000));
    }
    return MayWaitFor(mail);
  });
  Answer opening = server.Open();
  refuses_login_ = server.refuses_login();
  if (refuses_login_) {
    opening.text +=
        text::Format(" (the password stands in the setting %s)", name_ == "next hop" ? "NextHop" : "MailServer");
  }
  if (mail.text && !server.failed_encryption().empty()) {
    journal_(text::Format("%s: goes in the clear, for the %s offers an encryption that fails: %s", mail.id, name_,
                          server.failed_encryption()));
  }
  const bool is_open = opening.kind == Answer::kTaken;
  if (is_open) largest_mail_ = server.largest_mail();
  std::vector<Answer> answers = is_open ? Offer(&server, mail) : std::vector(mail.recipients.size(), opening);
  if (!MayWaitFor(mail)) {
    const auto is_undecided = [](const Answer& each) {
      return each.kind != Answer::kTaken && each.kind != Answer::kRefused;
    };
    std::ranges::replace_if(answers, is_undecided, Answer{Answer::kStopped, "the service ends"});
  } else if (is_open && !server.was_silent()) {
    NoteAnswer();
  } else if (!IsRefusal(opening.text) || refuses_login_ || connections_ <= 1) {
    NoteFailure(is_open ? "it is silent" : opening.text);  // else it only takes no more connections
  }
  // How long it is silent is up to the names and texts that strangers send, so that holds up no other mail.
  if (mail.text && !server.was_silent() && answers.front().kind != Answer::kStopped)
    Learn(mail, decisions_before, &answers);
  return answers;
}

// The server may allow no more connections than there are. Then the next one that ends is followed by a question, and
// after that mail has its turn again.
Answer RemoteServer::Ask(const std::string& sender, const std::string& recipient) {
  if (const std::optional<Answer> absence = WhyNotTry(true)) return *absence;
  const Time end = std::chrono::steady_clock::now() + kLongestQueue;
  std::unique_lock turn(next_question_, std::defer_lock);
  std::optional<Counted> waiting;
  while (true) {
    const bool has_others = connections_ > 0;
    Answer answer =
        Converse({.id = {}, .sender = sender, .recipients = {recipient}, .text = {}}, kPatienceOfClients).front();
    if (answer.kind != Answer::kAway && answer.kind != Answer::kNone) return answer;
    const bool is_full = has_others && answer.kind == Answer::kAway && IsRefusal(answer.text);
    if (!is_full || std::chrono::steady_clock::now() >= end || (!turn && !turn.try_lock_until(end))) {
      const std::lock_guard hold(lock_);
      return absence_.value_or(Answer{Answer::kNone, answer.text});
    }
    if (!waiting) waiting.emplace(waiting_questions_);
    Look();
    sys::Sleep(kPauseOfQuestion);
  }
}

std::vector<Answer> RemoteServer::Transfer(const OutgoingMail& mail) {
  if (const std::optional<Answer> trouble = WhyNotTry(false)) return {mail.recipients.size(), *trouble};
  return Converse(mail, kPatienceOfMail);
}

}  // namespace smtp

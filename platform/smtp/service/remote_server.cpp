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
constexpr DWORD kMostFailures = 4;  // some hang up now and then, or refuse a login, and take the next one
constexpr size_t kMostBroughtForward = 3;
constexpr ULONGLONG kTimeToNextPlace = 4'000;  // where it has objected to more
constexpr auto kLongestQueue = 15s;            // for clients whose question finds no free connection
constexpr DWORD kPauseOfQuestion = 100;
constexpr ULONGLONG kTellingPeriod = 60 * 60'000, kNewsPeriod = 60'000, kNotableTrouble = 10'000;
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

// Such as a user whose mailbox is full, or a sender whom nobody finds. Then it says nothing about the server.
bool IsAboutAddress(const Answer& answer) {
  const std::string_view status = StatusIn(answer.text);
  return status.starts_with("4.1.") || status.starts_with("4.2.");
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
  if (net::SplitUrl(url_).user.empty()) return;
  absence_ = {Answer::kNone, "nobody has logged in yet"};
  paces_.Close("", true);  // one mail tries it
  failures_ = kMostFailures;
}

void RemoteServer::Start(DWORD most_connections) {
  places_ = most_places_ = most_connections;
  next_place_ = sys::Uptime() + kTimeToNextPlace;
  mails_.Start(most_connections, 0, kLongWork, &paces_);
}

void RemoteServer::Look() {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (now >= next_place_ && places_ < most_places_ && !paces_.Refusal("")) {
    ++places_;
    next_place_ = now + kTimeToNextPlace;
  }
  mails_.Limit(places_ - waiting_questions_);
  if (paces_.MayRetry(mails_.put_off())) mails_.TryEarlier(1);
  const size_t mails = mails_.waiting();
  if (mails == 0 && !paces_.Refusal("")) trouble_.clear();
  if (mails > 0 && !trouble_.empty()) TellTrouble(now, mails);
}

void RemoteServer::TellTrouble(ULONGLONG now, size_t mails) {
  const bool is_news = trouble_ != told_trouble_ || mails >= 10 * told_mails_;
  if (now - trouble_start_ < kNotableTrouble) return;
  if (last_telling_ > 0 && now - last_telling_ < (is_news ? kNewsPeriod : kTellingPeriod)) return;
  journal_(text::Format("Mail waits for the %s, %lu in all: %s", name_, DWORD(mails), trouble_));
  told_trouble_ = trouble_;
  told_mails_ = mails;
  last_telling_ = now;
}

void RemoteServer::NoteTrouble(const std::string& reason) {
  if (trouble_.empty()) trouble_start_ = sys::Uptime();
  trouble_ = reason;
}

// When it takes a mail that it has put off before, or one of a sender whom it had stopped, it may take others, too:
// each brings some forward, so that soon all go, or hardly any if it has put them off for their own sake.
void RemoteServer::NoteDecision(bool is_hint) {
  const ULONGLONG now = last_decision_ = sys::Uptime();
  ++decisions_;
  if (is_hint) mails_.TryEarlier(kMostBroughtForward);
  if (trouble_.empty() || paces_.HasStopped()) return;
  if (last_telling_ > trouble_start_ && now - trouble_start_ >= kNewsPeriod)
    journal_(text::Format("The %s takes mail again", name_));
  trouble_.clear();
}

void RemoteServer::NoteAbsence(const std::string& reason) {
  if (!absence_ || absence_->kind != Answer::kAway) journal_(text::Format("The %s is away: %s", name_, reason));
  absence_ = {Answer::kAway, reason};
  next_try_ = sys::Uptime() + kMoment;
}

void RemoteServer::NoteOpening() {
  const std::lock_guard hold(lock_);
  failures_ = 0;
  const bool had_enough = IsRefusal(paces_.Refusal("").value_or(""));
  if (!paces_.Open()) return;
  if (!had_enough) places_ = most_places_;  // it was away, and had no limit
  last_answer_ = sys::Uptime();
  absence_.reset();
  mails_.Limit(places_ - waiting_questions_);
}

void RemoteServer::Learn(const OutgoingMail& mail, const std::vector<Answer>& answers, ULONGLONG start, DWORD others,
                         const Dialogue& server) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  const Answer& first = answers.front();
  const bool is_away = first.kind == Answer::kAway;
  // Once it knows recipients or the text, it may hang up for their sake.
  const bool is_about_mail = first.kind == Answer::kNone && !first.is_for_sender;
  const bool has_too_many = HasEnough(first) && others > 0 && !is_about_mail;
  if (has_too_many && !server.refuses_login()) {
    places_ = std::min(places_, others);
    next_place_ = now + kTimeToNextPlace;
  }
  if (is_away && (others == 0 || server.refuses_login()) && ++failures_ > kMostFailures)
    paces_.Close(first.text, server.refuses_login());
  // A server that takes no more connections, or is slow with one name, is not away: a flood of questions could
  // otherwise open the door for mail to any name.
  const bool is_locked_out = server.refuses_login() && failures_ > kMostFailures;
  const bool is_there = !is_locked_out && last_answer_ && now - *last_answer_ < kMoment;
  if (is_away && !is_there && (others == 0 || !IsRefusal(first.text))) NoteAbsence(first.text);
  // How long it is silent is up to the names and texts that strangers send, so that holds up no other mail.
  if (server.was_silent() && !is_there) NoteAbsence("it is silent");
  if (is_away) NoteTrouble(first.text);
  if (!is_away && !server.was_silent()) {
    last_answer_ = now;
    absence_.reset();
    if (mail.text) LearnOfSender(mail, answers, start, has_too_many);
  }
  mails_.Limit(places_ - waiting_questions_);
}

// What it says once it knows recipients or the text can be about them: a mailbox is full, or somebody is greylisted. It
// has nothing against the sender then.
void RemoteServer::LearnOfSender(const OutgoingMail& mail, const std::vector<Answer>& answers, ULONGLONG start,
                                 bool has_too_many) {
  const Answer& first = answers.front();
  const bool has_pace = !mail.own_sender.empty();
  const bool is_decided = std::ranges::any_of(
      answers, [](const Answer& each) { return each.kind == Answer::kTaken || each.kind == Answer::kRefused; });
  const bool is_opening = has_pace && (is_decided || !first.is_for_sender) && paces_.NoteTaken(mail.own_sender, start);
  if (is_decided) {
    if (!mail.is_first_try) paces_.NoteRetried();
    NoteDecision(is_opening || !mail.is_first_try);
  } else if (!has_too_many && !first.may_have_text) {
    if (has_pace && first.is_for_sender) paces_.NotePutOff(mail.own_sender, mail.id, first.text);
    if (paces_.HasStopped() || !IsAboutAddress(first)) NoteTrouble(first.text);
  }
}

bool RemoteServer::MayWait(bool is_question) const {
  const Time end = end_;
  return end == Time::max() || (!is_question && std::chrono::steady_clock::now() < end);
}

// It ends when nobody has it any more. By then a mail's outcome is stored, however long the server takes for its last
// word.
struct RemoteServer::Conversation {
  Conversation(RemoteServer& server, const OutgoingMail& mail, std::chrono::seconds patience)
      : conversation(server.conversations_),
        dialogue(server.url_, patience, [this, &server, id = mail.id, is_question = !mail.text](DWORD silence) {
          if (silence >= kNotableSilence && !std::exchange(is_slow, true) && !is_question) {
            server.journal_(text::Format("%s: waits for the %s, which has said nothing for %lu seconds", id,
                                         server.name_, kNotableSilence / 1000));
          }
          return server.MayWait(is_question);
        }) {}

  bool is_slow = false;
  const Counted conversation;
  std::optional<Counted> connection;  // once it is open
  Dialogue dialogue;
};

// Without a text it is only asked.
RemoteServer::Outcome RemoteServer::Converse(const OutgoingMail& mail, std::chrono::seconds patience) {
  const ULONGLONG start = sys::Uptime();
  const DWORD decisions_before = decisions_;
  const auto conversation = std::make_shared<Conversation>(*this, mail, patience);
  Dialogue& server = conversation->dialogue;
  Answer opening = server.Open();
  if (server.refuses_login()) {
    opening.text +=
        text::Format(" (the password stands in the setting %s)", name_ == "next hop" ? "NextHop" : "MailServer");
  }
  if (mail.text && !server.failed_encryption().empty()) {
    journal_(text::Format("%s: goes in the clear, for the %s offers an encryption that fails: %s", mail.id, name_,
                          server.failed_encryption()));
  }
  const bool is_open = opening.kind == Answer::kTaken;
  if (is_open) {
    largest_mail_ = server.largest_mail();
    conversation->connection.emplace(connections_);
    NoteOpening();
  }
  std::vector<Answer> answers = is_open ? Offer(&server, mail) : std::vector(mail.recipients.size(), opening);
  if (MayWait(!mail.text)) {
    // What it has taken meanwhile was there beside this one. Who turns it away may be about to greet others.
    const DWORD others = !is_open && IsRefusal(opening.text) ? conversations_ - 1 : connections_ - is_open;
    Learn(mail, answers, start, std::max(others, decisions_ - decisions_before), server);
  } else {
    const auto is_undecided = [](const Answer& each) {
      return each.kind != Answer::kTaken && each.kind != Answer::kRefused;
    };
    std::ranges::replace_if(answers, is_undecided, Answer{Answer::kStopped, "the service ends"});
  }
  return {std::move(answers), conversation->is_slow, conversation};
}

// The server may allow no more connections than there are. Then the next one that ends is followed by a question, and
// after that mail has its turn again.
Answer RemoteServer::Ask(const std::string& sender, const std::string& recipient) {
  const auto absence = [this] {
    const std::lock_guard hold(lock_);
    return absence_;
  };
  {
    const std::lock_guard hold(lock_);
    const ULONGLONG now = sys::Uptime();
    if (absence_ && (now < next_try_ || !paces_.MayBegin(""))) return *absence_;
    if (absence_) next_try_ = now + kMoment, paces_.NoteBeginning("");  // nobody else waits for this one
  }
  const Time end = std::chrono::steady_clock::now() + kLongestQueue;
  std::unique_lock turn(next_question_, std::defer_lock);
  std::optional<Counted> waiting;
  while (true) {
    const bool had_others = conversations_ > 0;
    Answer answer = Converse({.id = {}, .sender = sender, .recipients = {recipient}, .text = {}}, kPatienceOfClients)
                        .answers.front();
    if (answer.kind != Answer::kAway && answer.kind != Answer::kNone) return answer;
    const bool is_full = (had_others || conversations_ > 0) && answer.kind == Answer::kAway && IsRefusal(answer.text);
    if (!is_full || std::chrono::steady_clock::now() >= end || (!turn && !turn.try_lock_until(end)))
      return absence().value_or(Answer{Answer::kNone, answer.text});
    if (!waiting) Look(), waiting.emplace(waiting_questions_);  // first a mail gets the place of the last question
    Look();
    sys::Sleep(kPauseOfQuestion);
  }
}

RemoteServer::Outcome RemoteServer::Transfer(const OutgoingMail& mail) {
  return Converse(mail, kPatienceOfMail);
}

}  // namespace smtp

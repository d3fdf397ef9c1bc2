#include "platform/smtp/service/session.h"

#include <charconv>

#include "platform/com/error.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/smtp/service/smtp_path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/join.h"

namespace smtp {
namespace {

constexpr size_t kLongestCommand = 8192;   // others take addresses of 2,000 letters, and write them with more
constexpr DWORD kMostRecipients = 1000;    // and as many refused ones, of whom handlers hear
constexpr size_t kRoomForNames = 100'000;  // bytes of both, for a thousand clients may name as many
constexpr DWORD kMostWaitingMails = 1000;  // of one client; its own server can keep the others

constexpr char kBusy[] = "451 4.4.5 The mail server is busy, try again later";
constexpr char kDiskIsFull[] = "452 4.3.1 The disk is nearly full";

bool IsControl(char c) {
  return BYTE(c) < ' ' || c == 0x7F;
}

// That there is no such recipient.
bool SaysUnknown(const Answer& answer) {
  return IsAboutName(answer) || (answer.kind == Answer::kRefused && StatusIn(answer.text).empty());
}

}  // namespace

struct Session::Command {
  std::string_view name;
  int states;  // in which it is allowed
  std::string (Session::*execute)(std::string_view argument);
  const char* answer = "";  // of one that does nothing
};

std::string Session::Greeting() const {
  return "220 " + rules_.own_name + " ESMTP\r\n";
}

Session::Next Session::Take(std::string_view* input, std::string* output) {
  while (!input->empty() && state_ != kEnd) {
    if (state_ == kText) {
      reader_.Take(input, &text_, kPiece);
      if (reader_.is_complete() || text_.size() >= kPiece) return Next::kWork;
      continue;
    }
    const size_t size = std::min(input->find('\n'), input->size() - 1) + 1;
    line_ += input->substr(0, std::min(size, kLongestCommand + 1));
    input->remove_prefix(size);
    if (line_.size() > kLongestCommand) {
      *output += "500 The line is too long\r\n";
      state_ = kEnd;
    } else if (line_.ends_with("\r\n")) {
      line_.resize(line_.size() - 2);
      const std::string answer = Execute(std::exchange(line_, ""));
      if (!asked_.empty()) return Next::kWork;
      *output += answer + "\r\n";
    }
  }
  return state_ == kEnd ? Next::kClose : Next::kInput;
}

std::string Session::Execute(std::string line) {
  constexpr int kAlways = kStart | kReady | kSender | kRecipients;
  static constexpr Command kCommands[] = {
      {"HELO", kAlways, &Session::Hello},
      {"EHLO", kAlways, &Session::ExtendedHello},
      {"MAIL", kReady, &Session::Mail},
      {"RCPT", kSender | kRecipients, &Session::Recipient},
      {"DATA", kRecipients, &Session::Data},
      {"RSET", kAlways, &Session::Reset},
      {"QUIT", kAlways, &Session::Quit},
      {"NOOP", kAlways, nullptr, "250 OK"},
      {"VRFY", kAlways, nullptr, "252 Send your mail and see"},
  };
  // A field of a request as browsers and web applications send it: the body behind may hold commands that somebody else
  // has chosen. So may what is said in TLS, which begins with other bytes than a text has.
  const size_t blank = std::min(line.find(' '), line.size());
  if (line.find(':') < blank || (state_ == kStart && std::ranges::any_of(line, IsControl))) {
    state_ = kEnd;
    return "421 This is a mail server";
  }
  std::ranges::replace_if(line, IsControl, ' ');  // so an address with one is malformed
  for (const Command& command : kCommands) {
    if (!text::EqualNoCaseAscii(command.name, line.substr(0, blank))) continue;
    if (!(state_ & command.states)) return "503 The command is out of order";
    const std::string_view argument = text::Trim(std::string_view(line).substr(blank));
    return command.execute ? (this->*command.execute)(argument) : command.answer;
  }
  return "500 The command is unknown";
}

std::string Session::Hello(std::string_view name) {
  if (name.empty()) return "501 The name of your host is missing";
  hello_ = name.substr(0, name.find(' '));
  is_extended_ = false;
  Reset({});
  state_ = kReady;
  return "250 " + rules_.own_name;
}

std::string Session::ExtendedHello(std::string_view name) {
  const std::string answer = Hello(name);
  if (!answer.starts_with("250")) return answer;
  is_extended_ = true;
  return text::Format("250-%s\r\n250-SIZE %I64u\r\n250-8BITMIME\r\n250-SMTPUTF8\r\n250 PIPELINING", rules_.own_name,
                      LargestMail());
}

std::string Session::Mail(std::string_view argument) {
  const std::optional<Path> path = ParsePath("FROM:", argument);
  if (!path) return "501 The command is MAIL FROM:<address>";
  const bool is_usable = path->address.empty() || (IsAddress(path->address) && IsOneAddress(path->address));
  if (!is_usable && !hands_on_) return "553 5.1.7 The address is too long or malformed";
  ULONGLONG size = 0;
  for (std::string_view rest = path->parameters; !rest.empty();) {
    const std::string parameter = text::ToLowerAscii(rest.substr(0, rest.find(' ')));
    rest = text::Trim(rest.substr(parameter.size()));
    if (parameter.starts_with("size=")) {
      const char* const end = parameter.data() + parameter.size();
      if (std::from_chars(parameter.data() + 5, end, size).ptr != end) return "501 The size is no number";
    } else if (parameter != "body=7bit" && parameter != "body=8bitmime" && parameter != "smtputf8") {
      return "555 The parameter is unknown";
    }
  }
  origin_.sender = is_usable ? path->address : "";
  if (size > LargestMail()) return TurnAway("552 The mail is too large", {});
  if (!HasRoomFor(size)) return TurnAway(kDiskIsFull, {});
  if (is_from_outside_ && rules_.parties.waiting_mails.Of(client_.party) >= kMostWaitingMails) {
    return TurnAway("452 4.3.2 Too many of your mails still wait here, try again later", {});
  }
  origin_.client_address = client_.address;
  if (client_.address) origin_.helo_name = hello_;
  state_ = kSender;
  return "250 OK";
}

std::string Session::Recipient(std::string_view argument) {
  const std::optional<Path> path = ParsePath("TO:", argument);
  if (!path) return "501 The command is RCPT TO:<address>";
  if (!path->parameters.empty()) return "555 The parameter is unknown";
  const std::string& address = path->address;
  if (address.empty()) return "553 The address is empty";
  if (const std::string refusal = RefusalOf(address); !refusal.empty()) return RefuseRecipient(address, refusal);
  if (!MustAsk(address)) return TakeRecipient(address);
  asked_ = address;
  return "";
}

// A server that hands on the mail of others would return what it cannot get rid of here.
bool Session::MustAsk(const std::string& recipient) const {
  return rules_.callbacks.is_local(recipient) && !hands_on_ &&
         rules_.known_recipients.MustAsk(origin_.sender, recipient, is_from_outside_);
}

std::string Session::TakeRecipient(const std::string& recipient) {
  origin_.recipients.push_back(recipient);
  size_of_names_ += recipient.size();
  state_ = kRecipients;
  return "250 OK";
}

// After others were asked for the recipient. Own users' mail programs would show it as an error that he has to wait, so
// their mail does that here.
std::string Session::AnswerFor(const std::string& recipient, const Answer& answer) {
  const bool is_refused = answer.kind == Answer::kRefused;
  if (SaysUnknown(answer)) rules_.parties.unknown_names.Add(client_.party, Parties::kMailsForName);
  const bool has_to_wait = !client_.may_relay && (answer.kind == Answer::kLater || answer.kind == Answer::kNone);
  if (!(is_refused || has_to_wait)) return TakeRecipient(recipient);
  return RefuseRecipient(recipient, answer.kind == Answer::kNone ? kBusy : answer.text);
}

std::string Session::Way() const {
  return DescribeWay(origin_.sender, client_.Name(), origin_.recipients);
}

// Tells the journal, and gives the answer back.
std::string Session::TurnAway(const std::string& answer, const std::vector<std::string>& recipients) const {
  rules_.tell_refusal(
      text::Format("A mail %s is turned away: %s", DescribeWay(origin_.sender, client_.Name(), recipients), answer));
  return answer;
}

// Strangers write only to those who have their mailboxes here or on the mail server.
ULONGLONG Session::LargestMail() const {
  ULONGLONG largest = rules_.largest_message;
  if (is_from_outside_) largest = std::min(largest, rules_.known_recipients.LargestMail());
  return largest;
}

// On a full disk the mail that waits could not leave either. And what one client has brought takes no more than a part
// of what it leaves to the others.
bool Session::HasRoomFor(ULONGLONG size) const {
  const ULONGLONG own = is_from_outside_ ? rules_.parties.room.Of(client_.party) : 0;
  return sys::HasRoomFor(size + 2 * own, rules_.folder);
}

// What speaks against a recipient before others are asked for him; empty for one who is welcome.
std::string Session::RefusalOf(const std::string& recipient) const {
  if (origin_.recipients.size() >= kMostRecipients || size_of_names_ + recipient.size() > kRoomForNames)
    return "452 4.5.3 The mail has too many recipients";
  if (!IsAddress(recipient)) return "553 The address is too long";
  if (!IsOneAddress(recipient)) return "553 5.1.3 The address is malformed";
  if (rules_.callbacks.is_local(recipient)) return "";
  if (!client_.may_relay) return "550 5.7.1 You cannot send mail to other places from here";
  const bool has_way =
      rules_.callbacks.is_for_handler(recipient) || (rules_.has_next_hop && recipient.find('@') != recipient.npos);
  return has_way ? "" : "550 5.1.2 The address is in none of this server's domains, and there is no next hop for it";
}

// Every recipient whom this client does not get a mail to, whatever the reason. Gives the answer back. A server that
// hands on what others have sent would report the refusal to a sender who is often forged, so that is left to the
// delivery.
std::string Session::RefuseRecipient(const std::string& recipient, const std::string& answer) {
  was_refused_ = true;
  std::string name = recipient.substr(0, kLongestAddress);
  if (answer.starts_with('5') && hands_on_) {
    for (size_t at = 0; !IsOneAddress(name) && (at = name.find_first_of(kListSigns, at)) != name.npos;) name[at] = '?';
    origin_.failures[name] = answer;
    return TakeRecipient(name);
  }
  if (refused_.size() < kMostRecipients && size_of_names_ + name.size() <= kRoomForNames) {
    refused_.push_back(name);
    size_of_names_ += name.size();
  }
  return TurnAway(answer, {name});
}

std::string Session::Data(std::string_view) {
  state_ = kText;
  reader_ = {};
  return "354 End the mail with a line that is a single dot";
}

std::string Session::Reset(std::string_view) {
  origin_ = {};
  refused_ = {};
  size_of_names_ = 0;
  refusal_.clear();
  arriving_.reset();
  if (state_ != kStart) state_ = kReady;
  return "250 OK";
}

std::string Session::Quit(std::string_view) {
  state_ = kEnd;
  return "221 Goodbye";
}

bool Session::Work(std::string* output) {
  if (const std::string recipient = std::exchange(asked_, ""); !recipient.empty()) {
    const std::string party = is_from_outside_ ? client_.party : "";
    const Answer answer = rules_.known_recipients.Ask(origin_.sender, recipient, party);
    *output += AnswerFor(recipient, answer) + "\r\n";
    return party.empty() || !SaysUnknown(answer) || !rules_.parties.MayBeGuessing(party);
  }
  std::string answer;
  try {
    if (refusal_.empty()) Store(text_);
    if (reader_.is_complete()) answer = refusal_.empty() ? Finish() : refusal_;
  } catch (const _com_error& error) {
    rules_.callbacks.journal(
        text::Format("A mail %s is turned away: it cannot be stored: %S", Way(), error.ErrorMessage()));
    arriving_.reset();
    answer = refusal_ = "452 The mail cannot be stored now";
  }
  text_.clear();
  if (reader_.is_complete()) {
    *output += answer + "\r\n";
    Reset({});
  }
  TakeRoom(arriving_ ? LONGLONG(arriving_->size()) : 0);
  return true;
}

void Session::GiveUp(std::string* output) {
  *output += AnswerFor(std::exchange(asked_, ""), {Answer::kNone, ""}) + "\r\n";
}

void Session::Store(std::string_view text) {
  if (!arriving_) {
    arriving_.emplace(rules_.folder);
    arriving_->Write(ReceivedField(origin_, is_extended_ ? "ESMTP" : "SMTP", arriving_->id()));
  }
  arriving_->Write(text);
  if (arriving_->size() > LargestMail()) {
    refusal_ = "552 The mail is too large";
  } else if (arriving_->received_fields() > NewMail::kMostReceivedFields) {
    refusal_ = "554 5.4.6 The mail goes in a circle";
  } else if (!HasRoomFor(0)) {
    refusal_ = kDiskIsFull;
  }
  if (refusal_.empty()) return;
  arriving_.reset();
  TurnAway(refusal_, origin_.recipients);
}

std::string Session::Finish() {
  com::Ptr<smtp::Mail> mail = arriving_->Finish(origin_);
  if (!refused_.empty())
    mail->record().properties.PutText(kRefusedRecipients, text::FromUtf8(text::Join(refused_, "\n")));
  const std::string id = mail->id();
  const std::string refusal = client_.address && !hands_on_ ? Judge(mail.get()) : "";
  if (!refusal.empty()) return refusal;
  rules_.parties.unknown_names.Add(client_.party, -1);
  rules_.accept(std::move(mail));
  return "250 OK: queued as " + id;
}

// What its handler has against the mail; empty when it is welcome.
std::string Session::Judge(smtp::Mail* mail) const {
  const SmtpDataAnswer answer = FireDataEvent(rules_.handlers, mail, rules_.callbacks.journal);
  if (answer == SmtpDataAnswer::kAccept) return "";
  const std::string reason = mail->record().properties.Text(kAnswerReason);
  rules_.callbacks.journal(
      text::Format("%s: %s, turned away: %s", mail->id(), Way(), reason.empty() ? "by its handler" : reason));
  if (answer == SmtpDataAnswer::kDelay) return "451 4.7.1 Try again later";
  if (answer == SmtpDataAnswer::kUnknownRecipient) {
    rules_.parties.unknown_names.Add(client_.party, Parties::kMailsForName);
    return "550 5.1.1 The mail is for an address that is unknown here";
  }
  return "550 5.7.1 The mail is refused";
}

}  // namespace smtp

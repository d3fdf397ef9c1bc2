#include "pullsvc/mail_connection.h"

#include <algorithm>
#include <ranges>

#include "platform/system/path.h"
#include "platform/system/risky_work.h"
#include "platform/text/escape.h"
#include "platform/text/format.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/provider_fields.h"

namespace pullsvc {
namespace {

constexpr DWORD kDefaultTimeOut = 300;
constexpr ULONGLONG kKilobyte = 1024;
constexpr ULONGLONG kMegabyte = 1024 * kKilobyte;
constexpr ULONGLONG kLargestOversizedMail = 256 * kMegabyte;  // a mail is held in memory
constexpr size_t kMostRecipients = 1000;                      // as over SMTP
constexpr size_t kMostRemembered = 10'000;                    // of mails that may come again
constexpr char kFetching[] = "fetching";
constexpr int kTimeOutsPerVisit = 6;
constexpr int kMostRefusals = 100;  // of a server that may refuse everything

// Servers count in ways of their own, but what is this far beyond their word is no mail.
size_t MostBytesFor(ULONGLONG told_size) {
  return told_size + told_size / 2 + 64 * kMegabyte;
}

std::chrono::seconds GetTimeOutPeriod(const CScheme& scheme) {
  const sys::RegKey settings = scheme.ServiceKey();
  const std::optional<DWORD> seconds = settings.Number(u"Timeout");
  if (!settings.is_open()) {
    DebugLog(kAlways, "CMailConnection::GetTimeOutPeriod: could not open fetchwell registry key");
  } else if (!seconds) {
    DebugLog(kAlways, "CMailConnection::GetTimeOutPeriod: could not read registry key Timeout");
  }
  return std::chrono::seconds(seconds.value_or(kDefaultTimeOut));
}

std::string FetchedFileOf(const CDownConf& configuration, const Mailbox& mailbox) {
  return sys::JoinPath(configuration.folder, "fetched_" + text::PercentEncoded(mailbox.Name(), "@.-_") + ".txt");
}

}  // namespace

VisitMemory::VisitMemory(const CDownConf& configuration, const Mailbox& mailbox)
    : fetched(FetchedFileOf(configuration, mailbox)) {}

std::chrono::seconds LongestVisit(const CScheme& scheme) {
  return kTimeOutsPerVisit * GetTimeOutPeriod(scheme);
}

// Who chooses a mail's recipients, and the debug lines for the steps that can fail on its way.
struct CMailConnection::Route {
  void (CMailConnection::*address)(COrvelMessage*);
  const char* not_downloaded;
  const char* not_deleted;
};

CMailConnection::CMailConnection(ServiceContext& service, const Mailbox& mailbox, const LocalAddresses& local,
                                 VisitMemory& memory)
    : service_(service),
      monitor_(service.monitor),
      mailbox_(mailbox),
      local_(local),
      memory_(memory),
      timeout_(GetTimeOutPeriod(service.scheme)),
      log_(mailbox),
      client_({.timeout = timeout_, .stop = &service.stop}, log_) {}

int CMailConnection::Run() {
  DebugLogF(kInDebugMode, ">>> Entered CMailConnection::Run(): mailbox %s", mailbox_.Name());
  int result = POP3_E_UNEXPECTED;
  bool has_logged_out = false;
  try {
    if (const int error = Login()) return error;
    result = FetchAll();
    has_logged_out = client_.Logout() == 0;
    if (has_logged_out) monitor_.LogPop(u"ids_log_pop3_logout", mailbox_.login, mailbox_.pop_server);
  } catch (...) {
    LogException("CMailConnection::Run()", " - Alternate address = " + mailbox_.alternate_address);
  }
  RememberFetched(has_logged_out);
  DebugLogF(kInDebugMode, "<<< Exiting CMailConnection::Run(): mailbox %s", mailbox_.Name());
  return result;
}

int CMailConnection::Login() {
  const int result = client_.Login(mailbox_.pop_server, mailbox_.login, mailbox_.password);
  if (client_.has_sent_plain_login() && !std::exchange(memory_.is_known_as_plain, true)) {
    monitor_.LogPop(u"ids_log_no_tls", mailbox_.login, mailbox_.pop_server);
  }
  if (result != 0) return Fail(result, "could not log in");
  DebugLogF(kInDebugMode, "==TRACE== Logged in to mailbox %s", mailbox_.Name());
  monitor_.LogPop(u"ids_log_pop3_logged_ok", mailbox_.login, mailbox_.pop_server);
  return 0;
}

int CMailConnection::FetchAll() {
  int count = 0;
  if (const int error = client_.GetMessageCount(&count)) {
    MakeLog(error);
    return error;
  }
  Trace("number of messages : " + std::to_string(count));
  if (count == 0) monitor_.LogPop(u"ids_log_no_mail", mailbox_.login, mailbox_.pop_server);
  if (const int error = count == 0 ? 0 : client_.GetUniqueIds(&ids_)) return Fail(error, "could not get the ids");
  const auto ids = std::views::values(ids_);
  memory_.fetched.DropReusedIds({ids.begin(), ids.end()});
  const auto start = std::chrono::steady_clock::now();
  const int left_out = std::exchange(memory_.lost_at, 0);
  if (memory_.first > count) memory_.first = 1;
  int result = 0, refusals = 0, taken = 0;
  for (int number = memory_.first; number <= count; ++number) {
    if (number == left_out) continue;
    const bool is_late = std::chrono::steady_clock::now() - start > kTimeOutsPerVisit * timeout_;
    if (is_late) monitor_.LogPop(u"ids_log_long_visit", mailbox_.login, mailbox_.pop_server);
    if (is_late || taken == memory_.most) {
      memory_.most = std::min(2 * memory_.most, VisitMemory::kAllMails);
      return EndBefore(number), result;
    }
    if (const int error = Fetch(number)) {
      result = error;
      const bool is_refused = error == POP3_E_SERVER_ERROR || error == POP3_E_BAD_RETR_REPLY;
      if (is_refused && ++refusals < kMostRefusals) continue;  // it holds up no other
      if (is_refused) return EndBefore(number + 1), error;
      if (error == POP3_E_STOPPED) return error;
      memory_.lost_at = number;
      if (taken > 0) memory_.most = taken;
      return error;
    }
    ++taken;
    if (sys::WaitFor(service_.stop, 0)) return POP3_E_STOPPED;
  }
  has_seen_all_ = memory_.first == 1 && left_out == 0 && refusals == 0;
  memory_.first = 1;
  memory_.most = VisitMemory::kAllMails;
  return result;
}

// What was deleted is gone from the count at the next visit.
void CMailConnection::EndBefore(int number) {
  memory_.first = number - deletions_;
}

void CMailConnection::RememberFetched(bool deletions_count) {
  if (deletions_count) deleted_.clear();
  deleted_.insert(deleted_.end(), undeletable_.begin(), undeletable_.end());
  memory_.fetched.EndVisit(deleted_, has_seen_all_);
}

// Empty when the server has no id that belongs to this mail for ever: figures alone may be its place, or be given anew
// once the mailbox was emptied. Any other id has to fit the mail's size.
std::string CMailConnection::IdOf(int number, ULONGLONG size) const {
  const auto id = ids_.find(number);
  if (id == ids_.end() || IsFigure(id->second)) return "";
  return text::Format("%s, %I64u bytes", id->second, size);
}

int CMailConnection::Fetch(int number) {
  static constexpr Route kToAdministrator = {&CMailConnection::SendToQLAdministrator,
                                             "error while downloading the message", "error while deleting the message"};
  static constexpr Route kToAlternate = {&CMailConnection::SendToAlternate, "error (2) while downloading the message",
                                         "error while deleting the message (3)"};
  static constexpr Route kByHeader = {&CMailConnection::SendMail, "error (2) while downloading the message",
                                      "error while deleting the message (4)"};
  ULONGLONG size = 0;
  if (const int error = client_.GetMessageSize(number, &size)) {
    return Fail(error, "error while getting the size of the message");
  }
  if (const std::string id = IdOf(number, size); !id.empty() && memory_.fetched.Take(id)) {
    monitor_.LogPop(u"ids_log_known_mail");
    const int error = DeleteFetched(number, id);
    return error ? Fail(error, "error while deleting a known message") : 0;
  }
  const CDownConf& configuration = service_.configuration;
  if (size <= ULONGLONG(configuration.max_size) * kKilobyte) {
    Trace("mail size ok => download mail");
    Trace(mailbox_.send_to_alternate ? "send to alternate address" : "should send to 'To:' field");
    return Download(number, size, mailbox_.send_to_alternate ? kToAlternate : kByHeader);
  }
  Trace("mail size exceeds maximum limit");
  monitor_.LogPop(u"ids_log_pop_mail_larger", configuration.max_size, mailbox_.login, mailbox_.pop_server);
  if (!configuration.inform_if_larger) return DeleteUnread(number);
  if (size > kLargestOversizedMail) {
    DebugLogF(kAlways, "CMailConnection::Run() - a message is too large and stays on the server: mailbox %s",
              mailbox_.Name());
    monitor_.LogPop(u"ids_log_too_large");
    return 0;
  }
  Trace("size greater the allowed => inform postmaster");
  return Download(number, size, kToAdministrator);
}

int CMailConnection::DeleteUnread(int number) {
  Trace("size greater the allowed => delete mail");
  if (const int error = client_.DeleteMessage(number)) return Fail(error, "error (2) while deleting the message");
  ++deletions_;
  monitor_.LogPop(u"ids_log_pop_deleted");
  return 0;
}

// A mail that cannot be submitted stays on the server, and holds up no other.
int CMailConnection::Download(int number, ULONGLONG size, const Route& route) {
  monitor_.LogPop(u"ids_log_downloading", mailbox_.login, mailbox_.pop_server, size);
  const std::string own_id = IdOf(number, size);
  const std::string place = own_id.empty() ? text::Format("%d, %I64u bytes", number, size) : own_id;
  const std::string input = mailbox_.Name() + " " + place;
  if (sys::RiskyWork::IsHopeless(kFetching, input)) {
    DebugLogF(kAlways,
              "CMailConnection::Download() - a message ends the program that reads it, and stays on the "
              "server: mailbox %s, message %s",
              mailbox_.Name(), place);
    return 0;
  }
  COrvelMessage message;
  if (const int error = client_.GetMessage(number, MostBytesFor(size), &message))
    return Fail(error, route.not_downloaded);
  const sys::RiskyWork reading(kFetching, input);
  log_.LogMessageStart(message);
  // A server without ids is rare. There a mail is known by its text, though some servers change fields of it.
  const std::string id = own_id.empty() ? "text " + std::to_string(message.hash()) : own_id;
  const auto told_id = ids_.find(number);
  const bool has_told_id = told_id != ids_.end();
  const std::string text_with_id = has_told_id ? told_id->second + " " + std::to_string(message.hash()) : "";
  const bool is_fetched = memory_.fetched.Take(id) || (has_told_id && memory_.fetched.Take(told_id->second)) ||
                          memory_.texts_with_ids.contains(text_with_id);
  const bool is_safe = is_fetched || Submit(route, &message);
  if (is_safe && !is_fetched) memory_.fetched.Add(id);
  if (memory_.texts_with_ids.size() == kMostRemembered) memory_.texts_with_ids.clear();
  if (is_safe && has_told_id) memory_.texts_with_ids.insert(text_with_id);
  const bool is_known = is_safe && message.recipients().empty();
  monitor_.LogPop(is_known ? u"ids_log_known_mail" : is_safe ? u"ids_put2pickup" : u"ids_notput2pickup");
  if (const int error = is_safe ? DeleteFetched(number, id) : 0) return Fail(error, route.not_deleted);
  log_.LogMessageEnd(message);
  return 0;
}

int CMailConnection::DeleteFetched(int number, const std::string& id) {
  bool is_refused = false;
  const int error = client_.DeleteMessage(number, &is_refused);
  (is_refused ? undeletable_ : deleted_).push_back(id);
  deletions_ += error == 0 && !is_refused;
  return error;
}

bool CMailConnection::Submit(const Route& route, COrvelMessage* message) {
  try {
    message->TagMessage();
    message->FindSender();
    (this->*route.address)(message);
  } catch (...) {
    LogException("CMailConnection::SendMail");
    return false;
  }
  if (message->recipients().empty()) {
    DebugLogF(kAlways, "CMailConnection::Run() - a message has no recipient and stays on the server: mailbox %s",
              mailbox_.Name());
    monitor_.LogPop(u"ids_log_no_recipient", mailbox_.login, mailbox_.pop_server);
    return false;
  }
  CopiesOfMail copies;
  const std::string id = route.address == &CMailConnection::SendMail ? CompareWithCopies(message, &copies) : "";
  if (!message->recipients().empty() && !service_.smtp.Put2PickupDir(*message, mailbox_.substitute_sender))
    return false;
  if (id.empty()) return true;
  if (memory_.copies.size() == kMostRemembered) memory_.copies.clear();
  memory_.copies[id] = std::move(copies);
  return true;
}

// A provider names the recipient of each copy, or always the mailbox. Where copies of a mail name different ones, all
// these are its recipients, and nobody needs two of them. One that names the same again is another mail. `copies` are
// to be remembered by the id that it answers, if any, once the mail is handed over.
std::string CMailConnection::CompareWithCopies(COrvelMessage* message, CopiesOfMail* copies) const {
  const std::vector<text::Address> addresses = FindNamedByProvider(message->header(), local_.domains).addresses;
  const std::string id = addresses.empty() ? "" : message->IdOfCopies();
  if (id.empty()) return id;
  const std::set<text::Address> named(addresses.begin(), addresses.end());
  const auto earlier = memory_.copies.find(id);
  if (earlier != memory_.copies.end() && !std::ranges::includes(earlier->second.named, named))
    *copies = earlier->second;
  copies->named.insert(named.begin(), named.end());
  if (copies->named.size() > named.size()) {
    for (const text::Address& address : copies->named) message->AddRecipient(address);
  }
  message->LeaveOut(copies->reached);
  copies->reached.insert(message->recipients().begin(), message->recipients().end());
  return id;
}

void CMailConnection::SendMail(COrvelMessage* message) {
  AddHeaderRecipients(message);
  if (message->recipients().size() > kMostRecipients) {
    monitor_.LogPop(u"ids_log_too_many_recipients");
    message->ClearRecipients();
    return SendToAlternate(message);
  }
  if (!message->recipients().empty()) return;
  monitor_.LogPop(u"ids_log_none_indomain");
  Trace("none of header addresses or for clause addresses are in local domains list => send to alernate address");
  message->AddRecipient(text::Address(mailbox_.alternate_address));
}

void CMailConnection::AddHeaderRecipients(COrvelMessage* message) {
  const COrvelMsgHeader& header = message->header();
  const NamedByProvider named = FindNamedByProvider(header, local_.domains);
  AddLocalRecipients(header.GetFieldValue("to"), message);
  AddLocalRecipients(header.GetFieldValue("cc"), message);
  const bool has_listed_ones = !message->recipients().empty();  // beside whom somebody may have got a Bcc
  if (named.are_recipients || has_listed_ones) AddOthersThanMailbox(named.addresses, message);
  if (!message->recipients().empty()) return;

  Trace("none of header addresses are in local domains list");
  const std::vector<std::string> clauses = header.GetForClauseList();
  Trace("number of for clauses: " + std::to_string(clauses.size()));
  for (const std::string& clause : clauses) {
    AddOthersThanMailbox(CVirtualSMTP::LocalAddressesIn(clause, local_.domains), message);
  }
  for (const text::Address& address : message->recipients()) {
    DebugLogF(kInDebugMode,
              "CMailConnection::SendMail() - email address from 'for' clause added to recipients list: %S",
              address.text());
  }
  if (!message->recipients().empty()) return monitor_.LogPop(u"ids_log_forclause");
  AddOthersThanMailbox(named.addresses, message);
}

// The provider gives all mail there that name, whomever it is for; here perhaps nobody has it.
void CMailConnection::AddOthersThanMailbox(const std::vector<text::Address>& named, COrvelMessage* message) const {
  for (const text::Address& address : named) {
    if (message->recipients().size() > kMostRecipients) return;
    if (!IsNameOfMailbox(address, mailbox_.login)) message->AddRecipient(address);
  }
}

void CMailConnection::SendToAlternate(COrvelMessage* message) {
  message->AddRecipient(text::Address(mailbox_.alternate_address));
  if (!message->recipients().empty()) monitor_.LogPop(u"ids_log_pop_to_alternate");
}

void CMailConnection::SendToQLAdministrator(COrvelMessage* message) {
  if (local_.administrator.empty()) return SendToAlternate(message);
  message->AddRecipient(text::Address(local_.administrator));
  monitor_.LogPop(u"ids_log_sent_to_postmaster");
}

void CMailConnection::AddLocalRecipients(std::string_view list, COrvelMessage* message) const {
  for (const text::Address& address : CVirtualSMTP::LocalAddressesIn(list, local_.domains)) {
    if (message->recipients().size() > kMostRecipients) return;
    message->AddRecipient(address);
  }
}

void CMailConnection::MakeLog(int code) const {
  const std::string& server = mailbox_.pop_server;
  switch (code) {
    case POP3_E_HOST_NOT_FOUND:
      return monitor_.LogPop(u"ids_log_host_not_found", server);
    case POP3_E_CONNECTION_REFUSED:
      return monitor_.LogPop(u"ids_log_connection_refused", server);
    case POP3_E_AUTHENTICATION:
    case POP3_E_SOCKET:
      return monitor_.LogPop(u"ids_log_pop_authentification", server, mailbox_.login);
    case POP3_E_TIMEOUT:
      return monitor_.LogPop(u"ids_log_timeout", mailbox_.login, server);
    case POP3_E_SERVER_ERROR:
    case POP3_E_BAD_RETR_REPLY:
      return monitor_.LogPop(u"ids_log_refused", server, mailbox_.login);
    case POP3_E_TLS:
      return monitor_.LogPop(u"ids_log_tls_failed", server, client_.tls_failure());
  }
}

int CMailConnection::Fail(int code, const char* what) const {
  MakeLog(code);
  if (code != POP3_E_STOPPED) DebugLogF(kInDebugMode, "CMailConnection::Run() - %s: mailbox %s", what, mailbox_.Name());
  return code;
}

void CMailConnection::Trace(std::string_view what) const {
  DebugLogF(kInDebugMode, "==TRACE== Mailbox %s@%s; %s", mailbox_.login, mailbox_.pop_server, what);
}

}  // namespace pullsvc

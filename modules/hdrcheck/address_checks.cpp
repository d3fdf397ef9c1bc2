// The tests of addresses and of the subject.
#include <map>
#include <set>

#include "modules/hdrcheck/checks.h"
#include "mta/mail_parts.h"
#include "mta/properties.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/system/machine.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace hdrcheck {
namespace {

// "<ann@example.com >" is allowed, yet no mail program writes so. "< ann@example.com >" some do.
bool HasLoneBlank(std::u16string_view from) {
  return from.ends_with(u" >") && !from.substr(from.rfind(u'<') + 1).starts_with(u' ');
}

// Like the other tests here, it returns true when the mail fails it. A sender that was read from
// the field still counts as not valid if the field is written with a lone blank.
bool RunEmptyFromCheck(const IJobInfo& job) {
  const CheckedMessage& message = job.engine.message();
  const bool is_valid = !message.sender.empty() && !HasLoneBlank(message.from);
  job.Info(u"[ID:%2.2d] Number of MIME Senders: %d", 1);  // of several From fields the first counts
  job.Info(is_valid ? u"[ID:%2.2d] Valid MIME Sender found" : u"[ID:%2.2d] No valid MIME Sender found");
  return !is_valid;
}

// Programs name an account of their machine, and whose it is: "root (Cron Daemon)" or "Cron Daemon <root>".
bool IsAccount(std::u16string_view from) {
  // The comment form is tried first: "root (Cron Daemon)" is cut to "root", and "Cron Daemon
  // <root>" goes through the second branch to the same word. A text with neither form names no
  // account.
  if (const size_t comment = from.find(u" ("); comment != from.npos) {
    from = from.substr(0, comment);
  } else if (from.ends_with(u'>')) {
    from = from.substr(from.rfind(u'<') + 1);
    from.remove_suffix(1);
  } else {
    return false;
  }
  return !from.empty() && from.find_first_of(u" \"<>@,;") == from.npos;
}

// Old mail servers send their reports from nobody, also in the From field.
bool HasSender(const IJobInfo& job) {
  framework::CMessageWrapper& message = job.engine.context().message();
  // With an address in the From field the tests that use this run. What follows concerns mails
  // without one.
  if (!message.MimeFrom()->empty()) return true;
  const text::Address* const in_envelope = message.SmtpSender();
  // A null pointer means that the envelope's sender is not known, which is not the same as an
  // empty sender: with null the test still runs, unless the field names an account.
  return (!in_envelope || !in_envelope->empty()) &&
         !IsAccount(FirstAddressText(job.engine.message().mail.get(), "From"));
}

// Goes through the address once, with `has_at` choosing the set of allowed characters. The "@" is
// in the set for the local part but not in that for the domain, so a second "@" is refused as an
// invalid character.
bool RunMalformedAddressCheck(const IJobInfo& job) {
  constexpr std::u16string_view kLocal = u"abcdefghijklmnopqrstuvwxyz1234567890.!#$%&'*+-/=?^_`{|}~@";
  constexpr std::u16string_view kDomain = u"abcdefghijklmnopqrstuvwxyz1234567890.-_[]:";  // also [192.0.2.1]
  constexpr int kMostDots = 15;
  const std::u16string& sender = job.engine.message().sender.text();
  job.Info(u"[ID:%2.2d] Checking for malformed email format: %s", sender);

  int dots = 0;
  bool follows_dot = false, has_at = false, is_invalid = false;
  // Notes the fault but does not end the loop, so an address with several misplaced dots gets a
  // line in the log for each. The callers that cannot go on sensibly break by themselves.
  const auto refuse = [&](const char16_t* reason, auto... values) {
    job.Info(reason, values...);
    is_invalid = true;
  };
  // Without a quote, npos + 1 wraps to 0 and the whole address is read. In "\"a b\"@example.com"
  // the loop starts at the "@", so the blank is not refused.
  const size_t behind_quotes = sender.rfind(u'"') + 1;  // a quoted local part may hold anything
  for (size_t i = behind_quotes; i < sender.size(); ++i) {
    if (job.IsDecided()) return false;
    // The sets hold small letters, so capitals have to be lowered before the search.
    const char16_t c = text::ToLowerAscii(sender[i]);
    const bool is_ascii = c < 0x80;  // of the other characters an address has only letters and digits
    if (is_ascii && (has_at ? kDomain : kLocal).find(c) == std::u16string_view::npos) {
      refuse(u"[ID:%2.2d] Invalid character found in email address: %c", c);
      break;
    }
    if (c == u'.') {
      ++dots;
      // `i` counts from the start of the address, so a dot right behind a quoted part is not taken
      // for the first character.
      if (i == 0) refuse(u"[ID:%2.2d] Dot '.' cannot be first character of email address");
      if (follows_dot) refuse(u"[ID:%2.2d] Two consecutive dots '.' not allowed in email address");
    }
    if (c == u'@') {
      has_at = true;
      if (follows_dot) refuse(u"[ID:%2.2d] Dot '.' cannot be last character before '@' sign");
    }
    follows_dot = c == u'.';
    // Fifteen dots pass; the sixteenth ends the loop.
    if (dots > kMostDots) {
      refuse(u"[ID:%2.2d] Excessive amounts of dots '.' found in email address");
      break;
    }
  }
  if (job.IsDecided()) return false;
  // After a refusal the loop may have stopped before it reached the "@", so its absence is
  // reported just for addresses without another fault.
  if (!has_at && !is_invalid) refuse(u"[ID:%2.2d] No '@' found in email address");
  const bool is_valid = has_at && !is_invalid;
  job.Info(is_valid ? u"[ID:%2.2d] %s is a valid email address" : u"[ID:%2.2d] %s is an invalid email address", sender);
  return !is_valid;
}

// Counts in the local part alone; digits in the domain do not matter. With a limit of 4, "ann1234"
// passes and "ann12345" is caught.
bool RunDigitsCheck(const IJobInfo& job) {
  const text::Address& sender = job.engine.message().sender;
  job.Info(u"[ID:%2.2d] Checking email for numeric characters: %s", sender.text());
  const std::u16string_view local = sender.local();
  const size_t digits = size_t(std::count_if(local.begin(), local.end(), text::IsDigit<char16_t>));
  job.Info(u"[ID:%2.2d] Digits found in email address: %d", digits);
  return digits > job.setting.limit;
}

// Counts the recipients of the envelope, not those in the To field. If the list cannot be read,
// the mail is not held against the sender.
bool RunRecipientCountCheck(const IJobInfo& job) {
  const DWORD most = job.setting.limit;
  job.Info(u"[ID:%2.2d] Checking for maximum number of recipients: %d", most);
  com::Variant list;
  HRESULT result = job.engine.message().bag->Read(ORVEL_MTASMTP_RecipientList, &list, nullptr);
  // `parray` may be read from a variant that holds an array and from no other, so another type is
  // treated as a failed read.
  if (SUCCEEDED(result) && !(list.vt & VT_ARRAY)) result = DISP_E_TYPEMISMATCH;
  if (FAILED(result)) {
    job.Error(u"[ID:%2.2d] Failed to read recipient list [%#X]", result);
    return false;
  }
  // The upper bound is the last index, not the count: four recipients in an array from 0 give 3,
  // and 3 + 1 is compared. The start value of -1 makes a failed call count as no recipients, which
  // exceeds no limit.
  LONG last = -1;
  result = SafeArrayGetUBound(list.parray, 1, &last);
  if (FAILED(result)) job.Error(u"[ID:%2.2d] Failed to get SafeArray upper bound [%#X]", result);
  job.Info(u"[ID:%2.2d] Recipients in this email: %d", last + 1);
  return DWORD(last + 1) > most;
}

// Mail that this machine's POP3 service fetched for its users was addressed before. It came without a client; whoever
// is one can write that field himself.
bool IsAddressedHere(const IJobInfo& job) {
  com::Variant client;
  const HRESULT result =
      job.engine.message().bag->Read(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &client, nullptr);
  if (SUCCEEDED(result) && !client.Text().empty()) return true;
  const auto fetched_by = FirstHeader(job.engine.message().mail.get(), "X-ORVEL-FETCHWELL");
  // False when the field names this very computer, in capitals or not. A mail without the field,
  // or with another machine's name in it, is tested as usual.
  return !fetched_by || !text::EqualNoCase(*fetched_by, sys::ComputerName());
}

// Looks in one direction: an own address in the mail that the envelope lacks is a hit, while one
// in the envelope that the mail lacks, as with a blind copy, is not.
bool RunMatchingToCheck(const IJobInfo& job) {
  const std::vector<text::Address>& in_envelope = job.engine.context().message().SmtpRecipients();
  const std::vector<text::Address>& in_mail = job.engine.message().recipients;
  job.Info(u"[ID:%2.2d] Checking [%d] SMTP and [%d] MIME recipients ", in_envelope.size(), in_mail.size());
  // With either list empty there is nothing to compare, and that counts as a hit by itself.
  if (in_envelope.empty() || in_mail.empty()) {
    job.Info(u"[ID:%2.2d] Neither SMTP [%d] nor MIME [%d] can have zero recipients ", in_envelope.size(),
             in_mail.size());
    return true;
  }
  const std::set<text::Address> receivers(in_envelope.begin(), in_envelope.end());
  for (const text::Address& address : in_mail) {
    if (job.IsDecided()) return false;
    // Recipients in other domains are passed over, since their copies may travel by another way.
    // If the mail names ann and bob of an own domain and carol of a foreign one, and the envelope
    // has ann, then bob is the hit.
    if (!job.engine.settings().local_domains.Has(address.domain()) || receivers.contains(address)) continue;
    job.Info(u"[ID:%2.2d] Email address [%s] found in MIME but not in SMTP TO", address.text());
    return true;
  }
  return false;
}

// Whether some recipient is one of those who may stand in a subject.
bool IsExcluded(const IJobInfo& job) {
  constexpr char16_t kQuery[] = u"SELECT mime_email FROM antispam2_recinsubjex";
  try {
    std::set<text::Address> excluded;
    for (const auto rows = job.engine.context().db_config().GetConnection()->Execute(kQuery); !rows->Eof();
         rows->MoveNext())
      excluded.emplace(rows->Field(u"mime_email").Text());
    for (const text::Address& address : job.engine.message().recipients) {
      if (!excluded.contains(address)) continue;
      job.Info(u"[ID:%2.2d] Recipient [%s] excluded - skipping check", address.text());
      return true;
    }
  } catch (const _com_error& error) {
    // A failing query excludes nobody: the error and the statement are logged, and the caller goes
    // on to report its hit.
    LogError(job.engine.context(), u"Error while checking recipient exclusion list: %s [%#X]", error.ErrorMessage(),
             error.Error());
    LogError(job.engine.context(), u"SQL Query: %s", kQuery);
  }
  return false;
}

// The own user whose name stands in the subject, or null: a mailing list elsewhere puts its name there. Names of one
// length are sought all at once, so that a long list of recipients does not hold up the mail.
const text::Address* FindNamedRecipient(const CheckedMessage& message, const LocalDomains& own_domains) {
  constexpr size_t kLongestName = 64;  // that a mailbox can have
  constexpr size_t kSeen = 1000;       // of a subject
  // Kept in a variable of its own because `subject` is a view into it. Names are lowered in the
  // same way below, so capitals make no difference.
  const std::u16string lower = text::ToLower(message.subject.substr(0, kSeen));
  const std::u16string_view subject = lower;
  std::map<size_t, std::map<std::u16string, const text::Address*>> by_length;
  for (const text::Address& address : message.recipients) {
    const std::u16string name = text::ToLower(address.local());
    // Recipients with the same name share an entry, and the first one stays. The pointers lead
    // into `message.recipients`, and so does the result, which is valid as long as that list is
    // unchanged.
    if (own_domains.Has(address)) by_length[name.size()].emplace(name, &address);
  }
  // The map is ordered, so shorter names are tried first. The subject is walked once for a length,
  // however many names have it.
  for (const auto& [length, owners] : by_length) {
    // An empty name would be found at the start of any subject.
    if (length == 0 || length > kLongestName) continue;
    // For "ann" and "bob" in "hi bob" the pieces "hi ", "i b", " bo" and "bob" are looked up, and
    // the last one is found. Adding on the left side keeps the unsigned sizes from wrapping when
    // the name is longer than the subject.
    for (size_t at = 0; at + length <= subject.size(); ++at) {
      const auto owner = owners.find(std::u16string(subject.substr(at, length)));
      if (owner != owners.end()) return owner->second;
    }
  }
  return nullptr;
}

// The database is asked last: few mails come that far.
bool RunRecipientInSubjectCheck(const IJobInfo& job) {
  const CheckedMessage& message = job.engine.message();
  const text::Address* const address = FindNamedRecipient(message, job.engine.settings().local_domains);
  if (!address || IsExcluded(job)) return false;
  job.Info(u"[ID:%2.2d] Local part of recipient [%s] found in subject [%s]", address->text(), message.subject);
  return true;
}

// The flags name the parts of the message that a test reads: the one for names in the subject has
// both recipients and subject, and the count of recipients has none because it reads the property
// bag. Where a function stands at the end, it tells whether the test suits the mail.
constexpr Check kChecks[] = {
    {2, u"Rcpt Count", 20003, u"ids_checkrecipientcount", u"checkrecipcount", kNothing, kHere, RunRecipientCountCheck},
    {1, u"Empty FROM", 20007, u"ids_checkmimefromfield", u"checkemptyfrom", kSender, kHere, RunEmptyFromCheck,
     HasSender},
    {4, u"Malformed Email", 20001, u"ids_checkemailformat", u"checkemailformat", kSender, kHere,
     RunMalformedAddressCheck, HasSender},
    {5, u"Digits in Email", 20004, u"ids_checknumericaddress", u"enable_numaddr", kSender, kHere, RunDigitsCheck},
    {3, u"Matching TO", 20002, u"ids_checktomatch", u"checkvalidto", kRecipients, kHere, RunMatchingToCheck,
     IsAddressedHere},
    {9, u"Rcpt in Subject", 20008, u"ids_checklocalpartinsubject", u"enable_recipientinsubject", kRecipients | kSubject,
     kHere, RunRecipientInSubjectCheck},
};

}  // namespace

// With constinit a span that needed work at start-up would not compile, so code that runs before
// main can already read the table.
constinit const std::span<const Check> kAddressChecks = kChecks;

}  // namespace hdrcheck

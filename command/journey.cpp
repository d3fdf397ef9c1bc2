/*
 * Sends a mail through filter events and tells in plain sentences what would become of it. The
 * constructor sorts out the recipients, and each Pass fires one event, compares the mail before
 * and after, and joins the scan's mark with the engine's own words from the log. Pass also keeps
 * what SayWhereItEnds and Recipients need later: the lists, whether the robot took the mail, and
 * whether nothing was found. The pass for submission must therefore come before them.
 */
#include "command/journey.h"

#include <filesystem>

#include "command/engine_verdict.h"
#include "command/mail_origin.h"
#include "command/output.h"
#include "command/robot_mail.h"
#include "command/scan_mark.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/join.h"
#include "scanhost/scanhost.h"
#include "sinks/sinks.h"

namespace {

constexpr DWORD kTrusted = 0xFFFFFFFF;

template <class... T>
void Say(std::string_view format, const T&... values) {
  ::Say(text::Format(format, values...));
}

std::string UniqueIdOf(smtp::Mail* mail) {
  DWORD id = 0;
  char16_t text[64] = {};
  // The call gives the first number of the range, under which the mail keeps its id as text.
  com::Check(mail->AllocPropIDRange(UniqueEmailIdRange, 1, &id));
  mail->GetStringW(id, std::size(text), text);
  return text::ToUtf8(text);
}

// What an event can change of a mail.
struct Looks {
  explicit Looks(smtp::Mail* mail) : subject(SubjectOf(mail->ContentPath())), level(mail->SpamLevel()) {}

  std::u16string subject;
  DWORD level;
};

// A sentence for each change, with a blank in front.
std::string DescribeChanges(const Looks& before, const Looks& after, DWORD scan_flags) {
  std::string changes;
  if (after.subject != before.subject) {
    changes = text::Format(" The subject would be changed to \"%S\".", after.subject);
  } else if (scan_flags & kScanModified) {
    changes = " The mail would be changed.";
  }
  if (after.level == before.level) return changes;
  return changes + (after.level == kTrusted ? " It counts as trusted." : text::Format(" Spam level %lu.", after.level));
}

}  // namespace

Journey::Journey(com::Ptr<smtp::Mail> mail, smtp::IsLocal is_local, const smtp::IsForHandler& is_robot)
    : mail_(std::move(mail)), is_local_(std::move(is_local)) {
  std::vector<std::string> recipients;
  for (smtp::Recipient& recipient : mail_->record().recipients) {
    recipients.push_back(recipient.Address());
    // A local address stays an ordinary recipient even when the robot's test matches it.
    recipient.is_for_handler = is_robot(recipients.back()) && !is_local_(recipients.back());
  }
  Say("From %s to %s, connected from %s", mail_->Sender(), text::Join(recipients, ", "),
      mail_->record().properties.Text(smtp::kConnectionAddress));
}

// Returns true only when the engine did scan the mail. On an early return the lists, the command
// flag and the finding keep their values from before.
bool Journey::Pass(EngineId source, std::string_view moment, const std::function<void(smtp::Mail*)>& fire) {
  // The looks are copied before the event, for firing it changes this same mail.
  const Looks before(mail_.get());
  // An old mark must go first, or a filter that does not run now would seem to have scanned.
  ForgetScan(mail_.get());
  fire(mail_.get());
  const std::optional<ScanMark> scan = ReadScanMark(mail_.get(), source);
  if (!scan) {
    Say("%s: not scanned, for there was nothing to scan.", moment);
    return false;
  }
  const std::optional<EngineVerdict> verdict = FindVerdict(source, UniqueIdOf(mail_.get()));
  if (FAILED(scan->result)) {
    // The engine's own words are preferred, and the result code is explained only when the log has
    // no line.
    Say("%s: not scanned, for %s.", moment, verdict ? verdict->text : WhyNotScanned(source, scan->result));
    return false;
  }
  if (source == kSourceSubmission) lists_ = ListsOf(mail_.get());
  if (source == kSourceSubmission) is_command_ = NoteWhetherRobotTook(mail_.get(), *scan);
  const std::string changes = DescribeChanges(before, Looks(mail_.get()), scan->flags);
  // Each scanned pass sets this anew, so SayWhereItEnds judges by the last one.
  has_found_nothing_ = verdict && verdict->has_found_nothing && scan->deeds.empty();
  // The engine's words are about the last filter. Without them, or when an earlier one has acted, there are its deeds.
  const bool has_deeds = std::ranges::any_of(scan->deeds, [](const Deed& deed) { return deed.actions != kNotJudged; });
  const std::string_view outcome =
      changes.empty() && !has_deeds && !mail_->IsRemoved() ? "nothing found" : "a filter has acted";
  // When the engine reports nothing but a filter did act, its words are dropped for "a filter has
  // acted".
  const bool is_contradicted = verdict && verdict->has_found_nothing && has_deeds;
  Say("%s: %s.%s", moment, verdict && !is_contradicted ? verdict->text : outcome, changes);
  if (!scan->sent_by.empty()) Say("  It would be judged as sent by %s.", scan->sent_by);
  for (const Deed& deed : scan->deeds) {
    if (deed.actions == kOnlyObjected) {
      Say(deed.reason.empty() ? "  %S objects too." : "  %S objects too (%S).", deed.filter, deed.reason);
    } else if (deed.actions == kNotJudged) {
      Say("  It could not be judged by %S (%S).", deed.filter, deed.reason);
    } else {
      Say("  It would be %s.", Describe(deed, source));
    }
  }
  return true;
}

std::vector<std::string> Journey::Recipients(bool are_local) const {
  const std::string lists = ", " + lists_ + ", ";
  std::vector<std::string> addresses;
  for (const smtp::Recipient& recipient : mail_->record().recipients) {
    if (lists.find(", " + recipient.Address() + ", ") != lists.npos) continue;
    // Recipients for the robot are in neither the local nor the other group, so they do not count
    // as leaving the server.
    if (!recipient.is_for_handler && is_local_(recipient.Address()) == are_local)
      addresses.push_back(recipient.Address());
  }
  return addresses;
}

bool Journey::LeavesThisServer() const {
  return !mail_->IsRemoved() && !Recipients(false).empty();
}

void Journey::SayWhereItEnds(const smtp::ServiceSettings& settings) const {
  if (is_command_) Say("The robot would take it as a command.");
  if (mail_->IsRemoved()) {
    if (is_command_) return;
    // A mail that is gone although the last scan found nothing was taken by a filter for its own
    // purpose, not blocked.
    return Say(has_found_nothing_ ? "A filter would take it over." : "It would not be delivered.");
  }
  if (!lists_.empty()) Say("It would be handed to the list server for %s.", lists_);
  if (!is_command_ && std::ranges::any_of(mail_->record().recipients, &smtp::Recipient::is_for_handler)) {
    Say("The robot would not take it as a command, and its sender would be told so.");
  }
  const std::string here = text::Join(Recipients(true), ", "), elsewhere = text::Join(Recipients(false), ", ");
  // Without a mail server set, local mail goes straight into folders, so junk is named by its
  // folder; otherwise it is handed on with a mark.
  if (!here.empty() && settings.mail_server.empty()) {
    Say("It would be delivered to %s%s.", here, mail_->IsJunk() ? ", folder Junk" : "");
  } else if (!here.empty()) {
    Say("It would be delivered to %s by %s%s.", here, smtp::WithoutAccount(settings.mail_server),
        mail_->IsJunk() ? ", marked as junk" : "");
  }
  if (elsewhere.empty()) return;
  // Mail for other places needs a next hop, and without one the sentence says that it stays.
  if (settings.next_hop.empty()) return Say("It would not be sent to %s: no next hop is set.", elsewhere);
  Say("It would be sent to %s by %s.", elsewhere, smtp::WithoutAccount(settings.next_hop));
}

void Journey::SaveAs(const std::string& file) const {
  // A removed mail is not copied, and a file of that name from before stays as it is.
  if (mail_->IsRemoved()) return Say("%s was not written.", file);
  std::error_code error;
  std::filesystem::copy_file(mail_->ContentPath(), file, std::filesystem::copy_options::overwrite_existing, error);
  if (error) throw std::runtime_error(file + " cannot be written: " + error.message());
}

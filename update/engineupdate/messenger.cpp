/*
 * Decides which outcomes of an update deserve a mail and sends it to the administrator. Tell is
 * the way in: IsDue filters and counts, then subject and body are loaded from the string table and
 * handed to the notifier. Missing texts or a missing pickup make the construction fail, while
 * later trouble with loading or sending goes to the failure log and the update carries on. The
 * failure count lasts as long as the object, and the threshold can be read again at any time.
 */
#include "update/engineupdate/messenger.h"

#include "modules/framework/exception.h"
#include "modules/framework/reg_config.h"
#include "platform/com/described.h"
#include "platform/net/own_addresses.h"
#include "platform/system/machine.h"
#include "update/engineupdate/failure_log.h"

namespace engineupdate {
namespace {

constexpr char16_t kStringTable[] = u"m_engupd";
constexpr LONG kUsualThreshold = 3;

// Modes below 3 get kOldOptions, which lacks the ticket and replay settings; 3 and above get
// kOptions.
constexpr LONG kFirstModeWithTickets = 3;
constexpr update::SubmissionOption kOldOptions[] = {{PSM_PROP_OPERATIONS_USE_SIMPLE_PICKUP_DIR, 0},
                                                    {PSM_PROP_STREAMS_STREAM_TYPE, 0}};
constexpr update::SubmissionOption kOptions[] = {{PSM_PROP_OPERATIONS_USE_REPLAY_PICKUP_DIR, 0},
                                                 {PSM_PROP_OPERATIONS_USE_SIMPLE_PICKUP_DIR, 1},
                                                 {PSM_PROP_OPERATIONS_ADD_TICKET, 0},
                                                 {PSM_PROP_STREAMS_STREAM_TYPE, 0}};

// What the names of a mail's two texts end in.
std::u16string KindOf(Outcome outcome) {
  // kNothingToTell would fall through to "failed_download" here, but IsDue has turned it away
  // before.
  return outcome == Outcome::kSuccess        ? u"success"
         : outcome == Outcome::kFailedUpdate ? u"failed_update"
                                             : u"failed_download";
}

update::Notifier CreatePickupSubmitter(const framework::CModuleLogger& log) {
  try {
    return update::Notifier(framework::OrvelRegConfig().base_path());
  } catch (const _com_error&) {
    log.WriteErrorF(u"Failed to initialize pickup");
    // Goes on to the caller, so there is no Messenger without a submitter.
    throw;
  }
}

// From the interfaces: the name servers may be the very thing that fails.
std::string LocalAddress() {
  const std::vector<std::string> addresses = net::OwnAddresses();
  return addresses.empty() ? "n/a" : addresses.front();
}

}  // namespace

// The submitter logs through log_, which is declared before notifier_ and therefore initialized
// first.
Messenger::Messenger(framework::CModuleObject& module, const framework::OrvelQlDbConfig& database)
    : module_(module),
      log_(module.logger()),
      database_(database),
      notifier_(CreatePickupSubmitter(log_)),
      threshold_(kUsualThreshold) {
  // Loading one subject is a trial of the string table; the text itself is dropped.
  if (std::u16string any; !module_.LoadReportString(&any, kStringTable, u"ids_subject_success")) {
    throw framework::Exception(u"Failed to initialize ZOR system", u"Messenger");
  }
  ReadConsecutiveFailureCount();
}

void Messenger::ReadConsecutiveFailureCount() {
  constexpr char16_t kUnread[] = u"Failed to read ConsecutiveFailure Count from db, defaulting to 3 (%s)";
  const auto record = database_.Query(u"select consec_failures from au_settings");
  // Set first, so that an empty table (A) or an unreadable value (B) gives 3 and not the number
  // read last time.
  threshold_ = kUsualThreshold;
  if (record->Eof()) return log_.WriteWarningF(kUnread, u"A");
  try {
    // At least 1, as IsDue divides by it: a 0 in the table means a mail for each failure.
    threshold_ = std::max(record->Field(u"consec_failures").Value().Number(), 1);
    log_.WriteInfoF(u"Number of failures before notification: [%d]", threshold_);
  } catch (const _com_error&) {
    log_.WriteWarningF(kUnread, u"B");
  }
}

void Messenger::Tell(Outcome outcome, const scorvane::ProfileRow& profile) {
  // Comes first, so a failure counts even when its mail cannot be built or sent.
  if (!IsDue(outcome, profile)) return;
  const std::u16string subject_key = u"ids_subject_" + KindOf(outcome), body_key = u"ids_body_" + KindOf(outcome);
  std::u16string subject, body;
  if (!module_.LoadReportString(&subject, kStringTable, subject_key)) {
    return FailureLog().WriteErrorF(u"(ZOR) Failed to get '%s'", subject_key);
  }
  // The computer's name and address are passed along for the body to show which machine is
  // speaking.
  if (!module_.LoadReportString(&body, kStringTable, body_key, sys::ComputerName(), LocalAddress())) {
    return FailureLog().WriteErrorF(u"(ZOR)Failed to get '%s' string", body_key);
  }
  log_.WriteInfoF(u"Sending email notification to admin ...");
  try {
    SubmitNotificationMail(subject, body);
  } catch (const _com_error& error) {
    FailureLog().WriteErrorF(u"%s", com::ReasonOf(error));
    FailureLog().WriteErrorF(u"Sending of 'Failed download notification' did not succeed: 0x%x", error.Error());
  }
}

bool Messenger::IsDue(Outcome outcome, const scorvane::ProfileRow& profile) {
  if (outcome == Outcome::kSuccess) return profile.notify_on_success;
  if (outcome == Outcome::kNothingToTell || !profile.notify_on_fail) return false;
  // With a threshold of 3, failures 1 and 2 are skipped and the third gives 0 and is due. The
  // count is not reset when the threshold changes: after three failures and a new threshold of 2,
  // the fourth is due. Failures are not counted while mails about them are switched off.
  const ULONG beyond_last_mail = ++failures_ % threshold_;
  if (beyond_last_mail != 0) log_.WriteErrorF(u"Notification skipped [%d] ...", beyond_last_mail);
  return beyond_last_mail == 0;
}

void Messenger::SubmitNotificationMail(const std::u16string& subject, const std::u16string& body) const {
  using Options = std::span<const update::SubmissionOption>;
  com::Variant mode;
  // A failure here throws, and Tell logs it.
  com::Check(notifier_.submitter().GetProperty(PSM_PROP_PLATFORM_MODEXCH, mode.Out()));
  // The two arrays differ in length, so both become spans to give the choice one type.
  notifier_.Send(database_.admin_email(), subject, body,
                 mode.Number() < kFirstModeWithTickets ? Options(kOldOptions) : Options(kOptions));
}

}  // namespace engineupdate

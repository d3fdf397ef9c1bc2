/*
 * Turns the actions chosen for one message into engine flags and entries in an action bag, then
 * has the handler carry out the bag. CarryOut first runs SetUp, which narrows actions_ to those
 * that go together, and then Invoke, which adds to failed_ what the handler couldn't do. After a
 * failure, LeftAfterFailure prepares a smaller second round. The two masks are what the steps
 * share: done() is actions_ without failed_, and the CSV text and the details are built from it.
 * The original is marked for deletion only at the end, once its copies have been submitted.
 */
#include "mta/actions/execution.h"

#include "mta/actions/action_handler.h"
#include "mta/actions/action_names.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/mta.h"
#include "platform/text/escape.h"

namespace {

constexpr DWORD kJunkLevel = 9, kWelcomeLevel = 15;

// What gives the mail another place while its recipients might still get it. The quarantine is
// left out because SetUp treats it as a case of its own.
constexpr DWORD kMoves = kCopyingActions & ~DWORD(QLS_ACTION_MOVE_TO_QUARANTINE);
constexpr DWORD kMarks = QLS_ACTION_TAG_SUBJECT | QLS_ACTION_ADD_BLOCK_REPORT;

}  // namespace

// The order is one of precedence: deletion displaces the quarantine, which displaces delivery, and
// each narrows actions_ so that later steps find their bits gone. The CSV record follows the
// delivery because its text needs the name of the saved file.
void ActionExecution::SetUp() {
  log_.Trace(u"Setting up action to execute [%#X]", actions_);
  SetUpDelay();
  if (Begin(QLS_ACTION_DELETE)) {
    SetDeleteFlag();
    stop_ = true;
    actions_ &= QLS_ACTION_DELETE | QLS_ACTION_WRITE_CSV_RECORD;
  } else if (Begin(QLS_ACTION_MOVE_TO_QUARANTINE)) {
    SetUpQuarantine();
  } else {
    if (Begin(QLS_ACTION_WHITELISTED)) {
      SetSCLFlag(false);
      // The recipients get the mail, and nobody else does.
      actions_ &= ~kMoves;
    } else {
      SetUpDelivery();
    }
    SetUpMarks();
  }
  if (Begin(QLS_ACTION_WRITE_CSV_RECORD)) SetUpCsvRecord();
  if (Begin(QLS_ACTION_SEND_FAKE_NDR)) {
    bag_.DoSendFakeNdr(plan_.config.report_template,
                       com::Variant(channels_[QLCHAN_DOMAINS_LOCALDOMAINS]).Object<_Recordset>());
  }
}

// Whether the action is asked for; the log then tells that its preparation begins.
bool ActionExecution::Begin(QLS_ACTION action) {
  if (!(actions_ & action)) return false;
  log_.Trace(u"Setting up action: %s", NameOf(action));
  return true;
}

// Only a sender who still waits can be asked to come again. Other mail is delivered as it is.
void ActionExecution::SetUpDelay() {
  if (!(actions_ & QLS_ACTION_DELAY_TRANSMISSION)) return;
  // At another source the bit stays in actions_ without any flag; done() leaves it out there, so
  // no delay is recorded that didn't happen.
  if (context_->GetEngineId() == kSourceEndOfData && Begin(QLS_ACTION_DELAY_TRANSMISSION)) {
    engine_flags_ |= kEngineDelay;
  }
  actions_ &= ~(kMoves | kMarks | QLS_ACTION_SEND_FAKE_NDR);
  // Not final: SetUpDelivery sets stop_ again, and with delivery to the inbox chosen the chain
  // goes on.
  stop_ = true;
}

void ActionExecution::SetUpQuarantine() {
  stop_ = is_moved_ = true;
  actions_ &= QLS_ACTION_MOVE_TO_QUARANTINE | QLS_ACTION_WRITE_CSV_RECORD;
  if (SUCCEEDED(bag_.DoSendToQuarantine())) return;
  log_.Error(u"Error setting up action: %s", NameOf(QLS_ACTION_MOVE_TO_QUARANTINE));
  // Includes the CSV record, if chosen. As failed_ is set, CarryOut doesn't call the handler with
  // this bag, and LeftAfterFailure prepares the record anew.
  failed_ = actions_;
}

void ActionExecution::SetUpDelivery() {
  if (Begin(QLS_ACTION_SAVE_TO_FOLDER)) {
    saved_file_ = bag_.DoSaveToFolder(plan_.config.save_folder);
    MoveTo(QLS_ACTION_SAVE_TO_FOLDER, saved_file_);
  }
  if (Begin(QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER)) {
    bag_.DoMoveToExchangeFolder(plan_.config.mailbox_folder);
    MoveTo(QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER, plan_.config.mailbox_folder);
    // The global action has no bit of its own in the masks, so its failure is logged but doesn't
    // count as one of the folder action.
    if (FAILED(bag_.DoGlobalAction(plan_.global))) log_.Error(u"Error setting up Global Action");
  }
  if (Begin(QLS_ACTION_FORWARD_EMAIL)) {
    bag_.DoForwardEmail(plan_.config.forward_address);
    MoveTo(QLS_ACTION_FORWARD_EMAIL, plan_.config.forward_address);
  }
  // Has to follow the moves: each of them sets is_moved_, and SetSCLFlag takes that back so that
  // the mail reaches the junk folder. The other way round, a saved copy would get the original
  // deleted.
  if (Begin(QLS_ACTION_MOVE_TO_JUNK)) SetSCLFlag(true);
  stop_ = !Begin(QLS_ACTION_MOVE_TO_INBOX);
  if (!stop_) {
    engine_flags_ &= ~DWORD(kEngineDelete);
    is_moved_ = false;
  }
}

void ActionExecution::SetUpMarks() {
  if (Begin(QLS_ACTION_TAG_SUBJECT)) bag_.DoTagSubject(plan_.config);
  // Called for the log line alone. The bit in actions_ is all that the handler needs for it.
  Begin(QLS_ACTION_ADD_BLOCK_REPORT);
}

void ActionExecution::SetUpCsvRecord() {
  // A text given by the plan is used as it is; otherwise the list is built from done(), so a
  // second call after a failure no longer names what failed.
  std::u16string action = plan_.csv_action.empty() ? BuildActionText(done()) : plan_.csv_action;
  constexpr std::u16string_view kSavedFile = u"@1";
  const size_t at = action.find(kSavedFile);
  if (done() & QLS_ACTION_SAVE_TO_FOLDER && at != action.npos) {
    // A path with a quote, such as a"b, becomes a""b; a single one would end the field early.
    action.replace(at, kSavedFile.size(), text::Doubled(saved_file_, u"\""));  // within a quoted field
  }
  bag_.DoWriteCsvRecord(plan_.config.csv_file, action);
}

void ActionExecution::SetDeleteFlag() {
  // At the end of data the sender is still connected and can be refused; later the mail can only
  // be dropped.
  engine_flags_ |= context_->GetEngineId() == kSourceEndOfData ? kEngineReject : kEngineDelete;
}

// An earlier level isn't replaced: its bits stay. What was to be deleted or moved is delivered.
void ActionExecution::SetSCLFlag(bool is_junk) {
  // With an earlier level of 4, junk gives 4 | 9 = 13, while 15 covers any lower one.
  engine_flags_ |= (is_junk ? kJunkLevel : kWelcomeLevel) << kEngineSpamLevelShift | kEngineHasSpamLevel;
  engine_flags_ &= ~DWORD(kEngineDelete);
  is_moved_ = false;
}

void ActionExecution::MoveTo(QLS_ACTION action, const std::u16string& place) {
  is_moved_ = true;
  places_.emplace_back(action, place);
}

// Returns the result of the first round; that of the second shows only in failed_ and the flags.
// Deleting the original needs both a move and kSubmitted, so a failed round leaves it in place.
HRESULT ActionExecution::CarryOut(bool marks_for_archives) {
  SetUp();
  const HRESULT result = failed_ ? E_FAIL : Invoke(actions_, marks_for_archives);
  if (failed_) {
    if (const DWORD left = LeftAfterFailure()) Invoke(left, marks_for_archives);
  }
  if (is_moved_ && result == ACTIONSLIB::kSubmitted) engine_flags_ |= kEngineDelete;
  // The recipients get what should not have reached them like this, unless a later module prevents it.
  if (failed_ & ~DWORD(QLS_ACTION_WRITE_CSV_RECORD) && !(engine_flags_ & kEngineDelete)) stop_ = false;
  return result;
}

// What the middle layer hasn't tried, and the marks that the quarantine had made needless. Without any, the recipients
// would take for good mail what should have gone elsewhere.
DWORD ActionExecution::LeftAfterFailure() {
  DWORD left = failed_ & QLS_ACTION_WRITE_CSV_RECORD;
  if (failed_ & QLS_ACTION_MOVE_TO_QUARANTINE) left |= plan_.actions & kMarks;
  // Only if no mark was chosen does one get added, and with an empty tag it is the report, as
  // tagging would show nothing.
  if (failed_ & kCopyingActions && !(plan_.actions & kMarks) && context_->GetEngineId() == kSourceSubmission) {
    left |= plan_.config.tag.empty() ? QLS_ACTION_ADD_BLOCK_REPORT : QLS_ACTION_TAG_SUBJECT;
  }
  // Both masks must be right before SetUpCsvRecord asks done(). With 0x862 and a failing
  // quarantine, failed_ is 0x840 and left becomes 0x60; then failed_ is 0x800, and the record
  // names the tag alone.
  actions_ |= left;
  failed_ &= ~left;
  if (left & kMarks) SetUpMarks();
  if (left & QLS_ACTION_WRITE_CSV_RECORD) SetUpCsvRecord();
  return left;
}

HRESULT ActionExecution::Invoke(DWORD actions, bool marks_for_archives) {
  // Nothing chosen, or nothing remaining, is a success without a call of the handler.
  if (actions == 0) return S_OK;
  log_.Trace(u"Successfully set up action properties");
  WriteProperty(bag_.get(), QLS_ACTIONS_PROP_CURRENT_ACTION, com::Variant(actions));
  log_.Trace(u"Invoking action handler [%u]", actions);
  ACTIONSLIB::Handled handled;
  const HRESULT result = ACTIONSLIB::InvokeAction(actions, marks_for_archives, bag_.get(), channels_, &handled);
  if (FAILED(result)) {
    log_.Trace(u"Failure while invoking action [%#X]", result);
  } else if (result == ACTIONSLIB::kSubmitted) {
    log_.Trace(u"Action invoked successfully.  Submitted to MiddleQueue [%u]", result);
  } else {
    log_.Trace(u"Action invoked successfully [%u]", result);
  }
  // Taken over whatever the result: a round that failed in part may still have changed the mail.
  failed_ |= handled.failed;
  if (handled.is_mail_changed) engine_flags_ |= kEngineModified;
  return result;
}

DWORD ActionExecution::done() const {
  const DWORD done = actions_ & ~failed_;
  return context_->GetEngineId() == kSourceEndOfData ? done : done & ~DWORD(QLS_ACTION_DELAY_TRANSMISSION);
}

std::u16string ActionExecution::details() const {
  std::u16string details;
  for (const auto& [action, place] : places_) {
    if (done() & action) details.append(details.empty() ? u"" : u",").append(place);
  }
  return details;
}

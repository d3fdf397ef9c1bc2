#include "mta/actions/execution.h"

#include "mta/actions/action_handler.h"
#include "mta/actions/action_names.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/mta.h"
#include "platform/text/escape.h"

namespace {

constexpr DWORD kJunkLevel = 9, kWelcomeLevel = 15;

// What still makes sense for a mail that its recipients don't get.
constexpr DWORD kActionsBesideLoss =
    QLS_ACTION_WRITE_CSV_RECORD | QLS_ACTION_SEND_FAKE_NDR | QLS_ACTION_DELAY_TRANSMISSION;

constexpr DWORD kMoves = kCopyingActions & ~DWORD(QLS_ACTION_MOVE_TO_QUARANTINE);

}  // namespace

void ActionExecution::SetUp(const ActionConfig& config, const ActionConfig& global, std::u16string csv_action) {
  log_.Trace(u"Setting up action to execute [%#X]", actions_);
  SetUpDelay();
  if (Begin(QLS_ACTION_DELETE)) {
    SetDeleteFlag();
    stop_ = true;
    actions_ &= QLS_ACTION_DELETE | kActionsBesideLoss;
  } else if (Begin(QLS_ACTION_MOVE_TO_QUARANTINE)) {
    SetUpQuarantine();
  } else {
    if (Begin(QLS_ACTION_WHITELISTED)) {
      SetSCLFlag(false);
      // The recipients get the mail, and nobody else does.
      actions_ &= ~kMoves;
    } else {
      SetUpDelivery(config, global);
    }
    SetUpMarks(config);
  }
  if (Begin(QLS_ACTION_WRITE_CSV_RECORD)) SetUpCsvRecord(config.csv_file, std::move(csv_action));
  if (Begin(QLS_ACTION_SEND_FAKE_NDR)) {
    bag_.DoSendFakeNdr(config.report_template,
                       com::Variant(channels_[QLCHAN_DOMAINS_LOCALDOMAINS]).Object<_Recordset>());
  }
}

// Whether the action is asked for; the log then tells that its preparation begins.
bool ActionExecution::Begin(QLS_ACTION action) {
  if (!(actions_ & action)) return false;
  log_.Trace(u"Setting up action: %s", NameOf(action));
  return true;
}

// Only a sender who still waits can be asked to come again. Beside a delay the handler makes no such copy as would let
// the original go.
void ActionExecution::SetUpDelay() {
  if (!(actions_ & QLS_ACTION_DELAY_TRANSMISSION)) return;
  if (context_->GetEngineId() == kSourceEndOfData && Begin(QLS_ACTION_DELAY_TRANSMISSION)) {
    engine_flags_ |= kEngineDelay;
  }
  actions_ &= ~kMoves;
  stop_ = true;
}

void ActionExecution::SetUpQuarantine() {
  stop_ = true;
  if (FAILED(bag_.DoSendToQuarantine())) {
    log_.Error(u"Error setting up action: %s", NameOf(QLS_ACTION_MOVE_TO_QUARANTINE));
    is_set_up_ = false;
    return;
  }
  is_moved_ = true;
  actions_ &= QLS_ACTION_MOVE_TO_QUARANTINE | kActionsBesideLoss;
}

void ActionExecution::SetUpDelivery(const ActionConfig& config, const ActionConfig& global) {
  if (Begin(QLS_ACTION_SAVE_TO_FOLDER)) {
    saved_file_ = bag_.DoSaveToFolder(config.save_folder);
    MoveTo(saved_file_);
  }
  if (Begin(QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER)) {
    bag_.DoMoveToExchangeFolder(config.mailbox_folder);
    MoveTo(config.mailbox_folder);
    if (FAILED(bag_.DoGlobalAction(global))) log_.Error(u"Error setting up Global Action");
  }
  if (Begin(QLS_ACTION_FORWARD_EMAIL)) {
    bag_.DoForwardEmail(config.forward_address);
    MoveTo(config.forward_address);
  }
  if (Begin(QLS_ACTION_MOVE_TO_JUNK)) SetSCLFlag(true);
  stop_ = !Begin(QLS_ACTION_MOVE_TO_INBOX);
  if (!stop_) {
    engine_flags_ &= ~DWORD(kEngineDelete);
    is_moved_ = false;
  }
}

void ActionExecution::SetUpMarks(const ActionConfig& config) {
  if (Begin(QLS_ACTION_TAG_SUBJECT)) {
    bag_.DoTagSubject(config);
    engine_flags_ |= kEngineModified;
  }
  if (Begin(QLS_ACTION_ADD_BLOCK_REPORT)) engine_flags_ |= kEngineModified;
}

void ActionExecution::SetUpCsvRecord(const std::u16string& file, std::u16string action) {
  if (action.empty()) action = BuildActionText(actions_);
  constexpr std::u16string_view kSavedFile = u"@1";
  const size_t at = action.find(kSavedFile);
  if (actions_ & QLS_ACTION_SAVE_TO_FOLDER && at != action.npos) {
    action.replace(at, kSavedFile.size(), text::Doubled(saved_file_, u"\""));  // within a quoted field
  }
  bag_.DoWriteCsvRecord(file, action);
}

void ActionExecution::SetDeleteFlag() {
  engine_flags_ |= context_->GetEngineId() == kSourceEndOfData ? kEngineReject : kEngineDelete;
}

// An earlier level isn't replaced: its bits stay. What was to be deleted or moved is delivered.
void ActionExecution::SetSCLFlag(bool is_junk) {
  engine_flags_ |= (is_junk ? kJunkLevel : kWelcomeLevel) << kEngineSpamLevelShift | kEngineHasSpamLevel;
  engine_flags_ &= ~DWORD(kEngineDelete);
  is_moved_ = false;
}

void ActionExecution::MoveTo(const std::u16string& place) {
  is_moved_ = true;
  if (!details_.empty()) details_ += u',';
  details_ += place;
}

HRESULT ActionExecution::Invoke(bool marks_for_archives) {
  if (!is_set_up_ || actions_ == 0) return S_OK;
  log_.Trace(u"Successfully set up action properties");
  WriteProperty(bag_.get(), QLS_ACTIONS_PROP_CURRENT_ACTION, com::Variant(actions_));
  log_.Trace(u"Invoking action handler [%u]", actions_);
  bool is_mail_changed = false;
  const HRESULT result =
      ACTIONSLIB::InvokeAction(actions_, marks_for_archives, bag_.get(), channels_, &is_mail_changed);
  if (FAILED(result)) {
    log_.Trace(u"Failure while invoking action [%#X]", result);
  } else if (result == ACTIONSLIB::kSubmitted) {
    log_.Trace(u"Action invoked successfully.  Submitted to MiddleQueue [%u]", result);
  } else {
    log_.Trace(u"Action invoked successfully [%u]", result);
  }
  if (is_mail_changed) engine_flags_ |= kEngineModified;
  if (is_moved_ && result == ACTIONSLIB::kSubmitted) engine_flags_ |= kEngineDelete;
  return result;
}

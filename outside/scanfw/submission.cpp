/*
 * Carries out the actions of one request on one mail. Storing and forwarding work on mail_, a
 * private copy that TakeMail has to fill first; the delivery report and the CSV record follow. A
 * step reports failure by throwing, and Try turns that into an HRESULT and a log line, so that one
 * failed step does not stop the next. The failed copies come back as action bits, and result_
 * keeps the first of their errors.
 */
#include "outside/scanfw/submission.h"

#include "outside/scanfw/csv_record.h"
#include "outside/scanfw/delivery_report.h"
#include "outside/scanfw/journal_id.h"
#include "outside/scanfw/mail_header.h"
#include "outside/scanfw/pickup_submitter.h"
#include "outside/scanfw/quarantine.h"
#include "platform/com/described.h"
#include "platform/com/stream.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/pickup.h"
#include "platform/system/append_lines.h"
#include "platform/system/path.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace scanfw {
namespace {

using com::Check;

// Throws, so it belongs in code that runs inside Try, where the text ends up in the log as the
// reason.
void Require(bool condition, const std::u16string& otherwise) {
  if (!condition) throw _com_error(E_INVALIDARG, otherwise);
}

}  // namespace

DWORD Submission::CarryOut() {
  DWORD failed = request_.actions & kCopyingActions ? MakeCopies() : 0;
  // The report is sent even if copies have failed. Its own failure shows only in the log.
  if (request_.Wants(QLS_ACTION_SEND_FAKE_NDR)) Try(u"send a delivery report", [&] { SendReport(); });
  if (failed) {
    // No record is written about a mail whose copies failed. If one was asked for, its bit joins
    // the failed ones.
    failed |= request_.actions & QLS_ACTION_WRITE_CSV_RECORD;
  } else if (request_.Wants(QLS_ACTION_WRITE_CSV_RECORD)) {
    Try(u"write the CSV record", [&] { AppendCsvRecord(request_.csv_file); });
  }
  return failed;
}

// Each for itself: what can be stored is.
DWORD Submission::MakeCopies() {
  result_ = Try(u"read the mail", [&] { TakeMail(); });
  // Without the mail no copy is possible, so all copying actions that were asked for count as
  // failed.
  if (FAILED(result_)) return request_.actions & kCopyingActions;

  DWORD failed = 0;
  const auto copy = [&](QLS_ACTION action, const std::u16string& what, auto store) {
    if (!request_.Wants(action)) return;
    const HRESULT result = Try(what, store);
    if (SUCCEEDED(result)) return;
    failed |= action;
    // Only the first error is kept. If the quarantine and then the folder fail, both bits are set
    // but result_ is the quarantine's.
    if (SUCCEEDED(result_)) result_ = result;
  };
  copy(QLS_ACTION_MOVE_TO_QUARANTINE, u"put it into the quarantine", [&] { PutIntoQuarantine(request_, mail_.get()); });
  copy(QLS_ACTION_SAVE_TO_FOLDER, u"save it as " + text::FromUtf8(request_.saved_file),
       [&] { Save(request_.saved_file); });
  copy(QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER, u"move it to a mailbox folder", [&] { MoveToMailboxes(); });
  // The actions for all modules depend on the mailbox move: it must have been asked for and have
  // worked.
  if (request_.Wants(QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER) && !(failed & QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER)) {
    DoGlobalActions();
  }
  copy(QLS_ACTION_FORWARD_EMAIL, u"forward it", [&] { Forward(request_.forward); });
  return failed;
}

// A copy of our own: nobody else waits for the caller's stream while the quarantine is locked.
void Submission::TakeMail() {
  mail_ = com::NewTemporaryStream();
  // The caller may have left the stream at any position.
  Check(message_->Seek(0, STREAM_SEEK_SET, nullptr));
  Check(message_->CopyTo(mail_.get(), std::numeric_limits<ULONGLONG>::max(), nullptr, nullptr));
}

void Submission::Save(const std::string& path) const {
  const std::string folder = sys::FolderOf(path);
  Require(sys::FolderExists(folder), u"there is no folder '" + text::FromUtf8(folder) + u"'");
  constexpr std::string_view kEnding = ".eml";
  std::string_view stem = path;
  if (stem.ends_with(kEnding)) stem.remove_suffix(kEnding.size());

  smtp::MailFile file;
  // The mail is written out in the target folder before it takes its final name.
  Check(file.Write(folder, sys::kGroupFile, "", mail_.get()));
  HRESULT result = file.TakePlace(path);
  // If mail.eml exists, mail_2.eml is tried, then mail_3.eml and so on. Any other error ends the
  // loop and is thrown by Check.
  for (int number = 2; result == HRESULT_FROM_WIN32(ERROR_ALREADY_EXISTS); ++number) {
    result = file.TakePlace(text::Format("%s_%d%s", stem, number, kEnding));
  }
  Check(result);
}

// The SMTP service stores it: it knows mailing lists, which have no folders, and servers that have the mailboxes.
void Submission::MoveToMailboxes() const {
  Require(!request_.mailbox_folder.empty(), u"no mailbox folder is named");
  // One recipient without a mailbox stops the move for all of them.
  Require(request_.all_have_mailboxes && !request_.recipients.empty(), u"not all recipients have a mailbox here");
  HandOn({.sender = request_.sender,
          .receivers = request_.recipients,
          .mailbox_folder = request_.mailbox_folder,
          .is_junk = true},  // for the lists
         mail_.get());
}

void Submission::Forward(const Request::Forward& forward) const {
  // One receiver that is no address stops the whole forward, so that it is not sent to only some.
  const auto is_none = [](const std::string& receiver) { return text::Address(receiver).empty(); };
  Require(!forward.receivers.empty() && std::ranges::none_of(forward.receivers, is_none),
          u"what is named to forward to is no address");
  // Without a new subject this shares mail_. Otherwise the pointer keeps the changed mail alive
  // until it is handed on.
  const com::Ptr<IStream> mail = forward.subject.empty() ? mail_ : WithSubject(mail_.get(), forward.subject);
  HandOn({.sender = forward.sender, .receivers = forward.receivers, .is_unwanted = true}, mail.get());
}

void Submission::HandOn(smtp::Envelope envelope, IStream* mail) const {
  // The envelope is passed by value, so the id goes into a copy. Moved and forwarded mail both get
  // it here.
  envelope.earlier_id = JournalId(request_.email_id);
  Check(smtp::PutIntoPickupFolder(envelope, mail, kHandedOnPrefix));
}

// Never in answer to another report: two servers could go on for ever.
void Submission::SendReport() const {
  if (request_.sender.empty()) return;
  // The header comes from the caller's stream, since mail_ is null when no copying action was
  // asked for.
  const com::Ptr<IStream> report = com::NewMemoryStream(MakeDeliveryReport(request_, ReadHeader(message_.get())));
  const smtp::Envelope envelope = {.sender = "", .receivers = {request_.report_receiver}, .is_report = true};
  Check(smtp::PutIntoPickupFolder(envelope, report.get(), kOwnMailPrefix));
}

void Submission::AppendCsvRecord(const std::string& file) const {
  if (!sys::AppendLines(file, MakeCsvRecord(request_))) Check(HRESULT_FROM_WIN32(sys::LastError()));
}

// Saving goes before forwarding: receivers are looked at only if no file is named. The CSV record
// does not depend on either. Failures are logged but change neither the failed bits nor result_.
void Submission::DoGlobalActions() const {
  if (!request_.global_saved_file.empty()) {
    Try(u"save it for all modules", [&] { Save(request_.global_saved_file); });
  } else if (!request_.global_forward.receivers.empty()) {
    Try(u"forward it for all modules", [&] { Forward(request_.global_forward); });
  }
  if (!request_.global_csv_file.empty()) {
    Try(u"write the CSV record for all modules", [&] { AppendCsvRecord(request_.global_csv_file); });
  }
}

// The phrase must fit after "cannot", as in "cannot forward it". Exceptions other than these two
// kinds pass through.
template <class Action>
HRESULT Submission::Try(const std::u16string& what, Action action) const {
  std::u16string why;
  const HRESULT result = [&] {
    try {
      action();
      return S_OK;
    } catch (const _com_error& error) {
      why = com::ReasonOf(error);
      return error.Error();
    } catch (const std::exception& error) {
      why = text::FromUtf8(error.what());
      // A standard exception carries no HRESULT, so it gets the general one.
      return E_FAIL;
    }
  }();
  if (!log_) return result;
  if (SUCCEEDED(result)) {
    LogWriteW(log_, kLogInfo, 3, nullptr, 0, u"Message %s: %s: done", request_.message_id, what);
  } else {
    LogWriteW(log_, kLogError, 1, nullptr, 0, u"Message %s: cannot %s: %s [0x%08X]", request_.message_id, what, why,
              result);
  }
  return result;
}

}  // namespace scanfw

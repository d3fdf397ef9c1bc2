/*
 * Wraps the event handlers so that people can read what each scan brought. Every wrapper passes
 * its event to Noted, together with the source, a phrase for the moment and a call of the real
 * handler. Noted clears the old scan mark, makes the call, reads the new mark and returns the
 * handler's result unchanged. If the mail was turned away or has to wait, the text goes into the
 * mail's kAnswerReason property; otherwise it becomes a line in the journal.
 */
#include "command/scan_notes.h"

#include "command/robot_mail.h"
#include "command/scan_mark.h"
#include "outside/scanfw/actions.h"
#include "platform/smtp/service/mail.h"
#include "platform/text/format.h"
#include "scanhost/scanhost.h"

namespace {

// A deed with one of these already explains why the mail is gone, so "removed" isn't added to it.
constexpr DWORD kTakingActions = QLS_ACTION_DELETE | kCopyingActions;

// Lists the deeds first and then only those flags that no deed accounts for. One tagging deed and
// the flag for a spam level of 5 give "tagged by ... (...), spam level 5".
std::string Describe(const ScanMark& scan, EngineId source, smtp::Mail* mail, bool is_taken) {
  std::string text;
  const auto add = [&](std::string_view what) { text.append(text.empty() ? "" : ", ").append(what); };
  DWORD actions = 0;
  for (const Deed& deed : scan.deeds) {
    add(Describe(deed, source));
    // Collects what the deeds did, for the checks of the flags below.
    actions |= deed.actions;
  }
  // What the deeds don't explain.
  if (scan.flags & kScanModified && scan.deeds.empty()) {
    // For accepted mail, a change that no filter's deed explains is the added Message-ID.
    add(source == kSourceSubmission ? "nothing found, but its missing Message-ID was added" : "changed");
  }
  if (scan.flags & kScanHasSpamLevel) add(text::Format("spam level %ld", LONG(mail->SpamLevel())));
  if (scan.flags & kScanNoNdr && source == kSourceOutbound) add("without a report if it cannot be delivered");
  // Needs three things: the mail is deleted, no deed says where it went, and the list server
  // hasn't got it either, which the caller tells through is_taken.
  if (scan.flags & kScanDelete && !(actions & kTakingActions) && !is_taken) add("removed");
  if (scan.flags & kScanReject && !(actions & QLS_ACTION_DELETE)) add("refused");
  if (scan.flags & kScanDelay && !(actions & QLS_ACTION_DELAY_TRANSMISSION)) add("delayed");
  return text.empty() ? "nothing found" : text;
}

// Runs a handler, and tells what its scan brought. When the mail was turned away or has to wait, the service says why.
template <class Call>
HRESULT Noted(IMailMsgProperties* message, const smtp::Journal& journal, EngineId source, std::string_view moment,
              Call call, const SmtpDataAnswer* answer = nullptr) {
  // Without this, a handler that scans nothing would have the mark of an earlier event reported as
  // its own.
  ForgetScan(message);
  const HRESULT result = call();
  const std::optional<ScanMark> scan = ReadScanMark(message, source);
  smtp::Mail* const mail = static_cast<smtp::Mail*>(message);  // the service has no other kind
  const std::string lists = ListsOf(mail);
  const std::string sent_by = scan && !scan->sent_by.empty() ? ", as sent by " + scan->sent_by : "";
  // The answer is read only now, after the handler has had its chance to set it. Only the event at
  // the end of data has one; for the others the pointer is null.
  if (scan && answer && *answer != SmtpDataAnswer::kAccept) {
    message->PutStringA(smtp::kAnswerReason, (Describe(*scan, source, mail, false) + sent_by).c_str());
  } else if (scan && result == E_PENDING) {
    // Here the handler itself returned E_PENDING, so the mail waits. The reason comes from the
    // scan's own result, which may be a different code.
    message->PutStringA(smtp::kAnswerReason, WhyNotScanned(source, scan->result).c_str());
  } else if (scan) {
    // The source has to be tested first, for NoteWhetherRobotTook also marks recipients as taken,
    // which must happen for accepted mail alone.
    const bool is_command = source == kSourceSubmission && NoteWhetherRobotTook(mail, *scan);
    const std::string command =
        "taken as a command" + (scan->not_obeyed.empty() ? "" : ", but not obeyed: " + scan->not_obeyed);
    const std::string outcome = is_command ? command : Describe(*scan, source, mail, !lists.empty());
    // Added only to the line for a failed scan; after a successful one Describe already names the
    // spam level.
    const std::string_view end = scan->flags & kScanHasSpamLevel ? ". It counts as spam" : "";
    journal(FAILED(scan->result)
                ? text::Format("%s: not scanned %s: %s%s", mail->id(), moment, WhyNotScanned(source, scan->result), end)
                : text::Format("%s: scanned %s%s: %s", mail->id(), moment, sent_by, outcome));
  }
  // Stands outside the branches above, for the list server can get a mail that had no scan.
  if (!lists.empty()) journal(text::Format("%s: handed to the list server for %s", mail->id(), lists));
  return result;
}

// The same answer pointer goes to the handler, which may set it, and to Noted, which reads it
// afterwards. The lambda may capture by reference because Noted calls it before it returns.
class DataNotes final : public com::Object<ISmtpDataSink> {
 public:
  DataNotes(com::Ptr<ISmtpDataSink> handler, smtp::Journal journal)
      : handler_(std::move(handler)), journal_(std::move(journal)) {}
  HRESULT OnMessageData(IMailMsgProperties* mail, SmtpDataAnswer* answer) override {
    return Noted(
        mail, journal_, kSourceEndOfData, "while its sender waits",
        [&] { return handler_->OnMessageData(mail, answer); }, answer);
  }

 private:
  const com::Ptr<ISmtpDataSink> handler_;
  const smtp::Journal journal_;
};

// Notes the scan of accepted mail; `notify` and `context` go to the handler untouched. A result of
// E_PENDING still reaches the caller, so wrapping doesn't change whether the mail waits.
class SubmissionNotes final : public com::Object<IMailTransportSubmission> {
 public:
  SubmissionNotes(com::Ptr<IMailTransportSubmission> handler, smtp::Journal journal)
      : handler_(std::move(handler)), journal_(std::move(journal)) {}
  HRESULT OnMessageSubmission(IMailMsgProperties* mail, IUnknown* notify, void* context) override {
    return Noted(mail, journal_, kSourceSubmission, "after it was accepted",
                 [&] { return handler_->OnMessageSubmission(mail, notify, context); });
  }

 private:
  const com::Ptr<IMailTransportSubmission> handler_;
  const smtp::Journal journal_;
};

// Notes the scan before delivery to another server. The mail is the third argument here, and the
// only one that Noted looks at; server, session and context just pass through.
class OutboundNotes final : public com::Object<ISmtpOutCommandSink> {
 public:
  OutboundNotes(com::Ptr<ISmtpOutCommandSink> handler, smtp::Journal journal)
      : handler_(std::move(handler)), journal_(std::move(journal)) {}
  HRESULT OnSmtpOutCommand(IUnknown* server, IUnknown* session, IMailMsgProperties* mail,
                           ISmtpOutCommandContext* context) override {
    return Noted(mail, journal_, kSourceOutbound, "before it leaves",
                 [&] { return handler_->OnSmtpOutCommand(server, session, mail, context); });
  }

 private:
  const com::Ptr<ISmtpOutCommandSink> handler_;
  const smtp::Journal journal_;
};

// Notes needs a constructor that takes the handler and the journal. A null handler stays null and
// gets no wrapper, so the result still shows for which events there is none.
template <class Notes, class Handler>
com::Ptr<Handler> Wrap(const com::Ptr<Handler>& handler, const smtp::Journal& journal) {
  return handler ? com::Ptr<Handler>(com::Make<Notes>(handler, journal)) : nullptr;
}

}  // namespace

// Each wrapper keeps a reference to its handler and a journal of its own, so neither argument has
// to outlive this call.
smtp::EventHandlers WithScanNotes(const smtp::EventHandlers& handlers, const smtp::Journal& journal) {
  return {.data = Wrap<DataNotes>(handlers.data, journal),
          .submission = Wrap<SubmissionNotes>(handlers.submission, journal),
          .outbound = Wrap<OutboundNotes>(handlers.outbound, journal)};
}

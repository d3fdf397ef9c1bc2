// Loads the handlers that are bound to the service's events, and calls them.
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/system/registry.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

template <class Handler>
com::Ptr<Handler> Load(const sys::RegKey& bindings, const char16_t* event, const Journal& journal) {
  // An event without a binding is normal and yields null without a word. One whose text is no
  // GUID, or whose class cannot be created, goes to the journal and yields null as well, so that
  // the service still runs without that handler. In the first case Create is not called, and the
  // error set beforehand is the one that gets reported.
  const std::optional<std::u16string> text = bindings.Text(event);
  if (!text) return nullptr;
  const auto id = sys::ParseGuid(std::u16string_view(*text));
  HRESULT result = CO_E_CLASSSTRING;
  const com::Ptr<Handler> handler = id ? com::Create<Handler>(*id, &result) : nullptr;
  if (!handler) {
    journal(text::Format("The event %S has no handler: the class %S cannot be created. %S", event, *text,
                         sys::ErrorText(DWORD(result))));
  }
  return handler;
}

template <class Call>
HRESULT Fire(Mail* mail, const Journal& journal, Call call) {
  const HRESULT result = com::Guard(call);
  // Runs after every call, failed or not, so nothing that the handler left uncommitted stays in
  // the mail.
  mail->DropUncommitted();
  // E_PENDING is a failure code too, but here it only means that the handler needs more time, so
  // it stays out of the journal.
  if (FAILED(result) && result != E_PENDING) {
    journal(text::Format("%s: its handler failed, and it goes on as it stands: %S", mail->id(),
                         sys::ErrorText(DWORD(result))));
  }
  return result;
}

class CommandContext final : public com::Object<ISmtpOutCommandContext> {
 public:
  HRESULT GetCommandStatus(DWORD* status) override { return status ? (*status = status_, S_OK) : E_POINTER; }
  HRESULT SetCommandStatus(DWORD status) override { return status_ = status, S_OK; }

 private:
  std::atomic<DWORD> status_ = 0;
};

}  // namespace

EventHandlers LoadEventHandlers(const std::u16string& registry_key, const Journal& journal) {
  sys::RegKey bindings;
  bindings.Open(sys::RegRoot::kLocalMachine, registry_key);
  return {.data = Load<ISmtpDataSink>(bindings, kDataEvent, journal),
          .submission = Load<IMailTransportSubmission>(bindings, kSubmissionEvent, journal),
          .outbound = Load<ISmtpOutCommandSink>(bindings, kOutboundEvent, journal)};
}

SmtpDataAnswer FireDataEvent(const EventHandlers& handlers, Mail* mail, const Journal& journal) {
  SmtpDataAnswer answer = SmtpDataAnswer::kAccept;
  if (!handlers.data) return answer;
  const HRESULT result = Fire(mail, journal, [&] { return handlers.data->OnMessageData(mail, &answer); });
  // The handler may have written an answer before it failed, and that one must not count.
  // E_PENDING ends here as well, so a handler of this event cannot put a mail off.
  return FAILED(result) ? SmtpDataAnswer::kAccept : answer;
}

bool FireSubmissionEvent(const EventHandlers& handlers, Mail* mail, const Journal& journal) {
  if (!handlers.submission) return true;
  const auto submit = [&] { return handlers.submission->OnMessageSubmission(mail, nullptr, nullptr); };
  // E_PENDING alone gives false. After any other failure the mail goes on, just as it does without
  // a handler.
  return Fire(mail, journal, submit) != E_PENDING;
}

bool FireOutboundEvent(const EventHandlers& handlers, Mail* mail, const Journal& journal) {
  if (!handlers.outbound) return true;
  const auto send = [&] {
    // Each call gets a context of its own, and this pointer keeps it alive until the handler
    // returns.
    const com::Ptr<ISmtpOutCommandContext> context = com::Make<CommandContext>();
    return handlers.outbound->OnSmtpOutCommand(nullptr, nullptr, mail, context.get());
  };
  return Fire(mail, journal, send) != E_PENDING;
}

}  // namespace smtp

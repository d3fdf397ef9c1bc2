// The events of the SMTP service and the interfaces of their handlers. An installation binds a class to an event; the
// service creates it once, when it starts, and sends it every event, from many threads.
//
//   event            when
//   smtpinbounddata  a whole mail has arrived over the network, and the client waits for its answer
//   inboundsink      a mail is safe in the queue, whatever way it came
//   outsink          before each transfer of a mail to the next hop; it gets the copy that leaves
//
// The last two may answer E_PENDING: the mail cannot be judged now. It waits in the queue, with what the handler has
// noted on it, and the event comes again after some seconds, and then at intervals that grow to minutes. A handler that
// finds 0 as the mail's kMayTakeLong and puts 1 there gets the event again at once, and only others of that kind wait
// for its end.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/smtp/message.h"

// What the client is told: 250, "451 4.7.1", "550 5.7.1" or "550 5.1.1".
enum class SmtpDataAnswer : DWORD { kAccept = 0, kDelay = 1, kReject = 2, kUnknownRecipient = 3 };

struct ISmtpDataSink : IUnknown {
  static constexpr IID kId = sys::Guid("{9CE0DF58-1A5D-4637-8683-2C8ADBBE3C29}");
  // `answer` is kAccept at first, and stays that when the handler fails.
  virtual HRESULT OnMessageData(IMailMsgProperties* message, SmtpDataAnswer* answer) = 0;
};

struct IMailTransportSubmission : IUnknown {
  static constexpr IID kId = sys::Guid("{73D48EEA-D3BE-4F17-A425-D5E55960269C}");
  // Both of the notification's arguments are null. Any other result decides nothing, the message's status does.
  virtual HRESULT OnMessageSubmission(IMailMsgProperties* message, IUnknown* notify, void* context) = 0;
};

struct ISmtpOutCommandContext : IUnknown {
  static constexpr IID kId = sys::Guid("{974406C8-68EE-4B43-9301-AF4A180C224B}");
  virtual HRESULT GetCommandStatus(DWORD* status) = 0;
  virtual HRESULT SetCommandStatus(DWORD status) = 0;
};

struct ISmtpOutCommandSink : IUnknown {
  static constexpr IID kId = sys::Guid("{138C29DD-C8E1-4171-9597-FD42AB8A78C1}");
  // `server` and `session` are null.
  virtual HRESULT OnSmtpOutCommand(IUnknown* server, IUnknown* session, IMailMsgProperties* message,
                                   ISmtpOutCommandContext* context) = 0;
};

// Handlers offer the next two besides.
struct IEventIsCacheable : IUnknown {
  static constexpr IID kId = sys::Guid("{483F2C2E-2462-402E-990C-C07B37EA1635}");
  virtual HRESULT IsCacheable() = 0;
};

struct IPersistPropertyBag : IPersist {
  static constexpr IID kId = sys::Guid("{37D84F60-42CB-11CE-8135-00AA004BB851}");
  virtual HRESULT InitNew() = 0;
  virtual HRESULT Load(IPropertyBag* bag, IErrorLog* errors) = 0;
  virtual HRESULT Save(IPropertyBag* bag, BOOL clear_dirty, BOOL save_all) = 0;
};

namespace smtp {

constexpr char16_t kDataEvent[] = u"smtpinbounddata";
constexpr char16_t kSubmissionEvent[] = u"inboundsink";
constexpr char16_t kOutboundEvent[] = u"outsink";

// An event without a handler changes nothing.
struct EventHandlers {
  com::Ptr<ISmtpDataSink> data;
  com::Ptr<IMailTransportSubmission> submission;
  com::Ptr<ISmtpOutCommandSink> outbound;
};

// Gets a line for each thing that happens, from any thread.
using Journal = std::function<void(std::string_view line)>;

// Each value of the registry key, below HKEY_LOCAL_MACHINE, names an event and holds the id of a class. The journal
// tells of a class that can't be created; its event then has no handler. Handlers may change the process's environment
// when they are created, so no other thread may run yet.
EventHandlers LoadEventHandlers(const std::u16string& registry_key, const Journal& journal);

}  // namespace smtp

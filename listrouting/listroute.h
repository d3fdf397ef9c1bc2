// The list router: it knows the addresses of the mailing lists, and hands a mail for them to the list server. Programs
// load it when they need it, and find the functions below by name:
//
//   const sys::Module library = sys::Module::Load("listroute.dll");
//   DWORD context = 0;
//   if (FAILED(library.Find<decltype(LS_LISTROUTE::LRoute_Init)>("LRoute_Init")(&context))) ...
//   const std::unique_ptr<LS_LISTROUTE::CLRoute> route(
//       library.Find<decltype(LS_LISTROUTE::LRoute_Create)>("LRoute_Create")(context));
//   route->SetSender("ann@example.com", rcpt_type_smtp);
//   route->AddRecipient("news@example.com", rcpt_type_smtp);
//   DWORD todo = 0, result = 0;
//   route->ProcessRecipients(&todo);
//   if ((todo & message_process) != 0 && FAILED(route->ProcessMessage(mail, &result))) ...  // deliver it as it stands
//
// As a content module of the engine it does the same for the mail of a chain (mta/module.h).
#pragma once

#include "platform/com/interfaces.h"

// What a caller of ProcessRecipients does next.
enum FLAGS_PROCESS_RECIPIENTS : DWORD {
  list_no_further_action = 0,
  list_inspect = 1,     // ask for each recipient's flags
  message_process = 2,  // call ProcessMessage
};

// The kind of an address, and what is to become of the recipient.
enum FLAGS_RECIPIENT : DWORD {
  rcpt_no_further_action = 0,
  rcpt_type_smtp = 1,
  rcpt_type_exch = 2,
  rcpt_action_remove = 16,             // take the recipient off the message
  rcpt_action_submit_to_listsvc = 32,  // the list server serves it
  sender_of_junk = 64,                 // of the sender: the subscribers are to see that the mail is junk
};

namespace LS_LISTROUTE {

// One message, used by one thread at a time. Addresses are text in the ANSI code page.
class CLRoute {
 public:
  CLRoute() = default;
  CLRoute(const CLRoute&) = delete;
  CLRoute& operator=(const CLRoute&) = delete;
  virtual ~CLRoute() = default;

  virtual bool SetSender(const char* address, DWORD flags) = 0;  // false for null
  virtual bool AddRecipient(const char* address, DWORD flags) = 0;
  virtual HRESULT ProcessRecipients(DWORD* result) = 0;  // bits of FLAGS_PROCESS_RECIPIENTS
  // The flags given, and those that ProcessRecipients added. `index` counts the calls of AddRecipient from 0.
  virtual DWORD GetRecipientFlags(DWORD index) = 0;
  // Hands the mail to the list server. After a failure the list server has nothing.
  virtual HRESULT ProcessMessage(IStream* mail, DWORD* result) = 0;
};

extern "C" {

// What all messages of a process share; `context` becomes a handle's id.
PLATFORM_API HRESULT LRoute_Init(DWORD* context);
// Messages that still exist can be brought to their end.
PLATFORM_API HRESULT LRoute_Uninit(DWORD context);
// The caller deletes it. Null when the context is none, or has ended.
PLATFORM_API CLRoute* LRoute_Create(DWORD context);
}

}  // namespace LS_LISTROUTE

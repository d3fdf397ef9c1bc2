// The message engine: a program hands over a mail with its envelope, the engine runs it through the content modules of
// that kind of traffic, carries out the actions of the module that acted, and answers what is to become of the mail.
//
//   DWORD engine = 0;
//   if (FAILED(MTA_INTERFACE::MTA_Init(&engine, kSourceSubmission))) ...
//   MTA_INTERFACE::CMessage message(engine);
//   message.SetSender("ann@example.com", 1);
//   message.AddRecipient("bob@example.com", 1);
//   message.SetIStream(stream);
//   DWORD flags = 0;  // bits of EngineFlag
//   if (FAILED(message.ProcessMessage(&flags))) ...  // deliver it unscanned
#pragma once

#include "platform/com/interfaces.h"

// Where mail comes from. Each source has an engine of its own, with its own modules.
enum EngineId : DWORD {
  kSourceSubmission = 1,  // mail that was accepted
  kSourceOutbound = 2,    // mail that leaves
  kSourceEndOfData = 5,   // mail whose sender still waits for an answer
};

// What is to become of a message.
enum EngineFlag : DWORD {
  kEngineDelete = 0x2,
  kEngineReject = 0x4,
  kEngineModified = 0x8,  // the stream holds the changed message
  kEngineNoNdr = 0x10,    // send no non-delivery report
  kEngineDelay = 0x20,
  // Of kSourceEndOfData: it refuses and delays no mail at all, until it is seen that settings have changed.
  kEngineTurnsNoneAway = 0x40,
  kEngineHasSpamLevel = 0x100,  // the spam confidence level stands in the four bits from kEngineSpamLevelShift on
};
constexpr int kEngineSpamLevelShift = 28;

// What ProcessMessage returns for a mail that is made so that nobody could read it whole. Other failures may come from
// the engine.
constexpr HRESULT kUnreadableMail = E_ABORT;

class CIMessage;

namespace MTA_INTERFACE {

// One engine for each id, until MTA_Uninit. `context` becomes a handle's id, also when the start fails; it then leads
// nowhere.
PLATFORM_API LONG MTA_Init(DWORD* context, DWORD engine_id);
PLATFORM_API LONG MTA_Uninit(DWORD context);  // when none of its messages is left

// For whoever needs room in memory: of the large messages that wait for the network, the one that has waited longest
// goes on with the answers that it has.
PLATFORM_API void MTA_MakeRoom();

// One message, used by one thread at a time. Addresses are text in the ANSI code page. Copies share the message and end
// with the original.
class PLATFORM_API CMessage {
 public:
  explicit CMessage(DWORD context);
  CMessage(const CMessage& other);
  CMessage& operator=(const CMessage& other);
  virtual ~CMessage();

  // The names stand in mta/properties.h.
  LONG setProp(const char16_t* name, VARIANT* value);
  LONG getProp(const char16_t* name, VARIANT* value);  // converts to the type that `value` has
  bool SetSender(const char* address, DWORD flags);
  bool AddRecipient(const char* address, DWORD flags);
  bool ClearRecipientList();
  LONG SetIStream(IStream* stream);
  // Adds bits to `flags`. Without a stream it raises a _com_error.
  LONG ProcessMessage(DWORD* flags);

 private:
  CIMessage* message_;
};

}  // namespace MTA_INTERFACE

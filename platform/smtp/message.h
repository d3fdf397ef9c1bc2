// The message object: a mail in the queue of the SMTP service, as event handlers see it. Its properties are texts,
// numbers and bytes under 32-bit ids; the mail and each of its recipients have their own. They stay with the mail until
// it leaves the queue, also across a restart.
//
// Result codes: STG_E_UNKNOWN for a property that isn't there; 0x8007007A for a buffer that is too short, and then the
// length needed where the call reports one. Texts are 8-bit unless the name says otherwise, lengths count the closing
// zero.
#pragma once

#include "platform/com/interfaces.h"

constexpr HRESULT STG_E_UNKNOWN = HRESULT(0x800300FD);

// Properties that have a name of their own.
constexpr DWORD IMMPID_MP_SCANNED_FOR_CRLF_DOT_CRLF = 0x101D;     // yes or no
constexpr DWORD IMMPID_MP_FOUND_EMBEDDED_CRLF_DOT_CRLF = 0x101E;  // yes or no
constexpr DWORD IMMPID_MP_MSGCLASS = 0x1030;                      // a number
constexpr DWORD MP_MSGCLASS_NONDELIVERY_REPORT = 4;

namespace smtp {

// The other properties of a mail. One that isn't set is absent, which is another answer than an empty text.
enum MessageProperty : DWORD {
  kSender = 0x1002,  // "<>" for the null sender
  kSenderX400 = 0x1003,
  kSenderX500 = 0x1004,
  kSenderLegacyExchange = 0x1005,  // never set from what a client sends
  kPickupFileName = 0x1007,        // without its folder; only mail of the pickup folder has one
  kConnectionAddress = 0x1009,     // only mail that came over the network has this and the next one
  kHeloDomain = 0x100A,
  kMessageStatus = 0x1014,  // a number
  kArrivalTime = 0x1019,    // a text::FileTime
  kMessageId = 0x1020,      // as it stands in the header
  kSenderOther = 0x102E,
  kIsTrial = 0x1F00,            // a number; the mail is only tried, and goes nowhere
  kAnswerReason = 0x1F01,       // why a handler has turned the mail away or cannot judge it now, for people
  kQueueId = 0x1F02,            // by which the journal knows the mail; a GUID without braces
  kRefusedRecipients = 0x1F03,  // whom the client has named too, and was refused: a wide text, an address a line
  kReportedClient = 0x1F04,     // on a report: the address of the client whose mail it tells of, if there was one
  kMayTakeLong = 0x1F05,        // a number: 0 while all other mail may wait for the event's end (events.h)
  kFetchedFor = 0x1F06,         // a number, on fetched mail: how many receivers it had at first
};
constexpr DWORD kRemoveFromQueue = 2;  // a kMessageStatus: the mail is not delivered

// Properties of a recipient.
enum RecipientProperty : DWORD {
  kRecipient = 0x2009,
  kRecipientX400 = 0x200A,
  kRecipientX500 = 0x200B,
  kRecipientLegacyExchange = 0x200C,  // never set from what a client sends
  kRecipientFlags = 0x200D,           // a number
  kRecipientOther = 0x2013,
  kRecipientIsTaken = 0x2F00,  // a number; a handler says with 1 that it took what was sent to its address
};
constexpr DWORD kNotifyMask = 0x0F000000;  // of kRecipientFlags: when the sender gets a report about this recipient
constexpr DWORD kNotifyNever = 0x08000000;

// Of the spam confidence level, for which SclRange has the place: those that put mail into the folders for junk.
constexpr DWORD kFirstJunkLevel = 5;
constexpr DWORD kLastJunkLevel = 14;

// By this field another program knows mail that is to be delivered as junk.
constexpr char kJunkField[] = "X-Spam-Flag: YES\r\n";

}  // namespace smtp

// The mail server's own range, for IMailMsgPropertyManagement. Its first id holds the spam confidence level: 5 to 14
// puts the mail into the recipients' junk folders, 0xFFFFFFFF marks trusted mail.
constexpr GUID SclRange = sys::Guid("{7DCC70E8-F06A-42ED-89EE-DCD2FBAD95A4}");
constexpr DWORD kSclRangeSize = 100;

// What is written to the content counts once it is committed; reads through the same object see it at once. Whatever a
// handler left without a commit is dropped when its event ends. Nobody is ever notified: `notify` is null.
struct IMailMsgProperties : IUnknown {
  static constexpr IID kId = sys::Guid("{3A81ADDC-AEE6-4711-98DF-F94CE71DD34F}");
  virtual HRESULT GetProperty(DWORD id, DWORD size, DWORD* length, BYTE* value) = 0;
  virtual HRESULT PutStringA(DWORD id, const char* text) = 0;
  virtual HRESULT GetStringA(DWORD id, DWORD length, char* text) = 0;
  virtual HRESULT PutStringW(DWORD id, const char16_t* text) = 0;
  virtual HRESULT GetStringW(DWORD id, DWORD length, char16_t* text) = 0;
  virtual HRESULT PutDWORD(DWORD id, DWORD value) = 0;
  virtual HRESULT GetDWORD(DWORD id, DWORD* value) = 0;
  virtual HRESULT PutBool(DWORD id, DWORD value) = 0;
  virtual HRESULT GetBool(DWORD id, DWORD* value) = 0;  // 0 or 1

  virtual HRESULT GetContentSize(DWORD* size, IUnknown* notify) = 0;
  // Brings less than was asked for only at the end.
  virtual HRESULT ReadContent(DWORD offset, DWORD size, DWORD* read, BYTE* data, IUnknown* notify) = 0;
  virtual HRESULT WriteContent(DWORD offset, DWORD size, DWORD* written, const BYTE* data, IUnknown* notify) = 0;
  virtual HRESULT SetContentSize(DWORD size, IUnknown* notify) = 0;
  virtual HRESULT Commit(IUnknown* notify) = 0;
};

struct IMailMsgPropertyManagement : IUnknown {
  static constexpr IID kId = sys::Guid("{A2F196C0-A351-11D1-AA8A-00AA006BC80B}");
  // Ids for properties of one's own. The same range has the same ids on every mail, in every process and for good.
  virtual HRESULT AllocPropIDRange(const GUID& range, DWORD count, DWORD* first) = 0;
};

struct IMailMsgRecipientsBase : IUnknown {
  static constexpr IID kId = sys::Guid("{D1A97920-A891-11D1-AA91-00AA006BC80B}");
  virtual HRESULT Count(DWORD* count) = 0;
  virtual HRESULT GetStringA(DWORD index, DWORD id, DWORD length, char* text) = 0;
  virtual HRESULT PutDWORD(DWORD index, DWORD id, DWORD value) = 0;
  virtual HRESULT GetDWORD(DWORD index, DWORD id, DWORD* value) = 0;
};

// A list that is being made. Without any recipient it is a valid empty one.
struct IMailMsgRecipientsAdd : IUnknown {
  static constexpr IID kId = sys::Guid("{B7B07F82-1853-447C-B976-B924EAD11E65}");
  // Takes a recipient with all its properties from another list. `index` becomes the place in the new one. Nobody adds
  // an address: `count` is 0.
  virtual HRESULT AddPrimary(DWORD count, const char* const* addresses, const DWORD* ids, DWORD* index,
                             IMailMsgRecipientsBase* from, DWORD from_index) = 0;
};

struct IMailMsgRecipients : IMailMsgRecipientsBase {
  static constexpr IID kId = sys::Guid("{19507FE0-A892-11D1-AA91-00AA006BC80B}");
  virtual HRESULT AllocNewList(IMailMsgRecipientsAdd** list) = 0;
  // The list takes the place of the mail's recipients at once.
  virtual HRESULT WriteList(IMailMsgRecipientsAdd* list) = 0;
};

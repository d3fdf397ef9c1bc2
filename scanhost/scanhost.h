// The scan host: a process of its own in which the engine looks at mail. It has two classes, which any program of the
// installation creates with the local-server context; the first request starts the process, and it ends when nobody
// holds an object of it any more. Link scanhost_client.
//
//   com::Ptr<IScanEngine> engine;
//   CoCreateInstance(CLSID_ScanEngine, nullptr, CLSCTX_LOCAL_SERVER, IScanEngine::kId, engine.OutVoid());
//   DWORD context = 0, flags = 0;  // `source` is a property holder with CONTEXT_SOURCEID
//   engine->Init(source.get(), &context);
//   engine->Scan(properties.get(), mail.get(), context, &flags);
//
// Calls may come from any thread and run side by side. When the process is gone they fail with one of the codes in
// platform/com/local_server.h; the object is then good for nothing, and a new one starts a new process.
#pragma once

#include "listrouting/listroute.h"
#include "platform/com/bstr.h"
#include "platform/com/interfaces.h"

// The ids are defined beside what makes the classes callable from another process, so whoever uses one has both.
extern const CLSID CLSID_ScanEngine;        // one object for all callers
extern const CLSID CLSID_ListRouteWrapper;  // a new one for each request

// The places of the hosts (com::CreateInServer) in which mails are scanned beside each other. All but the first are for
// those that may be costly.
constexpr GUID kSharedPlaces[] = {{},
                                  sys::Guid("{C46B1D0E-8F53-4A7B-9E21-0D7A5C93F6B8}"),
                                  sys::Guid("{5E0A7B92-61D4-4C3F-A8E7-2B9F40D1C65A}"),
                                  sys::Guid("{8D21F6C3-0B7E-4E95-B1A4-63C8E5F7290D}"),
                                  sys::Guid("{F39B5A10-7C62-4D08-92EE-A41D0B86C7F5}"),
                                  sys::Guid("{27E4C80B-D15F-4963-8A3B-5F90B2E1D6C4}")};

// What is to become of a scanned mail.
enum ScanFlag : DWORD {
  kScanDelete = 0x1,
  kScanModified = 0x2,       // the mail's stream holds the changed mail
  kScanHasSpamLevel = 0x20,  // it stands in CSEC_PROP_STAMP_SCL
  kScanNoNdr = 0x40,         // send no non-delivery report
  kScanReject = 0x80,
  kScanDelay = 0x100,
  kScanTurnsNoneAway = 0x200,  // nor would any other mail be refused or delayed, as long as the settings stay
};

struct IScanEngine : IDispatch {
  static constexpr IID kId = sys::Guid("{59AEEE6A-9AD1-4D97-844E-0C16F57B355E}");
  // `source` names where the caller's mail comes from; `context` is then what Scan takes.
  virtual HRESULT Init(IPropertyBag* source, DWORD* context) = 0;
  virtual HRESULT Uninit(IPropertyBag* source, DWORD context) = 0;
  // `properties` is a saved property holder, read from the stream's start. With any verdict it is saved there anew, and
  // the stream then stands at its end. `flags` are bits of ScanFlag.
  virtual HRESULT Scan(IStream* properties, IStream* mail, DWORD context, DWORD* flags) = 0;
};

// Of a mail's source.
constexpr PropertyName CONTEXT_SOURCEID = u"/contentsecurity/item/sourceid";  // VT_I4, an EngineId of mta/mta.h

// Of a mail. Beside these, the scan engine takes those that mta/properties.h lists as coming from the caller. It needs
// the sender and the recipients; each of these is written as "[SMTP:bob@example.com];".
constexpr PropertyName CSEC_PROP_SENDER_EMAIL = u"/contentsecurity/item/senderemailaddress";  // VT_BSTR
constexpr PropertyName CSEC_PROP_ADDR_TO = u"/contentsecurity/item/addrto";                   // VT_BSTR
constexpr PropertyName CSEC_PROP_ITEMMESSAGEID = u"/contentsecurity/item/messageid";          // VT_BSTR, for the log
constexpr PropertyName CSEC_PROP_STAMP_SCL = u"/contentsecurity/item/stampscl";  // VT_I4, 0 to 15, from the engine

// The list router; its flags stand in listrouting/listroute.h. Init makes what all objects share. For each mail:
// CreateListRouteObject, SetSender, AddRecipient for each one, ProcessRecipients, what its result asks for,
// DestroyListRouteObject. Numbers behind pointers travel both ways.
struct IListRouteWrapper : IDispatch {
  static constexpr IID kId = sys::Guid("{6AD4E4FA-E43F-4793-8EA9-4DF63A51172E}");
  virtual HRESULT Init(DWORD* context) = 0;
  virtual HRESULT Uninit(DWORD context) = 0;
  virtual HRESULT SetSender(BSTR sender, DWORD flags) = 0;        // E_FAIL for one that is refused
  virtual HRESULT AddRecipient(BSTR recipient, DWORD flags) = 0;  // S_FALSE for one that is refused
  virtual HRESULT ProcessRecipients(DWORD* result) = 0;           // bits of FLAGS_PROCESS_RECIPIENTS
  virtual HRESULT ProcessMessage(IStream* mail, DWORD* result) = 0;
  virtual HRESULT GetRecipientFlags(DWORD index, DWORD* flags) = 0;  // in the order of AddRecipient
  virtual HRESULT CreateListRouteObject(DWORD context) = 0;
  virtual HRESULT DestroyListRouteObject() = 0;
};

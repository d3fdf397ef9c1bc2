// What a content module is to the engine: a library with the five functions below, which it exports by name. A module
// that reports a hit also writes the verdict's properties (outside/scanfw/actions.h) and sets a bit of its result.
#pragma once

#include "platform/com/interfaces.h"

// The engine's channels: an array of VARIANTs with the objects that an engine lends to its modules. One that could not
// be made is VT_EMPTY. The array stays in its place as long as the module's context lives.
enum EngineChannel : DWORD {
  QLCHAN_ENGINE_PATH = 21,           // VT_BSTR, the registry key with the engine's modules
  QLCHAN_ENGINE_ID = 22,             // VT_UI4
  QLCHAN_CONFIGDB_CONN = 31,         // VT_DISPATCH, a _Connection to config.mdb
  QLCHAN_ORVELMIME_CONTEXT = 35,     // VT_UI4, for CreateMimeMessage
  QLCHAN_USERS_UL = 41,              // VT_UNKNOWN, an IORVELDB
  QLCHAN_DATALOG_LOG = 61,           // VT_UNKNOWN, an IDatalogLog
  QLCHAN_DOMAINS_LOCALDOMAINS = 71,  // VT_DISPATCH, a _Recordset over DOMAIN_LIST; all modules move its cursor
  QLCHAN_PICKUP_SUBMITTER = 91,      // VT_UNKNOWN, an IPickupSubmitter
  QLCHAN_MIDDLEMAN_TX = 96,          // VT_UNKNOWN, an IMiddleManTx
  kEngineChannelCount = 100,
};

// The result of a module's work on a message.
enum ModuleResult : DWORD {
  kModuleStop = 0x2,  // no further module runs; with a module id written, its actions are carried out first
  kModuleModified = 0x4,
  kModuleDelete = 0x8,
  kModuleNoNdr = 0x10,
  kModuleReject = 0x40,
  kModuleAct = 0x80,  // carry out the actions configured for this module now
  kModuleDelay = 0x100,
};

constexpr DWORD kModuleRefresh = 1;  // flag of MTAM_InitMessage3: read the configuration again before this message

extern "C" {

// `context` and `message` are the module's own; the engine keeps them and passes them back. The numbers are always 0.
PLATFORM_API HRESULT MTAM_InitContext3(void** context, VARIANT* channels, DWORD, DWORD);
PLATFORM_API HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT* channels, DWORD flags,
                                       IPropertyBag* bag);
PLATFORM_API HRESULT MTAM_ProcessMessage3(void* message, DWORD* result, VARIANT* channels, DWORD, IPropertyBag* bag);
PLATFORM_API HRESULT MTAM_UnInitMessage3(void* message, VARIANT* channels, DWORD, IPropertyBag* bag);
PLATFORM_API HRESULT MTAM_UnInitContext3(void* context, VARIANT* channels, DWORD, DWORD);

// Need not be there. It is called before the message's turn, for several at a time and while another is in the chain,
// so that the module can work ahead (mta/worksheet.h). The bag has the mail and its envelope.
PLATFORM_API void MTAM_LookAhead(void* context, IPropertyBag* bag);

// Need not be there. False while the module refuses and delays no mail, until it reads its settings again. It is asked
// in a message's turn.
PLATFORM_API bool MTAM_MayTurnAway(void* context);
}

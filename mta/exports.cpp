// The exported interface of the engine.
#include "common/context/module_settings.h"
#include "mta/context.h"
#include "mta/message.h"
#include "mta/module_context.h"
#include "mta/mta.h"
#include "mta/waiting_room.h"
#include "platform/com/handles.h"
#include "platform/system/read_error.h"
#include "platform/text/convert.h"

using MTA_HLPS::kStarLine;

namespace MTA_INTERFACE {
namespace {

// GetEnginePath refuses a path of this many characters or more, so the longest one that
// InitContext gets has 259.
constexpr size_t kPathRoom = 260;

// Goes to the log of the module, not to that of a context, so it also works before a CMTAContext
// exists and after it is gone.
template <class... T>
void Error(std::u16string_view format, const T&... values) {
  ModuleContext().log.Write(kLogError, 1, format, values...);
}
template <class... T>
void Trace(std::u16string_view format, const T&... values) {
  ModuleContext().log.Write(kLogInfo, 2, format, values...);
}

// Frames the reason between lines of stars. The line for the details is left out when they are
// empty.
void LogFailure(std::u16string_view what, std::u16string_view reason, std::u16string_view details = u"") {
  Error(kStarLine);
  Error(u"**  MTA CONTEXT %s FAILED", what);
  Error(kStarLine);
  Error(u"**  Reason : %s", reason);
  if (!details.empty()) Error(u"**  %s", details);
  Error(kStarLine);
}

void LogSuccess(std::u16string_view what) {
  Trace(kStarLine);
  Trace(u"**  MTA CONTEXT %s SUCCESSFULLY", what);
  Trace(kStarLine);
}

// The registry key with the engine's modules.
HRESULT GetEnginePath(DWORD engine_id, std::u16string* path) {
  // Under the key "Engines" a value named by the decimal id holds the name of the engine's own
  // subkey. With id 3 and the value "Inbound", the path ends in "\Engines\Inbound".
  const std::u16string engines = ModuleContext().Text(MCXPROP_BASEREGKEY) + u"\\Engines";
  sys::RegKey key;
  if (const DWORD error = key.Open(sys::RegRoot::kLocalMachine, engines); error != ERROR_SUCCESS) {
    Error(u"::InputEnginePlugInList,Failed to open Base Engine Definitions Key[%s],GetLastError[%lu],return[E_FAIL]",
          engines, error);
    return E_FAIL;
  }
  const std::u16string id = text::Format(u"%lu", engine_id);
  const auto engine = key.Text(id);
  if (!engine) {
    Error(u"::InputEnginePlugInList,Failed to get Engine ID Value [%s] in [%s],GetLastError[%lu],return[E_FAIL]", id,
          engines, sys::ReadError(key, id));
    return E_FAIL;
  }
  *path = engines + u'\\' + *engine;
  if (path->size() >= kPathRoom) {
    Error(u"::GetEnginePath,sEngines[%s]", *path);
    return E_FAIL;
  }
  Trace(u"::GetEnginePath,sEngines[%s]", *path);
  return S_OK;
}

// Finds the engine's registry path and starts the context with it. A failure of either step comes
// back as plain E_FAIL, and its own HRESULT stands only in the log; a success code of InitContext
// is passed on as it is.
HRESULT StartContext(CMTAContext* context, DWORD engine_id) {
  const auto log_failure = [](std::u16string_view step, HRESULT result) {
    LogFailure(u"INITIALIZATION", u"Context initialization failed.",
               text::Format(u"HRESULT returned by %s : 0x%X / %li", step, result, result));
    return E_FAIL;
  };
  std::u16string path;
  if (const HRESULT result = GetEnginePath(engine_id, &path); FAILED(result)) {
    return log_failure(u"::GetEnginePath()", result);
  }
  const HRESULT result = context->InitContext(path, engine_id);
  return FAILED(result) ? log_failure(u"CMTAMContext::InitContext()", result) : result;
}

}  // namespace

// Sets up the module's context first, then creates the engine's context, puts it under a handle
// and starts it. The handle is written to the caller before the start and is removed again if that
// fails, so a caller must go by the return value and not by the handle.
LONG MTA_Init(DWORD* context, DWORD engine_id) {
  if (!context || FAILED(com::Guard([] { return ModuleContext().initContext() ? S_OK : E_FAIL; }))) return E_FAIL;
  Trace(u"::MTA_Init,dwMPID[%lu]", engine_id);
  HRESULT result = E_FAIL;
  try {
    auto created = std::make_unique<CMTAContext>();
    const DWORD handle = com::PutHandle(created.get());
    *context = handle;
    // An exception here leaves the result at E_FAIL, so control goes on to the branch that removes
    // the handle, and the unique_ptr deletes the context.
    try {
      result = StartContext(created.get(), engine_id);
    } catch (...) {
      LogFailure(u"INITIALIZATION", u"Exception raised initializing context using context pointer.");
    }
    if (SUCCEEDED(result)) {
      LogSuccess(u"INITIALIZED");
      Trace(u"**  MTA_Init() returning context pointer = %lu", handle);
      // From here on only the handle leads to the object; MTA_Uninit takes it back into a
      // unique_ptr and deletes it.
      created.release();
    } else {
      com::RemoveHandle(handle);
    }
  } catch (...) {
    LogFailure(u"INITIALIZATION", u"Exception raised creating context and returning context pointer.");
  }
  Trace(u"::MTA_Init,return[0x%X]", result);
  // Balances the initContext() above. After a success that call stays open until MTA_Uninit.
  if (FAILED(result)) ModuleContext().uninitContext();
  return result;
}

// Ends what MTA_Init has started. The handle is removed before the context is shut down, and the
// context is deleted at the end of the try block even when UnInitContext fails or throws.
LONG MTA_Uninit(DWORD context) {
  Trace(u"::MTA_Uninit");
  HRESULT result = E_FAIL;
  bool was_ready = false;
  try {
    const std::unique_ptr<CMTAContext> ended(static_cast<CMTAContext*>(com::RemoveHandle(context)));
    // Kept outside the try block because the pointer is gone when the module's context is
    // released, which must follow the deletion of the engine's context. A handle without a context
    // has no initContext() to balance.
    was_ready = ended != nullptr;
    if (!ended) {
      LogFailure(u"UNINITIALIZATION", u"NULL context pointer provided by sink to MTA_Uninit");
    } else if (result = ended->UnInitContext(); FAILED(result)) {
      LogFailure(u"UNINITIALIZATION", u"Context uninitialization failed.",
                 text::Format(u"HRESULT returned by UnInitContext() : %X", result));
    } else {
      LogSuccess(u"UNINITIALIZED");
      result = S_OK;
    }
  } catch (...) {
    LogFailure(u"UNINITIALIZATION", u"Exception raised using provided context pointer.");
    result = E_FAIL;
  }
  Trace(u"::MTA_Uninit,return[0x%X]", result);
  if (was_ready) ModuleContext().uninitContext();
  return result;
}

// Needs no handle: the waiting room belongs to the process and not to one engine.
void MTA_MakeRoom() {
  WaitingRoom::OfProcess().MakeRoomInMemory();
}

// A constructor has no result to return, so a missing context or an exception leaves message_
// null. The other methods test for that and answer E_FAIL or false.
CMessage::CMessage(DWORD context) : message_(nullptr) {
  auto* const owner = static_cast<CMTAContext*>(com::GetHandle(context));
  try {
    if (owner) message_ = new CIMessage(owner);
  } catch (...) {
  }
  if (!message_) Error(u"CMessage::CMessage,Unexpected exception new CIMessage.");
}

CMessage::CMessage(const CMessage& other) = default;
CMessage& CMessage::operator=(const CMessage& other) = default;

CMessage::~CMessage() {
  delete message_;
}

LONG CMessage::setProp(const char16_t* name, VARIANT* value) {
  return message_ ? message_->setProp(name, value) : E_FAIL;
}

LONG CMessage::getProp(const char16_t* name, VARIANT* value) {
  return message_ ? message_->getProp(name, value) : E_FAIL;
}

bool CMessage::SetSender(const char* address, DWORD flags) {
  return message_ && message_->SetSender(text::View(address), flags);
}

bool CMessage::AddRecipient(const char* address, DWORD flags) {
  return message_ && message_->AddRecipient(text::View(address), flags);
}

bool CMessage::ClearRecipientList() {
  return message_ && message_->ClearRecipientList();
}

LONG CMessage::SetIStream(IStream* stream) {
  return message_ ? message_->SetIStream(stream) : E_FAIL;
}

LONG CMessage::ProcessMessage(DWORD* flags) {
  return message_ ? message_->PM(flags) : E_FAIL;
}

}  // namespace MTA_INTERFACE

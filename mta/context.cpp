/*
 * Starts an engine, sends messages through it and stops it. The start opens the admin log, the
 * string table and the engine in that order, and messages are refused until the engine has begun
 * well. A message is examined and its questions are asked outside the turnstile; the engine's
 * chain runs inside it, so that the work before holds up no other mail. Log lines that go through
 * the context get the engine's id here.
 */
#include "mta/context.h"

#include "mta/actions/mail_edits.h"
#include "mta/bag.h"
#include "mta/module_context.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "platform/com/stream.h"

namespace {

constexpr DWORD kAdminLogSize = 2621440;

// Tells the debug log when a message begins to wait for its turn, and when that is over.
class AutoCritSec {
 public:
  AutoCritSec() { ModuleContext().log.Write(kLogInfo, 2, u"this[0x%X],AutoCritSec[CMTAContext]::AutoCritSec", this); }
  ~AutoCritSec() { ModuleContext().log.Write(kLogInfo, 2, u"this[0x%X],AutoCritSec[CMTAContext]::~AutoCritSec", this); }
};

// Its turn may take as long as those of a hundred small ones.
bool IsLarge(IPropertyBag* message) {
  constexpr ULONGLONG kLarge = 1 << 20;
  const auto mail = ReadProperty(message, ORVEL_MTA_IStream);
  ULONGLONG size = 0;
  // Exactly 1048576 bytes still count as small, and so does a message whose stream is absent or
  // cannot tell its size.
  return mail && SUCCEEDED(com::SizeOf(mail->Object<IStream>().get(), &size)) && size > kLarge;
}

}  // namespace

// strings_ is declared before engine_ and so outlives it, as the engine keeps a pointer to it.
CMTAContext::CMTAContext() : strings_(this), engine_(this, &strings_) {}

HRESULT CMTAContext::InitContext(const std::u16string& engine_path, DWORD engine_id) {
  engine_id_ = engine_id;
  const OperationLog log(this, this, u"CMTAContext::InitContext");
  const std::string admin_log = EngineLogPath(engine_path, ".log");
  log.Trace(u"sAdminLogFile[%S]", admin_log);
  // Without the admin log the start goes on; without the string table it ends in E_FAIL.
  if (!admin_log_.Open(u"QL_MTA", admin_log, kAdminLogSize, 1)) {
    log.Error(u"m_AdminLog.init FAILED, HRESULT[0x%0X]", E_FAIL);
  }
  if (FAILED(strings_.init())) {
    log.Error(u"ContextStrings.init FAILED");
    return E_FAIL;
  }
  const HRESULT result = engine_.IE(engine_path);
  is_initialised_ = SUCCEEDED(result);
  log.Trace(u"return[0x%X]", result);
  return result;
}

HRESULT CMTAContext::UnInitContext() {
  const OperationLog log(this, this, u"CMTAContext::UnInitContext");
  log.Trace(u"Uninitializing engine");
  is_initialised_ = false;
  // The engine ends first, for it can still reach the strings and the log through its pointers.
  const HRESULT result = engine_.UE();
  strings_.uninit();
  admin_log_.Close();
  return result;
}

HRESULT CMTAContext::ProcessMessage(IPropertyBag* bag, DWORD, DWORD* flags) {
  Trace(u"this[0x%X],CMTAContext::ProcessMessage", this);
  if (!is_initialised_) return E_FAIL;
  const AutoCritSec turn;
  try {
    engine_.LookAhead(bag);
    CMTAEngine::Message message{.bag = bag, .worksheet = Worksheet::In(bag), .is_large = IsLarge(bag)};
    HRESULT result = E_FAIL;
    // PM also returns success when a module has questions, with message.next still at that module.
    // Had the third one asked, the next round would get its answers outside the turn and run the
    // third again, but not the first two.
    do {
      engine_.AskQuestions(&message);
      turnstile_.Pass([&] { result = engine_.PM(&message, flags); }, message.is_large);
    } while (SUCCEEDED(result) && message.worksheet->questions);
    return result;
  } catch (const _com_error& error) {
    Error(u"this[0x%X],COM Exception caught: %s [%#X]", this, error.ErrorMessage(), error.Error());
    return error.Error() == kUnreadableMail ? kUnreadableMail : E_FAIL;
  } catch (...) {
    Error(u"this[0x%X],Exception caught.", this);
    return E_FAIL;
  }
}

// Such mails may be large, and nobody waits while they are copied.
bool CMTAContext::TagUnreadable(IStream* mail) {
  if (!is_initialised_ || engine_id_ != kSourceSubmission) return false;
  ActionConfig config;
  turnstile_.Pass([&] { config = engine_.FindTag(); });
  if (config.actions == 0) return false;
  const HRESULT result = ACTIONSLIB::TagUnreadable(mail, mime_context(), config);
  if (FAILED(result)) Error(u"this[0x%X],CMTAContext::TagUnreadable,Tagging...FAILED,HRESULT[0x%X]", this, result);
  // A success code other than S_OK also gives false, but no error is logged for it.
  return result == S_OK;
}

bool CMTAContext::LogsLevel(DWORD level) const {
  return ModuleContext().log.LogsLevel(level);
}

// The text opens a column of its own behind the engine's id. Percent signs that are still doubled come out single.
void CMTAContext::WriteLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) {
  char16_t text[kLogLineRoom];
  const size_t length = text::FormatArgsTo(text, kLogLineRoom, format, values);
  size_t size = 0;
  // Works in place, as size never passes i: "50%% done" becomes "50% done", and four signs in a
  // row become two.
  for (size_t i = 0; i < length; ++i) {
    text[size++] = text[i];
    if (text[i] == u'%' && text[i + 1] == u'%') ++i;
  }
  ModuleContext().log.Write(type, level, u"[ID:%d]\",\"%s", engine_id_, std::u16string_view(text, size));
}

void CMTAContext::WriteAdminLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) {
  admin_log_.WriteArgs(type, level, format, values);
}

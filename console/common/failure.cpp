/*
 * Turns exceptions into a code with a readable reason, so that callers can test a value where they
 * would have to catch. Attempt builds on FailureOf and adds the log line and the message;
 * RaiseLastError goes the other way and makes an exception of the system's last error.
 */
#include "console/common/failure.h"

#include "console/common/settings.h"
#include "platform/ado/ado.h"
#include "platform/ado/locked_error.h"
#include "platform/com/described.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kLocked = 20002, kGone = 20025;

}  // namespace

std::optional<Failure> FailureOf(const std::function<void()>& work) {
  try {
    work();
    return std::nullopt;
  } catch (const ado::LockedError& error) {
    return Failure{error.Error(), ui::Text(kLocked)};
  } catch (const _com_error& error) {
    // A page finds no record where there was one.
    return Failure{error.Error(), error.Error() == ado::kNoCurrentRecord ? ui::Text(kGone) : com::ReasonOf(error)};
  } catch (const std::bad_alloc&) {
    // std::bad_alloc is itself a std::exception, so this handler must stay ahead of the general
    // one, or a lack of memory would be reported as E_FAIL.
    return Failure{E_OUTOFMEMORY, sys::ErrorText(ERROR_OUTOFMEMORY)};
  } catch (const std::exception& error) {
    return Failure{E_FAIL, text::FromUtf8(error.what())};
  }
}

bool Attempt(const char16_t* log_format, int text_id, const std::function<void()>& work) {
  const std::optional<Failure> failure = FailureOf(work);
  if (!failure) return true;
  g_consoleSettings.Log(kError, log_format, failure->code, failure->reason);
  ui::ShowError(text_id, failure->reason);
  return false;
}

void RaiseLastError() {
  const DWORD error = sys::LastError();
  // HRESULT_FROM_WIN32(0) is S_OK, a success, so E_FAIL stands in when no error is set. Error 5
  // becomes 0x80070005.
  throw _com_error(error ? HRESULT_FROM_WIN32(error) : E_FAIL, error ? sys::ErrorText(error) : u"");
}

}  // namespace console

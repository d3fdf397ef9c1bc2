/*
 * Builds the narrow descriptions of the exceptions, and fetches the system's text for a code that
 * comes without one.
 */
#include "modules/framework/exception.h"

#include "platform/system/error.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace framework {

std::string Exception::GetDescription() const {
  return text::WideToNarrow(text_);
}

HResultException::HResultException(HRESULT code, const char16_t* function, int line)
    : HResultException(sys::ErrorText(DWORD(code)), code, function, line) {}

std::string HResultException::GetDescription() const {
  // %S takes the wide text into a narrow one; code 5 would show as 0x00000005.
  return text::Format("%S [HResult: 0x%08lX]", text(), code_);
}

}  // namespace framework

/*
 * Gives _com_error its text when it is constructed, so ErrorMessage only returns a stored string.
 * The system's own text comes first, then the range that interfaces number for themselves, and
 * last the bare code.
 */
#include "platform/com/error.h"

#include "platform/com/unknown.h"
#include "platform/text/format.h"

namespace {

// Codes that an interface defines for itself.
constexpr DWORD kFirstDispatchError = 0x80040200;
constexpr DWORD kLastDispatchError = 0x8004FFFF;

std::u16string MessageOf(HRESULT result) {
  const DWORD code = DWORD(result);
  if (sys::HasErrorText(code)) return sys::ErrorText(code);
  // 0x80040201 gives "IDispatch error #1".
  if (code > kFirstDispatchError && code <= kLastDispatchError)
    return text::Format(u"IDispatch error #%d", code - kFirstDispatchError);
  return text::Format(u"Unknown error 0x%0lX", code);
}

}  // namespace

_com_error::_com_error(HRESULT code, std::u16string description, std::u16string source)
    : code_(code), message_(MessageOf(code)), description_(std::move(description)), source_(std::move(source)) {}

// Defined here and not in the header, so that the class's virtual table has one home.
_com_error::~_com_error() = default;

void com::RaiseNullPointer() {
  throw _com_error(E_POINTER);
}

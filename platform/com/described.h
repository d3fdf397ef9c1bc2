// Failures that keep their description on the way through a COM method.
#pragma once

#include "platform/com/error.h"
#include "platform/com/error_info.h"

namespace com {

// The words of the object that failed, or else those for the code.
inline const std::u16string& ReasonOf(const _com_error& error) {
  return error.Description().empty() ? error.ErrorMessage() : error.Description();
}

// Guard for a method whose caller may ask GetErrorInfo.
template <class Body>
HRESULT GuardDescribed(Body body) noexcept {
  return Guard([&] {
    SetErrorInfo(0, nullptr);
    try {
      return body();
    } catch (const _com_error& error) {
      return Fail(error.Error(), ReasonOf(error), error.Source());
    }
  });
}

// What the thread's last call has left, which is then gone; empty without a description.
inline std::u16string TakeDescription() {
  Ptr<IErrorInfo> info;
  Bstr description;
  if (GetErrorInfo(0, info.Out()) == S_OK) info->GetDescription(description.Out());
  return description.str();
}

// Check for the result of such a method.
inline HRESULT CheckDescribed(HRESULT result) {
  if (FAILED(result)) throw _com_error(result, TakeDescription());
  return result;
}

}  // namespace com

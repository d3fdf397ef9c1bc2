// The one exception type for failed COM calls, shared by all libraries of a process, and the wrapper that turns
// exceptions into result codes at the edge of a component.
#pragma once

#include <new>
#include <string>

#include "platform/system/error.h"
#include "platform/text/types.h"

class PLATFORM_API _com_error {
 public:
  explicit _com_error(HRESULT code, std::u16string description = {}, std::u16string source = {});
  virtual ~_com_error();

  HRESULT Error() const { return code_; }
  const std::u16string& ErrorMessage() const { return message_; }     // the code's own text
  const std::u16string& Description() const { return description_; }  // of the object that failed; may be empty
  const std::u16string& Source() const { return source_; }

 private:
  HRESULT code_;
  std::u16string message_;
  std::u16string description_;
  std::u16string source_;
};

namespace com {

// Passes a success code on and raises a failure.
inline HRESULT Check(HRESULT result) {
  if (FAILED(result)) throw _com_error(result);
  return result;
}

// Runs the body of an exported function or COM method: no exception leaves it.
template <class Body>
HRESULT Guard(Body body) noexcept {
  try {
    return body();
  } catch (const _com_error& error) {
    return error.Error();
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_UNEXPECTED;
  }
}

}  // namespace com

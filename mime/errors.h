// The exceptions that the MIME library throws inside itself. CMimeMessage::Load and Save and the COM objects turn them
// into result codes.
#pragma once

#include <new>

#include "platform/system/error.h"
#include "platform/text/types.h"

namespace mime {

class CBaseException {
 public:
  explicit CBaseException(HRESULT result, const char16_t* text = nullptr) : result_(result), text_(text) {}
  virtual ~CBaseException() = default;

  HRESULT GetHResult() const { return result_; }
  const char16_t* GetText() const { return text_; }  // may be null

 private:
  HRESULT result_;
  const char16_t* text_;
};

// A failed read, write or seek.
class CIOException final : public CBaseException {
 public:
  using CBaseException::CBaseException;
};

// A failed call of another component.
class CCOMException final : public CBaseException {
 public:
  using CBaseException::CBaseException;
};

// Runs the body of an entry point: no exception leaves it.
template <class Body>
HRESULT Guard(Body body) noexcept {
  try {
    return body();
  } catch (const CBaseException& error) {
    return error.GetHResult();
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_UNEXPECTED;
  }
}

}  // namespace mime

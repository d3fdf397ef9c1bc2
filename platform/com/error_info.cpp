/*
 * Keeps one error object for each thread. Fail or SetErrorInfo replaces it and GetErrorInfo takes
 * it away, so a description must be fetched on the thread of the failed call and before another
 * call replaces it.
 */
#include "platform/com/error_info.h"

#include "platform/com/error.h"

namespace {

thread_local com::Ptr<IErrorInfo> last_error;

class ErrorInfo final : public com::Object<IErrorInfo> {
 public:
  ErrorInfo(std::u16string_view description, std::u16string_view source, const IID& id)
      : description_(description), source_(source), id_(id) {}

  HRESULT GetGUID(GUID* id) override { return id ? (*id = id_, S_OK) : E_POINTER; }
  HRESULT GetSource(BSTR* source) override { return Copy(source_, source); }
  HRESULT GetDescription(BSTR* description) override { return Copy(description_, description); }

 private:
  static HRESULT Copy(std::u16string_view text, BSTR* copy) {
    if (!copy) return E_POINTER;
    // NewBstr throws when memory runs out; Guard makes that a result code, and *copy is then not
    // assigned.
    return com::Guard([&] { return *copy = com::NewBstr(text), S_OK; });
  }

  const std::u16string description_;
  const std::u16string source_;
  const IID id_;
};

}  // namespace

HRESULT SetErrorInfo(ULONG, IErrorInfo* info) {
  last_error = info;
  return S_OK;
}

HRESULT GetErrorInfo(ULONG, IErrorInfo** info) {
  if (!info) return E_POINTER;
  *info = last_error.Detach();
  return *info ? S_OK : S_FALSE;
}

HRESULT com::Fail(HRESULT code, std::u16string_view description, std::u16string_view source, const IID& interface_id) {
  last_error = Make<ErrorInfo>(description, source, interface_id);
  // Handed back unchanged, so a method can end with `return Fail(...)`.
  return code;
}

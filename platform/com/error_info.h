// What a failed call says beyond its code: kept for each thread until its caller takes it.
#pragma once

#include <string_view>

#include "platform/com/bstr.h"
#include "platform/com/unknown.h"

struct IErrorInfo : IUnknown {
  static constexpr IID kId = sys::Guid("{1CF2B120-547D-101B-8E65-08002B2BD119}");
  virtual HRESULT GetGUID(GUID* id) = 0;  // of the interface that failed
  virtual HRESULT GetSource(BSTR* source) = 0;
  virtual HRESULT GetDescription(BSTR* description) = 0;
};

PLATFORM_API HRESULT SetErrorInfo(ULONG reserved, IErrorInfo* info);
PLATFORM_API HRESULT GetErrorInfo(ULONG reserved, IErrorInfo** info);  // S_FALSE when there is none

namespace com {

// Leaves a description for the caller and returns the code, for a method that ends with it.
PLATFORM_API HRESULT Fail(HRESULT code, std::u16string_view description, std::u16string_view source,
                          const IID& interface_id = {});

}  // namespace com

// Counted UTF-16 text that crosses interfaces. It may hold zeros; a null one reads as empty, yet the two can be told
// apart.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

#include "platform/text/types.h"

using BSTR = char16_t*;

PLATFORM_API BSTR SysAllocStringLen(const char16_t* text, UINT length);  // uninitialised without a text
PLATFORM_API void SysFreeString(BSTR text);
PLATFORM_API UINT SysStringLen(BSTR text);
PLATFORM_API UINT SysStringByteLen(BSTR text);

// Memory that one component allocates and another frees.
PLATFORM_API void* CoTaskMemAlloc(size_t size);
PLATFORM_API void CoTaskMemFree(void* memory);

namespace com {

inline std::u16string_view View(BSTR text) {
  return {text, SysStringLen(text)};
}
// Never null: std::bad_alloc when there is no room for the text.
PLATFORM_API BSTR NewBstr(std::u16string_view text);

// Owns a BSTR.
class Bstr {
 public:
  Bstr() = default;
  explicit Bstr(std::u16string_view text) : text_(NewBstr(text)) {}
  Bstr(const Bstr& other) : text_(other.text_ ? NewBstr(other.view()) : nullptr) {}
  Bstr(Bstr&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
  ~Bstr() { SysFreeString(text_); }
  Bstr& operator=(Bstr other) noexcept {
    std::swap(text_, other.text_);
    return *this;
  }

  BSTR get() const { return text_; }
  std::u16string_view view() const { return View(text_); }
  std::u16string str() const { return std::u16string(view()); }
  BSTR Detach() { return std::exchange(text_, nullptr); }
  BSTR* Out() {
    SysFreeString(std::exchange(text_, nullptr));
    return &text_;
  }

 private:
  BSTR text_ = nullptr;
};

}  // namespace com

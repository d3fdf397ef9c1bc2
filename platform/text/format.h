// The formatter behind all message texts of the suite: printf texts with the old platform's meaning, rendered from
// arguments that carry their types. Whatever a format or its arguments hold, the result is harmless text.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/text/types.h"

namespace text {

// One value of an argument list. Texts are viewed, not copied: an argument lives as long as the call it is made for.
class Arg {
 public:
  enum class Kind : BYTE { kNumber, kReal, kNarrow, kWide, kPointer };

  template <class T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) Arg(T value)
      : kind_(Kind::kNumber), size_(sizeof(T)), number_(static_cast<ULONGLONG>(value)) {}
  Arg(double value) : kind_(Kind::kReal), size_(sizeof value), real_(value) {}
  Arg(const char* text) : Arg(std::string_view(text ? text : "")) { null_ = !text; }
  Arg(const char16_t* text) : Arg(std::u16string_view(text ? text : u"")) { null_ = !text; }
  Arg(std::string_view text) : kind_(Kind::kNarrow), size_(text.size()), narrow_(text.data()) {}
  Arg(std::u16string_view text) : kind_(Kind::kWide), size_(text.size()), wide_(text.data()) {}
  Arg(const std::string& text) : Arg(std::string_view(text)) {}
  Arg(const std::u16string& text) : Arg(std::u16string_view(text)) {}
  Arg(const void* pointer) : kind_(Kind::kPointer), size_(sizeof pointer), pointer_(pointer) { null_ = !pointer; }
  Arg(std::nullptr_t) : Arg(static_cast<const void*>(nullptr)) {}

  Kind kind() const { return kind_; }
  bool is_null() const { return null_; }                        // a null text or pointer
  ULONGLONG number() const { return number_; }                  // kNumber: sign-extended to 64 bits
  size_t number_size() const { return size_; }                  // kNumber: bytes of the type it was given in
  double real() const { return real_; }                         // kReal
  std::string_view narrow() const { return {narrow_, size_}; }  // kNarrow
  std::u16string_view wide() const { return {wide_, size_}; }   // kWide
  const void* pointer() const { return pointer_; }              // kPointer

 private:
  Kind kind_;
  bool null_ = false;
  size_t size_;
  union {
    ULONGLONG number_;
    double real_;
    const char* narrow_;
    const char16_t* wide_;
    const void* pointer_;
  };
};

using Args = std::span<const Arg>;

// What a conversion without an argument shows. A text that people write, as those of string tables, may hold a "%s"
// that nobody thought of: it stays legible.
enum class Missing { kNothing, kAsWritten };

PLATFORM_API std::string FormatArgs(std::string_view format, Args args, Missing missing = Missing::kNothing);
PLATFORM_API std::u16string FormatArgs(std::u16string_view format, Args args, Missing missing = Missing::kNothing);

// Into a buffer of `room` characters: cut when it does not fit, 8-bit text at a whole character, and always terminated.
// Returns the length written.
PLATFORM_API size_t FormatArgsTo(char* buffer, size_t room, std::string_view format, Args args);
PLATFORM_API size_t FormatArgsTo(char16_t* buffer, size_t room, std::u16string_view format, Args args);

template <class... T>
std::string Format(std::string_view format, const T&... values) {
  const Arg args[] = {Arg(values)..., Arg(0)};
  return FormatArgs(format, Args(args, sizeof...(T)));
}
template <class... T>
std::u16string Format(std::u16string_view format, const T&... values) {
  const Arg args[] = {Arg(values)..., Arg(0)};
  return FormatArgs(format, Args(args, sizeof...(T)));
}
template <class Char, class... T>
size_t FormatTo(Char* buffer, size_t room, std::type_identity_t<std::basic_string_view<Char>> format,
                const T&... values) {
  const Arg args[] = {Arg(values)..., Arg(0)};
  return FormatArgsTo(buffer, room, format, Args(args, sizeof...(T)));
}

}  // namespace text

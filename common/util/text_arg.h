// Texts of either width. An operation that does not depend on the width takes a TextArg and gives its result to a
// TextOut, so it is written and declared once and serves narrow (ANSI) and wide (UTF-16) callers alike.
#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "platform/text/convert.h"

namespace util {

// Whatever holds a text: a literal, a pointer (null reads as empty), a string or a view.
inline std::string_view AsView(const char* text) {
  return text::View(text);
}
inline std::u16string_view AsView(const char16_t* text) {
  return text::View(text);
}
inline std::string_view AsView(std::string_view text) {
  return text;
}
inline std::u16string_view AsView(std::u16string_view text) {
  return text;
}

template <class T>
concept TextLike = requires(const T& text) {
  AsView(text);
};

// The text in the width that is asked for.
template <class Char>
std::basic_string<Char> ConvertTo(std::string_view ansi) {
  if constexpr (sizeof(Char) == 1)
    return std::string(ansi);
  else
    return text::FromAnsi(ansi);
}
template <class Char>
std::basic_string<Char> ConvertTo(std::u16string_view text) {
  if constexpr (sizeof(Char) == 1)
    return text::ToAnsi(text);
  else
    return std::u16string(text);
}

// It views the caller's text, so it lives as long as the call that it is made for.
class TextArg {
 public:
  TextArg() = default;
  TextArg(const TextLike auto& text) : text_(AsView(text)) {}

  bool empty() const {
    return std::visit([](auto text) { return text.empty(); }, text_);
  }
  template <class Char>
  std::basic_string<Char> As() const {
    return std::visit([](auto text) { return ConvertTo<Char>(text); }, text_);
  }
  std::u16string Wide() const { return As<char16_t>(); }
  std::string Narrow() const { return As<char>(); }
  std::string Native() const;  // as file names and files have it, in UTF-8

 private:
  std::variant<std::string_view, std::u16string_view> text_;
};

// The caller's string, or none.
class TextOut {
 public:
  TextOut(std::nullptr_t = nullptr) {}
  TextOut(std::string* narrow) : narrow_(narrow) {}
  TextOut(std::u16string* wide) : wide_(wide) {}

  explicit operator bool() const { return narrow_ || wide_; }
  void Set(std::u16string_view text) const;
  void SetNative(std::string_view native) const;

 private:
  std::string* narrow_ = nullptr;
  std::u16string* wide_ = nullptr;
};

}  // namespace util

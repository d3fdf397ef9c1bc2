// The suite's growable text buffers, one class for each width. The capacity follows a rule that callers can see: it is
// a multiple of 128 and always greater than the text's length.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

#include "common/util/text_arg.h"
#include "platform/text/format.h"

namespace util {

template <class Char>
class CHlpString {
 public:
  using View = std::basic_string_view<Char>;

  CHlpString() : CHlpString(size_t{2}) {}
  explicit CHlpString(size_t capacity) : buffer_(CapacityFor(capacity) + 1) {}
  CHlpString(const TextLike auto& text) : CHlpString() { Assign(text); }

  CHlpString& Assign(const TextArg& text) { return Replace(0, text.As<Char>()); }
  CHlpString& Assign(Char c) { return Replace(0, View(&c, 1)); }
  CHlpString& Append(const TextArg& text) { return Replace(Length(), text.As<Char>()); }
  CHlpString& Append(Char c) { return Replace(Length(), View(&c, 1)); }
  CHlpString& AppendIfMissing(Char c) { return Text().ends_with(c) ? *this : Append(c); }

  const Char* c_str() const { return buffer_.data(); }
  View Text() const { return c_str(); }
  operator View() const { return Text(); }
  size_t Length() const { return Text().size(); }
  size_t Capacity() const { return buffer_.size() - 1; }

  void Grow(size_t length) {
    if (length >= Capacity()) buffer_.resize(CapacityFor(length) + 1);
  }

  // Any place below the capacity. Elsewhere nothing is set, and 0 is read.
  int SetAt(size_t index, Char c) {
    if (index >= Capacity()) return 0;
    buffer_[index] = c;
    return 1;
  }
  Char GetAt(size_t index) const { return index < Capacity() ? buffer_[index] : Char(); }

  // -1 when it is absent.
  int Find(const TextArg& part) const { return static_cast<int>(Text().find(part.As<Char>())); }
  int FindChar(Char c) const { return static_cast<int>(Text().find(c)); }
  int FindLastChar(Char c) const { return static_cast<int>(Text().rfind(c)); }

  // The room is a little more than 512 characters, or the capacity when that is larger. What is longer is cut.
  template <class... T>
  CHlpString& Format(View format, const T&... values) {
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    return FormatAt(0, Capacity() <= 512 ? CapacityFor(512) : Capacity(), format, text::Args(args, sizeof...(T)));
  }
  template <class... T>
  CHlpString& AppendFormat(View format, const T&... values) {
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    const size_t length = Length();
    const size_t capacity = Capacity() - length <= 512 ? CapacityFor(length + 513) : Capacity();
    return FormatAt(length, capacity, format, text::Args(args, sizeof...(T)));
  }

  // Cuts a longer text and returns the length.
  size_t Truncate(size_t length) {
    if (length < Length()) buffer_[length] = Char();
    return Length();
  }

  // The first or last characters; empty when the text has fewer.
  CHlpString Left(size_t count) const { return count <= Length() ? Text().substr(0, count) : View(); }
  CHlpString Right(size_t count) const { return count <= Length() ? Text().substr(Length() - count) : View(); }
  CHlpString Mid(size_t start, size_t count = View::npos) const {
    return start < Length() ? Text().substr(start, count) : View();
  }

  void ClearText() { std::fill(buffer_.begin(), buffer_.end(), Char()); }

  // By the value of the units. A null text is neither equal to another nor less.
  static int Equals(const Char* a, const Char* b) { return a && b && View(a) == View(b); }
  static int Less(const Char* a, const Char* b) { return a && b && View(a) < View(b); }

 private:
  static size_t CapacityFor(size_t length) { return (length / 128 + 1) * 128; }

  // Puts the text in the place of all that follows `start`.
  CHlpString& Replace(size_t start, View text) {
    Grow(start + text.size());
    text.copy(&buffer_[start], text.size());
    buffer_[start + text.size()] = Char();
    return *this;
  }
  // The arguments may be parts of this very text, so it stays until the new one is complete.
  CHlpString& FormatAt(size_t start, size_t capacity, View format, text::Args args) {
    std::vector<Char> next(capacity + 1);
    std::copy_n(buffer_.begin(), start, next.begin());
    text::FormatArgsTo(&next[start], capacity - start, format, args);
    buffer_.swap(next);
    return *this;
  }

  std::vector<Char> buffer_;  // one character more than the capacity, zero behind the text
};
using CHlpStringA = CHlpString<char>;
using CHlpStringW = CHlpString<char16_t>;

}  // namespace util

#include "common/util/text_arg.h"

namespace util {
namespace {

// File names are bytes. Where narrow text is UTF-8 they pass as they are, so that every name can be reached.
bool NarrowIsNative() {
  constexpr DWORD kUtf8 = 65001;
  return text::AnsiCodePage() == kUtf8;
}

}  // namespace

std::string TextArg::Native() const {
  const std::string_view* narrow = std::get_if<std::string_view>(&text_);
  return narrow && NarrowIsNative() ? std::string(*narrow) : text::ToUtf8(Wide());
}

void TextOut::Set(std::u16string_view text) const {
  if (narrow_) *narrow_ = text::ToAnsi(text);
  if (wide_) *wide_ = text;
}

void TextOut::SetNative(std::string_view native) const {
  if (narrow_ && NarrowIsNative())
    *narrow_ = native;
  else
    Set(text::FromUtf8(native));
}

}  // namespace util

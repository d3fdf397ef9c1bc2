// Which addresses may be handed to the person's browser. Some come from other servers, and none of those may name a
// file, a program or an option of the browser.
#pragma once

#include <algorithm>
#include <string_view>

#include "platform/text/compare.h"

namespace ui {

inline bool MayOpenAddress(std::u16string_view address) {
  constexpr std::u16string_view kSchemes[] = {u"http://", u"https://", u"mailto:"};
  const auto has = [&](std::u16string_view scheme) {
    return address.size() > scheme.size() && text::EqualNoCaseAscii(address.substr(0, scheme.size()), scheme);
  };
  return std::ranges::any_of(kSchemes, has) && std::ranges::none_of(address, [](char16_t c) { return c < u' '; });
}

}  // namespace ui

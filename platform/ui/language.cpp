#include "platform/ui/language.h"

#include <unicode/ucol.h>

#include "platform/text/user_locale.h"

namespace ui {
namespace {

const UCollator* Collator() {
  static const icu::LocalUCollatorPointer collator = [] {
    UErrorCode error = U_ZERO_ERROR;
    icu::LocalUCollatorPointer opened(ucol_open(text::UserLocale().c_str(), &error));
    if (U_FAILURE(error)) throw std::runtime_error("the order of the language " + text::UserLocale() + " is not known");
    ucol_setStrength(opened.getAlias(), UCOL_SECONDARY);
    return opened;
  }();
  return collator.getAlias();
}

}  // namespace

std::string LanguageKey(std::u16string_view text) {
  std::string key(2 * text.size() + 16, '\0');
  const auto fill = [&] {
    return size_t(ucol_getSortKey(Collator(), text.data(), int32_t(text.size()), reinterpret_cast<uint8_t*>(key.data()),
                                  int32_t(key.size())));
  };
  const size_t needed = fill();
  const bool fitted = needed <= key.size();
  key.resize(needed);
  if (!fitted) fill();
  return key;
}

}  // namespace ui

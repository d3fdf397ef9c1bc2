/*
 * Turns a text into an ICU sort key, so that a plain comparison of bytes gives the order of the
 * language.
 */
#include "platform/ui/language.h"

#include <unicode/ucol.h>

#include "platform/system/per_installation.h"
#include "platform/text/user_locale.h"

namespace ui {
namespace {

struct Collator {
  Collator() {
    UErrorCode error = U_ZERO_ERROR;
    opened.adoptInstead(ucol_open(text::UserLocale().c_str(), &error));
    if (U_FAILURE(error)) throw std::runtime_error("the order of the language " + text::UserLocale() + " is not known");
    // Secondary strength ignores case but keeps accents apart: "a" equals "A", but not "á".
    ucol_setStrength(opened.getAlias(), UCOL_SECONDARY);
  }

  icu::LocalUCollatorPointer opened;
};

}  // namespace

std::string LanguageKey(std::u16string_view text) {
  static sys::PerInstallation<Collator> collator;
  const UCollator* const order = collator->opened.getAlias();
  std::string key(2 * text.size() + 16, '\0');
  const auto fill = [&] {
    return size_t(ucol_getSortKey(order, text.data(), int32_t(text.size()), reinterpret_cast<uint8_t*>(key.data()),
                                  int32_t(key.size())));
  };
  const size_t needed = fill();
  const bool fitted = needed <= key.size();
  key.resize(needed);
  // A key that did not fit is incomplete and is made again at the size ICU asked for. Ten units
  // get 36 bytes at first; a need of 50 takes this second call.
  if (!fitted) fill();
  return key;
}

}  // namespace ui

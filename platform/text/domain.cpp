#include "platform/text/domain.h"

#include <unicode/uidna.h>

#include <algorithm>
#include <memory>

namespace text {

std::u16string AsciiDomain(std::u16string_view name) {
  if (std::ranges::all_of(name, [](char16_t c) { return c < 0x80; })) return std::u16string(name);
  std::u16string ascii(255, u'\0');
  UErrorCode status = U_ZERO_ERROR;
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  const std::unique_ptr<UIDNA, decltype(&uidna_close)> idna(uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &status),
                                                            uidna_close);
  const int32_t size = uidna_nameToASCII(idna.get(), name.data(), int32_t(name.size()), ascii.data(),
                                         int32_t(ascii.size()), &info, &status);
  return U_SUCCESS(status) && info.errors == 0 ? ascii.substr(0, size) : std::u16string(name);
}

}  // namespace text

#include "platform/text/domain.h"

#include <unicode/uidna.h>
#include <unicode/unorm2.h>

#include <memory>

#include "platform/text/convert.h"

namespace text {
namespace {

bool IsPlain(std::u16string_view text) {
  return std::ranges::all_of(text, [](char16_t c) { return c < 0x80; });
}

// The dot with which a domain may end only says that nothing is left out.
template <class View>
View WithoutLastDot(View address) {
  if (address.ends_with('.') && address.find('@') != address.npos) address.remove_suffix(1);
  return address;
}

std::u16string Composed(std::u16string_view text) {
  std::u16string composed(text.size() * 3, u'\0');  // no text grows more
  UErrorCode status = U_ZERO_ERROR;
  const int32_t size = unorm2_normalize(unorm2_getNFCInstance(&status), text.data(), int32_t(text.size()),
                                        composed.data(), int32_t(composed.size()), &status);
  return U_SUCCESS(status) ? composed.substr(0, size) : std::u16string(text);
}

}  // namespace

std::u16string AsciiDomain(std::u16string_view name) {
  if (IsPlain(name)) return std::u16string(name);
  std::u16string ascii(255, u'\0');
  UErrorCode status = U_ZERO_ERROR;
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  const std::unique_ptr<UIDNA, decltype(&uidna_close)> idna(uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &status),
                                                            uidna_close);
  const int32_t size = uidna_nameToASCII(idna.get(), name.data(), int32_t(name.size()), ascii.data(),
                                         int32_t(ascii.size()), &info, &status);
  return U_SUCCESS(status) && info.errors == 0 ? ascii.substr(0, size) : std::u16string(name);
}

std::u16string PlainAddress(std::u16string_view address) {
  address = WithoutLastDot(address);
  if (IsPlain(address)) return std::u16string(address);
  const size_t domain = std::min(address.rfind(u'@'), address.size() - 1) + 1;
  return Composed(address.substr(0, domain)) + AsciiDomain(address.substr(domain));
}

std::string PlainAddress(std::string_view address) {
  return IsAscii(address) ? std::string(WithoutLastDot(address)) : ToUtf8(PlainAddress(FromAnsi(address)));
}

}  // namespace text

/*
 * Brings mail addresses and domain names into one form, so that different spellings compare as
 * equal. An address first loses a final dot and needless quotes; if it is ASCII by then, it is
 * done. Otherwise it is split at its last "@": the local part is composed, and the domain goes
 * through AsciiDomain. The narrow overload takes a short cut for ASCII and else goes through
 * UTF-16, reading ANSI and returning UTF-8. Where ICU reports an error, the text in question stays
 * as it was.
 */
#include "platform/text/domain.h"

#include <unicode/uidna.h>
#include <unicode/unorm2.h>

#include <memory>

#include "platform/text/atom.h"
#include "platform/text/convert.h"

namespace text {
namespace {

bool IsPlain(std::u16string_view text) {
  return std::ranges::all_of(text, [](char16_t c) { return c < 0x80; });
}

// The dot with which a domain may end only says that nothing is left out.
template <class View>
View WithoutLastDot(View address) {
  // Without an "@" the dot stays, so a bare "example.com." is not changed.
  if (address.ends_with('.') && address.find('@') != address.npos) address.remove_suffix(1);
  return address;
}

// As in "ann"@example.com.
std::u16string WithoutNeedlessQuotes(std::u16string_view address) {
  if (!address.starts_with(u'"')) return std::u16string(address);
  std::u16string local;
  size_t end = 1;
  // Stops at the closing quote or at the end of the text. A backslash makes the next character
  // part of the name, so an escaped quote does not end it.
  for (; end < address.size() && address[end] != u'"'; ++end) {
    if (address[end] == u'\\' && end + 1 < address.size()) ++end;
    local += address[end];
  }
  const bool is_whole = address.substr(std::min(end, address.size())).starts_with(u"\"@");
  // For "ann"@example.com, end is 4, and the rest from 5 on begins with the "@". If the quotes are
  // needed or never closed, the address is returned with its escapes untouched.
  return is_whole && !NeedsQuotes(local) ? local.append(address.substr(end + 1)) : std::u16string(address);
}

std::u16string Composed(std::u16string_view text) {
  std::u16string composed(text.size() * 3, u'\0');  // no text grows more
  UErrorCode status = U_ZERO_ERROR;
  // ICU functions do nothing when the status already holds an error, so one check after both calls
  // is enough.
  const int32_t size = unorm2_normalize(unorm2_getNFCInstance(&status), text.data(), int32_t(text.size()),
                                        composed.data(), int32_t(composed.size()), &status);
  return U_SUCCESS(status) ? composed.substr(0, size) : std::u16string(text);
}

}  // namespace

std::u16string AsciiDomain(std::u16string_view name) {
  if (IsPlain(name)) return std::u16string(name);
  // A result longer than 255 units makes ICU report an overflow, and the name is returned
  // unchanged.
  std::u16string ascii(255, u'\0');
  UErrorCode status = U_ZERO_ERROR;
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  const std::unique_ptr<UIDNA, decltype(&uidna_close)> idna(uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &status),
                                                            uidna_close);
  const int32_t size = uidna_nameToASCII(idna.get(), name.data(), int32_t(name.size()), ascii.data(),
                                         int32_t(ascii.size()), &info, &status);
  // Faults in the name itself are reported in info and leave the status a success, so both have to
  // be looked at.
  return U_SUCCESS(status) && info.errors == 0 ? ascii.substr(0, size) : std::u16string(name);
}

std::u16string PlainAddress(std::u16string_view address) {
  const std::u16string plain = WithoutNeedlessQuotes(WithoutLastDot(address));
  if (IsPlain(plain)) return plain;
  // Without an "@", rfind gives npos and the minimum picks the last index, so the whole text
  // counts as local part. The text cannot be empty here, because an empty one is plain.
  const size_t domain = std::min(plain.rfind(u'@'), plain.size() - 1) + 1;
  return Composed(plain.substr(0, domain)) + AsciiDomain(plain.substr(domain));
}

std::string PlainAddress(std::string_view address) {
  // A leading quote rules out the short cut, since only the wide overload removes quotes.
  const bool is_plain = IsAscii(address) && !address.starts_with('"');
  return is_plain ? std::string(WithoutLastDot(address)) : ToUtf8(PlainAddress(FromAnsi(address)));
}

}  // namespace text

/*
 * Shows domain labels that begin with the mark of Punycode in their own letters, as far as ICU can
 * decode them and they don't pose as ASCII ones; the text around them is copied unchanged.
 */
#include "platform/text/readable_domains.h"

#include <unicode/uidna.h>

#include <algorithm>
#include <memory>

#include "platform/text/compare.h"
#include "platform/text/plain_letters.h"

namespace text {
namespace {

constexpr std::u16string_view kMark = u"xn--";
constexpr int32_t kLongestLabel = 63;

std::u16string Readable(const std::u16string& label) {
  UErrorCode status = U_ZERO_ERROR;
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  const std::unique_ptr<UIDNA, decltype(&uidna_close)> idna(uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_UNICODE, &status),
                                                            uidna_close);
  std::u16string readable(kLongestLabel, u'\0'), room;
  const int32_t size = uidna_labelToUnicode(idna.get(), label.data(), int32_t(label.size()), readable.data(),
                                            kLongestLabel, &info, &status);
  // A result longer than the buffer is a failure, too, so the label stays encoded.
  if (U_FAILURE(status) || info.errors != 0) return label;
  readable.resize(size_t(size));
  const auto is_ascii = [](char16_t unit) { return unit <= 0x7F; };
  // A label that reads as "раypal" would be taken for paypal, so its encoded form is kept.
  return std::ranges::all_of(InPlainLetters(readable, &room), is_ascii) ? label : readable;
}

}  // namespace

std::u16string WithReadableDomains(std::u16string_view text) {
  std::u16string shown;
  for (size_t start; (start = text.find(kMark)) != text.npos;) {
    const auto ends = [](char16_t unit) { return !IsLetter(unit) && !IsDigit(unit) && unit != u'-'; };
    const size_t end = std::find_if(text.begin() + start, text.end(), ends) - text.begin();
    // In "axn--b" the mark is in the midst of a label and means nothing.
    const bool begins_label = start == 0 || ends(text[start - 1]);
    const std::u16string label(text.substr(start, end - start));
    shown.append(text.substr(0, start)).append(begins_label ? Readable(label) : label);
    // The label has at least the mark's four units, so the text shrinks each time and the loop
    // ends.
    text.remove_prefix(end);
  }
  return shown.append(text);
}

}  // namespace text

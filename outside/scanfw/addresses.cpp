#include "outside/scanfw/addresses.h"

#include <set>

#include "platform/com/safearray.h"
#include "platform/smtp/pickup.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace scanfw {
namespace {

using Texts = std::vector<std::string>;

// What stands between the commas of a list, without comments. Nothing when a quote, a comment or a bracket has no end.
std::optional<Texts> SplitList(std::string_view list) {
  Texts parts(1);
  int comments = 0;
  bool is_quoted = false, is_bracketed = false;
  for (size_t i = 0; i < list.size(); ++i) {
    const char c = list[i];
    if (c == '\\' && (is_quoted || comments) && i + 1 < list.size()) {
      ++i;
      if (is_quoted) parts.back().append(list, i - 1, 2);
    } else if (comments || (c == '(' && !is_quoted)) {
      comments += c == '(' ? 1 : c == ')' ? -1 : 0;
    } else if (c == ',' && !is_quoted && !is_bracketed) {
      parts.emplace_back();
    } else {
      if (c == '"') is_quoted = !is_quoted;
      if (!is_quoted && (c == '<' || c == '>')) is_bracketed = c == '<';
      parts.back() += c;
    }
  }
  if (comments || is_quoted || is_bracketed) return std::nullopt;
  return parts;
}

Texts SplitAtCommas(std::string_view list) {
  Texts parts;
  for (size_t end; (end = list.find(',')) != list.npos; list.remove_prefix(end + 1)) {
    parts.emplace_back(list.substr(0, end));
  }
  parts.emplace_back(list);
  return parts;
}

Texts AddressesOf(std::u16string_view list) {
  const std::string utf8 = text::ToUtf8(list);
  Texts parts = SplitList(utf8).value_or(Texts());
  if (parts.empty()) parts = SplitAtCommas(utf8);
  for (std::string& part : parts) {
    const text::Address address(part);
    part = address.empty() ? std::string(text::Trim(part)) : address.utf8();
    if (part == "<>") part.clear();
  }
  return parts;
}

}  // namespace

std::string AddressIn(std::u16string_view text) {
  std::string address = text::Address(text).utf8();  // a name in front may hold a comma without being quoted
  if (address.empty()) address = AddressesOf(text).front();
  return smtp::IsAddress(address) ? address : std::string();
}

std::vector<std::string> AddressesIn(const VARIANT& value, bool* all_usable) {
  Texts found;
  if (value.vt == VT_BSTR) {
    found = AddressesOf(com::View(value.bstrVal));
  } else if (value.vt == (VT_ARRAY | VT_BSTR) && value.parray) {
    // An envelope's array has the flags of all receivers in front of their addresses.
    const bool is_envelope = value.parray->cDims == 2;
    const ULONG count = com::ElementCount(value.parray);
    const BSTR* const texts = static_cast<const BSTR*>(value.parray->pvData);
    for (ULONG i = is_envelope ? count / 2 : 0; i < count; ++i) {
      const std::u16string_view text = com::View(texts[i]);
      found.push_back(is_envelope ? text::ToUtf8(text) : AddressIn(text));
    }
  }
  const size_t unusable = std::erase_if(found, [](const std::string& address) { return !smtp::IsAddress(address); });
  if (all_usable) *all_usable = unusable == 0;
  std::set<text::Address> known;
  std::erase_if(found, [&](const std::string& address) { return !known.emplace(address).second; });
  return found;
}

}  // namespace scanfw

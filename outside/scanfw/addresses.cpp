#include "outside/scanfw/addresses.h"

#include <set>

#include "platform/com/safearray.h"
#include "platform/smtp/pickup.h"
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

std::string Bare(std::string_view text) {
  const size_t open = text.rfind('<'), close = text.rfind('>');
  if (open != text.npos && close != text.npos && open < close) text = text.substr(open + 1, close - open - 1);
  return std::string(text::Trim(text));
}

Texts BareAddresses(std::u16string_view list) {
  const std::string utf8 = text::ToUtf8(list);
  Texts parts = SplitList(utf8).value_or(Texts());
  if (parts.empty()) parts = SplitAtCommas(utf8);
  for (std::string& part : parts) part = Bare(part);
  return parts;
}

// Words of letters, digits and the given characters, with single dots between them.
bool IsDotted(std::string_view text, std::string_view others) {
  const auto fits = [&](char c) {
    return text::IsLetter(c) || text::IsDigit(c) || c == '.' || others.find(c) != others.npos;
  };
  return !text.empty() && !text.starts_with('.') && !text.ends_with('.') && text.find("..") == text.npos &&
         std::all_of(text.begin(), text.end(), fits);
}

bool IsQuoted(std::string_view text) {
  if (!text.starts_with('"')) return false;
  size_t i = 1;
  while (i < text.size() && text[i] != '"') i += text[i] == '\\' ? 2 : 1;
  return i + 1 == text.size() && std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
}

}  // namespace

bool IsMailbox(std::string_view address) {
  const size_t at = address.rfind('@');
  if (at == address.npos) return false;
  const std::string_view local = address.substr(0, at), domain = address.substr(at + 1);
  const bool is_literal = domain.starts_with('[') && domain.ends_with(']');
  return (IsDotted(local, "!#$%&'*+-/=?^_`{|}~") || IsQuoted(local)) &&
         (is_literal ? IsDotted(domain.substr(1, domain.size() - 2), ":") : IsDotted(domain, "-"));
}

// A name in front may hold a comma without being quoted.
std::string AddressIn(std::u16string_view text) {
  const Texts addresses = BareAddresses(text);
  const auto has_domain = [](const std::string& address) { return address.find('@') != address.npos; };
  const auto found = std::find_if(addresses.begin(), addresses.end(), has_domain);
  const std::string& address = found == addresses.end() ? addresses.front() : *found;
  return smtp::IsAddress(address) ? address : std::string();
}

std::vector<std::string> AddressesIn(const VARIANT& value, bool* all_usable) {
  Texts found;
  if (value.vt == VT_BSTR) {
    found = BareAddresses(com::View(value.bstrVal));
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
  std::set<std::string> known;
  std::erase_if(found, [&](const std::string& address) { return !known.insert(text::ToLowerAscii(address)).second; });
  return found;
}

}  // namespace scanfw

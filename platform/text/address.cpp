#include "platform/text/address.h"

#include <unicode/uidna.h>
#include <unicode/unorm2.h>

#include <algorithm>
#include <memory>

#include "platform/text/atom.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/mail_address.h"

namespace text {
namespace {

bool IsBlankOrControl(char16_t c) {
  return c <= u' ' || c == 0x7F;
}

// The dot with which a domain may end only says that nothing is left out.
std::u16string_view WithoutLastDot(std::u16string_view name) {
  return name.substr(0, name.size() - name.ends_with(u'.'));
}

// As a text may be written: a letter of DNS can take several units there, and others mean nothing.
constexpr size_t kLongestWritten = 4 * Address::kLongest;

bool FitsDns(std::u16string_view name) {
  size_t label = 0;
  const auto has_room = [&](char16_t c) { return (label = c == u'.' ? 0 : label + 1) <= Domain::kLongestLabel; };
  return name.size() <= Domain::kLongest && std::ranges::all_of(name, has_room);
}

// "" when DNS has no room for it. A name that IDNA doesn't know stays as it is. A wildcard in front is no part of it.
std::u16string AsciiName(std::u16string_view name) {
  if (name.size() > kLongestWritten) return {};
  const size_t start = std::min(name.find_first_not_of(u"*."), name.size());
  const std::u16string_view rest = name.substr(start);
  const std::u16string written(FitsDns(name) ? name : u"");
  if (IsAscii(rest)) return written;
  std::u16string ascii(Domain::kLongest, u'\0');
  UErrorCode status = U_ZERO_ERROR;
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  const std::unique_ptr<UIDNA, decltype(&uidna_close)> idna(uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &status),
                                                            uidna_close);
  const int32_t size = uidna_nameToASCII(idna.get(), rest.data(), int32_t(rest.size()), ascii.data(),
                                         int32_t(ascii.size()), &info, &status);
  if (status == U_BUFFER_OVERFLOW_ERROR || (info.errors & UIDNA_ERROR_LABEL_TOO_LONG)) return {};
  if (U_FAILURE(status) || info.errors != 0) return written;
  ascii.resize(size_t(size));
  return ascii.insert(0, name, 0, start);
}

// An accent is part of its letter.
std::u16string Composed(std::u16string_view text) {
  if (IsAscii(text)) return std::u16string(text);
  std::u16string composed(text.size() * 3, u'\0');  // no text grows more
  UErrorCode status = U_ZERO_ERROR;
  const int32_t size = unorm2_normalize(unorm2_getNFCInstance(&status), text.data(), int32_t(text.size()),
                                        composed.data(), int32_t(composed.size()), &status);
  return U_SUCCESS(status) ? composed.substr(0, size) : std::u16string(text);
}

// "" for what is none.
std::u16string Joined(const std::u16string& local, std::u16string_view domain) {
  const std::u16string name = AsciiName(WithoutLastDot(domain));
  return name.empty() || local.size() + 1 + name.size() > Address::kLongest ? u"" : local + u'@' + name;
}

std::u16string Quoted(std::u16string_view local) {
  std::u16string quoted = u"\"";
  for (const char16_t c : local) {
    if (c == u'"' || c == u'\\') quoted += u'\\';
    quoted += c;
  }
  return quoted + u'"';
}

// Without anything that only an address field has. Of these, a mail server also takes such as a,b@example.com.
bool IsBare(std::u16string_view text) {
  return text.find_first_of(u"<>()\"") == text.npos && std::ranges::none_of(text, IsBlankOrControl);
}

// Words of letters, digits and the given characters, with single dots between them.
bool IsDotted(std::u16string_view text, std::u16string_view others) {
  const auto fits = [&](char16_t c) { return IsLetter(c) || IsDigit(c) || c == u'.' || others.find(c) != others.npos; };
  return !text.empty() && !text.starts_with(u'.') && !text.ends_with(u'.') && text.find(u"..") == text.npos &&
         std::ranges::all_of(text, fits);
}

bool IsHostName(std::u16string_view name) {
  return IsDotted(name, u"-") && !name.starts_with(u'-') && !name.ends_with(u'-') && name.find(u".-") == name.npos &&
         name.find(u"-.") == name.npos;
}

}  // namespace

Domain::Domain(std::u16string_view name) {
  name = WithoutLastDot(Trim(name));
  if (std::ranges::none_of(name, [](char16_t c) { return IsBlankOrControl(c) || c == u'@'; }))
    name_ = ToLowerAscii(AsciiName(name));
}

Domain::Domain(std::string_view name) : Domain(FromAnsi(name)) {}

std::string Domain::utf8() const {
  return ToUtf8(name_);
}

bool Domain::IsWithin(const Domain& other) const {
  const std::u16string_view name = name_, end = other.name_;
  if (end.empty() || !name.ends_with(end)) return false;
  return name.size() == end.size() || name[name.size() - end.size() - 1] == u'.';
}

// What it rewrites is found in tables by the condition in platform/ado/odd_addresses.h.
Address::Address(std::u16string_view text) {
  text = Trim(text);
  if (!IsBare(text)) {
    *this = OnlyAddressIn(text);
    return;
  }
  const size_t at = text.find(u'@');
  if (text.size() > (at == text.npos ? kLongest : kLongestWritten) || at == 0 || at != text.rfind(u'@')) return;
  text_ = at == text.npos ? Composed(text) : Joined(Composed(text.substr(0, at)), text.substr(at + 1));
}

Address::Address(std::string_view text) : Address(FromAnsi(text)) {}

Address::Address(std::u16string_view local, std::u16string_view domain) {
  if (local.size() > kLongest) return;
  const std::u16string composed = Composed(local);
  text_ = Joined(NeedsQuotes(composed) ? Quoted(composed) : composed, domain);
}

std::string Address::utf8() const {
  return ToUtf8(text_);
}

std::u16string Address::Lower() const {
  return ToLower(text_);
}

std::u16string_view Address::local() const {
  return std::u16string_view(text_).substr(0, text_.rfind(u'@'));
}

// A quoted local part may hold an at sign, and is followed by another one.
Domain Address::domain() const {
  const size_t at = text_.rfind(u'@');
  return at == text_.npos ? Domain() : Domain(std::u16string_view(text_).substr(at + 1));
}

bool Address::IsMailbox() const {
  const std::u16string_view name = local();
  const std::u16string domain = this->domain().text();
  const bool is_literal = domain.starts_with(u'[') && domain.ends_with(u']');
  const bool is_quoted = name.starts_with(u'"') && IsAscii(name);
  return (is_quoted || IsDotted(name, u"!#$%&'*+-/=?^_`{|}~")) &&
         (is_literal ? IsDotted(std::u16string_view(domain).substr(1, domain.size() - 2), u":") : IsHostName(domain));
}

bool operator==(const Address& a, const Address& b) {
  return EqualNoCase(a.text_, b.text_);
}

std::weak_ordering operator<=>(const Address& a, const Address& b) {
  return CompareNoCase(a.text_, b.text_) <=> 0;
}

}  // namespace text

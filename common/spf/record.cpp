/*
 * Cuts an SPF record into terms and checks their form. TakeTerm splits a term into qualifier, name
 * and rest; ReadDirective finds the name in a table that says which argument and prefix lengths
 * may follow; CheckSyntax goes through the record once and tells modifiers from mechanisms by the
 * "=" after the name. Terms and domain-specs are views into the record, so its text has to outlive
 * them. Macros are checked here but stay unexpanded.
 */
#include "common/spf/record.h"

#include <arpa/inet.h>

#include <charconv>

#include "common/spf/macros.h"
#include "platform/text/compare.h"

namespace spf {
namespace {

constexpr std::string_view kVersion = "v=spf1";
constexpr std::string_view kQualifiers = "+-?~";

// The order counts: ReadDirective lets all kinds up to kOptionalDomain go without an argument.
enum class Argument { kNone, kOptionalDomain, kDomain, kNetwork };

struct Syntax {
  std::string_view name;
  Mechanism mechanism;
  Argument argument;
  std::string_view before_ip4_prefix = {};
  std::string_view before_ip6_prefix = {};
};
constexpr Syntax kMechanisms[] = {{"all", Mechanism::kAll, Argument::kNone},
                                  {"include", Mechanism::kInclude, Argument::kDomain},
                                  {"a", Mechanism::kA, Argument::kOptionalDomain, "/", "//"},
                                  {"mx", Mechanism::kMx, Argument::kOptionalDomain, "/", "//"},
                                  {"ptr", Mechanism::kPtr, Argument::kOptionalDomain},
                                  {"ip4", Mechanism::kIp4, Argument::kNetwork, "/"},
                                  {"ip6", Mechanism::kIp6, Argument::kNetwork, "", "/"},
                                  {"exists", Mechanism::kExists, Argument::kDomain}};

bool IsNameCharacter(char c) {
  return text::IsLetter(c) || text::IsDigit(c) || c == '-' || c == '_' || c == '.';
}

// Cuts a prefix length such as "/24" off the end. False when it is no number of leading bits; there may be none.
bool TakePrefix(std::string_view* text, std::string_view slashes, int* prefix) {
  // When all is digits, npos + 1 wraps to 0 and the whole text is taken.
  const std::string_view digits = text->substr(text->find_last_not_of("0123456789") + 1);
  std::string_view before = text->substr(0, text->size() - digits.size());
  if (slashes.empty() || digits.empty() || !before.ends_with(slashes)) return true;
  before.remove_suffix(slashes.size());
  *text = before;
  // The caller's default is the upper limit, so "/33" fails for IPv4. "/0" passes, but "/024" has
  // a leading zero and fails.
  const int longest = *prefix;
  const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), *prefix);
  return result.ec == std::errc() && *prefix <= longest && (digits.size() == 1 || digits[0] != '0');
}

}  // namespace

bool IsRecord(std::string_view text) {
  return text::EqualNoCaseAscii(text.substr(0, text.find(' ')), kVersion);
}

std::optional<Term> TakeTerm(std::string_view* record) {
  record->remove_prefix(std::min(record->find_first_not_of(' '), record->size()));
  std::string_view text = record->substr(0, record->find(' '));
  if (text.empty()) return std::nullopt;
  record->remove_prefix(text.size());
  const bool is_qualified = kQualifiers.find(text[0]) != kQualifiers.npos;
  const char qualifier = is_qualified ? text[0] : '\0';
  text.remove_prefix(is_qualified);
  // The name ends at the first other character, so "a/24" has the name "a" and the rest "/24".
  const size_t name_size = std::ranges::find_if_not(text, IsNameCharacter) - text.begin();
  return Term{qualifier, text.substr(0, name_size), text.substr(name_size)};
}

AddressBytes ReadAddress(int family, std::string_view text) {
  AddressBytes bytes(family == AF_INET ? sizeof(in_addr) : sizeof(in6_addr));
  // The C string would end at a NUL, and an address with more text behind it would pass.
  const bool is_whole = text.find('\0') == text.npos;
  return is_whole && inet_pton(family, std::string(text).c_str(), bytes.data()) == 1 ? bytes : AddressBytes();
}

std::optional<Directive> ReadDirective(const Term& term) {
  const auto* const syntax =
      std::ranges::find_if(kMechanisms, [&](const Syntax& s) { return text::EqualNoCaseAscii(s.name, term.name); });
  if (syntax == std::end(kMechanisms)) return std::nullopt;
  Directive directive = {term.qualifier, syntax->mechanism};
  std::string_view rest = term.rest;
  // The IPv6 length stands last and has to go first: ":example.com/24//64" loses "//64", then
  // "/24". The other way round, "/64" would be taken for the IPv4 length.
  if (!TakePrefix(&rest, syntax->before_ip6_prefix, &directive.prefixes.ip6) ||
      !TakePrefix(&rest, syntax->before_ip4_prefix, &directive.prefixes.ip4)) {
    return std::nullopt;
  }
  if (rest.empty() && syntax->argument <= Argument::kOptionalDomain) return directive;
  if (!rest.starts_with(':') || syntax->argument == Argument::kNone) return std::nullopt;

  rest.remove_prefix(1);
  if (syntax->argument == Argument::kNetwork) {
    directive.network = ReadAddress(syntax->mechanism == Mechanism::kIp4 ? AF_INET : AF_INET6, rest);
    return directive.network.empty() ? std::nullopt : std::optional(directive);
  }
  directive.domain_spec = rest;
  return IsDomainSpec(rest) ? std::optional(directive) : std::nullopt;
}

// Has to start with an empty `redirect`, for a value there counts as an earlier one and makes the
// next an error. After false it may hold the value from before the error.
bool CheckSyntax(std::string_view record, std::string_view* redirect) {
  std::string_view explanation;  // nobody fetches it
  while (const std::optional<Term> term = TakeTerm(&record)) {
    if (!term->rest.starts_with('=')) {
      if (!ReadDirective(*term)) return false;
      continue;
    }
    if (term->qualifier || term->name.empty() || !text::IsLetter(term->name[0])) return false;
    const std::string_view value = term->rest.substr(1);
    std::string_view* const known = text::EqualNoCaseAscii(term->name, "redirect") ? redirect
                                    : text::EqualNoCaseAscii(term->name, "exp")    ? &explanation
                                                                                   : nullptr;
    // A valid domain-spec is never empty, so an empty value reliably means that the modifier has
    // not come yet. Unknown modifiers may repeat.
    if (known ? !known->empty() || !IsDomainSpec(value) : !IsMacroString(value)) return false;
    if (known) *known = value;
  }
  return true;
}

}  // namespace spf

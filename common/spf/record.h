// The text of an SPF record: what RFC 7208 says of it in its sections 4.5, 4.6, 5 and 6.
//
//   for (const spf::Term& term : spf::TermsOf(record)) {
//     if (term.name == "ip4") Add(term.rest.substr(1));
//   }
#pragma once

#include <optional>
#include <ranges>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

namespace spf {

bool IsRecord(std::string_view text);

// "-a:example.com/24" has the qualifier '-', the name "a" and the rest ":example.com/24".
struct Term {
  char qualifier;  // 0 without one
  std::string_view name;
  std::string_view rest;
};
Term ReadTerm(std::string_view text);

inline auto TermsOf(std::string_view record) {
  return record | std::views::split(' ') | std::views::drop(1) |
         std::views::transform([](const auto& term) { return std::string_view(term.begin(), term.end()); }) |
         std::views::filter([](std::string_view term) { return !term.empty(); }) | std::views::transform(ReadTerm);
}

using AddressBytes = std::vector<BYTE>;  // 4 or 16; none when a text is no address
AddressBytes ReadAddress(int family, std::string_view text);

enum class Mechanism { kAll, kInclude, kA, kMx, kPtr, kIp4, kIp6, kExists };

// How many leading bits of an address count.
struct Prefixes {
  int ip4 = 32;
  int ip6 = 128;
};

struct Directive {
  char qualifier;
  Mechanism mechanism;
  std::string_view domain_spec = {};  // may be missing
  AddressBytes network = {};
  Prefixes prefixes = {};
};

// Nothing for a modifier, nor when there is an error in the term.
std::optional<Directive> ReadDirective(const Term& term);

// False when there is an error anywhere in the record. `redirect` gets the domain-spec of that modifier, if it has one.
bool CheckSyntax(std::string_view record, std::string_view* redirect);

}  // namespace spf

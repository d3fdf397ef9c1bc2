// The text of an SPF record: what RFC 7208 says of it in its sections 4.5, 4.6, 5 and 6.
//
//   while (const auto term = spf::TakeTerm(&record)) {
//     if (term->name == "ip4") Add(term->rest.substr(1));
//   }
#pragma once

#include <optional>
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
// Takes the next term off the front of a record; nothing at its end. The version "v=spf1" reads as a modifier that has
// no meaning.
std::optional<Term> TakeTerm(std::string_view* record);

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

/*
 * Evaluates the SPF policy of a domain for one sender. Check::CheckHost finds the record and tries
 * its terms from left to right until one matches; "include" and "redirect" lead back into it
 * through Follow. The whole recursion runs in one Check object, so the lookup counts and the
 * server's names are shared by all the records visited. Errors that end the evaluation are thrown
 * as Failure from any depth and become a plain result in the free function CheckHost. DNS is
 * reached only through the caller's function.
 */
#include "common/spf/check_host.h"

#include <netinet/in.h>

#include "common/ipaddress/ipv4.h"
#include "common/spf/macros.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/join.h"

namespace spf {
namespace {

using net::DnsType;

// Section 4.6.4.
constexpr int kMostLookups = 10;
// The third lookup without records is the one that fails.
constexpr int kMostVoidLookups = 2;
constexpr size_t kMostServerNames = 10;

constexpr size_t kIp4Size = 4;

// Ends the whole check, however deep it has come.
struct Failure {
  Result result;
};

// The last "@" divides the address. An address that is empty, has no "@" or begins with its only
// one gives "postmaster".
std::string LocalPartOf(const Sender& sender) {
  const size_t at = sender.address.rfind('@');
  return at == 0 || at == sender.address.npos ? "postmaster" : sender.address.substr(0, at);
}

Result ResultOf(char qualifier) {
  switch (qualifier) {
    case '-':
      return Result::kFail;
    case '~':
      return Result::kSoftFail;
    case '?':
      return Result::kNeutral;
    default:
      return Result::kPass;
  }
}

bool IsInDomain(std::string_view name, std::string_view domain) {
  return text::Domain(name).IsWithin(text::Domain(domain));
}

// The explicit move is needed because a member of a parameter would otherwise be copied on return.
std::vector<net::DnsRecord> RecordsOf(net::DnsAnswer answer, DnsType type) {
  std::erase_if(answer.records, [type](const net::DnsRecord& record) { return record.type != type; });
  return std::move(answer.records);
}

class Check {
 public:
  // The sender and the function are kept by reference, so both must outlive the object.
  Check(const Sender& sender, const AskDns& ask, size_t most_exchangers)
      : sender_(sender), ask_(ask), most_exchangers_(most_exchangers) {}

  Result CheckHost(const std::string& domain);

 private:
  std::optional<std::string> FindRecord(const std::string& domain);
  bool Matches(const Directive& directive, const std::string& domain);
  bool IsExchanger(const std::string& domain, const Prefixes& prefixes);
  Result Follow(const std::string& domain);

  void CountLookup();
  std::vector<net::DnsRecord> LookUp(const std::string& name, DnsType type);
  std::vector<net::DnsRecord> LookUpForTerm(const std::string& name, DnsType type);
  DnsType address_type() const { return is_ip4() ? DnsType::kA : DnsType::kAaaa; }

  bool is_ip4() const { return sender_.ip.size() == kIp4Size; }
  bool IsServerIn(const AddressBytes& network, const Prefixes& prefixes) const;
  bool IsServerAmong(const std::vector<net::DnsRecord>& addresses, const Prefixes& prefixes = {}) const;
  const std::vector<std::string>& ServerNames();

  std::string Expand(std::string_view domain_spec, const std::string& domain);
  std::string ValueOf(char letter, const std::string& domain);
  std::string DottedIp() const;
  std::string BestServerName(const std::string& domain);

  const Sender& sender_;
  const AskDns& ask_;
  const size_t most_exchangers_;
  int lookups_ = 0;
  int void_lookups_ = 0;
  // Unset until first needed; an empty list means that the names were looked for and none was
  // confirmed.
  std::optional<std::vector<std::string>> server_names_;
};

// Sections 4.3 to 4.7.
Result Check::CheckHost(const std::string& domain) {
  const std::optional<std::string> record = FindRecord(domain);
  if (!record) return Result::kNone;
  std::string_view redirect;
  // Done for the record as a whole before a term is tried, so an error behind a matching term
  // still counts.
  if (!CheckSyntax(*record, &redirect)) throw Failure{Result::kPermError};
  std::string_view rest = *record;
  while (const std::optional<Term> term = TakeTerm(&rest)) {
    const std::optional<Directive> directive = ReadDirective(*term);
    if (directive && Matches(*directive, domain)) return ResultOf(directive->qualifier);
  }
  // Reached only when no directive has matched, so a redirect never overrides one. The view points
  // into record, which lives until the end of this call.
  if (redirect.empty()) return Result::kNeutral;
  CountLookup();
  return Follow(Expand(redirect, domain));
}

std::optional<std::string> Check::FindRecord(const std::string& domain) {
  // A name without a dot is not asked about and counts as having no record.
  if (domain.find('.') == domain.npos) return std::nullopt;
  // Uses LookUp directly, so a missing SPF record does not add to the void lookups.
  std::vector<net::DnsRecord> records = LookUp(domain, DnsType::kTxt);
  std::erase_if(records, [](const net::DnsRecord& record) { return !IsRecord(record.fields.front()); });
  if (records.size() > 1) throw Failure{Result::kPermError};
  return records.empty() ? std::nullopt : std::optional(std::move(records.front().fields.front()));
}

// Section 5.
bool Check::Matches(const Directive& directive, const std::string& domain) {
  if (directive.mechanism == Mechanism::kAll) return true;
  // Like "all", a term with a literal network needs no DNS and must be settled before CountLookup.
  if (!directive.network.empty()) return IsServerIn(directive.network, directive.prefixes);
  CountLookup();
  const std::string target = directive.domain_spec.empty() ? domain : Expand(directive.domain_spec, domain);
  switch (directive.mechanism) {
    case Mechanism::kInclude:
      // Only a pass makes the term match. After a fail or a neutral result in the included record,
      // the outer one goes on with its next term.
      return Follow(target) == Result::kPass;
    case Mechanism::kA:
      return IsServerAmong(LookUpForTerm(target, address_type()), directive.prefixes);
    case Mechanism::kMx:
      return IsExchanger(target, directive.prefixes);
    case Mechanism::kPtr:
      return std::ranges::any_of(ServerNames(), [&](std::string_view name) { return IsInDomain(name, target); });
    default:
      // Asks for A records even when the sender has an IPv6 address.
      return !LookUpForTerm(target, DnsType::kA).empty();  // exists
  }
}

bool Check::IsExchanger(const std::string& domain, const Prefixes& prefixes) {
  std::vector<net::DnsRecord> exchangers = LookUpForTerm(domain, DnsType::kMx);
  // The best preferences come first, so the cut below drops the least preferred hosts; stable
  // sorting keeps equal ones in the order of the answer.
  std::ranges::stable_sort(exchangers, {}, [](const net::DnsRecord& record) { return std::stoi(record.fields[0]); });
  std::vector<std::string> hosts;
  for (const net::DnsRecord& record : exchangers) {
    if (net::CanBeDnsName(record.fields[1])) hosts.push_back(record.fields[1]);
  }
  // An excess counts only if the hosts that are kept do not match. With a limit of 10 and 12
  // hosts, ten are asked, and a match among them still returns true.
  const bool has_too_many = hosts.size() > most_exchangers_;
  if (has_too_many) hosts.resize(most_exchangers_);
  bool has_failed = false;
  for (const net::DnsAnswer& answer : ask_(hosts, address_type())) {
    if (IsServerAmong(RecordsOf(answer, address_type()), prefixes)) return true;
    has_failed |= !answer.answered;
  }
  // A name server's failure takes precedence over the excess, because the host that went
  // unanswered might have matched.
  if (has_failed || has_too_many) throw Failure{has_failed ? Result::kTempError : Result::kPermError};
  return false;
}

// For "include" and "redirect".
Result Check::Follow(const std::string& domain) {
  const Result result = CheckHost(domain);
  // A record that is referred to has to exist, unlike that of the domain the check began with.
  if (result == Result::kNone) throw Failure{Result::kPermError};
  return result;
}

void Check::CountLookup() {
  // The eleventh lookup fails. As every call of Follow is preceded by a count, this also ends
  // records that include each other in a circle.
  if (++lookups_ > kMostLookups) throw Failure{Result::kPermError};
}

std::vector<net::DnsRecord> Check::LookUp(const std::string& name, DnsType type) {
  // No question is asked for an impossible name, but in LookUpForTerm the empty result still
  // counts as a void lookup.
  if (!net::CanBeDnsName(name)) return {};
  net::DnsAnswer answer = std::move(ask_({name}, type).front());
  if (!answer.answered) throw Failure{Result::kTempError};
  return RecordsOf(std::move(answer), type);
}

std::vector<net::DnsRecord> Check::LookUpForTerm(const std::string& name, DnsType type) {
  std::vector<net::DnsRecord> records = LookUp(name, type);
  if (records.empty() && ++void_lookups_ > kMostVoidLookups) throw Failure{Result::kPermError};
  return records;
}

bool Check::IsServerIn(const AddressBytes& network, const Prefixes& prefixes) const {
  const AddressBytes& ip = sender_.ip;
  // Differing lengths mean IPv4 against IPv6, which never match.
  if (ip.size() != network.size()) return false;
  const int bits = is_ip4() ? prefixes.ip4 : prefixes.ip6;
  const int bytes = bits / 8;
  return std::equal(ip.begin(), ip.begin() + bytes, network.begin()) &&
         (bits % 8 == 0 || (ip[bytes] ^ network[bytes]) >> (8 - bits % 8) == 0);
}

bool Check::IsServerAmong(const std::vector<net::DnsRecord>& addresses, const Prefixes& prefixes) const {
  return std::ranges::any_of(addresses, [&](const net::DnsRecord& record) {
    return IsServerIn(ReadAddress(record.fields.front()), prefixes);
  });
}

// Those that lead back to the server: section 5.5. A name server's failure is passed over.
const std::vector<std::string>& Check::ServerNames() {
  if (server_names_) return *server_names_;
  server_names_.emplace();
  std::vector<std::string> names;
  for (const net::DnsRecord& record : RecordsOf(ask_({Expand("%{ir}.%{v}.arpa", "")}, DnsType::kPtr)[0], DnsType::kPtr))
    names.push_back(record.fields.front());
  names.resize(std::min(names.size(), kMostServerNames));
  const std::vector<net::DnsAnswer> answers = ask_(names, address_type());
  for (size_t i = 0; i < names.size(); ++i) {
    // Anybody can enter any name for their own address, so a name counts only if its addresses
    // include the sender's. The answers have to come in the order of the names.
    if (IsServerAmong(RecordsOf(answers[i], address_type()))) server_names_->push_back(names[i]);
  }
  return *server_names_;
}

// Can ask DNS itself, since the letter "p" needs the server's names.
std::string Check::Expand(std::string_view domain_spec, const std::string& domain) {
  return ExpandDomain(domain_spec, [&](char letter) { return ValueOf(letter, domain); });
}

// Section 7.2.
std::string Check::ValueOf(char letter, const std::string& domain) {
  switch (letter) {
    case 's':
      return LocalPartOf(sender_) + "@" + DomainOf(sender_);
    case 'l':
      return LocalPartOf(sender_);
    case 'o':
      return DomainOf(sender_);
    case 'd':
      return domain;
    case 'i':
      return DottedIp();
    case 'p':
      return BestServerName(domain);
    case 'v':
      return is_ip4() ? "in-addr" : "ip6";
    default:
      return sender_.helo;
  }
}

std::string Check::DottedIp() const {
  return text::Join(sender_.ip, ".", [this](BYTE byte) {
    // IPv6 is written digit by digit, as its reverse names require: the byte 0x2a becomes "2.a",
    // and 16 bytes give 32 parts.
    return is_ip4() ? std::to_string(byte) : text::Format("%x.%x", byte >> 4, byte & 15);
  });
}

// Prefers the domain itself, then a name below it, then any other. For example.com,
// mail.example.com scores 1 and example.com 2; of equals the first wins. Comparing with a second
// call's end() works because ServerNames returns the same stored list each time.
std::string Check::BestServerName(const std::string& domain) {
  const auto closeness = [&](const std::string& name) {
    return !IsInDomain(name, domain) ? 0 : name.size() > domain.size() ? 1 : 2;
  };
  const auto best = std::ranges::max_element(ServerNames(), {}, closeness);
  return best == ServerNames().end() ? "unknown" : *best;
}

}  // namespace

AddressBytes ReadAddress(std::string_view text) {
  // IPv4 is tried first and gives four bytes, the length by which is_ip4 tells the families apart.
  const std::optional<IPv4Bytes> ip4 = ReadIPv4(text);
  return ip4 ? AddressBytes(ip4->begin(), ip4->end()) : ReadAddress(AF_INET6, text);
}

std::string DomainOf(const Sender& sender) {
  const std::string_view address = sender.address;
  // Without an "@", rfind returns npos, and adding 1 wraps it to 0, so the whole address is taken
  // as the domain.
  return text::Domain(address.empty() ? sender.helo : address.substr(address.rfind('@') + 1)).utf8();
}

// The try block spans the whole function and catches only Failure; other exceptions reach the
// caller.
Result CheckHost(const Sender& sender, const std::string& domain, const AskDns& ask, size_t most_exchangers) try {
  return Check(sender, ask, most_exchangers).CheckHost(domain);
} catch (const Failure& failure) {
  return failure.result;
}

}  // namespace spf

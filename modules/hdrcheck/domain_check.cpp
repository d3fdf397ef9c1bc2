// The test of the sender's domain, as name servers tell of it.
#include "modules/hdrcheck/checks.h"
#include "platform/net/dns.h"

namespace hdrcheck {

// Both strings are copied, so the lookup does not depend on the message or the settings while it
// waits for its answer.
DomainLookup::DomainLookup(const text::Domain& of_sender, const std::string& its_server)
    : domain(of_sender.utf8()), server(its_server) {}

// One record of any type is enough: if A is empty and MX is not, the domain exists and AAAA is
// never asked. A query without an answer leaves kUnknown, so kMissing needs three answers, all of
// them empty.
void DomainLookup::Ask() {
  for (const net::DnsType type : {net::DnsType::kA, net::DnsType::kMx, net::DnsType::kAaaa}) {
    const net::DnsAnswer found = net::AskDns(domain, type, {.server = server, .time_out = 2000});
    if (!found.answered) return;
    if (!found.records.empty()) {
      answer = kExists;
      return;
    }
  }
  answer = kMissing;
}

namespace {

// No name server knows "[192.0.2.1]", or the names that the machines of one network give each other.
bool IsForNameServers(const IJobInfo& job) {
  // The pointer is set here: this runs only when the check is on, and then Process has already
  // found the lookup or returned.
  const std::string& domain = job.engine.message().domain->domain;
  return !domain.empty() && !domain.starts_with('[') && !domain.ends_with(".local");
}

bool RunDomainCheck(const IJobInfo& job) {
  const DomainLookup& lookup = *job.engine.message().domain;
  if (lookup.answer == DomainLookup::kUnknown) {
    job.Warning(u"[ID:%2.2d] Timeout querying domain: %S", lookup.domain);
  } else {
    job.Info(lookup.answer == DomainLookup::kExists ? u"[ID:%2.2d] Sending domain exists: %S"
                                                    : u"[ID:%2.2d] Inexistent sending domain: %S",
             lookup.domain);
  }
  // Only a definite absence is a hit; a timeout never counts against the sender.
  return lookup.answer == DomainLookup::kMissing;
}

constexpr Check kChecks[] = {{10, u"Valid Domain", 20006, u"ids_checksendingdomain", u"checkdnslookup", kAnswers, kHere,
                              RunDomainCheck, IsForNameServers}};

}  // namespace

constinit const std::span<const Check> kDomainChecks = kChecks;

}  // namespace hdrcheck

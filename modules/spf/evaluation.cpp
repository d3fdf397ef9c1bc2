/*
 * Judges a sender by its domain's SPF record, and tells an objection that holds from one that may
 * come of a name server being down. Evaluate makes one NameServers for the whole run and hands its
 * Ask to CheckHost; the answers pass through Note, which remembers failures. An objection after a
 * failure has to get past IsDownFor before it counts. After a fail, the forwarders' domain may be
 * checked in the same way, on the same clock and with the same failure flag.
 */
#include "modules/spf/evaluation.h"

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/text/join.h"

namespace spf {
namespace {

constexpr DWORD kQueryTime = 5000;
constexpr DWORD kEvaluationTime = 20'000;  // RFC 7208, 4.6.4
constexpr char kTrustedForwarders[] = "spf.trusted-forwarder.org";

// By their places in Result.
constexpr const char* kResults[] = {"pass", "fail", "softfail", "neutral", "permerror", "temperror", "none"};

// As the log names them.
const std::map<net::DnsType, const char*> kTypes = {{net::DnsType::kA, "A"},
                                                    {net::DnsType::kAaaa, "AAAA"},
                                                    {net::DnsType::kMx, "MX"},
                                                    {net::DnsType::kPtr, "PTR"},
                                                    {net::DnsType::kTxt, "TEXT"}};

// The name servers, as one evaluation asks them.
class NameServers {
 public:
  NameServers(const std::string& server, const Log& log) : server_(server), log_(log) {}

  std::vector<net::DnsAnswer> Ask(const std::vector<std::string>& names, net::DnsType type) {
    return Ask(names, type, false);
  }

  // The rules pass over some failures, such as that of a server's reverse zone, which may be in a stranger's hands.
  // They count unless our own name server is down, and then it doesn't answer for the domain either.
  bool IsDownFor(const std::string& domain) {
    return has_failed_ && !Ask({domain}, net::DnsType::kTxt, true).front().answered;
  }

 private:
  std::vector<net::DnsAnswer> Ask(const std::vector<std::string>& names, net::DnsType type, bool bypass_cache) {
    // The cap keeps the unsigned subtraction below from wrapping. At 4 s into the run a call gets
    // the full 5 s, at 17 s the 3 s that are left, and from 20 s on nothing.
    const DWORD time = std::min(sys::TickCount() - started_at_, kEvaluationTime);
    const net::DnsOptions options = {
        .server = server_, .time_out = std::min(kEvaluationTime - time, kQueryTime), .bypass_cache = bypass_cache};
    for (const std::string& name : names) {
      log_.Info("dns server: (%s) timeout %d rr %d <%s>", server_, options.time_out / 1000, type, name);
    }
    // These stand when no time is left, one for each name, so that IsDownFor has a front() to look
    // at.
    std::vector<net::DnsAnswer> answers(names.size(), {.error = net::kDnsTimeOut, .error_text = "out of time"});
    if (options.time_out > 0) answers = net::AskDns(names, type, options);
    for (const net::DnsAnswer& answer : answers) Note(answer);
    return answers;
  }

  void Note(const net::DnsAnswer& answer) {
    // Set before the log is looked at, since the result depends on it with logging off too.
    has_failed_ |= !answer.answered;
    if (!log_.is_on()) return;
    log_.Info("dns.Query( qDomain ) = %d ]%d[", answer.error, answer.records.size());
    if (!answer.answered) log_.Info("query failed: err = %d  %s", answer.error, answer.error_text);
    for (const net::DnsRecord& record : answer.records) {
      if (const auto type = kTypes.find(record.type); type != kTypes.end())
        log_.Info("%s: %s", type->second, text::Join(record.fields, " "));
    }
  }

  const std::string& server_;
  const Log& log_;
  const DWORD started_at_ = sys::TickCount();
  bool has_failed_ = false;  // a question had no answer, or came too late
};

}  // namespace

std::optional<Result> Evaluate(const Query& query, const LookupSettings& settings, const Log& log) {
  const Sender sender = {ReadAddress(query.ip), query.helo, query.sender};
  if (sender.ip.empty()) {
    log.Error("SPF_set_ip_str failed (%ld)", E_INVALIDARG);
    return std::nullopt;
  }
  NameServers servers(settings.dns_server, log);
  const auto check = [&](const std::string& domain) {
    const Result result = CheckHost(
        sender, domain, [&](const auto& names, net::DnsType type) { return servers.Ask(names, type); },
        settings.most_exchangers);
    log.Info("%s: %s", domain, kResults[int(result)]);
    // A pass or a temperror stands without the extra question. A fail after a lost PTR answer
    // becomes a temperror if the domain's TXT question goes unanswered too, and otherwise stays a
    // fail.
    const bool is_objection = result != Result::kPass && result != Result::kTempError;
    return is_objection && servers.IsDownFor(domain) ? Result::kTempError : result;
  };
  const Result result = check(DomainOf(sender));
  // A softfail doesn't get this second check. If the forwarders' record gives anything but a pass,
  // the first result stands.
  const bool is_forwarded =
      result == Result::kFail && settings.trusts_forwarders && check(kTrustedForwarders) == Result::kPass;
  return is_forwarded ? Result::kPass : result;
}

}  // namespace spf

// Puts the same cases to the SPF module and to the program spfquery, and fails when they disagree. That program asks
// only the system's name server, so everything runs in a namespace with a network and a resolv.conf of its own.
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "modules/spf/core.h"
#include "platform/net/dns.h"
#include "platform/testing/child.h"
#include "platform/testing/server_process.h"

namespace {

// The result is written in the module's words, in which "unknown" is the permanent error of the
// RFC and "error" the temporary one.
struct Case {
  std::vector<std::string> records;  // of the sender's domain
  const char* ip;
  const char* result;  // by RFC 7208
};

const char* const kIPv4 = "192.0.2.10";
const char* const kIPv6 = "2001:db8::10";

const Case kCases[] = {
    {{"v=spf1 +all"}, kIPv4, "pass"},
    {{"v=spf1 -all"}, kIPv4, "fail"},
    {{"v=spf1 ~all"}, kIPv4, "softfail"},
    {{"v=spf1 ?all"}, kIPv4, "neutral"},
    {{"v=spf1"}, kIPv4, "neutral"},
    {{}, kIPv4, "none"},
    {{"some other text"}, kIPv4, "none"},
    {{"v=spf1 ip4:192.0.2.0/28 -all"}, kIPv4, "pass"},
    {{"v=spf1 ip4:192.0.2.0/29 -all"}, kIPv4, "fail"},
    {{"v=spf1 ip6:2001:db8::/64 -all"}, kIPv6, "pass"},
    {{"v=spf1 ip6:2001:db8:1::/64 -all"}, kIPv6, "fail"},
    {{"v=spf1 a:host.example.com -all"}, kIPv4, "pass"},
    {{"v=spf1 a:host.example.com -all"}, kIPv6, "pass"},
    {{"v=spf1 a:host.example.com -all"}, "2001:db8::11", "fail"},
    {{"v=spf1 a:alias.example.com/24 -all"}, "192.0.2.99", "pass"},
    {{"v=spf1 a ~all"}, kIPv4, "softfail"},
    {{"v=spf1 mx:example.com -all"}, kIPv4, "pass"},
    {{"v=spf1 mx:example.com -all"}, kIPv6, "pass"},
    {{"v=spf1 mx:example.com -all"}, "192.0.2.11", "fail"},
    {{"v=spf1 ptr:example.com -all"}, kIPv4, "pass"},
    {{"v=spf1 ptr:example.com -all"}, kIPv6, "pass"},
    {{"v=spf1 ptr:example.org -all"}, kIPv4, "fail"},
    {{"v=spf1 exists:host.example.com -all"}, kIPv4, "pass"},
    {{"v=spf1 exists:%{ir}.%{l}.list.example.com -all"}, kIPv4, "pass"},
    {{"v=spf1 exists:%{ir}.%{l}.list.example.com -all"}, "192.0.2.11", "fail"},
    {{"v=spf1 a:host.%{d2} -all"}, kIPv4, "pass"},
    {{"v=spf1 include:example.com ~all"}, kIPv4, "pass"},
    {{"v=spf1 include:example.com ~all"}, "192.0.2.11", "softfail"},
    {{"v=spf1 include:missing.example.com -all"}, kIPv4, "unknown"},
    {{"v=spf1 redirect=example.com"}, kIPv4, "pass"},
    {{"v=spf1 redirect=example.com"}, "192.0.2.11", "fail"},
    {{"v=spf1 -all exp=example.com"}, kIPv4, "fail"},
    {{"v=spf1 +all", "v=spf1 -all"}, kIPv4, "unknown"},
    {{"v=spf1 nonsense -all"}, kIPv4, "unknown"},
    {{"v=spf1 ip4:192.0.2 -all"}, kIPv4, "unknown"},
    {{"v=spf1 a a a a a a a a a a a +all"}, kIPv4, "unknown"},
    {{"v=spf1 include:loop.example.com -all"}, kIPv4, "unknown"},
    {{"v=spf1 a:host.refused.test -all"}, kIPv4, "error"},
};

// In the order of spf::Result. The reason is that of the module's verdict at its highest level.
constexpr struct {
  std::string_view name;
  std::string_view of_spfquery;
  // Empty for the results that the module does not take for spam; Compare relies on that.
  std::string_view reason;
} kResults[] = {{"pass", "pass", ""},
                {"fail", "fail", "60002"},
                {"softfail", "softfail", "60003"},
                {"neutral", "neutral", "60004"},
                {"unknown", "permerror", "60005"},
                {"error", "temperror", ""},
                {"none", "none", "60001"}};

// Subtracts addresses, so the argument must be an element of kCases itself and not a copy. The
// third case gives d2.example.com.
std::string DomainOf(const Case& c) {
  return "d" + std::to_string(&c - kCases) + ".example.com";
}

// Settings for dnsmasq that cut it off from outside sources. Unknown names under com, org and arpa
// are answered as missing, but test is not among these, so host.refused.test gets no proper answer
// and leads to the temporary error. A host-record also provides the reverse names that the ptr
// cases need.
std::string Zone() {
  std::string zone =
      "no-resolv\nno-hosts\nlocal=/com/org/arpa/\ntxt-record=example.com,\"v=spf1 mx -all\"\n"
      "mx-host=example.com,host.example.com\nhost-record=host.example.com,192.0.2.10,2001:db8::10\n"
      "cname=alias.example.com,host.example.com\nhost-record=10.2.0.192.ann.list.example.com,127.0.0.2\n"
      "txt-record=loop.example.com,\"v=spf1 include:loop.example.com -all\"\n";
  for (const Case& c : kCases) {
    // A case without records adds no line, so its domain has no SPF record at all; a case with two
    // adds both, which is the permanent error it expects.
    for (const std::string& record : c.records) zone += "txt-record=" + DomainOf(c) + ",\"" + record + "\"\n";
  }
  return zone;
}

std::string Run(const std::string& command) {
  FILE* const pipe = popen(command.c_str(), "r");
  std::string output;
  // An int is needed to tell EOF from a byte of 255. If the pipe cannot be opened, the output
  // stays empty.
  for (int c; pipe && (c = fgetc(pipe)) != EOF;) output += char(c);
  if (pipe) pclose(pipe);
  return output;
}

// It has no result for a record that it cannot fetch or read.
std::string_view AskSpfquery(const std::string& ip, const std::string& sender) {
  // The line break put in front lets a result on the first line match as a whole line too. Whole
  // lines matter, as "fail" is also the end of "softfail".
  const std::string output = "\n" + Run("spfquery -ip=" + ip + " -sender=" + sender + " 2>&1");
  for (const auto& result : kResults) {
    if (output.find("\n" + std::string(result.of_spfquery) + "\n") != output.npos) return result.name;
  }
  if (output.find("ErrorCode: (26)") != output.npos) return "error";
  // "no answer" is the name of no result, so such a case counts as a disagreement.
  return output.find("\n(invalid)\n") != output.npos ? "unknown" : "no answer";
}

int Compare(const std::string& zone) {
  const std::string settings = "--conf-file=" + zone;
  // execl returns only when it fails, so the function then gives false. Without a daemon the
  // server stays the process that Child has started.
  const testing_support::Child server(
      [&] { return execl("/usr/sbin/dnsmasq", "dnsmasq", "--no-daemon", settings.c_str(), nullptr) == 0; });
  // The server needs a moment to start: up to 500 tries with 10 milliseconds between them.
  for (int i = 0; i < 500 && !net::AskDns("example.com", net::DnsType::kMx).answered; ++i) usleep(10'000);

  reputation_testing::ReputationScene scene;
  // Makes the module ask the system's name server, the same one that spfquery uses.
  scene.Set("UPDATE dns_server SET use_default = 1");
  scene.Set("UPDATE spfmain SET rejlevel = 3");
  scene.Start("spf");
  const spf::Log log;
  // The core is asked directly for its exact result, while the scene sends the same case through
  // the module to see how it acts on it.
  spf::CSPFCore core(log);
  core.LoadSettings(scene.Connect("config.mdb"));
  core.CreateResolver();

  int disagreements = 0;
  for (const Case& c : kCases) {
    const std::string sender = "ann@" + DomainOf(c);
    const auto& ours = kResults[int(core.Evaluate({c.ip, "", sender}).value())];
    const bool is_spam = !scene.Judge({.ip = c.ip, .sender = sender}).empty();
    // The mail must be spam exactly when the result has a reason, and the marks must hold that
    // reason. For "fail" that is spam with 60002; for "pass" it is no spam, and the search for an
    // empty reason succeeds by itself.
    const bool acts_so = is_spam != ours.reason.empty() && scene.marks().find(ours.reason) != std::string::npos;
    const std::string_view theirs = AskSpfquery(c.ip, sender);
    const bool agree = acts_so && ours.name == theirs && theirs == c.result;
    disagreements += !agree;
    // The views cover whole string literals, so their data ends in a zero and can be printed with
    // %s.
    std::printf("%-9s %-8s %-8s %-12s %s\n", agree ? "agree" : "DISAGREE", ours.name.data(), theirs.data(), c.ip,
                c.records.empty() ? "" : c.records[0].c_str());
  }
  std::printf("%d of %zu cases disagree.\n", disagreements, std::size(kCases));
  return disagreements != 0;
}

}  // namespace

// The program runs twice: first it writes the files and starts itself again in new namespaces,
// then that second run compares and gives the exit status.
int main(int count, char** arguments) {
  if (count == 3 && std::string_view(arguments[1]) == "--in-namespace") return Compare(arguments[2]);
  const testing_support::ServerProcess files;
  const std::string resolver = files.Write("resolv.conf", "nameserver 127.0.0.1\n"), zone = files.Write("zone", Zone());
  const std::string self = std::filesystem::read_symlink("/proc/self/exe");
  // The shell gets the program as $0, the resolver file as $1 and the zone file as $2. A new
  // network namespace starts with its loopback down, and the mount hides the real resolv.conf only
  // inside. Any step that fails ends the chain with an error.
  const char* const inside =
      R"(PATH=$PATH:/usr/sbin; ip link set lo up && mount --bind "$1" /etc/resolv.conf && exec "$0" --in-namespace "$2")";
  testing_support::Child comparison([&] {
    // The option -r makes the user root inside the namespace, which the mount and the network
    // set-up need, without being root outside.
    return execlp("unshare", "unshare", "-rmn", "sh", "-c", inside, self.c_str(), resolver.c_str(), zone.c_str(),
                  nullptr) == 0;
  });
  return comparison.Succeeds() ? 0 : 1;
}

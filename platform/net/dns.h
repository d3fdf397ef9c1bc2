// Questions to the domain name system, from any thread.
//
//   const net::DnsAnswer answer = net::AskDns("example.com", net::DnsType::kMx, {.server = server, .time_out = 2000});
//   if (!answer.answered) Log(answer.error, answer.error_text);
//   for (const net::DnsRecord& record : answer.records) Add(record.fields[1]);
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/system/wait.h"
#include "platform/text/types.h"

namespace net {

enum class DnsType : WORD { kA = 1, kCname = 5, kPtr = 12, kMx = 15, kTxt = 16, kAaaa = 28, kAny = 255 };

struct DnsRecord {
  std::string name;
  DnsType type;
  DWORD time_to_live;  // in seconds
  // A and AAAA: the address. CNAME and PTR: the name. MX: preference and exchange. TXT: the whole text, however many
  // strings it comes in. None for the types that are not listed above.
  std::vector<std::string> fields;

  bool operator==(const DnsRecord&) const = default;
};

enum DnsError : DWORD {
  kDnsCancelled = 10004,
  kDnsTimeOut = 10060,
  kDnsNoServer = 10061,      // none could be reached
  kDnsServerFailed = 11002,  // or it refused
  kDnsBadAnswer = 11003,     // also for what can't be asked
};

// Also a name that doesn't exist and one without records of the type are answered, with no records.
struct DnsAnswer {
  bool answered = false;
  bool exists = false;                  // the name
  std::vector<DnsRecord> records = {};  // all of the answer, aliases on the way included
  DWORD error = 0;
  std::string error_text = {};
};

struct DnsOptions {
  std::string server = {};       // an address or a name, with or without ":port"; the system's servers when empty
  DWORD time_out = 5000;         // for everything together, in milliseconds
  sys::Event* cancel = nullptr;  // ends the call when it is signalled; null for that of a DnsCancel
  bool bypass_cache = false;     // the server is asked in any case
};

// False when it is too long, or one of its labels is empty or too long. No server is asked for such a name.
PLATFORM_API bool CanBeDnsName(std::string_view name);

// Asks for exactly this name: there is no search list and no hosts file. The process keeps answers for their time
// to live, at most a day; those without records as long as the zone allows, at most 15 minutes; failures never. A
// server that has left five questions in a row without an answer gets a second for each further one, until it answers.
PLATFORM_API DnsAnswer AskDns(std::string_view name, DnsType type, const DnsOptions& options = {});
// For several names at once, on the caller's thread; the answers are in their order.
PLATFORM_API std::vector<DnsAnswer> AskDns(const std::vector<std::string>& names, DnsType type,
                                           const DnsOptions& options = {});

// While it lives, the event ends the calls of its thread that name no other, however deep below they are.
class PLATFORM_API DnsCancel {
 public:
  explicit DnsCancel(sys::Event* event);
  ~DnsCancel();
  DnsCancel(const DnsCancel&) = delete;
  DnsCancel& operator=(const DnsCancel&) = delete;

 private:
  sys::Event* const outer_;
};

// For tests: takes the place of the system's servers; with "" they are back.
PLATFORM_API void SetSystemDnsServer(const std::string& server);

}  // namespace net

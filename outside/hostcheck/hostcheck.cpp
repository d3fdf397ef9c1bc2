/*
 * Asks the configured name server real questions and gathers what goes wrong as lines of text.
 * HOSTCHKInit makes a Checker, which reads the server's name once, and hands it out as a number;
 * HOSTCHKCheck runs one kind of test on it, and HOSTCHKUninit destroys it. The tests read zones
 * and test domain afresh at each call. All trouble passes through Find, so a check has passed
 * exactly when its findings are empty.
 */
#include "outside/hostcheck/hostcheck.h"

#include "common/log/component_log.h"
#include "platform/ado/ado.h"
#include "platform/com/described.h"
#include "platform/com/handles.h"
#include "platform/net/dns.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace hostcheck {
namespace {

constexpr char kLogName[] = "hostcheck";

struct ZoneTest {
  // Selects the zones in a column that has to be called `entry`.
  const char16_t* query;
  const char* listed;
  const char* not_listed;
};
constexpr ZoneTest kServerZones = {
    u"SELECT entry FROM antispam2_openrelay WHERE enabled = 1 "
    u"UNION SELECT dynip_server FROM edt WHERE dynipcheck_enabled <> 0",
    "2.0.0.127", "1.0.0.127"};
constexpr ZoneTest kLinkZones = {u"SELECT entry FROM surbl WHERE enabled <> 0", "test", "invalid"};

std::string TestHost() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  return text::ToUtf8(key.Text(u"DnsTestHost").value_or(u"example.com"));
}

class Checker {
 public:
  explicit Checker(com::Ptr<_Connection> database) : database_(std::move(database)) {
    const auto row = database_->Execute(u"SELECT * FROM dns_server");
    // Without a row, or with the default chosen, the server's name stays empty and the system's
    // servers are asked.
    if (!row->Eof() && row->Field(u"use_default").Number(0) == 0)
      options_.server = text::ToAnsi(row->Field(u"name").Text());
  }

  const std::string& server() const { return options_.server; }

  // What is wrong, a line each.
  std::u16string Check(int kind, sys::Event* cancel) {
    // Replaced at each check, so the event need only live as long as the call.
    options_.cancel = cancel;
    findings_.clear();
    try {
      switch (kind) {
        case kDnsBlockLists:
          CheckZones(kServerZones);
          break;
        case kUrlBlockLists:
          CheckZones(kLinkZones);
          break;
        case kSpf:
        case kSenderDomain:
          CheckDomain(TestHost());
          break;
        default:
          Find(u"There is no test of kind %d.", kind);
      }
    } catch (const _com_error& error) {
      // Becomes a finding, for a check that could not read its settings must not count as passed.
      Find(u"The settings could not be read: %s", com::ReasonOf(error));
    }
    return findings_;
  }

 private:
  void CheckZones(const ZoneTest& test) {
    const auto zones = database_->Execute(test.query);
    if (zones->Eof()) Find(u"No block list is switched on in the stored settings.");
    // A zone that fails does not end the loop, so one check names every faulty zone.
    for (; !zones->Eof(); zones->MoveNext()) CheckZone(text::ToAnsi(text::Trim(zones->Field(u"entry").Text())), test);
  }

  void CheckZone(const std::string& zone, const ZoneTest& test) {
    const auto listed = Ask(text::Format("%s.%s", test.listed, zone), net::DnsType::kA, zone);
    // Ask has already noted the missing answer; the second question is left out, so that a silent
    // zone gets one line and not two.
    if (!listed) return;
    if (listed->records.empty()) return Find(u"%S does not list its test entry, so it would find no spam.", zone);
    const auto not_listed = Ask(text::Format("%s.%s", test.not_listed, zone), net::DnsType::kA, zone);
    // A server that answers every name with an address would pass the first question, and only
    // this one shows it.
    if (not_listed && !not_listed->records.empty())
      Find(u"%S lists an entry that no list may have, so it would take good mail for spam.", zone);
  }

  void CheckDomain(const std::string& domain) {
    // The name only has to exist; it may lack records of either type. The first trouble ends the
    // test, so it yields one line at most.
    for (const net::DnsType type : {net::DnsType::kTxt, net::DnsType::kMx}) {
      const auto answer = Ask(domain, type, domain);
      if (!answer) return;
      if (!answer->exists) return Find(u"The DNS server says that %S does not exist.", domain);
    }
  }

  std::optional<net::DnsAnswer> Ask(const std::string& name, net::DnsType type, const std::string& subject) {
    net::DnsAnswer answer = net::AskDns(name, type, options_);
    // Being told that there are no records is an answer as well; only the lack of any answer is a
    // finding here.
    if (answer.answered) return answer;
    Find(u"The DNS server gave no answer about %S: %S", subject, answer.error_text);
    return std::nullopt;
  }

  template <class... T>
  void Find(const char16_t* format, const T&... values) {
    const std::u16string finding = text::Format(format, values...);
    log_.Error("%S", finding);
    // The line break goes between findings and never after the last.
    findings_ += findings_.empty() ? finding : u"\n" + finding;
  }

  const com::Ptr<_Connection> database_;
  const logging::ComponentLog log_{kLogName};
  // Answers kept from earlier would hide that the server has since failed.
  net::DnsOptions options_ = {.bypass_cache = true};
  std::u16string findings_;
};

}  // namespace
}  // namespace hostcheck

using namespace hostcheck;

int HOSTCHKInit(IUnknown* connection) {
  try {
    // The handle owns the Checker until HOSTCHKUninit takes it back.
    return int(com::PutHandle(new Checker(com::Ptr<IUnknown>(connection).As<_Connection>())));
  } catch (const _com_error& error) {
    logging::ComponentLog(kLogName).Error("The settings could not be read: %S", com::ReasonOf(error));
    return -1;
  }
}

int HOSTCHKCheck(int kind, int handle, sys::Event* cancel, std::u16string* findings) {
  // The pointer carries no type, so only handles from HOSTCHKInit may be passed in.
  auto* checker = static_cast<Checker*>(com::GetHandle(handle));
  if (!checker) return kFailed;
  const std::u16string found = checker->Check(kind, cancel);
  if (findings) *findings = found;
  return found.empty() ? kPassed : kFailed;
}

std::u16string HOSTCHKServer(int handle) {
  const auto* checker = static_cast<Checker*>(com::GetHandle(handle));
  return checker ? text::FromAnsi(checker->server()) : u"";
}

void HOSTCHKUninit(int handle) {
  // For an unknown handle that yields null, the delete does nothing.
  delete static_cast<Checker*>(com::RemoveHandle(handle));
}

/*
 * Puts one mail's addresses to all block lists in parallel, with a job for each list. A job asks
 * for address after address and stops at a listing, a failure or the time limit. As each job ends,
 * the finished ones are looked through in list order, and the first listing with no unfinished job
 * before it sets the event that cancels the questions still open.
 */
#include "modules/dnsblock/lookup_pass.h"

#include <set>

#include "common/ipaddress/ipv4.h"
#include "platform/net/dns.h"
#include "platform/system/clock.h"
#include "platform/system/work_group.h"

namespace dnsblock {
namespace {

constexpr DWORD kQueryTime = 2000;
constexpr DWORD kPassTime = 30'000;  // the sender chooses how many addresses its Received lines have

}  // namespace

void LookupPass::Ask() {
  start_ = sys::TickCount();
  for (const BlockList& list : lists_) jobs_.push_back({list});
  has_ended_.resize(jobs_.size());
  sys::WorkGroup work;
  for (size_t i = 0; i < jobs_.size(); ++i) {
    // A job that cannot be queued is ended here without a result, or the lists after it could
    // never decide.
    if (!work.Queue([this, i] { RunJob(i); })) EndJob(i);
  }
  work.Wait();
}

void LookupPass::RunJob(size_t index) {
  const HRESULT result = com::Guard([&] {
    LookupJobProc(jobs_[index]);
    return S_OK;
  });
  if (FAILED(result)) LogError(context_, u"Error returned while attempting to perform lookups");
  EndJob(index);
}

// The first question is always put: which list a verdict names must not depend on which thread was faster.
void LookupPass::LookupJobProc(DnsLookupJob& job) {
  for (const Address& address : addresses_) {
    const std::string name = address.reversed + "." + job.list.zone;
    LogInfo(context_, u"Performing Lookup: [%S]", name);
    const net::DnsAnswer answer =
        net::AskDns(name, net::DnsType::kA, {.server = dns_server_, .time_out = kQueryTime, .cancel = &decided_});
    if (!answer.answered) {
      // A cancelled question leaves the result of the question before it, or kNone if it was the
      // first.
      if (answer.error != net::kDnsCancelled) job.result = LookupResult::kFailed;
      return;
    }
    job.result = answer.records.empty() ? LookupResult::kNotListed : LookupResult::kListed;
    if (job.result == LookupResult::kListed) {
      job.listed_address = address.text;
      has_listing_ = true;
    }
    if (has_listing_ || sys::TickCount() - start_ >= kPassTime) return;
  }
}

void LookupPass::EndJob(size_t index) {
  const std::lock_guard hold(end_lock_);
  has_ended_[index] = true;
  // Stops at the first job still running. If list 2 has a listing while list 1 is being asked,
  // nothing is decided until list 1 ends.
  for (size_t i = 0; i < jobs_.size() && has_ended_[i]; ++i) {
    if (jobs_[i].result == LookupResult::kListed) return decided_.Set();
  }
}

std::vector<Address> AskableAddresses(const std::vector<std::string>& texts) {
  std::vector<Address> addresses;
  std::set<IPv4Bytes> known;
  for (const std::string& text : texts) {
    const std::optional<IPv4Bytes> bytes = ReadIPv4(text);
    // Compares the bytes, not the text, so another spelling of the same address is dropped and the
    // first one kept.
    if (!bytes || !known.insert(*bytes).second) continue;
    const auto [a, b, c, d] = *bytes;
    addresses.push_back({text, text::Format("%d.%d.%d.%d", d, c, b, a)});
  }
  return addresses;
}

}  // namespace dnsblock

// One mail's questions to the block lists. All lists are asked at once, each for one address after the other.
#pragma once

#include "modules/dnsblock/settings.h"
#include "modules/framework/findings.h"
#include "platform/system/wait.h"

namespace dnsblock {

struct BlockList {
  std::string zone;
  ListType type;
  bool operator==(const BlockList&) const = default;
};

struct Address {
  std::string text;
  std::string reversed;  // as it stands in front of a zone
};

// Those that lists can be asked for, each once.
std::vector<Address> AskableAddresses(const std::vector<std::string>& texts);

enum class LookupResult { kNone, kFailed, kNotListed, kListed };

struct DnsLookupJob {
  const BlockList& list;
  LookupResult result = LookupResult::kNone;  // of its last question
  std::string listed_address = {};
};

class LookupPass final : public framework::Questions {
 public:
  LookupPass(const framework::CModuleContext& context, const std::string& dns_server,
             const std::vector<BlockList>& lists, std::vector<Address> addresses)
      : context_(context), dns_server_(dns_server), lists_(lists), addresses_(std::move(addresses)) {}

  // It returns when a list has named an address and all lists before it are through, or else when all are. What was
  // still being asked then has no result.
  void Ask() override;
  void Hurry() override { decided_.Set(); }

  const std::vector<DnsLookupJob>& jobs() const { return jobs_; }  // one for each list
  const std::vector<BlockList>& lists() const { return lists_; }
  const std::string& dns_server() const { return dns_server_; }

 private:
  void RunJob(size_t index);
  void LookupJobProc(DnsLookupJob& job);
  void EndJob(size_t index);

  const framework::CModuleContext& context_;
  const std::string dns_server_;
  const std::vector<BlockList> lists_;
  const std::vector<Address> addresses_;
  DWORD start_ = 0;
  std::vector<DnsLookupJob> jobs_;  // until its end, each belongs to its thread
  std::atomic<bool> has_listing_ = false;
  std::mutex end_lock_;
  std::vector<bool> has_ended_;
  sys::Event decided_{true};
};

}  // namespace dnsblock

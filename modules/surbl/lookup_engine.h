// Asks the block lists about the domains in a mail's texts, up to ten questions at a time and a hundred in all. The
// first listing decides: the mail goes on, and the questions that are under way end by themselves. Each mail may have a
// thread of its own.
#pragma once

#include <condition_variable>
#include <set>
#include <span>

#include "modules/surbl/settings.h"
#include "platform/system/work_group.h"

namespace surbl {

enum class Status { kNotListed = 1, kListed = 2, kFailed = 3 };  // failed when all look-ups did

struct Finding {
  Status status = Status::kNotListed;
  std::u16string domain = {};  // of a listing
  std::u16string zone = {};
};

class lookup_engine {
  struct Batch;

 public:
  explicit lookup_engine(const framework::CModuleContext& context) : context_(context) {}
  ~lookup_engine() { ending_.Set(); }

  // All hosts of a mail share its time, and no question is put twice for them.
  struct Message {
    const Settings settings;
    std::optional<DWORD> first_batch_at = {};
    std::set<std::string> asked = {};
    std::shared_ptr<Batch> batch = {};  // the latest
    bool is_in_hurry = false;
  };
  // Of more hosts than the settings allow it takes some by chance, so that no sender can hide one behind others.
  Finding CheckHosts(const std::set<std::u16string>& found, Message* message);
  void Hurry(Message* message);  // from any thread: it waits for no answer any more

 private:
  using Domains = std::span<const std::u16string_view>;
  struct lookup_executor;

  std::optional<Finding> SearchCache(Domains domains, DWORD now, const Settings& settings);
  Finding AskProviders(Domains domains, DWORD now, Message* message);
  void QueueLookups(const std::shared_ptr<Batch>& batch, Domains domains, Message* message,
                    std::unique_lock<std::mutex>& hold);
  bool WaitUntil(std::unique_lock<std::mutex>& hold, const Message& message, const std::function<bool()>& is_ready);
  void dnsQueryJob(const lookup_executor& lookup);
  Status Fetch(const lookup_executor& lookup);
  void OnLookupFinished(const lookup_executor& lookup, Status status);

  const framework::CModuleContext& context_;
  std::atomic<DWORD> batches_ = 0;

  std::mutex results_lock_;  // for what is known, every batch, the last members of every message, and the next
  size_t running_ = 0;       // questions of all mails

  sys::Event ending_{true};
  sys::WorkGroup lookups_;  // the last member: it waits for those who use the others
};

}  // namespace surbl

/*
 * Looks up the domains of a mail's links in DNS block lists. CheckHosts picks hosts, tries the
 * cache of listings, and otherwise makes a Batch whose look-ups run in a work group while the
 * mail's thread waits. Each look-up reports to its batch under results_lock_ and wakes that
 * thread, which goes on at the first listing, when all have ended, or when the mail's time is
 * over. Look-ups share ownership of the batch, so late ones can still report and add to the cache.
 */
#include "modules/surbl/lookup_engine.h"

#include <random>

#include "modules/links/links.h"
#include "platform/net/dns.h"
#include "platform/system/clock.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace surbl {
namespace {

constexpr size_t kMostQuestions = 100;
constexpr size_t kMostRunning = 10;
constexpr size_t kMostRunningOfAll = 200;  // each takes a thread; beyond them, a mail asks one at a time
constexpr DWORD kQueryTime = 2000;
constexpr DWORD kMessageTime = 30'000;

// For example, bad.com at the list list.test becomes bad.com.list.test.
std::string QueryName(std::u16string_view domain, std::u16string_view zone) {
  return text::Domain(domain).utf8() + "." + text::ToAnsi(zone);
}

}  // namespace

// The look-ups of one call.
struct lookup_engine::Batch {
  DWORD number;
  DWORD started_at;
  std::string dns_server;
  std::shared_ptr<UrlCache> known;

  size_t queued = 0;
  size_t ended = 0;
  size_t failed = 0;
  std::optional<Finding> listing = {};  // the first
  std::condition_variable lookup_finished = {};

  // Both are unsigned, so a look-up must be counted as queued before it can be counted as ended.
  size_t running() const { return queued - ended; }
};

struct lookup_engine::lookup_executor {
  std::shared_ptr<Batch> batch;
  LONG provider;
  std::u16string zone;
  std::u16string domain;
  std::u16string label = text::Format(u"[%d:%d][%s]", provider, batch->number, domain);  // for the log
};

Finding lookup_engine::CheckHosts(const std::set<std::u16string>& found, Message* message) {
  const DWORD now = sys::TickCount();
  LogInfo(context_, u"Processing URL list ...");
  std::vector<std::u16string_view> hosts(found.begin(), found.end());
  // The views point into found, which has to stay unchanged until the answer is there.
  std::ranges::shuffle(hosts, std::random_device());
  // The minimum keeps a short list from being filled up with empty hosts: with a limit of 20, 60
  // hosts become 20 and 3 stay 3.
  hosts.resize(std::min<size_t>(hosts.size(), message->settings.most_hosts));
  if (hosts.empty()) {
    LogInfo(context_, u"URL list is empty...");
    return {};
  }
  std::vector<std::u16string_view> domains;
  for (const std::u16string_view host : hosts) links::AddDomainCandidates(host, &domains);
  LogInfo(context_, u"Domains extracted [%d]", hosts.size());
  LogInfo(context_, u"Actual domains [%d]", domains.size());

  // The cache holds listings only. A miss says nothing about a domain, which is then asked about.
  const std::optional<Finding> known = SearchCache(domains, now, message->settings);
  Finding finding = known ? *known : AskProviders(domains, now, message);
  if (finding.status == Status::kListed) {
    LogInfo(context_, u"Url [%s] is listed on blacklist [%s]", finding.domain, finding.zone);
  }
  return finding;
}

std::optional<Finding> lookup_engine::SearchCache(Domains domains, DWORD now, const Settings& settings) {
  const std::lock_guard hold(results_lock_);
  for (const std::u16string_view domain : domains) {
    LogInfo(context_, u"Checking URL [%s][Now:%d] against cache ...", domain, now);
    const url_cache_entry* const entry = settings.known->Find(domain);
    if (!entry) continue;
    const bool is_fresh = entry->IsFresh(now, settings.cache_life);
    LogInfo(context_, u"Cache hit for URL [%s][LS:%d] ... %s", domain, entry->stored_at, is_fresh ? u"ok" : u"stale");
    if (is_fresh) return Finding{Status::kListed, entry->domain, entry->zone};
  }
  settings.known->DropStale(now, settings.cache_life);
  return std::nullopt;
}

Finding lookup_engine::AskProviders(Domains domains, DWORD now, Message* message) {
  const auto batch = std::make_shared<Batch>(++batches_, now, message->settings.dns_server, message->settings.known);
  LogInfo(context_, u"Querying remote SURBL providers [%d]...", batch->number);
  // Set once, so later batches of the mail use up the same time. WaitUntil reads it and needs it
  // set.
  if (!message->first_batch_at) message->first_batch_at = sys::TickCount();

  std::unique_lock hold(results_lock_);
  // Must come before QueueLookups, which may wait on the batch of the message.
  message->batch = batch;
  QueueLookups(batch, domains, message, hold);
  if (batch->queued == 0) {
    LogWarning(context_, u"No queries executed");
    return {};
  }
  if (!WaitUntil(hold, *message, [&] { return batch->listing || batch->ended == batch->queued; })) {
    LogWarning(context_, u"Event timedout ...");
  }
  LogInfo(context_, u"Processing results ...");
  if (batch->listing) LogInfo(context_, u"Spam found by provider [%s]", batch->listing->zone);
  LogInfo(context_, u"Processing results ... ok");
  // Counts what has ended, not what was queued: if 3 of 10 look-ups ended in time and all 3
  // failed, this is a failure, while a single proper answer among them makes it kNotListed. If
  // none has ended, it is kNotListed too.
  const bool have_all_failed = batch->ended > 0 && batch->failed == batch->ended;
  return batch->listing.value_or(Finding{have_all_failed ? Status::kFailed : Status::kNotListed});
}

void lookup_engine::QueueLookups(const std::shared_ptr<Batch>& batch, Domains domains, Message* message,
                                 std::unique_lock<std::mutex>& hold) {
  // With 200 or more questions running in all, a mail must first see its own end and then asks one
  // at a time. Each mail can still go on, so the total may pass 200.
  const auto may_go_on = [&] {
    return batch->listing || batch->running() < (running_ < kMostRunningOfAll ? kMostRunning : 1);
  };
  for (const auto& [provider, zone] : message->settings.providers) {
    for (const std::u16string_view domain : domains) {
      // The answer for a name that is too long would look like a sign of life from the server.
      const std::string name = text::ToLowerAscii(QueryName(domain, zone));
      // The names are in lower case, so a domain that comes again in other letters, or in the
      // mail's second text, is not asked again.
      if (!net::CanBeDnsName(name) || message->asked.contains(name)) continue;
      if (message->asked.size() == kMostQuestions) return LogInfo(context_, u"The mail has too many domains");
      message->asked.insert(name);
      const lookup_executor lookup = {batch, provider, zone, std::u16string(domain)};
      LogInfo(context_, u"%s Queuing lookup ...", lookup.label);
      if (!WaitUntil(hold, *message, may_go_on) || batch->listing) return;
      // The lock is held from here until the look-up is counted. Its job needs the same lock to
      // report its end, so it cannot be subtracted before it was added.
      if (lookups_.Queue([this, lookup] { dnsQueryJob(lookup); })) {
        ++batch->queued;
        ++running_;
      } else {
        LogError(context_, u"%s Queuing lookup ... failed", lookup.label);
      }
    }
  }
}

void lookup_engine::Hurry(Message* message) {
  const std::lock_guard hold(results_lock_);
  message->is_in_hurry = true;
  // One wake-up is enough, as only the mail's own thread waits on its batch.
  if (message->batch) message->batch->lookup_finished.notify_one();
}

// False as soon as the mail's time is over.
bool lookup_engine::WaitUntil(std::unique_lock<std::mutex>& hold, const Message& message,
                              const std::function<bool()>& is_ready) {
  // The unsigned difference stays right when the tick count wraps: from 0xFFFFFFF0 to 0x10 it is
  // 32.
  for (DWORD passed; (passed = sys::TickCount() - *message.first_batch_at) < kMessageTime && !message.is_in_hurry;) {
    if (is_ready()) return true;
    // Gives up the lock while it waits, without which no look-up could report. The loop tests
    // everything again, so a wake-up without cause does no harm.
    message.batch->lookup_finished.wait_for(hold, std::chrono::milliseconds(kMessageTime - passed));
  }
  return false;
}

void lookup_engine::dnsQueryJob(const lookup_executor& lookup) {
  // An exception leaves this value, and the end is reported in either case; otherwise the mail
  // would wait for this look-up until its time is over.
  Status status = Status::kFailed;
  const HRESULT result = com::Guard([&] {
    status = Fetch(lookup);
    return S_OK;
  });
  if (FAILED(result)) LogError(context_, u"%s EXCEPTION ...", lookup.label);
  OnLookupFinished(lookup, status);
}

Status lookup_engine::Fetch(const lookup_executor& lookup) {
  LogInfo(context_, u"%s Queuing lookup ... ok", lookup.label);
  LogInfo(context_, u"%s Fetching ...", lookup.label);
  // The engine's destructor sets ending_, which cuts short the look-ups under way. They end as
  // failed, but without an error in the log.
  const net::DnsOptions options = {.server = lookup.batch->dns_server, .time_out = kQueryTime, .cancel = &ending_};
  const net::DnsAnswer answer = net::AskDns(QueryName(lookup.domain, lookup.zone), net::DnsType::kA, options);
  LogInfo(context_, u"%s Fetching ... ok", lookup.label);
  if (!answer.answered) {
    if (answer.error != net::kDnsCancelled)
      LogError(context_, u"%s Lookup failed: %S", lookup.label, answer.error_text);
    return Status::kFailed;
  }
  LogInfo(context_, u"%s Lookup complete. %s", lookup.label, answer.records.empty() ? u"Not spammy" : u"Spammy");
  return answer.records.empty() ? Status::kNotListed : Status::kListed;
}

void lookup_engine::OnLookupFinished(const lookup_executor& lookup, Status status) {
  const std::lock_guard hold(results_lock_);
  Batch& batch = *lookup.batch;
  if (status == Status::kListed) {
    // Kept even when the mail has long gone on. It goes into the cache that the batch began with,
    // so after a change of lists it does not reach the new one.
    batch.known->Add({lookup.domain, lookup.zone, batch.started_at});
    if (!batch.listing) batch.listing = {status, lookup.domain, lookup.zone};
  }
  if (status == Status::kFailed) ++batch.failed;
  ++batch.ended;
  --running_;
  LogInfo(context_, u"%s Jobs pending [%d]...", lookup.label, batch.queued - batch.ended);
  batch.lookup_finished.notify_one();
}

}  // namespace surbl

/*
 * Counts mails whose look-ups failed in a row and, past a limit, lets only one mail in every
 * retry_rate_ through to test the name server. For both classes the caller first asks whether it
 * may look up, then reports how that went. One counter serves both purposes: up to the limit it
 * holds failures, beyond it the mails since then, so its distance from the limit tells when the
 * next retry is due. A success sets it back to 0.
 */
#include "modules/dnsfailsafe/dns_fail_safe.h"

#include "modules/dnsfailsafe/notice.h"
#include "mta/trial.h"

namespace dnsfailsafe {
namespace {

constexpr DWORD kDefaultFailCount = 50;
constexpr DWORD kDefaultRetryRate = 100;

constexpr NoticeForm kPassNotice = {.section = u"m_dnsbl", .encoding = u"quoted-printable", .needs_texts = true};
constexpr NoticeForm kScanNotice = {.section = u"m_surbl", .encoding = u"base64", .needs_texts = false};

}  // namespace

// A missing value gets its default, while a stored 0 counts as found and switches the fail-safe
// off. The failure counter is left alone, so reloading the options does not end a pause.
DnsFailSafe::FoundSettings DnsFailSafe::ReadSettings() {
  const std::optional<DWORD> fail_count = context_.reg_config().ReadNumber(u"DNSBLOCK_FailCount");
  const std::optional<DWORD> retry_rate = context_.reg_config().ReadNumber(u"DNSBLOCK_RetryRate");
  fail_count_ = fail_count.value_or(kDefaultFailCount);
  retry_rate_ = retry_rate.value_or(kDefaultRetryRate);
  return {fail_count.has_value(), retry_rate.has_value()};
}

void PassFailSafe::LoadDNSFailSafeOptions() {
  const auto origin = [](bool found) { return found ? u"found in registry. " : u"not found in registry. Default:"; };
  LogInfo(context_, u">> LoadDNSFailSafeOptions");
  const FoundSettings found = ReadSettings();
  LogInfo(context_, u"'DNSBLOCK_FailCount' %s Stop DNSBLOCK after %d failed lookups", origin(found.fail_count),
          fail_count_);
  LogInfo(context_, u"'DNSBLOCK_RetryRate' %s Retry DNSBLOCK after %d skipped emails", origin(found.retry_rate),
          retry_rate_);
  LogInfo(context_, u"<< LoadDNSFailSafeOptions");
}

bool PassFailSafe::AllowsLookups(IPropertyBag* bag, const VARIANT* channels) {
  if (!IsOn()) {
    if (failures_ != 0)
      LogInfo(context_, u"%d failures while performing DNS lookups.  DNS failsafe is disabled", failures_);
    return true;
  }
  if (failures_ < fail_count_ || IsTrial(bag)) return true;
  // Equality holds once per outage, as the counter moves on right below; this keeps the notice
  // from being repeated.
  if (failures_ == fail_count_) {
    LogInfo(context_, u"Suspected DNS failure. Sending Notification to Administrator: %s",
            context_.db_config().admin_email());
    DoAdminNotification(context_, kPassNotice, bag, channels);
  }
  ++failures_;
  // With a limit of 2 and a rate of 3, the counter goes to 3 and 4 for two skipped mails (1 % 3, 2
  // % 3), then to 5, where 3 % 3 = 0 lets a mail retry.
  if (const DWORD skipped = MailsSinceRetry()) {
    LogWarning(context_, u"Suspected DNS failure. Skipping Message. Retrying in %d emails", retry_rate_ - skipped);
    return false;
  }
  LogWarning(context_, u"Suspected DNS failure. Retrying now to check if DNS is working");
  return true;
}

void PassFailSafe::CountPass(bool has_failed) {
  if (!has_failed) {
    if (std::exchange(failures_, 0) != 0) LogInfo(context_, u"DNS lookup successful.  Resetting failure counter");
  } else if (failures_ == 0 || retry_rate_ == 0) {
    LogInfo(context_, u"Timeout while trying to resolve DNS lookup.  %d consecutive failures", ++failures_);
  } else if (failures_ >= fail_count_) {  // the look-ups of several mails may end after the last failure that counts
    LogInfo(context_, u"DNS still giving timeouts.  Will retry in %d emails", retry_rate_);
  } else {
    LogInfo(context_, u"Timeout while trying to resolve DNS lookup.  Attempt %d of %d", ++failures_, fail_count_);
  }
}

void ScanFailSafe::LoadDNSFailSafeOptions() {
  ReadSettings();
  LogInfo(context_, u"DNS Failsafe values [Count: %d, RetryRate: %d]", fail_count_, retry_rate_);
}

bool ScanFailSafe::AllowsScan() {
  if (!IsOn() || failures_ <= fail_count_) return true;
  if (const DWORD skipped = MailsSinceRetry()) {
    ++failures_;
    LogInfo(context_, u"DNS Failsafe in action [Skips: %d, Retrying in: %d]", failures_ - fail_count_,
            retry_rate_ - skipped);
    return false;
  }
  LogInfo(context_, u"DNS Failsafe in action [Failures: %d, Retrying Now]", failures_);
  ++failures_;  // so that no other mail is tried meanwhile
  return true;
}

void ScanFailSafe::CountScan(bool has_failed, IPropertyBag* bag, const VARIANT* channels) {
  // A trial's failure is not counted, so it cannot use up the one moment at which the notice goes
  // out. Its success still resets the counter.
  if (has_failed && IsTrial(bag)) return;
  if (!has_failed) failures_ = 0;
  // Counts to one past the limit. With a limit of 2, the second failure sends the notice and a
  // third makes it 3, from where AllowsScan begins to skip.
  if (has_failed && (!IsOn() || failures_ <= fail_count_)) ++failures_;
  if (has_failed) LogWarning(context_, u"SURBL querying failed [fail count: %d]", failures_);
  if (!IsOn() || failures_ != fail_count_) return;
  LogInfo(context_, u"DNS Query failsafe triggered, notifying admin");
  DoAdminNotification(context_, kScanNotice, bag, channels);
}

}  // namespace dnsfailsafe

// When the name server stays down, the modules that ask block lists step aside: after so many mails whose look-ups all
// failed they tell the administrator, and from then on try only now and again. Each module has its own way of counting.
// A mail that is only tried lets no notice go, so that is left to the others.
#pragma once

#include "modules/framework/module_context.h"

namespace dnsfailsafe {

class DnsFailSafe {
 public:
  void Forget() { failures_ = 0; }  // for another name server, or other lists

 protected:
  explicit DnsFailSafe(framework::CModuleContext& context) : context_(context) {}

  struct FoundSettings {
    bool fail_count;
    bool retry_rate;
  };
  FoundSettings ReadSettings();
  bool IsOn() const { return fail_count_ != 0 && retry_rate_ != 0; }
  DWORD MailsSinceRetry() const { return (failures_ - fail_count_) % retry_rate_; }

  framework::CModuleContext& context_;
  DWORD fail_count_ = 0;
  DWORD retry_rate_ = 0;
  DWORD failures_ = 0;  // in a row, and then the mails that were skipped
};

// Of the lists of servers. The notice goes out with the first mail that is skipped.
class PassFailSafe : public DnsFailSafe {
 public:
  explicit PassFailSafe(framework::CModuleContext& context) : DnsFailSafe(context) {}

  void LoadDNSFailSafeOptions();
  bool AllowsLookups(IPropertyBag* bag, const VARIANT* channels);
  void CountPass(bool has_failed);
};

// Of the lists of links. The notice goes out with the last failure that is needed, and one more mail is tried.
class ScanFailSafe : public DnsFailSafe {
 public:
  explicit ScanFailSafe(framework::CModuleContext& context) : DnsFailSafe(context) {}

  void LoadDNSFailSafeOptions();
  bool AllowsScan();
  void CountScan(bool has_failed, IPropertyBag* bag, const VARIANT* channels);
};

}  // namespace dnsfailsafe

/*
 * Reads the local domains from a channel into a fresh list, which replaces the old one only if it
 * was read completely and is not empty.
 */
#include "modules/autoallow/local_domains.h"

#include "modules/framework/guard.h"
#include "mta/module.h"

namespace autoallow {

bool OrvelLocalDomains::Refresh(const VARIANT* channels) {
  const VARIANT& channel = channels[QLCHAN_DOMAINS_LOCALDOMAINS];
  if (channel.vt != VT_DISPATCH) {
    logger_.WriteErrorF(u"[LoadLocalDomains] Failed to get local domains - QLCHAN_DOMAINS_LOCALDOMAINS channel is %s",
                        channel.vt == VT_EMPTY ? u"empty" : u"of wrong type");
    // The old list stays. The error is already logged, and true spares the caller's warning.
    return true;
  }
  return SUCCEEDED(framework::Guard(logger_, u"OrvelLocalDomains::Refresh", [&] {
    LocalDomains domains;
    domains.Read(com::Variant(channel).Object<_Recordset>());
    // Also keeps the old list, and counts as success.
    if (domains.empty()) return logger_.WriteWarningF(u"[LoadLocalDomains] No local domains found");
    for (const text::Domain& domain : domains)
      logger_.WriteInfoF(u"[LoadLocalDomains] Local domain [%s] added to hashtable", domain.text());
    domains_ = std::move(domains);
  }));
}

}  // namespace autoallow

#include "modules/autoallow/local_domains.h"

#include "modules/framework/guard.h"
#include "mta/module.h"
#include "platform/text/compare.h"

namespace autoallow {

bool OrvelLocalDomains::Refresh(const VARIANT* channels) {
  const VARIANT& channel = channels[QLCHAN_DOMAINS_LOCALDOMAINS];
  if (channel.vt != VT_DISPATCH) {
    logger_.WriteErrorF(u"[LoadLocalDomains] Failed to get local domains - QLCHAN_DOMAINS_LOCALDOMAINS channel is %s",
                        channel.vt == VT_EMPTY ? u"empty" : u"of wrong type");
    return true;
  }
  return SUCCEEDED(framework::Guard(logger_, u"OrvelLocalDomains::Refresh",
                                    [&] { Read(*com::Variant(channel).Object<_Recordset>()); }));
}

// Other modules use the same records, which may stand anywhere.
void OrvelLocalDomains::Read(_Recordset& records) {
  if (records.RecordCount() == 0) return logger_.WriteWarningF(u"[LoadLocalDomains] No local domains found");
  std::set<std::u16string, LessByHash> domains;
  for (records.MoveFirst(); !records.Eof(); records.MoveNext()) {
    ado::Field& entry = records.Field(u"ENTRY");
    if (entry.IsNull()) {
      logger_.WriteWarningF(u"[LoadLocalDomains] Failed to read field value...");
      continue;
    }
    const std::u16string& domain = *domains.insert(text::ToLowerAscii(entry.Text())).first;
    logger_.WriteInfoF(u"[LoadLocalDomains] Local domain [%s] added to hashtable", domain);
  }
  domains_ = std::move(domains);
}

bool OrvelLocalDomains::IsLocalDomain(std::u16string_view domain) const {
  return domains_.contains(text::ToLowerAscii(domain));
}

}  // namespace autoallow

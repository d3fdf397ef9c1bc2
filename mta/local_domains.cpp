#include "mta/local_domains.h"

#include "platform/text/compare.h"
#include "platform/text/domain.h"

void LocalDomains::Read(const com::Ptr<_Recordset>& records) {
  records->Requery();
  std::unordered_set<std::u16string> domains;
  for (; !records->Eof(); records->MoveNext())
    domains.insert(text::ToLowerAscii(text::AsciiDomain(text::Trim(records->Field(u"entry").Text()))));
  domains.erase(u"");
  domains_ = std::move(domains);
  are_current_ = true;
}

bool LocalDomains::Has(std::u16string_view address) const {
  if (address.find(u'@') == address.npos) return text::EqualNoCaseAscii(address, u"postmaster");
  return HasDomain(DomainOf(address));
}

bool LocalDomains::HasDomain(std::u16string_view domain) const {
  return domains_.contains(text::ToLowerAscii(domain));
}

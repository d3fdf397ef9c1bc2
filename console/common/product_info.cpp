#include "console/common/product_info.h"

#include "outside/scanfw/product_info.h"
#include "platform/com/activation.h"

namespace console {
namespace {

constexpr size_t kLongestSettings = 1024;
constexpr char16_t kCompanySiteRule[] = u"Rule://WEBSITES/COMPANY";
constexpr char16_t kMiscellaneousRule[] = u"Rule://MISCELLANEOUS/<default>";
constexpr char16_t kFirstSite[] = u"Orvel Support";

std::u16string TextOf(IProductRule& rule, const char16_t* name) {
  com::Variant value;
  com::Check(rule.GetValue(name, &value));
  return value.Text();
}

}  // namespace

HRESULT ProductInfo::Query(const std::u16string& registry_root) {
  return com::Guard([&] {
    HRESULT created;
    const com::Ptr<IProductInfo> source = com::Create<IProductInfo>(CLSID_REGDB, &created);
    com::Check(created);
    const std::u16string settings = kRegRootSetting + registry_root;
    if (settings.size() > kLongestSettings) return E_FAIL;
    com::Check(source->Initialize(kProductInfoMode, settings.c_str()));
    const com::Ptr<IProductRules> rules = source.As<IProductRules>();
    if (!rules) return E_NOINTERFACE;

    const auto value = [&](const char16_t* rule, const char16_t* name) {
      return scanfw::RuleValue(*rules, rule, name);
    };
    m_companyLongName = value(kCompanyRule, u"LONG").Text();
    m_companyShortName = value(kCompanyRule, u"SHORT").Text();
    m_companyId = value(kCompanyRule, u"COMPANYID").Number();
    m_productLongName = value(kProductRule, u"LONG").Text();
    m_productShortName = value(kProductRule, u"SHORT").Text();
    m_majorVersion = value(kProductRule, u"MAJORVER").Number();
    m_minorVersion = value(kProductRule, u"MINORVER").Number();
    m_latestBuildsId = value(kProductRule, u"LATESTBUILDSID").Text();
    m_companyWebSite = value(kCompanySiteRule, u"URL").Text();
    m_downloadUrl = value(kCompanySiteRule, u"DOWNLOAD").Text();
    ReadWebSites(*rules);
    m_spamDbUpdate = value(kMiscellaneousRule, u"SPAMDBUPDATE").Text();
    return S_OK;
  });
}

void ProductInfo::ReadWebSites(IProductRules& rules) {
  com::Ptr<IProductRuleEnum> sites;
  com::Check(rules.GetRuleList(u"", u"NODEWEBSITES", sites.Out()));
  m_webSites.clear();
  com::Ptr<IProductRule> site;
  for (ULONG fetched = 0; com::Check(sites->Next(1, site.Out(), &fetched)) == S_OK;) {
    const WebSiteEntry entry{TextOf(*site, kRuleNameValue), TextOf(*site, u"URL")};
    m_webSites.insert(entry.name == kFirstSite ? m_webSites.begin() : m_webSites.end(), entry);
  }
}

}  // namespace console

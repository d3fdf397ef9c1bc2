// The names, the version and the web addresses of the product, as the product's rules give them at the console's start.
#pragma once

#include <string>
#include <vector>

#include "platform/text/types.h"

struct IProductRules;

namespace console {

struct WebSiteEntry {
  std::u16string name, url;
};

struct ProductInfo {
  // A failure ends the reading; what was read before it stays.
  HRESULT Query(const std::u16string& registry_root);

  std::vector<WebSiteEntry> m_webSites;
  std::u16string m_productShortName, m_productLongName;
  std::u16string m_companyLongName, m_companyShortName, m_companyWebSite;
  std::u16string m_spamDbUpdate, m_latestBuildsId, m_downloadUrl;
  LONG m_companyId = 0, m_majorVersion = 0, m_minorVersion = 0;

 private:
  void ReadWebSites(IProductRules& rules);
};

}  // namespace console

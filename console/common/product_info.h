// The names and the version of the product.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace console {

struct ProductInfo {
  HRESULT Query(const std::u16string& registry_root);

  std::u16string m_productShortName, m_companyLongName;
  LONG m_majorVersion = 0, m_minorVersion = 0;
};

}  // namespace console

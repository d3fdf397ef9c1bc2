// The product-information object: the rules below the product's registry key.
#pragma once

#include <string>

#include "outside/scanfw/product_info.h"

namespace scanfw {

class ProductRules final : public com::Object<IProductInfo, IProductRules> {
 public:
  HRESULT Initialize(LONG mode, const char16_t* settings) override;
  HRESULT GetRule(const char16_t* address, IProductRule** rule) override;
  HRESULT GetRuleList(const char16_t*, const char16_t* section, IProductRuleEnum** rules) override;

 private:
  std::u16string SectionKey(std::u16string_view section) const;

  std::u16string rules_key_;  // empty before Initialize
};

}  // namespace scanfw

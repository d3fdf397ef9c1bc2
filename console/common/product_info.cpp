#include "console/common/product_info.h"

#include "platform/system/error.h"

namespace console {

HRESULT ProductInfo::Query(const std::u16string&) {
  *this = {u"Quillon", u"Orvel", 15, 0};
  return S_OK;
}

}  // namespace console

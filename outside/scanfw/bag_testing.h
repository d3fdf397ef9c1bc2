// Property holders for the tests of this folder.
#pragma once

#include <string>
#include <vector>

#include "msgobjects/valuebag/testing/filled_bag.h"
#include "platform/com/safearray.h"

namespace scanfw_testing {

using valuebag_testing::Bag;
using valuebag_testing::Properties;

inline com::Variant Array(const std::vector<std::u16string>& texts) {
  com::Variant array;
  array.vt = VT_ARRAY | VT_BSTR;
  array.parray = SafeArrayCreateVector(VT_BSTR, 0, ULONG(texts.size()));
  for (LONG i = 0; i < LONG(texts.size()); ++i) SafeArrayPutElement(array.parray, &i, com::Bstr(texts[i]).get());
  return array;
}

// The receivers of an envelope: each address has a flags text beside it.
inline com::Variant Receivers(const std::vector<std::u16string>& addresses) {
  const SAFEARRAYBOUND bounds[] = {{ULONG(addresses.size()), 0}, {2, 0}};
  com::Variant array;
  array.vt = VT_ARRAY | VT_BSTR;
  array.parray = SafeArrayCreate(VT_BSTR, 2, bounds);
  for (LONG i = 0; i < LONG(addresses.size()); ++i) {
    const LONG flags[] = {i, 0}, address[] = {i, 1};
    SafeArrayPutElement(array.parray, flags, com::Bstr(u"1").get());
    SafeArrayPutElement(array.parray, address, com::Bstr(addresses[i]).get());
  }
  return array;
}

}  // namespace scanfw_testing

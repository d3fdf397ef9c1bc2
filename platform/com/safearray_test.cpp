// Tests of arrays with bounds: the order and the copying of their elements.
#include "platform/com/safearray.h"

#include <gtest/gtest.h>

#include "platform/com/error.h"

namespace {

TEST(SafeArray, FirstIndexVariesFastest) {
  // Dimension 1 runs from 10 to 11, dimension 2 from -1 to 1.
  const SAFEARRAYBOUND bounds[] = {{2, 10}, {3, -1}};
  SAFEARRAY* array = SafeArrayCreate(VT_I4, 2, bounds);
  ASSERT_TRUE(array);
  for (LONG second = -1; second <= 1; ++second) {
    for (LONG first = 10; first <= 11; ++first) {
      const LONG indices[] = {first, second};
      // Makes each value tell its indices: 10 and -1 give 999, 11 and 0 give 1100.
      const LONG value = first * 100 + second;
      EXPECT_EQ(SafeArrayPutElement(array, indices, &value), S_OK);
    }
  }
  const LONG* numbers = static_cast<const LONG*>(array->pvData);
  // Read straight from the block, to see the order in memory and not just that get matches put.
  EXPECT_EQ(std::vector<LONG>(numbers, numbers + 6), (std::vector<LONG>{999, 1099, 1000, 1100, 1001, 1101}));

  LONG bound;
  EXPECT_EQ(SafeArrayGetUBound(array, 1, &bound), S_OK);
  EXPECT_EQ(bound, 11);
  EXPECT_EQ(SafeArrayGetUBound(array, 2, &bound), S_OK);
  EXPECT_EQ(bound, 1);
  EXPECT_EQ(SafeArrayGetUBound(array, 3, &bound), DISP_E_BADINDEX);

  LONG value;
  // Each pair misses one bound by one: below and above, first in dimension 1, then in dimension 2.
  for (const auto& indices : {std::array<LONG, 2>{9, 0}, {12, 0}, {10, -2}, {10, 2}})
    EXPECT_EQ(SafeArrayGetElement(array, indices.data(), &value), DISP_E_BADINDEX);
  EXPECT_EQ(SafeArrayDestroy(array), S_OK);
}

TEST(SafeArray, ElementsAreCopies) {
  com::Variant holder;
  holder.parray = SafeArrayCreateVector(VT_BSTR, 0, 2);
  holder.vt = VT_ARRAY | VT_BSTR;
  const LONG first = 0;
  com::Bstr text(u"one");
  EXPECT_EQ(SafeArrayPutElement(holder.parray, &first, text.get()), S_OK);
  // The second put replaces a text that the array owns, and so has to free it.
  EXPECT_EQ(SafeArrayPutElement(holder.parray, &first, text.get()), S_OK);
  // Changes the source only; the array must still hold "one".
  text.get()[0] = u'x';

  com::Variant copy = holder;
  // Destroys the original, so what follows reads from the copy alone.
  holder = com::Variant();
  com::Bstr out;
  EXPECT_EQ(SafeArrayGetElement(copy.parray, &first, out.Out()), S_OK);
  EXPECT_EQ(out.view(), u"one");
  const LONG second = 1;
  EXPECT_EQ(SafeArrayGetElement(copy.parray, &second, out.Out()), S_OK);
  // An element that was never put comes out as a null text.
  EXPECT_EQ(out.get(), nullptr);

  // Values with values of their own inside.
  SAFEARRAY* values = SafeArrayCreateVector(VT_VARIANT, 0, 1);
  EXPECT_EQ(SafeArrayPutElement(values, &first, &copy), S_OK);
  // The inner array must outlive the value it was put from, and below also the array it was got
  // from.
  copy = com::Variant();
  EXPECT_EQ(SafeArrayGetElement(values, &first, &copy), S_OK);
  EXPECT_EQ(SafeArrayDestroy(values), S_OK);
  EXPECT_EQ(copy.vt, VT_ARRAY | VT_BSTR);
  EXPECT_EQ(com::ElementCount(copy.parray), 2u);
}

TEST(SafeArray, RefusesBoundsThatCannotBe) {
  // 0x10000 * 0x10000 is 2^32, one more than a count can be.
  const SAFEARRAYBOUND huge[] = {{0x10000, 0}, {0x10000, 0}};
  EXPECT_EQ(SafeArrayCreate(VT_UI1, 2, huge), nullptr);
  // The last index would be 0x7FFFFFFF + 2 - 1 = 0x80000000, beyond a LONG.
  EXPECT_EQ(SafeArrayCreateVector(VT_UI1, 0x7FFFFFFF, 2), nullptr);
  EXPECT_EQ(SafeArrayCreateVector(VT_NULL, 0, 1), nullptr);

  SAFEARRAY* empty = SafeArrayCreateVector(VT_I4, 0, 0);
  LONG bound;
  EXPECT_EQ(SafeArrayGetUBound(empty, 1, &bound), S_OK);
  // Lower bound 0 plus 0 elements less 1.
  EXPECT_EQ(bound, -1);
  EXPECT_EQ(SafeArrayDestroy(empty), S_OK);
}

TEST(SafeArray, HoldsBytes) {
  // The length is given because a zero byte lies inside.
  const std::string bytes("a\0\xFF", 3);
  EXPECT_EQ(com::BytesOf(com::BytesToVariant(bytes)), bytes);
  EXPECT_EQ(com::BytesOf(com::BytesToVariant("")), "");
  EXPECT_EQ(com::BytesOf(com::Variant(u"text")), "");
}

}  // namespace

// What the tests of the property holder share.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "msgobjects/valuebag/valuebag.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"

namespace valuebag_testing {

using com::Ptr;
using com::Variant;

inline Ptr<IPropertyBag> NewBag() {
  Ptr<IPropertyBag> bag;
  EXPECT_EQ(CreatePropertyHolder(bag.Out()), S_OK);
  return bag;
}

// Takes the value as a copy, because Write wants a VARIANT that is not const; so a temporary can
// be passed here.
inline HRESULT Put(const Ptr<IPropertyBag>& bag, const char16_t* name, Variant value) {
  return bag->Write(name, &value);
}

// The VARIANT starts as VT_EMPTY, so Read hands out the stored type without converting it. A
// missing name fails the running test.
inline Variant Get(const Ptr<IPropertyBag>& bag, const char16_t* name) {
  Variant value;
  EXPECT_EQ(bag->Read(name, &value, nullptr), S_OK);
  return value;
}

inline HRESULT SaveTo(const Ptr<IPropertyBag>& bag, std::string* bytes) {
  const Ptr<IStream> stream = com::NewMemoryStream();
  // clear_dirty is false, so a test may look at the bytes without changing what IsDirty answers.
  // They are read even after a failure.
  const HRESULT result = bag.As<IPersistStream>()->Save(stream.get(), false);
  com::ReadAll(stream.get(), bytes);
  return result;
}

inline std::string Saved(const Ptr<IPropertyBag>& bag) {
  std::string bytes;
  EXPECT_EQ(SaveTo(bag, &bytes), S_OK);
  return bytes;
}

inline HRESULT LoadFrom(const Ptr<IPropertyBag>& bag, std::string_view bytes) {
  return bag.As<IPersistStream>()->Load(com::NewMemoryStream(bytes).get());
}

// A number of any type, given as the bits that it has.
inline Variant Bits(VARTYPE type, LONGLONG bits) {
  Variant value;
  // All 64 bits go in, and a shorter type sees the low ones: VT_I2 with 0x4048F5C28F5C28F6 is
  // 0x28F6. For VT_BSTR, zero bits are a null text.
  value.llVal = bits;
  value.vt = type;
  return value;
}

template <class T>
Variant ArrayOf(VARTYPE type, std::initializer_list<T> elements) {
  Variant value;
  value.parray = SafeArrayCreateVector(type, 0, ULONG(elements.size()));
  value.vt = VT_ARRAY | type;
  // T must have the size of the element type, since the elements go straight into the data block.
  // Strings given for VT_BSTR belong to the array from here on.
  std::copy(elements.begin(), elements.end(), static_cast<T*>(value.parray->pvData));
  return value;
}

// One value of each type that the stream form carries.
inline Ptr<IPropertyBag> BagOfEverything() {
  const Ptr<IPropertyBag> bag = NewBag();
  for (const VARTYPE type : {VT_I1, VT_UI1, VT_I2, VT_BOOL, VT_UI2, VT_I4, VT_R4, VT_ERROR, VT_UI4, VT_INT, VT_UINT,
                             VT_R8, VT_CY, VT_DATE, VT_I8, VT_UI8}) {
    // The letter is 'A' plus the type, so that no two types share a name: VT_I2, which is 2,
    // becomes "scalar/C".
    const std::u16string name = u"scalar/" + std::u16string(1, char16_t(u'A' + type));
    Put(bag, name.c_str(), Bits(type, 0x4048F5C28F5C28F6));
  }
  Put(bag, u"text", Variant(std::u16string_view(u"a\0\u20AC", 3)));
  Put(bag, u"text/empty", Variant(u""));
  Put(bag, u"text/null", Bits(VT_BSTR, 0));
  for (const VARTYPE type : {VT_I2, VT_UI2}) {
    const std::u16string name = u"array/" + std::u16string(1, char16_t(u'A' + type));
    Put(bag, name.c_str(), ArrayOf<SHORT>(type, {1, -2, 3}));
  }
  for (const VARTYPE type : {VT_I4, VT_UI4}) {
    const std::u16string name = u"array/" + std::u16string(1, char16_t(u'A' + type));
    Put(bag, name.c_str(), ArrayOf<LONG>(type, {1, -2, 3}));
  }
  for (const VARTYPE type : {VT_R8, VT_CY, VT_DATE}) {
    const std::u16string name = u"array/" + std::u16string(1, char16_t(u'A' + type));
    Put(bag, name.c_str(), ArrayOf<double>(type, {1.5, -2.5}));
  }
  Put(bag, u"array/bytes", com::BytesToVariant("bytes"));
  Put(bag, u"array/chars", ArrayOf<char>(VT_I1, {'a', 'b'}));
  Put(bag, u"array/none", com::BytesToVariant(""));
  Put(bag, u"array/texts", ArrayOf<BSTR>(VT_BSTR, {com::NewBstr(u"one"), nullptr, com::NewBstr(u"")}));

  // Each bound is a count and a lower bound: 2 from -1, 3 from 5 and 1 from 0, which makes 6
  // elements. As they all differ, mixed-up dimensions show.
  const SAFEARRAYBOUND bounds[] = {{2, -1}, {3, 5}, {1, 0}};
  Variant cube;
  cube.parray = SafeArrayCreate(VT_I4, 3, bounds);
  cube.vt = VT_ARRAY | VT_I4;
  for (LONG i = 0; i < 6; ++i) static_cast<LONG*>(cube.parray->pvData)[i] = i;
  Put(bag, u"array/cube", cube);
  return bag;
}

}  // namespace valuebag_testing

// The names and values of a record's properties, for those who write records.
#pragma once

#include <string>
#include <vector>

#include "platform/com/interfaces.h"
#include "platform/com/safearray.h"
#include "platform/system/clock.h"

namespace datalog {

constexpr LONG kReceivedMailRecord = 20;  // of the group "RL"
constexpr LONG kSentMailRecord = 21;      // "SL"

// A bit in the action of a verdict on mail that leaves nevertheless: it is on record as sent, too.
constexpr LONG kSentNevertheless = 0x2000;

inline std::u16string PropertyOf(std::u16string_view group, std::u16string_view field) {
  return std::u16string(PropertyNamespace).append(u"/datalog/").append(group).append(u"/").append(field);
}

// Local time in whole seconds: the ranges of reports leave out what lies between two seconds.
inline com::Variant DateOfNow() {
  text::DateTime now = sys::LocalTime();
  now.millisecond = 0;
  return com::Variant(text::ToOleDate(now).value_or(0)).As(VT_DATE);
}

inline com::Variant NullValue() {
  com::Variant null;
  null.vt = VT_NULL;
  return null;
}

// Of an array of bytes, without a copy.
inline std::string_view BytesIn(const VARIANT& bytes) {
  if (!bytes.parray) return {};
  return {static_cast<const char*>(bytes.parray->pvData), com::ElementCount(bytes.parray)};
}

// An array of VARIANTs whose element i, counted in the order of its data, is value(i).
template <class Value>
com::Variant VariantArray(std::initializer_list<SAFEARRAYBOUND> bounds, Value value) {
  com::Variant array;
  array.parray = SafeArrayCreate(VT_VARIANT, UINT(bounds.size()), bounds.begin());
  if (!array.parray) throw std::bad_alloc();
  array.vt = VT_ARRAY | VT_VARIANT;
  for (ULONG i = 0; i < com::ElementCount(array.parray); ++i) {
    com::Variant element = value(i);
    std::swap(static_cast<VARIANT*>(array.parray->pvData)[i], static_cast<VARIANT&>(element));
  }
  return array;
}

inline com::Variant TextList(const std::vector<std::u16string>& texts) {
  return VariantArray({{ULONG(texts.size()), 0}}, [&](size_t i) { return com::Variant(texts[i]); });
}

// Two dimensions: the entry, and its item. All entries have as many items as the first. NULL without entries.
inline com::Variant EntryList(const std::vector<std::vector<com::Variant>>& entries) {
  if (entries.empty()) return NullValue();
  return VariantArray({{ULONG(entries.size()), 0}, {ULONG(entries[0].size()), 0}},
                      [&](size_t i) { return entries[i % entries.size()][i / entries.size()]; });
}

}  // namespace datalog

/*
 * Keeps one counter for each day in a registry key under the local machine. CountRefusedNames adds
 * to today's value, RefusedNames reads them into a map, and ForgetRefusedNames walks that map to
 * delete old days.
 */
#include "datalog/refused_names.h"

#include "datalog/record_values.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/format.h"

namespace datalog {
namespace {

// It has a value for each day, with the day's number as its name.
sys::RegKey OpenCounts() {
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\RefusedNames");
  return key;
}

}  // namespace

void CountRefusedNames(DWORD count) {
  const sys::RegKey key = OpenCounts();
  // The cast drops the time of day, so 45000.75 counts under the name 45000.
  const std::u16string today = text::Format(u"%d", LONG(DateOfNow().date));
  key.SetNumber(today, key.Number(today).value_or(0) + count);
}

std::map<text::OleDate, DWORD> RefusedNames() {
  std::map<text::OleDate, DWORD> counts;
  const sys::RegKey key = OpenCounts();
  std::u16string day;
  DWORD type = 0;
  for (DWORD i = 0; key.EnumValue(i, &day, &type) == 0; ++i)
    counts[std::atoi(text::ToUtf8(day).c_str())] = key.Number(day).value_or(0);
  return counts;
}

void ForgetRefusedNames(text::OleDate before) {
  // The map is complete before the first value is deleted, so deleting does not shift the
  // enumeration by index.
  for (const auto& [day, count] : RefusedNames())
    if (day < before) OpenCounts().DeleteValue(text::Format(u"%d", LONG(day)));
}

}  // namespace datalog

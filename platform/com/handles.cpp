/*
 * Maps 32-bit ids to addresses in one table under one lock. The table doesn't own the objects:
 * whoever puts one in must remove its id before the object goes, or GetHandle still returns the
 * old address.
 */
#include "platform/com/handles.h"

#include <mutex>
#include <unordered_map>

namespace com {
namespace {

struct Table {
  std::mutex lock;
  std::unordered_map<DWORD, void*> objects;
  DWORD last = 0;
};

Table& TheTable() {
  static Table table;
  return table;
}

}  // namespace

DWORD PutHandle(void* object) {
  Table& table = TheTable();
  std::lock_guard guard(table.lock);
  // After 0xFFFFFFFF the counter wraps to 0, which is skipped, and then passes over ids still in
  // use.
  do {
    ++table.last;
  } while (table.last == 0 || table.objects.contains(table.last));
  table.objects[table.last] = object;
  return table.last;
}

void* GetHandle(DWORD id) {
  Table& table = TheTable();
  std::lock_guard guard(table.lock);
  const auto entry = table.objects.find(id);
  return entry == table.objects.end() ? nullptr : entry->second;
}

void* RemoveHandle(DWORD id) {
  Table& table = TheTable();
  std::lock_guard guard(table.lock);
  const auto entry = table.objects.find(id);
  if (entry == table.objects.end()) return nullptr;
  void* object = entry->second;
  table.objects.erase(entry);
  return object;
}

}  // namespace com

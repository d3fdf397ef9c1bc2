#include "platform/smtp/service/property_ranges.h"

#include <zlib.h>

#include <map>
#include <mutex>

#include "platform/system/installation.h"
#include "platform/system/registry.h"

namespace smtp {
namespace {

// Older versions gave out ids in turn. The mail that has waited since then has them still.
constexpr char16_t kOlderIds[] = u"SYSTEM\\Platform\\PropertyRanges";

// All other ids lie below.
DWORD IdMadeOf(const GUID& range) {
  return 0x40000000 +
         crc32_z(0, reinterpret_cast<const Bytef*>(&range), sizeof range) % 0x100000 * kLargestPropertyRange;
}

}  // namespace

DWORD FirstPropertyId(const GUID& range) {
  static std::mutex lock;
  static std::map<std::pair<std::string, GUID>, DWORD> known;  // by the installation, too
  const std::lock_guard hold(lock);
  DWORD& id = known[{sys::InstallationFolder(), range}];
  if (id != 0) return id;
  sys::RegKey older;
  older.Open(sys::RegRoot::kLocalMachine, kOlderIds);
  return id = older.Number(sys::GuidText(range)).value_or(IdMadeOf(range));
}

}  // namespace smtp

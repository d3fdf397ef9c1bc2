#include "platform/smtp/service/property_ranges.h"

#include <map>
#include <mutex>

#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/registry.h"

namespace smtp {
namespace {

constexpr char16_t kKey[] = u"SYSTEM\\Platform\\PropertyRanges";
constexpr DWORD kRangeSize = 0x1000;
constexpr DWORD kFirstRange = 0x10000000;  // all fixed ids lie below

// No other process can write in the meantime.
DWORD Allocate(const std::u16string& name, DWORD* first) {
  DWORD error = ERROR_SUCCESS;
  const DWORD changed = sys::ChangeRegistryAtOnce([&] {
    sys::RegKey key;
    error = key.Create(sys::RegRoot::kLocalMachine, kKey);
    *first = kFirstRange;
    std::u16string other;
    DWORD type = 0;
    for (DWORD i = 0; key.EnumValue(i, &other, &type) == ERROR_SUCCESS; ++i) {
      const DWORD taken = key.Number(other).value_or(0);
      if (other == name) {
        *first = taken;
        return;
      }
      *first = std::max(*first, taken + kRangeSize);
    }
    if (error == ERROR_SUCCESS) error = key.SetNumber(name, *first);
  });
  return changed ? changed : error;
}

}  // namespace

HRESULT GetPropertyRange(const GUID& range, DWORD count, DWORD* first) {
  static std::mutex lock;
  static std::map<std::pair<std::string, GUID>, DWORD> known;  // by the installation, too
  if (count > kRangeSize) return E_INVALIDARG;
  const std::lock_guard hold(lock);
  const auto place = std::pair(sys::InstallationFolder(), range);
  auto found = known.find(place);
  if (found == known.end()) {
    const std::u16string name = sys::GuidText(range);
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, kKey);
    DWORD id = key.Number(name).value_or(0);
    const DWORD error = id ? ERROR_SUCCESS : Allocate(name, &id);
    if (error != ERROR_SUCCESS) return HRESULT_FROM_WIN32(error);
    found = known.emplace(place, id).first;
  }
  *first = found->second;
  return S_OK;
}

}  // namespace smtp

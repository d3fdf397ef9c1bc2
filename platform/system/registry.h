// The registry: one tree of typed values for the processes of an installation. A change is seen by the next read in any
// process, and a killed process leaves the old value or the new. Operations return an error number, 0 for success.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

enum : DWORD {
  REG_NONE = 0,
  REG_SZ = 1,
  REG_EXPAND_SZ = 2,
  REG_BINARY = 3,
  REG_DWORD = 4,
  REG_DWORD_BIG_ENDIAN = 5,
  REG_MULTI_SZ = 7
};

namespace sys {

// In the installation folder. Other processes may use it: copy it only while this one has not read a setting yet.
constexpr char kRegistryFile[] = "registry.db";

enum class RegRoot : DWORD {
  kClassesRoot = 0,
  kCurrentConfig = 1,
  kCurrentUser = 2,  // of the process's account
  kLocalMachine = 3,
  kUsers = 4,
  kPerformanceData = 5,
  kDynData = 6,
};

// An open key. Names are separated by "\" and compared without regard to case; keys and values are listed in the order
// of their creation.
class PLATFORM_API RegKey {
 public:
  RegKey() = default;

  // 2 when the key is missing. Opening for writing succeeds for an account that may only read; the write then fails
  // with 5. `machine` is empty or a name as \\name: this machine's own opens the local registry, any other gives 53.
  DWORD Open(RegRoot root, std::u16string_view path, std::u16string_view machine = {});
  DWORD Create(RegRoot root, std::u16string_view path, std::u16string_view machine = {});  // opens an existing one
  void Close() { *this = RegKey(); }
  bool is_open() const { return open_; }

  // The raw form: with no buffer `*size` (in bytes) becomes the size needed; with too small a one the same, and 234.
  // Text comes back terminated.
  DWORD Query(std::u16string_view name, DWORD* type, void* data, DWORD* size) const;
  DWORD Set(std::u16string_view name, DWORD type, const void* data, DWORD size) const;
  DWORD DeleteValue(std::u16string_view name) const;

  // Typed forms. A read gives nothing when the value is missing or of another type.
  std::optional<std::u16string> Text(std::u16string_view name) const;
  std::optional<DWORD> Number(std::u16string_view name) const;
  DWORD SetText(std::u16string_view name, std::u16string_view text) const;
  DWORD SetNumber(std::u16string_view name, DWORD number) const;

  // By index, 259 after the last.
  DWORD EnumKey(DWORD index, std::u16string* name) const;
  DWORD EnumValue(DWORD index, std::u16string* name, DWORD* type) const;

 private:
  bool open_ = false;
  RegRoot root_ = RegRoot::kLocalMachine;
  std::u16string path_;
};

// Fails for a key that has subkeys.
PLATFORM_API DWORD DeleteRegKey(RegRoot root, std::u16string_view path);
// With all that lies below it.
PLATFORM_API DWORD DeleteRegTree(RegRoot root, const std::u16string& path);

// Runs `changes` and keeps all that this process changed in the meantime, or nothing when it throws. Other processes
// cannot write until it ends: it is for setting up an installation, where thousands of values cost one write.
PLATFORM_API DWORD ChangeRegistryAtOnce(const std::function<void()>& changes);

}  // namespace sys

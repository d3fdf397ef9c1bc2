// Memory that one process of the installation creates under a name, and others open by it. "Global\X" is "X". It is no
// file, and only the installation's account and group reach it. It can be opened for as long as its creator holds it.
#pragma once

#include <memory>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

class PLATFORM_API NamedArea {
 public:
  // Filled with zeros. Null on failure; LastError tells why, and is ERROR_ALREADY_EXISTS when the name is taken.
  static std::unique_ptr<NamedArea> Create(std::u16string_view name, size_t size);
  // For reading and writing. Null with ERROR_FILE_NOT_FOUND when nobody holds it, and with ERROR_INVALID_PARAMETER when
  // it has another size.
  static std::unique_ptr<NamedArea> Open(std::u16string_view name, size_t size);

  ~NamedArea();
  NamedArea(const NamedArea&) = delete;
  NamedArea& operator=(const NamedArea&) = delete;

  void* data() const { return data_; }

 private:
  class Giver;

  static std::unique_ptr<NamedArea> Map(int memory, size_t size);
  NamedArea(void* data, size_t size);

  void* const data_;
  const size_t size_;
  std::unique_ptr<Giver> giver_;  // the creator's
};

}  // namespace sys

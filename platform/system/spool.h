// Temporary content: in memory up to 64 KB, then in a file without a name, so that nothing stays behind after a crash
// and a mail with a thousand small parts uses no descriptors.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/system/file.h"

namespace sys {

class PLATFORM_API Spool {
 public:
  static constexpr size_t kMemoryLimit = 64 * 1024;

  // The file is made in `folder` when the content outgrows the limit; TempFolder() when empty.
  explicit Spool(std::string folder = {}) : Spool(std::make_shared<const std::string>(std::move(folder))) {}
  explicit Spool(std::shared_ptr<const std::string> folder) : folder_(std::move(folder)) {}

  // Positions are the caller's. A read brings less than asked only at the end; nothing on an error.
  std::optional<size_t> Read(ULONGLONG position, void* data, size_t size);
  bool Write(ULONGLONG position, const void* data, size_t size);  // a gap in front is filled with zeros
  bool SetSize(ULONGLONG size);
  ULONGLONG size() const { return size_; }
  // The whole content while it lies in memory; shorter than size() afterwards. Valid until the next change.
  std::string_view memory() const { return memory_; }

 private:
  bool MoveToFile();

  std::shared_ptr<const std::string> folder_;
  std::string memory_;
  std::unique_ptr<File> file_;  // once the content has outgrown the limit
  ULONGLONG size_ = 0;
};

}  // namespace sys

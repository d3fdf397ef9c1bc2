/*
 * Keeps content in a string until a write or a new size goes beyond kMemoryLimit, then copies it
 * to an unnamed file and works on that alone. size_ is the length in both forms and changes last,
 * so a failed step leaves the content as it was. Only SetSize(0) leads back to memory.
 */
#include "platform/system/spool.h"

#include <unistd.h>

#include <cerrno>

#include "platform/system/error.h"
#include "platform/system/installation.h"

namespace sys {
namespace {

// pwrite may take fewer bytes than it is given, so the rest is tried again from where it stopped.
// After a failure the first part may already be in the file.
bool WriteAt(int descriptor, ULONGLONG position, const void* data, size_t size) {
  const char* next = static_cast<const char*>(data);
  while (size > 0) {
    const ssize_t count = TEMP_FAILURE_RETRY(pwrite(descriptor, next, size, position));
    if (count < 0) return FailWithErrno();
    next += count;
    size -= count;
    position += count;
  }
  return true;
}

}  // namespace

std::optional<size_t> Spool::Read(ULONGLONG position, void* data, size_t size) {
  // Also keeps the subtraction below from wrapping around.
  if (position >= size_) return 0;
  size = std::min<ULONGLONG>(size, size_ - position);
  if (!file_) {
    memcpy(data, memory_.data() + position, size);
    return size;
  }
  size_t done = 0;
  while (done < size) {
    char* next = static_cast<char*>(data) + done;
    const ssize_t count = TEMP_FAILURE_RETRY(pread(file_->descriptor(), next, size - done, position + done));
    // Zero means that the file ends before size_, and without this the loop would never end.
    if (count <= 0) {
      SetLastError(ERROR_READ_FAULT);
      return std::nullopt;
    }
    done += count;
  }
  return done;
}

bool Spool::Write(ULONGLONG position, const void* data, size_t size) {
  if (size == 0) return true;
  // File offsets are signed, and the sum below must not wrap around.
  if (position > ULONGLONG(INT64_MAX) - size) {
    SetLastError(ERROR_DISK_FULL);
    return false;
  }
  const ULONGLONG end = position + size;
  if (!file_ && end > kMemoryLimit && !MoveToFile()) return false;
  if (!file_) {
    if (end > memory_.size()) memory_.resize(end);
    memcpy(memory_.data() + position, data, size);
  } else if (!WriteAt(file_->descriptor(), position, data, size)) {
    // What arrived of it must not show when the content grows over it later.
    const DWORD error = LastError();
    file_->SetSize(size_);
    SetLastError(error);
    return false;
  }
  size_ = std::max(size_, end);
  return true;
}

bool Spool::SetSize(ULONGLONG size) {
  if (!file_ && size > kMemoryLimit && !MoveToFile()) return false;
  if (!file_) {
    memory_.resize(size);
  } else if (size == 0) {
    file_.reset();
  } else if (!file_->SetSize(size)) {
    return false;
  }
  size_ = size;
  return true;
}

bool Spool::MoveToFile() {
  auto file = std::make_unique<File>();
  if (!file->OpenUnnamed(folder_->empty() ? TempFolder() : *folder_)) return false;
  if (!WriteAt(file->descriptor(), 0, memory_.data(), memory_.size())) return false;
  // Taken over only when the copy is complete; until then the content in memory stays valid.
  file_ = std::move(file);
  memory_ = std::string();
  return true;
}

}  // namespace sys

// ZIP archives of plain files. The library is `zip_archive`, which keeps libzip out of the processes that need none.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/system/wait.h"
#include "platform/text/types.h"

struct zip;

namespace zipfile {

// What everything here throws. The text is libzip's or the system's.
class Error : public std::runtime_error {
 public:
  enum Cause {
    kDamaged,   // the archive's own fault: no archive, a wrong checksum or size, a link as entry
    kTooLarge,  // an entry gives more than the caller allows
    kSystem,    // a file cannot be read or written
    kStopped,
  };

  Error(Cause cause, const std::string& text) : std::runtime_error(text), cause_(cause) {}
  Cause cause() const { return cause_; }

 private:
  Cause cause_;
};

// Reads stored, deflate and bzip2 entries.
class Archive {
 public:
  static constexpr ULONGLONG kNoLimit = ~ULONGLONG(0);

  // `stop` ends a test or an extraction when it is signalled.
  explicit Archive(const std::string& path, sys::Waitable* stop = nullptr);

  // Packs the files with deflate, each under its file name. The archive appears whole and flushed, or not at all; there
  // is none without files.
  static void Create(const std::string& path, const std::vector<std::string>& files, sys::Waitable* stop = nullptr);

  size_t count() const;
  std::string Name(size_t index) const;  // as it is stored: it may lead anywhere
  bool IsFolder(size_t index) const { return Name(index).ends_with('/'); }

  // Both read the entry whole, check its size and checksum, and give the number of bytes that came out.
  ULONGLONG Test(size_t index, ULONGLONG most_bytes = kNoLimit);
  // Makes a plain file, whole or not at all, in place of any file or link of that name. `name` must be a bare one.
  ULONGLONG Extract(size_t index, const std::string& folder, const std::string& name, ULONGLONG most_bytes = kNoLimit);

 private:
  template <class Take>
  ULONGLONG Read(size_t index, ULONGLONG most_bytes, Take take);

  std::unique_ptr<zip, void (*)(zip*)> archive_;
  sys::Waitable* stop_;
};

}  // namespace zipfile

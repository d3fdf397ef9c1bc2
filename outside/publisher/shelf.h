// The published folder: which names may be fetched and delivered, and how an upload gets there. The master packs every
// file of the folder, so an upload lies in a subfolder until it is whole.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/system/successor.h"

namespace publisher {

struct Refusal {
  unsigned status;
  std::string reason;  // for the log
};

class Shelf {
 public:
  // Removes the uploads that an earlier process has left unfinished.
  Shelf(std::string folder, ULONGLONG largest_upload);

  struct OpenFile {
    int descriptor;  // the caller's to close
    ULONGLONG size;
  };
  std::optional<OpenFile> Open(const std::string& name) const;  // only a plain file

 private:
  friend class Upload;

  const std::string folder_;
  const std::string incoming_;
  const ULONGLONG largest_upload_;
};

// Nothing of it stays unless Finish succeeds. Once it is refused, it passes over what still comes.
class Upload {
 public:
  Upload(const Shelf& shelf, std::string name, ULONGLONG announced_size);
  void Append(std::string_view piece);
  void Finish();

  ULONGLONG size() const { return size_; }
  const std::optional<Refusal>& refusal() const { return refusal_; }

 private:
  std::string path() const;
  void Refuse(Refusal refusal);

  const Shelf& shelf_;
  const std::string name_;
  ULONGLONG size_ = 0;
  std::optional<sys::Successor> file_;
  std::optional<Refusal> refusal_;
};

}  // namespace publisher

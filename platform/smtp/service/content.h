// The content of a mail in the queue: a file, and copies of it that take its place when they are committed and saved.
// What nobody saved is gone from the disk with the object.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/system/file.h"

namespace smtp {

class FreshCopies;

// Not for several threads at once. A failure is a _com_error.
class Content {
 public:
  // The files are in `folder`, and their names begin with `stem`. Begins empty, and with nothing committed.
  Content(const std::string& folder, const std::string& stem);
  // With the one that was saved last. A file that SaveWith has made needs the size of the content in it.
  Content(const std::string& folder, const std::string& stem, const std::string& name, std::optional<ULONGLONG> size);
  ~Content();

  ULONGLONG Size() const;
  size_t Read(ULONGLONG offset, void* data, size_t size);  // fewer only at the end
  void Write(ULONGLONG offset, const void* data, size_t size);
  void SetSize(ULONGLONG size);

  void Commit() { committed_ = working_; }
  void Drop() { working_ = committed_; }  // what was not committed

  // The first saving: the committed content is on the disk for good as the file `name`, with the record behind it, or
  // has a copy there. That file is the caller's from then on, and stays.
  void SaveWith(std::string_view record, const std::string& name, FreshCopies* copies);

  // Later ones: the committed content is on the disk after Flush, under this path. It has to stay once a record may
  // name it. The one before can go if that is certain.
  void Flush();
  std::string Path() const;
  void Keep(bool is_named);
  void Remove();  // no record names it any more

 private:
  struct StoredFile;
  using FilePtr = std::shared_ptr<StoredFile>;

  FilePtr NewFile();
  void MakeCopy(ULONGLONG size);  // of the committed content, to be changed

  const std::string folder_;
  const std::string stem_;
  FilePtr saved_;  // unless that is the caller's file
  FilePtr committed_;
  FilePtr working_;
};

}  // namespace smtp

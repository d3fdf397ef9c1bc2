// The content of a mail in the queue: a file, and copies of it that take its place when they are committed and saved.
// What nobody saved is gone from the disk with the object.
#pragma once

#include <memory>
#include <string>

#include "platform/system/file.h"

namespace smtp {

// Not for several threads at once. A failure is a _com_error.
class Content {
 public:
  // The files are `folder`/`stem`.1.eml and so on. Begins empty, and with nothing committed.
  Content(const std::string& folder, const std::string& stem);
  // With the one that was saved last.
  Content(const std::string& folder, const std::string& stem, const std::string& name);
  ~Content();

  ULONGLONG Size() const;
  size_t Read(ULONGLONG offset, void* data, size_t size);  // fewer only at the end
  void Write(ULONGLONG offset, const void* data, size_t size);
  void SetSize(ULONGLONG size);

  void Commit() { committed_ = working_; }
  void Drop() { working_ = committed_; }  // what was not committed

  // Saving: the committed content is on the disk after Flush, under this name. It has to stay once a record names it,
  // and the one before can go.
  void Flush();
  std::string Name() const;
  std::string Path() const;
  void Keep();
  void Remove();  // no record names it any more

 private:
  struct StoredFile;
  using FilePtr = std::shared_ptr<StoredFile>;

  FilePtr NewFile();
  void MakeCopy(ULONGLONG size);  // of the committed content, to be changed

  const std::string folder_;
  const std::string stem_;
  DWORD last_number_ = 0;
  FilePtr saved_;
  FilePtr committed_;
  FilePtr working_;
};

}  // namespace smtp

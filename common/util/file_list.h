// The files of a folder in the order of their creation, with a cursor. Results are non-zero for success.
#pragma once

#include <string>
#include <vector>

#include "common/util/text_arg.h"
#include "platform/system/file.h"

namespace util {

class CHlpFileList {
 public:
  // At most so many of the files that match the pattern; a negative number means 10000.
  CHlpFileList(const TextArg& folder, const TextArg& pattern, int maximum);

  // They move the cursor. 0 when there is no such file.
  int First();
  int Next();

  int CurrentPath(TextOut path) const;
  int DeleteCurrentFile();  // from the disk; it stays in the list
  int RemoveCurrent();      // from the list; `Next` goes on behind it

  int Contains(const TextArg& name) const;  // without regard to case
  void Prune();                             // drops what is no longer on the disk
  void Clear();
  int Add(const TextArg& path);  // when the list's folder has a file of that name
  int Count() const { return static_cast<int>(files_.size()); }
  int IsEmpty() const { return files_.empty(); }

 private:
  std::string PathOf(const sys::FoundFile& file) const;
  void Insert(const sys::FoundFile& file);
  void Erase(size_t index);

  std::string folder_;
  std::vector<sys::FoundFile> files_;
  size_t next_ = 0;           // the file behind the cursor
  bool has_current_ = false;  // whether the one before it is the current file
};

}  // namespace util

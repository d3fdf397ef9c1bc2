// Names that are free in a folder, for files and folders that are about to be made. Results are non-zero for success.
#pragma once

#include <string>
#include <vector>

#include "common/util/text_arg.h"

namespace util {

// Up to three characters of the prefix, eight hexadecimal digits and an extension: what follows the last dot of
// `extension`, or all of it. It may be the name of a mail's attachment: only a plain file name counts. Two names of one
// process always differ.
int HlpMakeUniqueFileName(const TextArg& folder, const TextArg& extension, TextOut name, TextOut path,
                          const TextArg& prefix = {});

// In the temporary folder. The extension is the given one, else that of the file name, else "TMP".
int HlpMakeTempFileName(TextOut path, const TextArg& extension = {}, const TextArg& file_name = {});

// Changes the path of an existing file to that of a free name with a number behind its base name. Without long names
// the base is shortened to keep both within eight characters. Fails for a path without a folder or an extension.
int HlpMakeNumberedFileName(std::string& path, bool long_names);
int HlpMakeNumberedFileName(std::u16string& path, bool long_names);

// The name, or "dir", without the characters that a folder's name should not have, and with a number when it is taken.
// Without long names it has at most eight characters. Fails when all numbers are taken.
int HlpMakeUniqueFolderName(const TextArg& parent, const TextArg& name, TextOut free_name, TextOut free_path,
                            bool long_names);

// Makes names for temporary files and deletes the files when it goes.
class CHlpTempFiles {
 public:
  // Without a folder it is the temporary folder.
  explicit CHlpTempFiles(const TextArg& folder = {}, const TextArg& prefix = {});
  ~CHlpTempFiles();
  CHlpTempFiles(const CHlpTempFiles&) = delete;
  CHlpTempFiles& operator=(const CHlpTempFiles&) = delete;

  int MakeFile(const TextArg& extension, TextOut path);

 private:
  std::string folder_;
  std::u16string prefix_;
  std::vector<std::string> paths_;
};

}  // namespace util

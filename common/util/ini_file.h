// One section of an INI file, given by its path or by its name beside a module. Results are non-zero for success.
#pragma once

#include <string>

#include "common/util/text_arg.h"

namespace util {

class CHlpIniFile {
 public:
  // Fails when a file is set already. The module is a library of the suite by its name; without one it is the program.
  int SetFileA(const TextArg& name, bool beside_module = false, const TextArg& module = {});
  int SetSectionA(const TextArg& section);  // after the file
  void ClearA();

  // A missing key gives the default, and success; a key that is present and empty gives an empty text.
  int GetStringA(const TextArg& key, const TextArg& default_text, std::string& text) const;
  // The number that the text's digits make.
  int GetNumberA(const TextArg& key, DWORD default_number, DWORD& number) const;

  int SetStringA(const TextArg& key, const TextArg& text) const;
  int SetNumberA(const TextArg& key, DWORD number) const;
  int DeleteKeyA(const TextArg& key) const;
  int DeleteSectionA(const TextArg& section) const;

 private:
  bool IsReady() const { return !path_.empty() && !section_.empty(); }

  std::string path_;
  std::string section_;
};

}  // namespace util

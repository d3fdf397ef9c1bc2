// What a module has besides its work: a name, a log, and the texts for people that its verdicts bring.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "modules/framework/module_logger.h"
#include "outside/scanfw/strings.h"

namespace framework {

class CModuleObject {
 public:
  // The name is that of the log; without one it is "QLUnamedModule".
  explicit CModuleObject(std::string_view name);
  ~CModuleObject();
  CModuleObject(const CModuleObject&) = delete;
  CModuleObject& operator=(const CModuleObject&) = delete;

  const CModuleLogger& logger() const { return logger_; }
  static std::string GetModuleFolder();

  // A text of a string table that lies in the module's folder, with the values put into it. When there is none, `text`
  // becomes empty and the result is false.
  template <class... T>
  bool LoadReportString(std::u16string* text, const std::u16string& section, const std::u16string& key,
                        const T&... values) {
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    *text = text::FormatArgs(FindReportString(section, key), text::Args(args, sizeof...(T)), text::Missing::kAsWritten);
    return !text->empty();
  }

 private:
  struct Section {
    StringTable* table;
    std::map<std::u16string, std::u16string> texts;  // that were read
  };

  std::u16string FindReportString(const std::u16string& section, const std::u16string& key);
  Section* OpenSection(const std::u16string& name);

  const CModuleLogger logger_;
  std::map<std::u16string, Section> sections_;
};

// Opens a log of the module's in the folder and with the switch that the settings name.
CModuleLogger CreateLogger(const std::string& name);

}  // namespace framework

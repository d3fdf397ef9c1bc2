// Tells automatic replies by their subjects. The markers are those of the registry value awx_outofoffice, in double
// quotes and with commas between them; until it has named any, one that is built in holds.
#pragma once

#include <set>
#include <string>
#include <string_view>

#include "common/util/hash.h"
#include "modules/framework/module_logger.h"
#include "modules/framework/reg_config.h"

namespace framework {

class OOParser {
 public:
  explicit OOParser(const CModuleLogger& logger) : logger_(logger) {}

  // False when the value cannot be read. The old markers then stay, as they do for an empty value.
  bool Refresh(const OrvelRegConfig& config);
  void Parse(std::u16string_view raw);

  // Whether it holds one of the markers, in the same case.
  bool IsOutOfOffice(std::u16string_view subject) const;

 private:
  void ParseQuoted(std::u16string_view list);
  void Store(std::u16string_view marker);

  const CModuleLogger& logger_;
  std::set<std::u16string, LessByHash> markers_;
};

}  // namespace framework

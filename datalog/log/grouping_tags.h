// The clean subject, by which replies and forwarded mail are grouped with their original.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "datalog/log_context.h"

namespace datalog {

using GroupingTags = std::vector<std::u16string>;

// Nothing when the file cannot be read, which is logged.
std::optional<GroupingTags> LoadGroupingTags(const CDatalogLogContext& log, const std::string& path);

// What follows the last tag, with A to Z in lower case.
std::u16string MakeCleanSubject(const GroupingTags& tags, std::u16string_view subject);

}  // namespace datalog

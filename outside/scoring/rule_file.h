// A file of rules: a version in its first line, then a rule a line.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace scoring {

// Where in a mail a rule looks.
enum Place { kHeader, kSubject, kText, kHtml, kLinks, kEnvelope, kName, kWordless, kPlaceCount };
constexpr std::array<std::string_view, kPlaceCount> kPlaceNames = {"header", "subject",  "text", "html",
                                                                   "links",  "envelope", "name", "wordless"};

struct Rule {
  std::string name;
  int weight;
  Place place;
  std::string pattern;
  int line;
  int limit = 0;  // see PointsOf; 0 for none
};

struct RuleFile {
  std::string path;  // for the log
  std::string version;
  std::vector<Rule> rules;
};

// These throw a Failure that names file and line. Patterns are checked when a RuleSet is made of them.
RuleFile ParseRuleFile(const std::string& path, std::string_view content);
RuleFile ReadRuleFile(const std::string& path);
[[noreturn]] void RefuseLine(const std::string& path, int line, const std::string& reason);

// 12 for "sc12.rules"; nothing for a name that is no rule file's.
std::optional<int> NumberOfRuleFile(std::string_view name);

}  // namespace scoring

// What the scrubber lets through, as its XML configuration file says.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/regex.h"

namespace htmlclean {

// A configured expression, compiled once. One that is none counts only when it is used.
class Pattern {
 public:
  explicit Pattern(std::u16string_view text = {}, DWORD options = text::Regex::kNeverEmpty);
  const text::Regex& get() const;  // throws text::BadPattern

 private:
  std::optional<text::Regex> regex_;
  std::string error_;
};

struct Rule {
  Pattern pattern;
  std::u16string replacement;
};

struct ScrubConfig {
  std::vector<Rule> preprocessor;
  std::vector<Rule> postprocessor;
  Pattern whitelist;  // passes unchanged
  std::vector<Rule> style_rules;
  Pattern ignore;  // is deleted
  // For each tag its attributes, with the names of the patterns that their values must match.
  std::map<std::u16string, std::map<std::u16string, std::u16string>, std::less<>> allowed;
  std::map<std::u16string, Pattern> check_patterns;
};

// Adds a file to a configuration: lists grow, the rest is replaced name by name. E_FAIL for a file that is no XML;
// E_POINTER when an element is missing that must be there, and what was read until then stays; E_NOTIMPL when all was
// read but an attribute names no check pattern. `error` becomes the reason, as far as there is one.
HRESULT LoadScrubConfig(std::u16string_view path, ScrubConfig* config, std::u16string* error);

}  // namespace htmlclean

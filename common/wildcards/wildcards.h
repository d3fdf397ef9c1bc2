// Addresses and domains as administrators write them into lists: "*" stands for any characters, "?" for one. An entry
// is tied to the end of an address only: "x.org" covers ann@x.org, bob@mail.x.org and also carl@ax.org.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "platform/text/regex.h"

// Holds entries and tells whether one of them covers a text, without regard to case. Those such as "*@x.org", which
// only ask how it ends, cost the same however many there are.
class CPatternMatcher {
 public:
  enum class Tracing { kOff, kOn };  // of each entry and each text, to the debugger output
  CPatternMatcher() = default;
  explicit CPatternMatcher(Tracing tracing) : tracing_(tracing) {}

  // An entry that is empty or makes no pattern never matches. The characters ^, $ and | keep their meaning in patterns.
  void AddPattern(std::u16string_view entry);
  bool IsMatch(std::u16string_view value) const;

 private:
  struct Hash : std::hash<std::u16string_view> {
    using is_transparent = void;
  };
  struct Expression {
    text::Regex pattern;
    size_t index;  // among all entries
  };

  bool HasKnownEnding(std::u16string_view folded) const;
  bool Finds(const Expression& expression, std::u16string_view folded) const;
  template <class... T>
  void Trace(const char16_t* format, const T&... values) const;

  Tracing tracing_ = Tracing::kOff;
  size_t entries_ = 0;
  std::unordered_set<std::u16string, Hash, std::equal_to<>> endings_;  // with their case folded, like all entries
  std::set<size_t> ending_sizes_;
  std::vector<std::u16string> globs_;  // for the whole text
  std::vector<Expression> expressions_;
};

// The entries of one kind in a table that has a number for each kind.
struct ExclusionGroup {
  const char16_t* name;  // for the log
  LONG type;
  CPatternMatcher patterns = {};
};

// An entry as patterns and tables hold it, however somebody has written its address or domain.
std::u16string PlainEntry(std::u16string_view entry);
// The same for all ways to write one, to look it up by.
std::u16string EntryKey(std::u16string_view entry);

// For statements that are shown in a log. A database gets such texts as parameters.
std::u16string EscapeSqlText(std::u16string_view text);

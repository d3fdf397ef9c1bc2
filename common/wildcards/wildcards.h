// Addresses and domains as administrators write them into lists: "*" stands for any characters, "?" for one. An entry
// is tied to the end of an address only: "x.org" covers ann@x.org, bob@mail.x.org and also carl@ax.org.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/text/regex.h"

// The entries of one kind in a table that has a number for each kind.
struct ExclusionGroup {
  const char16_t* name;  // for the log
  LONG type;
  std::vector<text::Regex> patterns = {};
};

// An entry that is empty or makes no pattern adds nothing. The characters ^, $ and | keep their meaning in patterns.
void AddWildcardPattern(std::u16string_view entry, ExclusionGroup* group);
bool MatchAnyPattern(const ExclusionGroup& group, std::u16string_view text);

// For statements that are shown in a log. A database gets such texts as parameters.
std::u16string EscapeSqlText(std::u16string_view text);

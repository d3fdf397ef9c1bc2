// Files that a sender could make to keep the plug-in busy.
#pragma once

#include <string>
#include <vector>

#include "platform/text/types.h"

struct FalseNumber {
  std::string name;
  std::string honest;
  std::string false_one;  // the same file with one field that promises 4 GB or 4 billion things
  LONG kind;
};
std::vector<FalseNumber> FalseNumbers();

std::string TinyAttributes(size_t size);
std::string TinyProperties(size_t size);
std::string TinyRecipients(size_t size);
std::string DamagedRtfs(size_t size);
std::string RtfGroups(size_t size);
std::string RtfFonts(size_t size);
std::string RtfFontChanges(size_t size);

// A message file half of which is a list that names the other half, a damaged body, again and again.
std::string RepeatedEntries(size_t size);

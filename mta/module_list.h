// The list of an engine's modules: the values of its registry key, "name" = "index;library", which run in the order of
// their indexes.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "mta/context_strings.h"

// From this index on a module also sees mail at which an earlier one has stopped the chain, unless that mail is deleted
// or its sender still waits for an answer.
constexpr DWORD kAlwaysRunsFrom = 9000;

struct CPlugIn {
  std::u16string name;  // for people
  std::u16string library;
  DWORD index = 0;
};

// Nothing when the key can't be opened. What is no module is logged and left out.
std::optional<std::vector<CPlugIn>> EnumPlugIns(const std::u16string& engine_path, CIMTAContext* context,
                                                CContextStrings* strings);

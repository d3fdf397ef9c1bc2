// How whoever has fetched rules into the update folder tells the module: by a file there with their versions, and then
// by an event.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "outside/scoring/scoring.h"
#include "platform/system/named_event.h"

namespace scorvane {

constexpr char kUpdateContextFile[] = ".vanecontext";

// Rule file 1 comes first; empty for one that is not there.
using RuleVersions = std::array<std::string, scoring::kLastRuleFile>;

RuleVersions VersionsOf(const Scorvane& engine);

// With the versions of the rules that the engine has loaded. LastError tells why it failed.
bool CreateUpdateContextFile(const std::string& folder, const Scorvane& engine);
// What a missing or short file does not tell is empty.
RuleVersions ReadUpdateContextFile(const std::string& folder);

// Both throw an Exception.
std::unique_ptr<sys::NamedEvent> CreateSharedEvent(std::u16string_view name, bool manual_reset = false);
std::unique_ptr<sys::NamedEvent> CreateUpdateEvent();

}  // namespace scorvane

// Small helps with the scoring engine's calls.
#pragma once

#include <optional>
#include <string>

#include "modules/framework/module_logger.h"
#include "outside/scoring/scoring.h"

namespace scorvane {

constexpr int kMainRuleFile = 12;  // its version stands for that of all

// True for a failure.
bool CheckStatus(int status);
const char16_t* StatusText(int status);

std::string EngineVersion(const Scorvane& engine);
std::optional<std::string> GetOption(const Scorvane& engine, std::string_view name);
std::string RuleVersion(const Scorvane* engine, int number);  // empty without the file, or without an engine

// An option's value as a log may show it: an address without its password.
std::string ShownValue(std::string value);

// Into the log. The engine may be null.
void DumpEngineConf(const framework::CModuleLogger& log, const Scorvane* engine);
void DumpRuleFileVersion(const framework::CModuleLogger& log, const Scorvane* engine);

}  // namespace scorvane

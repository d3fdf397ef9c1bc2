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

std::optional<std::string> GetOption(const Mailshell& engine, std::string_view name);
std::string RuleVersion(const Mailshell* engine, int number);  // empty without the file, or without an engine

// Into the log. The engine may be null.
void DumpEngineConf(const framework::CModuleLogger& log, const Mailshell* engine);
void DumpRuleFileVersion(const framework::CModuleLogger& log, const Mailshell* engine);

}  // namespace scorvane

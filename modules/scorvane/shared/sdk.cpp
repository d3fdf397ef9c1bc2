/*
 * Turns the scoring engine's buffer-and-length calls and status numbers into strings, optionals
 * and a failure flag. One table decides both the text of a status and whether it is a failure, so
 * CheckStatus and StatusText cannot disagree. The dumps read through the same helpers, and write
 * their opening and closing lines even without an engine.
 */
#include "modules/scorvane/shared/sdk.h"

#include "outside/scoring/option_names.h"
#include "platform/net/url.h"

namespace scorvane {
namespace {

constexpr char16_t kNoEngine[] = u"Scorvane instance not created yet";

struct Meaning {
  int status;
  const char16_t* text;
  bool is_failure;
};
constexpr Meaning kMeanings[] = {
    {scoring::kInvalidArgument, u"Invalid Argument supplied", true},
    {scoring::kInvalidKey, u"Invalid key", true},
    {scoring::kInvalidValue, u"Invalid value", true},
    {scoring::kNotEnoughMemory, u"Not enough memory", true},
    {scoring::kInvalidFolder, u"Invalid configuration directory", true},
    {scoring::kNoRules, u"No rules loaded", false},
    {scoring::kNotRetrieved, u"Rules not retrieved", false},
    {scoring::kNetworkError, u"Network error", true},
    {scoring::kBadRules, u"Failed to merge data", true},
    {scoring::kUpToDate, u"Rulebase is up-to-date", false},
};

// A status that the table lacks counts as success, so a new failure of the engine must be entered
// there before CheckStatus reports it.
Meaning MeaningOf(int status) {
  const auto known = std::ranges::find(kMeanings, status, &Meaning::status);
  return known != std::end(kMeanings) ? *known : Meaning{status, u"Success", false};
}

}  // namespace

bool CheckStatus(int status) {
  return MeaningOf(status).is_failure;
}

const char16_t* StatusText(int status) {
  return MeaningOf(status).text;
}

std::string EngineVersion(const Scorvane& engine) {
  char version[65] = "";
  size_t length = sizeof version;
  engine.getVersion(version, &length);
  return version;
}

std::optional<std::string> GetOption(const Scorvane& engine, std::string_view name) {
  // The first call offers one byte, room for the closing zero alone. If the value does not fit,
  // the string takes the length that the engine gave back and the call is repeated.
  for (std::string value;;) {
    size_t length = value.size() + 1;
    const int status = engine.getOption(name, value.data(), &length);
    // kBufferTooSmall must stay out of the failures in kMeanings, or the loop would give up before
    // it has grown the buffer.
    if (CheckStatus(status)) return std::nullopt;
    value.resize(length);
    if (status != scoring::kBufferTooSmall) return value;
  }
}

std::string RuleVersion(const Scorvane* engine, int number) {
  char version[scoring::kVersionSize] = "";
  if (engine) engine->getRuleVersion(number, version);
  return version;
}

std::string ShownValue(std::string value) {
  // The view points into value itself, which is why the pointer difference below gives the
  // password's offset. Nothing may change value in between.
  const std::string_view password = net::SplitUrl(value).password;
  return password.empty() ? value : value.replace(password.data() - value.data(), password.size(), "***");
}

void DumpEngineConf(const framework::CModuleLogger& log, const Scorvane* engine) {
  log.WriteInfoF(u">> DumpEngineConf");
  if (!engine) log.WriteInfoF(kNoEngine);
  for (const std::string_view name : scoring::kPublicOptions) {
    // An option that cannot be read is left out, and without an engine that holds for all of them.
    if (const auto value = engine ? GetOption(*engine, name) : std::nullopt)
      log.WriteInfoF(u"%S = %S", name, ShownValue(*value));
  }
  log.WriteInfoF(u"<< DumpEngineConf");
}

void DumpRuleFileVersion(const framework::CModuleLogger& log, const Scorvane* engine) {
  log.WriteInfoF(u">> DumpRuleFileVersion");
  if (!engine) log.WriteInfoF(kNoEngine);
  for (int number = 1; number <= scoring::kLastRuleFile; ++number) {
    const std::string version = RuleVersion(engine, number);
    if (!version.empty()) log.WriteInfoF(u"Rule file #%d version %S", number, version);
  }
  log.WriteInfoF(u"<< DumpRuleFileVersion");
}

}  // namespace scorvane

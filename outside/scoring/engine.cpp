// An engine's options and rules, and what it knows of addresses and domains.
#include "outside/scoring/engine.h"

#include "platform/system/file.h"
#include "platform/system/path.h"

namespace scoring {
namespace {

constexpr std::string_view kEngineVersion = "1.0";

// Numbered files of the folder come first, then the custom ones. Only the former get into
// versions, so a folder without them counts as having no rules even if custom files were read.
std::shared_ptr<const LoadedRules> LoadRules(const std::string& folder, const Settings& settings) {
  const auto entries = sys::FindFiles(folder, "*");
  // FileFailure asks for the platform's last error, so nothing may come between the listing and
  // this line.
  if (!entries) throw FileFailure(kInvalidFolder, folder);
  std::vector<RuleFile> files;
  std::map<int, std::string> versions;
  for (const sys::FoundFile& entry : *entries) {
    const std::optional<int> number = NumberOfRuleFile(entry.name);
    if (number) versions[*number] = files.emplace_back(ReadRuleFile(sys::JoinPath(folder, entry.name))).version;
  }
  for (const std::string& path : settings.custom_rule_files) files.push_back(ReadRuleFile(path));
  return std::make_shared<LoadedRules>(folder, std::move(versions), RuleSet(files));
}

// Returns a copy, so that the slow reading of rule files goes on without the lock.
Settings SettingsOf(const Engine& engine) {
  const std::lock_guard hold(engine.lock);
  return engine.options.settings();
}

void PutInEffect(Engine& engine, Settings settings, std::shared_ptr<const LoadedRules> rules) {
  std::shared_ptr<const InEffect> next = std::make_shared<InEffect>(std::move(settings), std::move(rules));
  const std::lock_guard hold(engine.lock);
  // The swap leaves the former state in next, which is destroyed after the lock is released:
  // freeing a large rule set holds up no other call.
  engine.in_effect.swap(next);
}

}  // namespace

int CopyOut(std::string_view text, char* buffer, size_t* length) {
  if (!buffer || !length) return kInvalidArgument;
  // Length comes in as the buffer's size and goes out as the text's, without the final zero. For
  // "1.0", a size of 4 succeeds; a size of 3 leaves "1.", sets 3 and answers kBufferTooSmall.
  const size_t room = std::exchange(*length, text.size());
  if (room > 0) buffer[text.copy(buffer, room - 1)] = '\0';
  return text.size() < room ? kSuccess : kBufferTooSmall;
}

// Tries everything on options of its own, so no running engine changes. Unknown names are not
// reported, and the rules are loaded with just the values that were accepted.
std::vector<std::string> FindFaults(const std::string& folder, const std::map<std::string, std::string>& options) {
  std::vector<std::string> faults;
  Options accepted;
  for (const auto& [name, value] : options) {
    if (accepted.Set(name, value) == kInvalidValue)
      faults.push_back("The scoring option " + name + " cannot have the value " + value);
  }
  try {
    LoadRules(folder, accepted.settings());
  } catch (const Failure& failure) {
    faults.push_back(std::string("No mail is scored with these rules: ") + failure.what());
  }
  return faults;
}

}  // namespace scoring

using namespace scoring;

Scorvane::Scorvane(std::string_view folder) : engine_(new Engine{std::string(folder)}) {}

Scorvane::~Scorvane() = default;

int Scorvane::getVersion(char* buffer, size_t* length) const {
  return CopyOut(kEngineVersion, buffer, length);
}

// Changes only the stored options. Scoring and the reputation calls keep the settings in effect
// until initialize or a reload copies these.
int Scorvane::setOption(std::string_view name, std::string_view value) {
  const std::lock_guard hold(engine_->lock);
  const Status status = engine_->options.Set(name, value);
  if (status == kInvalidValue) engine_->log.Error("setOption: %s cannot have the value %s", name, value);
  return status;
}

int Scorvane::getOption(std::string_view name, char* buffer, size_t* length) const {
  // Find points into the options, so the lock is held until the text is copied.
  const std::lock_guard hold(engine_->lock);
  const std::string* const value = engine_->options.Find(name);
  return value ? CopyOut(*value, buffer, length) : kInvalidKey;
}

int Scorvane::initialize() {
  return engine_->Guard("initialize", [&] {
    Settings settings = SettingsOf(*engine_);
    const auto rules = LoadRules(engine_->first_folder, settings);
    // Goes into effect even without numbered files, so that computeScore can run; the answer
    // kNoRules tells of it.
    PutInEffect(*engine_, std::move(settings), rules);
    return rules->versions.empty() ? kNoRules : kSuccess;
  });
}

int Scorvane::reloadOptions() {
  return engine_->Guard("reloadOptions", [&] {
    const auto now = engine_->Current();
    Settings settings = SettingsOf(*engine_);
    const bool has_other_files = now->rules && settings.custom_rule_files != now->settings.custom_rule_files;
    // Files are read again only if the list of custom ones has changed. The folder is that of the
    // last load, which reloadRules may have chosen; before the first load the rules stay null.
    auto rules = has_other_files ? LoadRules(now->rules->folder, settings) : now->rules;
    PutInEffect(*engine_, std::move(settings), std::move(rules));
    return kSuccess;
  });
}

int Scorvane::reloadRules(std::string_view folder) {
  return engine_->Guard("reloadRules", [&] {
    Settings settings = SettingsOf(*engine_);
    auto rules = LoadRules(std::string(folder), settings);
    // Thrown before PutInEffect, so the former rules stay in use, unlike in initialize.
    if (rules->versions.empty()) throw Failure(kNoRules, rules->folder + " has no rule files");
    PutInEffect(*engine_, std::move(settings), std::move(rules));
    return kSuccess;
  });
}

int Scorvane::getRuleVersion(int number, char* buffer) const {
  if (number < 1 || number > kLastRuleFile) return kInvalidArgument;
  const auto rules = engine_->Current()->rules;
  // The buffer has to hold kVersionSize characters, as the caller passes no size. A number that
  // isn't loaded gives an empty text and success.
  size_t length = kVersionSize;
  return CopyOut(rules && rules->versions.contains(number) ? rules->versions.at(number) : "", buffer, &length);
}

int Scorvane::getReputeIP(std::string_view address, unsigned* score) const {
  if (!score) return kInvalidArgument;
  *score = MatchIPList(address, engine_->Current()->settings.blocked_addresses) ? kHighestScore : 0;
  return kSuccess;
}

int Scorvane::getReputeDomain(std::string_view domain, unsigned* score) const {
  if (!score) return kInvalidArgument;
  *score = engine_->Current()->settings.blocked_domains.Contains(domain) ? kHighestScore : 0;
  return kSuccess;
}

// Brings changed files from the update folder (AUTEMP in the log) into the folder of the rules in use (CORE).
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "modules/framework/module_logger.h"
#include "outside/scoring/scoring.h"

namespace scorvane {

// Whether the update folder's context file names a version of a rule file that is not the engine's.
bool OffersOtherRules(const std::string& update_folder, const Scorvane& engine);

// Unless it is kept, its end puts back what it has replaced: the next start must find rules that load.
class Merge {
 public:
  enum Result { kMerged, kNothingToLoad, kCopyFailed };

  Merge(const framework::CModuleLogger& log, std::string data_folder)
      : log_(log), data_folder_(std::move(data_folder)) {}
  ~Merge();
  Merge(const Merge&) = delete;
  Merge& operator=(const Merge&) = delete;

  // Copies the rule files whose versions are not the engine's; all of them without an engine.
  Result MergeUpdates(const std::string& update_folder, const Scorvane* engine);
  void Keep() { replaced_.clear(); }

 private:
  std::set<int> ChangedRuleFiles(const std::string& update_folder, const Scorvane* engine) const;
  bool CopyUpdateFile(const std::string& update_folder, const std::string& name);

  const framework::CModuleLogger& log_;
  const std::string data_folder_;
  std::map<std::string, std::optional<std::string>> replaced_;  // by path: the former content, if there was a file
};

}  // namespace scorvane

/*
 * Copies new rule and database files over those in use, in a way that can be undone. The versions
 * in the update folder's context file are compared with the engine's to find the changed rule
 * files, and the former content of each replaced file is remembered. The destructor writes it back
 * unless Keep was called first, so a caller that leaves early after a failed copy or load gets the
 * old files again.
 */
#include "modules/scorvane/merge.h"

#include <charconv>

#include "modules/scorvane/shared/sdk.h"
#include "modules/scorvane/shared/update_context.h"
#include "platform/system/error.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/compare.h"

namespace scorvane {
namespace {

// Files with one of these marks in their name have no version, and are copied every time.
constexpr std::pair<std::string_view, const char16_t*> kDatabases[] = {
    {"scoffset", u"Fingerprint Training Db"}, {"scmsf", u"MSF Db"}, {"scrh", u"Bayesian Rule Training Db"},
    {"scrw", u"Bayesian Word Training Db"},   {"scdns", u"DNS Db"},
};

// Both take a name that begins with "sc".
const char16_t* DatabaseOf(const std::string& name) {
  for (const auto& [mark, database] : kDatabases) {
    // A digit behind "sc" marks a numbered rule file, which is no database whatever else its name
    // contains.
    if (!text::IsDigit(name[2]) && name.find(mark) != name.npos) return database;
  }
  return nullptr;
}

// "sc12.rules" gives 12. A name without a number gives 0, which is never among the changed files
// because they are counted from 1.
int RuleFileNumber(std::string_view name) {
  int number = 0;
  std::from_chars(name.begin() + 2, name.end(), number);
  return number;
}

}  // namespace

bool OffersOtherRules(const std::string& update_folder, const Scorvane& engine) {
  if (update_folder.empty()) return false;
  int number = 0;
  for (const std::string& offered : ReadUpdateContextFile(update_folder)) {
    // The place in the context file is the number of the rule file, so an empty entry must be
    // counted before it is skipped.
    ++number;
    if (!offered.empty() && offered != RuleVersion(&engine, number)) return true;
  }
  return false;
}

Merge::~Merge() {
  for (const auto& [path, content] : replaced_) {
    // No former content means that the file did not exist before the merge, so undoing it is
    // deleting it. A failure is logged and the remaining files are still put back.
    if (content ? sys::ReplaceFile(path, *content) : sys::DeleteFile(path)) continue;
    log_.WriteErrorF(u"Failed to put back file %S (err: %d)", path, sys::LastError());
  }
}

Merge::Result Merge::MergeUpdates(const std::string& update_folder, const Scorvane* engine) {
  if (update_folder.empty()) {
    log_.WriteErrorF(u"Supplied updates location is either null or empty");
    return kNothingToLoad;
  }
  log_.WriteInfoF(u"Starting merge of updates from AUTEMP to CORE");
  log_.WriteInfoF(u"Context file in use: %S", sys::JoinPath(update_folder, kUpdateContextFile));
  const std::set<int> changed = ChangedRuleFiles(update_folder, engine);

  const auto files = sys::FindFiles(update_folder, "sc*");
  if (!files) log_.WriteInfoF(u"[ScorvaneContext::MergeUpdates] Failed to find&copy all files from temp path");
  if (!files || files->empty()) return kNothingToLoad;
  for (const sys::FoundFile& file : *files) {
    const char16_t* const database = DatabaseOf(file.name);
    if (database) log_.WriteInfoF(u"Copying \"%s\"", database);
    // Empty files are skipped, even databases. When nothing is wanted the result is still kMerged.
    // The first failed copy stops the loop, and the files copied before it stay in place until the
    // destructor runs.
    const bool is_wanted = file.size > 0 && (database || changed.contains(RuleFileNumber(file.name)));
    if (is_wanted && !CopyUpdateFile(update_folder, file.name)) return kCopyFailed;
  }
  log_.WriteInfoF(u"merge successful...");
  log_.WriteInfoF(u"--- end merge ------");
  return kMerged;
}

std::set<int> Merge::ChangedRuleFiles(const std::string& update_folder, const Scorvane* engine) const {
  std::set<int> changed;
  int number = 0;
  for (const std::string& offered : ReadUpdateContextFile(update_folder)) {
    const std::string in_use = RuleVersion(engine, ++number);
    if (offered.empty()) continue;
    if (!in_use.empty()) log_.WriteInfoF(u"File: %d -> %s", number, offered != in_use ? u"updated" : u"not updated");
    // Any difference counts, so an older version is taken as well as a newer one. Without a
    // version in use, each file that has an entry is new.
    if (offered != in_use) changed.insert(number);
  }
  return changed;
}

bool Merge::CopyUpdateFile(const std::string& update_folder, const std::string& name) {
  const std::string target = sys::JoinPath(data_folder_, name);
  std::optional<std::string> former = sys::ReadWholeFile(target);
  // A target that exists but cannot be read could not be restored later, so it is not overwritten.
  const bool can_be_undone = former || !sys::FileExists(target);
  const auto content = can_be_undone ? sys::ReadWholeFile(sys::JoinPath(update_folder, name)) : std::nullopt;
  if (content && sys::MakeLastingFolder(data_folder_) && sys::ReplaceFile(target, *content, sys::kGroupFile)) {
    // Noted only once the file is replaced. A second copy to the same path leaves the first entry,
    // so the content from before the first merge is what comes back.
    replaced_.emplace(target, std::move(former));
    return true;
  }
  log_.WriteErrorF(u"Failed to copy file %S (err: %d)", name, sys::LastError());
  return false;
}

}  // namespace scorvane

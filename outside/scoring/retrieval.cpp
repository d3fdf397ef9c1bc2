// Fetching newer rule files. The server has an index with a line for each file, and the files beside it:
//
//   sc12.rules 2031.4 10417 9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08
#include <openssl/sha.h>

#include <list>

#include "outside/scoring/engine.h"
#include "outside/scoring/words.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/format.h"
#include "platform/text/hex.h"

namespace scoring {
namespace {

// In bytes, 65536 and 16777216. The second has to fit an int, for ParseIndex reads the size as
// one, and its refusal repeats the 16 MB in words.
constexpr int kLargestIndex = 64 << 10;
constexpr int kLargestRuleFile = 16 << 20;

struct IndexEntry {
  std::string name;
  std::string version;
  size_t size;
  std::string hash;
};

std::string Sha256(std::string_view content) {
  BYTE hash[SHA256_DIGEST_LENGTH];
  SHA256(reinterpret_cast<const BYTE*>(content.data()), content.size(), hash);
  return text::ToHex({reinterpret_cast<const char*>(hash), sizeof hash});
}

// Takes one line after another off `index`. Blank lines are passed over but counted, so a refusal
// names the true line. One bad line refuses the whole index, since an update is made of all its
// files or of none.
std::vector<IndexEntry> ParseIndex(std::string_view index) {
  std::vector<IndexEntry> entries;
  for (int line = 1; !index.empty(); ++line) {
    const auto refuse = [&](const char* reason) {
      throw Failure(kNotRetrieved, text::Format("The index, line %d: %s", line, reason));
    };
    const auto words = Split(TakeUntil(&index, "\n"), kBlanks);
    if (words.empty()) continue;
    const std::optional<int> size = words.size() == 4 ? NumberIn(words[2], 1, kLargestRuleFile) : std::nullopt;
    if (!size) refuse("this is not a name, a version, a size of at most 16 MB and a hash");
    // The name is later joined to a folder and to an address, so it must not hold a path.
    // "../sc2.rules" has the wrong beginning, and "sc2.rules/../../sc2.rules" has no number
    // between beginning and end.
    if (!NumberOfRuleFile(words[0])) refuse("the name is not a rule file's");
    if (std::ranges::count(entries, words[0], &IndexEntry::name)) refuse("the name comes twice");
    // In lower case, for FetchRuleFile compares the hash with that of Sha256 as plain text.
    entries.push_back({std::string(words[0]), std::string(words[1]), size_t(*size), text::ToLowerAscii(words[3])});
  }
  if (entries.empty()) throw Failure(kNotRetrieved, "The index is empty");
  return entries;
}

// Only the figures can tell: today-4 is older than today-5, but not than 2031.4.
bool IsOlder(const std::string& version, const std::string& than) {
  // Without figures and signs "today-4" leaves "today" and "2031.4" leaves nothing. Where these
  // differ, neither version is older. Where they agree, strverscmp takes runs of digits as numbers
  // and puts "today-9" before "today-10".
  const auto name_of = [](std::string text) {
    std::erase_if(text, [](char c) { return !text::IsLetter(c); });
    return text;
  };
  return name_of(version) == name_of(than) && strverscmp(version.c_str(), than.c_str()) < 0;
}

// One update, for a single call of Run, since fetched_ and waiting_ are filled and never emptied.
// No rule file in the folder is replaced before PutInPlace; what fails earlier throws and leaves
// them as they were.
class Retrieval {
 public:
  // settings_ is a copy, so the abort signal and the size limits set in it do not reach the
  // engine's own settings.
  Retrieval(const Engine& engine, std::string_view folder, sys::Waitable* abort)
      : log_(engine.log), folder_(folder), settings_(engine.Current()->settings) {
    settings_.download.abort = abort;
  }
  Status Run();

 private:
  std::string Fetch(const std::string& url, const std::string& what, size_t size_limit);
  bool IsThere(const IndexEntry& entry) const;  // or a newer one
  void FetchRuleFile(const IndexEntry& entry);
  std::vector<RuleFile> WithThoseThatStay() const;
  void PutInPlace();

  const logging::ComponentLog& log_;
  const std::string folder_;
  Settings settings_;
  std::vector<RuleFile> fetched_;      // each with its name for a path
  std::list<sys::Successor> waiting_;  // the same files, beside their places
};

Status Retrieval::Run() {
  if (settings_.livefeed.empty()) throw Failure(kNotRetrieved, "The option livefeed names no address");
  for (const IndexEntry& entry : ParseIndex(Fetch(settings_.livefeed, "The index", kLargestIndex))) {
    if (!IsThere(entry)) FetchRuleFile(entry);
  }
  if (fetched_.empty()) return kUpToDate;
  // Made for its constructor alone, which throws when a pattern is bad or all together are too
  // large. It has to come before PutInPlace, which replaces the old files.
  const RuleSet patterns_are_sound(WithThoseThatStay());
  PutInPlace();
  return kSuccess;
}

std::string Retrieval::Fetch(const std::string& url, const std::string& what, size_t size_limit) {
  std::string content;
  settings_.download.size_limit = size_limit;
  const net::DownloadResult result = net::Download(url, settings_.download, [&](std::string_view piece) {
    content += piece;
    return true;
  });
  if (result.outcome == result.kDone) return content;
  // A timeout counts as a failed network. The other outcomes, such as too large a file or an
  // abort, become kNotRetrieved.
  const bool is_network = result.outcome == result.kNetworkError || result.outcome == result.kTimedOut;
  throw Failure(is_network ? kNetworkError : kNotRetrieved, what + ": " + result.reason);
}

bool Retrieval::IsThere(const IndexEntry& entry) const {
  const std::string path = sys::JoinPath(folder_, entry.name);
  try {
    if (!sys::FileExists(path)) return false;
    const std::string version = ReadRuleFile(path).version;
    // Versions are compared, not contents. With "2031.4" present, "2031.3" in the index keeps the
    // file, while "2031.5" or "my-2031.4" has it fetched.
    if (!IsOlder(entry.version, version)) return version == entry.version;
    log_.Info("retrieveRules: %s keeps the version %s, for the server's is older: %s", path, version, entry.version);
    return true;
  } catch (const Failure& failure) {
    log_.Warning("retrieveRules: %s; the file is fetched anew", failure.what());
    return false;
  }
}

void Retrieval::FetchRuleFile(const IndexEntry& entry) {
  // Without the query, as a slash in "?from=/here" would be taken for a part of the path. An
  // address without "?" stays whole, since find then gives npos.
  const std::string_view index = std::string_view(settings_.livefeed).substr(0, settings_.livefeed.find('?'));
  const std::string content = Fetch(sys::JoinPath(sys::FolderOf(index), entry.name), entry.name, entry.size);
  const auto check = [&](bool agrees, const char* what) {
    if (!agrees) throw Failure(kNotRetrieved, text::Format("%s has not the %s that the index names", entry.name, what));
  };
  check(content.size() == entry.size, "size");
  check(Sha256(content) == entry.hash, "hash");
  // A file with another version than the index names would be fetched again at the next call, as
  // IsThere would not find the two equal.
  check(fetched_.emplace_back(ParseRuleFile(entry.name, content)).version == entry.version, "version");

  sys::Successor& file = waiting_.emplace_back();
  // Written and flushed while the old files are still in place, so a full disk shows before the
  // first of them is replaced.
  if (!sys::MakeLastingFolder(folder_) || !file.Open(folder_, sys::kGroupFile) || !file.file().Write(content) ||
      !file.file().Flush()) {
    throw FileFailure(kNotRetrieved, folder_);
  }
}

// Files that load by themselves may be too much together, and no engine could start on that folder again.
std::vector<RuleFile> Retrieval::WithThoseThatStay() const {
  std::vector<RuleFile> files = fetched_;
  for (int number = 1; number <= kLastRuleFile; ++number) {
    const std::string name = text::Format("sc%d.rules", number), path = sys::JoinPath(folder_, name);
    // A fetched file stands in for the one of its name in the folder. Files there that the index
    // does not name stay and count, too.
    if (!std::ranges::count(fetched_, name, &RuleFile::path) && sys::FileExists(path)) {
      files.push_back(ReadRuleFile(path));
    }
  }
  for (const std::string& path : settings_.custom_rule_files) files.push_back(ReadRuleFile(path));
  return files;
}

// fetched_ and waiting_ got their entries in the same order, so one step in each keeps a file with
// its successor.
void Retrieval::PutInPlace() {
  auto successor = waiting_.begin();
  for (const RuleFile& file : fetched_) {
    const std::string path = sys::JoinPath(folder_, file.path);
    if (!successor++->TakePlace(path, true)) throw FileFailure(kNotRetrieved, path);
    log_.Info("retrieveRules: %s now has the version %s", path, file.version);
  }
}

}  // namespace
}  // namespace scoring

int Scorvane::retrieveRules(std::string_view folder, sys::Waitable* abort) {
  using namespace scoring;
  const int status = engine_->Guard("retrieveRules", [&] { return Retrieval(*engine_, folder, abort).Run(); });
  // Callers are promised these four and kNotRetrieved; any other status, such as kNotEnoughMemory,
  // becomes the latter.
  const bool is_told = status == kSuccess || status == kUpToDate || status == kNetworkError || status == kBadRules;
  return is_told ? status : kNotRetrieved;
}

// Making an installation, or adding to one what it lacks: what is there stays as it is.
//
// What an installation starts with stands in the seeds, the text files of this folder. In all of them {folder} is the
// installation's place, and in the registry's {programs} is that of its programs.
//
//   *.registry    keys below HKEY_LOCAL_MACHINE in brackets, each followed by its values: name = "text", name = 1.
//                 A line that begins with # is a comment. Keys below HKEY_CLASSES_ROOT are written with that name.
//   X.mdb/*.sql   tables of the database X.mdb, and their first rows, one file a feature. Several files may name the
//                 same table and the same row: each brings the key and its own columns. How rows are found again is
//                 told in database_seed.cpp. Data/X.mdb/*.sql is for a database in Data/.
//   *.strings     string tables. They are texts of the suite, not settings: a newer version replaces them.
//   spamscore/*.rules   the scoring rules, for the folder of those in use and that of their updates. A newer version
//                 replaces those that nobody has changed.
//   Data/*.xml    files that an administrator may change.
//   *.xsl         the stylesheets of reports and digests, which stand in the folders of their code. They go into
//                 reporter/templates/, and a newer version replaces them.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace setup {

struct Seed {
  std::string_view file;  // relative to this folder
  std::string_view text;
};

// All seeds of this folder, by name; the build collects them.
std::span<const Seed> AllSeeds();

// Everything below fails with an exception that tells what went wrong.

// The process works in the installation from then on. The folder is made if only it is missing.
void Install(const std::string& folder, std::span<const Seed> seeds);

// Where the installation's folder is not the one that its registry names, paths inside that one come to lie inside
// this.
void Relocate(const std::u16string& product_key);

// The values of a text in the form of the *.registry seeds take the place of the installation's, all or none; none when
// the mail server could not start with them.
// Returns what the administrator should know: what looks like a mistake, such as a name that it did not have or a text
// in place of a number, and that the mail server has to start again.
std::vector<std::string> ChangeSettings(const Seed& settings);

// Tells the running suite that settings have changed.
void Refresh();

enum class Existing { kKeep, kReplace };
// Returns what looks like a mistake in values that replace others.
std::vector<std::string> AddRegistryValues(const Seed& seed, const std::string& folder,
                                           Existing existing = Existing::kKeep);

// A new database appears in its place when it is complete.
void AddTables(const std::string& database, std::span<const Seed> seeds, const std::string& folder);

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);
constexpr std::string_view kFolder = "{folder}", kPrograms = "{programs}";

}  // namespace setup

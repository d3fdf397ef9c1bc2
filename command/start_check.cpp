/*
 * Looks for faults that would leave the mail filters without effect. The settings in config.mdb or
 * the registry name a library, a database or a file, and the checks then really load, open or
 * parse it instead of only looking whether it is there. FindDamagedConfiguration returns its
 * finding, while the others pass theirs to the journal as finished lines. They share no state.
 * SetDamagedGreylistingAside and TellOfScoringFaults let the errors of config.mdb through to the
 * caller, so it is best checked before them.
 */
#include "command/start_check.h"

#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "outside/scoring/scoring.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/sqlite.h"
#include "platform/text/format.h"
#include "platform/xml/xslt.h"

namespace {

// The filters of all engines: name and library.
std::set<std::pair<std::u16string, std::string>> Filters() {
  // Several engines may list the same filter; in a set the pair of name and library counts once
  // and is tried once.
  std::set<std::pair<std::u16string, std::string>> filters;
  const std::u16string engines_key = sys::ProductKey() + u"\\Engines";
  sys::RegKey engines, modules;
  engines.Open(sys::RegRoot::kLocalMachine, engines_key);
  std::u16string engine, name;
  DWORD type = 0;
  for (DWORD i = 0; engines.EnumKey(i, &engine) == 0; ++i) {
    modules.Open(sys::RegRoot::kLocalMachine, engines_key + u"\\" + engine);
    for (DWORD j = 0; modules.EnumValue(j, &name, &type) == 0; ++j) {
      const std::string definition = text::ToUtf8(modules.Text(name).value_or(u""));  // "200;hdrcheck.dll"
      const size_t separator = definition.find(';');
      // In "200;hdrcheck.dll" the separator is at 3, and the library is the rest from 4 on. A
      // value without a semicolon names no library and is left out.
      if (separator != definition.npos) filters.emplace(name, definition.substr(separator + 1));
    }
  }
  return filters;
}

// Ends each finding with a newline, by which TellOfMissingFilters cuts the text apart after its
// way through the pipe.
std::string FindMissingFilters() {
  std::string lines;
  for (const auto& [name, library] : Filters()) {
    std::string error;
    if (!sys::Module::Load(library, &error).is_loaded()) {
      lines += text::Format("The filter %S does not work, for its library cannot be loaded: %s\n", name, error);
    }
  }
  return lines;
}

// Another file in its place, by a mistake in the settings, stays where it is.
bool IsDamagedStore(const std::string& path) {
  constexpr char kUsualName[] = "greylisting.db";
  if (!sys::FileExists(path) || sys::FolderExists(path)) return false;
  sqlite3* handle = nullptr;
  // Without SQLITE_OPEN_CREATE a file that vanishes in between is not made anew. SQLite can hand
  // out a handle even when opening fails, and that has to be closed too. It is closed on return,
  // before the caller renames the file.
  sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE, nullptr);
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> database(handle, sqlite3_close);
  try {
    return !sqlite::IsWhole(handle);
  } catch (const sqlite::Error& error) {
    // SQLITE_NOTADB comes from any file of another kind, so it counts only under the usual name: a
    // greylisting.db with a wrong first byte is damaged, a registrykey.ini is not. Other errors,
    // such as a lock, are no sign of damage.
    return error.code == SQLITE_CORRUPT || (error.code == SQLITE_NOTADB && sys::FileNameOf(path) == kUsualName);
  }
}

}  // namespace

std::string FindDamagedConfiguration(ado::Options options) {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase);
  // Stays false when opening or checking raises, so a file that cannot be read counts as damaged,
  // like one whose check answers anything but "ok".
  bool is_whole = false;
  try {
    const auto database = ado::OpenFile(file, std::move(options));
    is_whole = database->Execute(u"PRAGMA quick_check(1)")->Field(u"quick_check").Text() == u"ok";
  } catch (const ado::LockedError&) {
    // A lock says nothing about the state of the pages, so the caller gets the error and no report
    // of damage.
    throw;
  } catch (const _com_error&) {
  }
  return is_whole ? "" : file + " is damaged. Put back your last copy of it";
}

// Loaded libraries stay for good, so a process of its own tries them.
void TellOfMissingFilters(const smtp::Journal& journal) {
  int ends[2];
  if (pipe(ends) != 0) return;
  const pid_t child = fork();
  if (child == 0) {
    const std::string lines = FindMissingFilters();
    // With _exit the child neither runs the exit handlers that it has inherited nor flushes its
    // copies of the parent's buffers.
    _exit(write(ends[1], lines.data(), lines.size()) == ssize_t(lines.size()) ? 0 : 1);
  }
  // The read below meets its end only when no writer is left, so the parent must close its own
  // copy. It also reads before it waits: a child with more text than the pipe holds would block in
  // write while the parent blocked in waitpid.
  close(ends[1]);
  std::string lines;
  char buffer[4096];
  for (ssize_t size; (size = TEMP_FAILURE_RETRY(read(ends[0], buffer, sizeof buffer))) > 0;) lines.append(buffer, size);
  close(ends[0]);
  // After a failed fork child is -1, which waitpid would take for any child of this process.
  if (child > 0) TEMP_FAILURE_RETRY(waitpid(child, nullptr, 0));
  for (size_t end; (end = lines.find('\n')) != lines.npos; lines.erase(0, end + 1)) journal(lines.substr(0, end));
}

void TellOfMissingLearntAddresses(const smtp::Journal& journal) {
  try {
    // Opening is the whole test; the connection is dropped at once.
    ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), "autoallow.mdb"));
  } catch (const ado::LockedError&) {  // the filters open it later
  } catch (const _com_error& error) {
    journal(text::Format("Greylisting and the learnt addresses do not work: %S", error.Description()));
  }
}

void SetDamagedGreylistingAside(const smtp::Journal& journal) {
  const auto records = ado::OpenConfiguration()->Execute(u"SELECT greylist_db FROM GREYLISTING");
  const std::string path = records->Eof() ? "" : text::ToUtf8(records->Field(u"greylist_db").Text());
  if (path.empty() || !IsDamagedStore(path)) return;
  const std::string aside = path + ".damaged";
  // The name is the same each time, so a file set aside earlier gives way to the new one.
  if (sys::MoveFile(path, aside, true)) {
    journal(path + " is damaged. It is kept as " + aside + ", and greylisting begins anew.");
  } else {
    journal(path + " is damaged, and greylisting does not work: it cannot be renamed.");
  }
}

void TellOfScoringFaults(const smtp::Journal& journal) {
  // The join has no condition, so the row of edt meets each option and remains even when there are
  // none. An empty result thus speaks of spamscore, not of missing options.
  const auto records = ado::OpenConfiguration()->Execute(
      u"SELECT settingName, settingValue FROM edt LEFT JOIN antispam2_spamscore WHERE spamscore <> 0");
  if (records->Eof()) return;  // the filter is off
  std::map<std::string, std::string> options;
  for (; !records->Eof(); records->MoveNext()) {
    options[text::ToUtf8(records->Field(u"settingName").Text())] = text::ToUtf8(records->Field(u"settingValue").Text());
  }
  for (const std::string& fault :
       scoring::FindFaults(sys::JoinPath(sys::InstallationFolder(), "spamscore/core"), options)) {
    journal(fault);
  }
}

void TellOfUnreadableTags(const smtp::Journal& journal) {
  sys::RegKey settings;
  settings.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Datalog\\1");
  const std::string path = text::ToUtf8(settings.Text(u"Tags").value_or(u""));
  try {
    if (!path.empty()) xml::Document::FromFile(path);
  } catch (const xml::Error& error) {
    journal(text::Format("%s cannot be read, and subjects are recorded with their \"re:\": line %d: %s", path,
                         error.line(), error.what()));
  }
}

void TellOfUnknownUserMode(const smtp::Journal& journal) {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  const std::u16string mode = config.Text(u"UserMode").value_or(u"");
  com::Ptr<IORVELDB> users;
  // Only whether the mode leads to an object counts, and the object is let go again. A missing
  // value is asked for as an empty string.
  if (SUCCEEDED(ORVELULGetObject(mode.c_str(), IORVELDB::kId, users.OutVoid()))) return;
  journal(
      text::Format("The filters know no users, for UserMode is \"%S\" in the registry, and neither ADO nor AD", mode));
}

/*
 * Updates the block list in memory and replaces its file only when everything has come.
 * UpdateBlockList runs a BlockListUpdate on a worker and passes a stop on to it from outside. A
 * round loads the list, asks the server for its revision number, merges single revisions or the
 * full archive, and saves. The list's lock is taken for loading and again for saving, not for the
 * downloads between, so the file's write time tells whether somebody else wrote meanwhile; then
 * the round starts again. Steps set `outcome_` before they can throw, so it holds the kind of
 * failure when an exception ends the run.
 */
#include "update/phishupdate/block_list_update.h"

#include <charconv>
#include <fstream>

#include "common/blocklist/file_lock.h"
#include "common/blocklist/store.h"
#include "platform/com/last_error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "update/frame/download.h"
#include "update/frame/worker.h"

namespace phishupdate {
namespace {

using orvelBerkelyDB::kRevisionKey;
using update::Fail;

// With the list at 500, a server at 599 is 99 ahead and its revisions are fetched one by one; at
// 600 the full list is fetched.
constexpr DWORD kRevisionsForFullList = 100;
constexpr size_t kLongestNumberLine = 99;
constexpr size_t kLongestBeginning = 16 * 1024;  // that of a list has an entry

// The number at the start of a text; nothing without digits or beyond 32 bits. Words behind it are an error page, such
// as "404 page not found".
std::optional<DWORD> RevisionIn(std::string_view line) {
  line = text::Trim(line);
  // std::from_chars takes no plus sign, and for an unsigned number no minus sign either, so "-1"
  // gives nothing.
  if (line.starts_with('+')) line.remove_prefix(1);
  DWORD revision = 0;
  const auto [rest, error] = std::from_chars(line.begin(), line.end(), revision);
  // " 599\t2027-03-31" gives 599, since digits, blanks and dashes may follow. "599 page not found"
  // gives nothing because of its letters, and 4294967896 because it does not fit.
  if (error != std::errc() || std::any_of(rest, line.end(), text::IsLetter<char>)) return std::nullopt;
  return revision;
}

// An error page is not a revision that changes nothing, as an empty file is. Null for a list.
const char16_t* WhyNoList(const std::string& path) {
  std::string beginning(kLongestBeginning, '\0');
  std::ifstream file(path, std::ios::binary);
  file.read(beginning.data(), beginning.size());
  beginning.resize(file.gcount());
  // A file that cannot be opened also ends up empty here; reporting it is left to the loading that
  // follows.
  if (beginning.empty()) return nullptr;
  if (beginning.find('\t') == beginning.npos) return u"No line has a tab.";
  return beginning.find_first_of("<{") == beginning.npos ? nullptr : u"It is a page of HTML or JSON.";
}

// One update. Each step fails by an exception, having said in `outcome_` what kind of failure that is.
class BlockListUpdate {
 public:
  BlockListUpdate(const update::Log& log, UpdateConfig& config, const UpdateRequest& request)
      : log_(log),
        config_(config),
        request_(request),
        list_path_(text::ToUtf8(request.blocklist_path)),
        downloader_("Failed to create context state", request.progress, request.progress_data) {}

  void Run();
  void Stop();  // from any thread
  // A stop can interrupt the reading or saving of a list as well, and that must not be reported as
  // a bad list. An outcome that was reached before the stop is kept.
  Outcome outcome() const { return is_stopped_ && outcome_ == kUpdateFailed ? kDownloadFailed : outcome_; }
  LONG last_status() const { return last_status_; }

 private:
  // Each is false when somebody else has changed the list since it was loaded.
  bool BringUpToDate();
  bool SaveList();
  bool ApplyFullList(DWORD revision);

  void LoadList();
  [[noreturn]] void FailAtList(const char* step, HRESULT result) const;
  DWORD ReadRemoteRevision();
  void ApplyRevisionFile(DWORD revision);
  void LoadRevisionFile(const std::string& path, DWORD revision);
  std::string Want(const std::u16string& name);
  bool HasCome(const update::DownloadEnd& end);

  const update::Log& log_;
  UpdateConfig& config_;
  const UpdateRequest& request_;
  const std::string list_path_;
  update::Downloader downloader_;  // it keeps other updates out until this one has saved
  std::optional<orvelBerkelyDB::orvelBDB> list_;
  std::optional<text::FileTime> list_written_;
  Outcome outcome_ = kDownloadFailed;
  LONG last_status_ = updfetch::OtherError;
  std::atomic<bool> is_stopped_ = false;
};

// Each round loads the list afresh, so nothing merged in a round that could not be saved gets into
// the next.
void BlockListUpdate::Run() {
  while (!BringUpToDate()) log_.Info("The block list was changed meanwhile, so the update begins anew");
}

bool BlockListUpdate::BringUpToDate() {
  LoadList();
  // A list without a readable revision counts as revision 0, so the first one fetched is 1.
  const DWORD local = RevisionIn(list_->Get(kRevisionKey)).value_or(0);
  log_.Info("Local version: %lu", local);
  DWORD remote = 0;
  // The details are logged by Attempt, and the failure is then thrown anew. `outcome_` is
  // kDownloadFailed from here on, also for a server that is behind the list.
  if (!update::Attempt(log_, [&] { remote = ReadRemoteRevision(); })) Fail("Failed to get remote version");
  log_.Info("Remote version: %lu", remote);

  if (remote < local) Fail("Local version more recent than remote version");
  if (remote == local) {
    outcome_ = kNothingToDo;
    log_.Info("Local block list version up to date");
    return true;
  }
  // The subtraction cannot wrap, because remote is greater than local by now. The loop raises the
  // number before use, so from 500 to 502 it applies 501 and 502. All of them are saved together,
  // and a failure between them leaves the file untouched.
  if (remote - local >= kRevisionsForFullList) return ApplyFullList(remote);
  for (DWORD revision = local; revision < remote;) ApplyRevisionFile(++revision);
  return SaveList();
}

void BlockListUpdate::Stop() {
  // The flag is set first, so that whoever sees the download break off can already tell that it
  // was a stop.
  is_stopped_ = true;
  downloader_.Stop();
}

void BlockListUpdate::LoadList() {
  outcome_ = kUpdateFailed;
  orvelBerkelyDB::libORVELBDBds lock;
  HRESULT result = lock._lock(list_path_, is_stopped_);
  // The time is taken before the content is read. If it were read afterwards, a write in between
  // would look like part of the loaded list, and saving would overwrite it.
  list_written_ = sys::LastWriteTime(list_path_);
  if (SUCCEEDED(result) && !list_.emplace().Load(list_path_, is_stopped_))
    result = is_stopped_ ? E_ABORT : com::LastResult();
  const bool is_missing =
      result == HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND) || result == HRESULT_FROM_WIN32(ERROR_PATH_NOT_FOUND);
  // Only a missing file or folder may pass. Any other failure has to end the update, or a list
  // that cannot be read would be taken for an empty one and replaced.
  if (FAILED(result) && !is_missing) FailAtList("load", result);
}

bool BlockListUpdate::SaveList() {
  outcome_ = kUpdateFailed;
  orvelBerkelyDB::libORVELBDBds lock;
  HRESULT result = lock._lock(list_path_, is_stopped_);
  // This is the last look at the flag; a stop that comes later no longer prevents the save.
  if (is_stopped_) result = E_ABORT;
  // The comparison is made under the lock, right before the save. Without it the lines that
  // somebody added during the downloads would be lost.
  if (SUCCEEDED(result) && sys::LastWriteTime(list_path_) != list_written_) return false;
  if (SUCCEEDED(result) && !list_->Save(list_path_)) result = com::LastResult();
  if (FAILED(result)) FailAtList("save", result);
  lock._unlock();
  // The file is saved by now, so trouble with the refresh does not change the outcome.
  outcome_ = kApplied;
  update::TriggerRefresh(log_, request_.application_folder);
  return true;
}

void BlockListUpdate::FailAtList(const char* step, HRESULT result) const {
  Fail("Failed to %s blocklst '%s' (%#x): %S", step, list_path_, result, _com_error(result).ErrorMessage());
}

// Makes a file that of the next download, and gives the path that it will have.
std::string BlockListUpdate::Want(const std::u16string& name) {
  // The name is set in the shared config, so each download needs its own call right before it.
  // What fails from here until a list is read counts as a failed download.
  outcome_ = kDownloadFailed;
  update::SetProperty(config_, UPTL_VALUEID_FILENAME, com::Variant(name), "Failed to set file name, hr=%#x");
  update::SetProperty(config_, UPTL_VALUEID_LOCALPATH, com::Variant(request_.local_path),
                      "Failed to set local path, hr=%#x");
  return sys::JoinPath(text::ToUtf8(request_.local_path), text::ToUtf8(name));
}

bool BlockListUpdate::HasCome(const update::DownloadEnd& end) {
  // A status of Downloaded with a result other than S_OK would tell the caller of a success, so it
  // is passed on as OtherError.
  last_status_ = end.result != S_OK && end.status == updfetch::Downloaded ? updfetch::OtherError : end.status;
  if (end.is(updfetch::Downloaded)) return true;
  log_.Error("%s", end.StatusText());
  return false;
}

DWORD BlockListUpdate::ReadRemoteRevision() {
  const std::string path = Want(request_.file_name);
  const update::DownloadEnd end = downloader_.File(config_);
  if (!HasCome(end)) Fail("Failed to download version information, hr=%#x", end.result);

  std::ifstream file(path, std::ios::binary);
  if (!file) Fail("Failed to open local version file");
  char line[kLongestNumberLine + 1] = {};
  // Reads the first line only, and at most 99 characters of it. An empty file leaves the zeroed
  // buffer as an empty text, which is no revision.
  file.get(line, sizeof line);
  if (!sys::DeleteFile(path)) log_.Error("Failed to delete %s, err=%lu", path, sys::LastError());
  if (const std::optional<DWORD> revision = RevisionIn(line)) return *revision;
  log_.Error("The server's %S is not the number of a revision", request_.file_name);
  Fail("Failed to read from local version file");
}

void BlockListUpdate::ApplyRevisionFile(DWORD revision) {
  const std::string path = Want(text::Format(u"%s%lu", request_.revision_prefix, revision));
  if (!HasCome(downloader_.File(config_))) Fail("Failed to download one list");
  const auto remove = [this](const std::string* file) {
    if (!sys::DeleteFile(*file)) log_.Error("Failed to delete temp update file, err=%lu", sys::LastError());
  };
  // The deleter removes the file, not the string, and does so also when loading throws. The path
  // is declared before it and so outlives it.
  const std::unique_ptr<const std::string, decltype(remove)> remover(&path, remove);
  LoadRevisionFile(path, revision);
  log_.Info("Applied update: rev%lu", revision);
}

bool BlockListUpdate::ApplyFullList(DWORD revision) {
  const std::string archive = Want(request_.file_name + u".zip");
  const update::ArchiveVersion version(archive);
  const update::DownloadEnd end = downloader_.Archive(config_);
  // The server can announce a new number before it has a new archive. The list then keeps its old
  // revision and is not marked with the announced one.
  if (end.is(updfetch::UpToDate)) {
    outcome_ = kNothingToDo;
    log_.Info("No update available");
    return true;
  }
  if (!HasCome(end)) Fail("Failed to download full list");
  LoadRevisionFile(sys::JoinPath(updfetch::UnpackFolder(archive), text::ToUtf8(request_.file_name)), revision);
  // The archive is marked as applied only after the save. Marked earlier, it would count as up to
  // date in the next round or check although its lines never reached the file.
  if (!SaveList()) return false;
  version.MarkApplied();
  log_.Info("Applied full update");
  return true;
}

void BlockListUpdate::LoadRevisionFile(const std::string& path, DWORD revision) {
  outcome_ = kUpdateFailed;
  const char16_t* const flaw = WhyNoList(path);
  if (flaw || !list_->Load(path, is_stopped_)) {
    if (!is_stopped_) log_.Error("%s: %S", path, flaw ? flaw : sys::ErrorText(sys::LastError()));
    log_.Error("Failed to load blocklist : %s", path);
    Fail("Failed to update block list rev=%lu, hr=%#x", revision, E_FAIL);
  }
  // Set after the loading, so the announced number wins over a revision line in the file itself.
  // After a failure the half-merged list is not saved, because the exception skips that.
  list_->SetValue(kRevisionKey, std::to_string(revision));
}

}  // namespace

Outcome UpdateBlockList(UpdateConfig& config, const UpdateRequest& request, sys::Waitable& stop, LONG* last_status) {
  const update::Log log(kLogFile, kLogSource, update::kLogLimit);
  // It lives outside the attempt so that the outcome can be read after an exception. If its
  // construction fails it stays empty, and `last_status` is not written.
  std::optional<BlockListUpdate> update;
  update::Attempt(log, [&] {
    update.emplace(log, config, request);
    if (sys::WaitFor(stop, 0)) update->Stop();
    update::RunWorker(
        log, stop, [&] { update->Run(); }, [&] { update->Stop(); });
  });
  if (update && last_status) *last_status = update->last_status();
  return update ? update->outcome() : kDownloadFailed;
}

}  // namespace phishupdate

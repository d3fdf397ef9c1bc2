/*
 * Copies the store into the new folder while mail goes on, then switches under the store's lock:
 * even out, flush, rename, commit the setting. That commit is the turning point: before it
 * config.mdb names the old store, which the copying only reads, and after it the new one. So a
 * failure during the copying or the switch takes the new files back, while one in the deletion
 * afterwards only leaves old files over. A mutex of its own keeps a second move out.
 */
#include "outside/scanfw/quarantine_move.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <mutex>

#include "outside/scanfw/quarantine.h"
#include "outside/scanfw/quarantine_copy.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/com/last_error.h"
#include "platform/system/error.h"
#include "platform/system/folder_flush.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/system/suite_access.h"
#include "platform/text/convert.h"

namespace scanfw {
namespace {

namespace fs = std::filesystem;
using sys::JoinPath;

constexpr DWORD kPatience = 60'000;
constexpr LONGLONG kDiskPortion = 16 << 20;  // the most that a mail's flush is to queue behind
constexpr int kRounds = 10;                  // after so many, mail waits while the whole store is compared

// The members build on one another in this order: for /srv/q the file is /srv/q/quarantine.edb,
// its journal, as SQLite names it, /srv/q/quarantine.edb-journal, and the unfinished copy
// /srv/q/quarantine.edb.moving.
struct StoreFiles {
  const std::string folder;
  const std::string file = JoinPath(folder, kQuarantineFile);
  const std::string journal = file + "-journal";
  const std::string unfinished = file + ".moving";
  const std::string logs = JoinPath(folder, store::kLogsFolder);
};

void Require(bool condition, const char16_t* otherwise) {
  if (!condition) throw _com_error(E_INVALIDARG, otherwise);
}

bool IsSame(const std::string& a, const std::string& b) {
  std::error_code missing;
  return fs::equivalent(a, b, missing);
}

std::vector<std::string> FilesIn(const std::string& folder) {
  std::vector<std::string> names;
  for (const sys::FoundFile& found : sys::FindFiles(folder, "*").value_or(std::vector<sys::FoundFile>()))
    if (!found.is_folder) names.push_back(found.name);
  return names;
}

// Freeing a large file at once holds up all other flushes on its disk.
bool DeleteInPortions(const std::string& path) {
  sys::File file;
  // Opened before the name goes: the descriptor keeps the data, which would otherwise be freed in
  // one piece.
  file.Open(path, {.write = true});
  if (!sys::DeleteFile(path)) return false;
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0 || status.st_nlink > 0) return true;  // it lives on under another name
  // 40 MiB are cut to 24 and then to 8, with a flush after each cut; closing the file frees the
  // rest.
  for (LONGLONG size = status.st_size - kDiskPortion; size > 0 && file.SetSize(size) && file.Flush();)
    size -= kDiskPortion;
  return true;
}

// The new folder as a setting that is written but not committed. Whoever else writes config.mdb is waited for here,
// before mail has to wait.
class NewSetting {
 public:
  explicit NewSetting(const std::string& folder) {
    // Without a row the UPDATE would change nothing and still succeed.
    config_->Execute(u"INSERT INTO Quarantine (id, enabled) SELECT 1, 0 WHERE NOT EXISTS (SELECT 1 FROM Quarantine)");
    ado::NewCommand(config_, u"UPDATE Quarantine SET DBPath = ?")->Execute({com::Variant(text::FromUtf8(folder))});
  }
  void Commit() { transaction_.Commit(); }

 private:
  const com::Ptr<_Connection> config_ = ado::OpenConfiguration();
  ado::Transaction transaction_{config_};
};

class Move {
 public:
  Move(const std::string& folder, const MoveWatcher& watcher) : to_{folder}, watcher_(watcher) {}

  std::vector<LeftOver> Run() {
    if (TakeFolderWithoutStore()) return {};
    try {
      CopyLogs();
      CopyMails();
      for (int round = 1; !TryToSwitch(round == kRounds);) ++round;
    } catch (...) {
      TakeBack();
      throw;
    }
    // Outside the try: the new store is in use by now, and TakeBack must not touch it.
    return DeleteOldStore();
  }

 private:
  bool TakeFolderWithoutStore() {
    if (store::MayExist(from_.file)) return false;
    NewSetting setting(to_.folder);
    const store::Lock lock(kPatience);
    // Asked again under the lock, as a first mail may have made the store since; then the setting
    // stays uncommitted and the full move begins.
    if (store::MayExist(from_.file)) return false;
    setting.Commit();
    return true;
  }

  void CopyLogs() {
    com::CheckSystem(sys::MakeLastingFolder(to_.logs));
    for (const std::string& name : FilesIn(from_.logs)) {
      const std::string path = JoinPath(to_.logs, name);
      fs::copy_file(JoinPath(from_.logs, name), path, fs::copy_options::overwrite_existing);
      sys::File file;
      com::CheckSystem(file.Open(path, {}) && file.Flush());
    }
    com::CheckSystem(sys::FlushFolder(to_.logs));
  }

  void CopyMails() {
    sys::DeleteFile(to_.unfinished);  // of a move that was killed
    com::CheckSystem(file_.Open(to_.unfinished, {.disposition = sys::Disposition::kCreateNew, .write = true}));
    // Done before the first mail is written, so that the copy never holds mail under other rights
    // than the old store's.
    com::CheckSystem(sys::CopyAccess(from_.file, file_));
    copy_.emplace(from_.file, to_.unfinished);
    const ULONGLONG total = sys::FileSize(from_.file).value_or(0);
    copy_->CatchUp([&] {
      const ULONGLONG size = file_.Size().value_or(0);
      WriteBehind(LONGLONG(size));
      watcher_.copying(std::min(size, total), total);
    });
    // This reads the whole copy, so it is done here, where mail does not wait for it.
    copy_->CheckFile();
    watcher_.done(MoveStep::kCopied);
  }

  // A failed write is told only once, here or by the flush.
  void WriteBehind(LONGLONG size) {
    const auto sync = [this](LONGLONG bytes, unsigned how) {
      // Where the system lacks this call nothing is paced, and the later flush writes it all.
      com::CheckSystem(sync_file_range(file_.descriptor(), 0, bytes, how) == 0 || errno == ENOSYS ||
                       sys::FailWithErrno());
    };
    // At 40 MiB this starts writing all of it, and the next line waits for the first 24, so that
    // at most 16 MiB are still queued.
    sync(size, SYNC_FILE_RANGE_WRITE);
    if (size > kDiskPortion) sync(size - kDiskPortion, SYNC_FILE_RANGE_WAIT_BEFORE);
  }

  bool TryToSwitch(bool is_last_round) {
    for (int i = 0; i < 2; ++i) {  // the second time for what came during the first, which may be long
      copy_->CatchUp();
      com::CheckSystem(file_.Flush());
    }
    NewSetting setting(to_.folder);
    const store::Lock lock(kPatience);
    // Anything but new mail would mean comparing the whole store while mail waits, so the lock is
    // given back for another round.
    if (!is_last_round && !copy_->OnlyMailCame()) return false;
    Require(QuarantineFolder() == from_.folder, u"Somebody else has changed the quarantine's folder meanwhile.");
    copy_->Complete();
    // The data has to be on the disk before the final name, and the name before the setting, or a
    // power cut could leave config.mdb naming an incomplete store.
    com::CheckSystem(file_.Flush());
    file_.Close();
    watcher_.done(MoveStep::kEvenedOut);
    com::CheckSystem(is_named_ = sys::MoveFile(to_.unfinished, to_.file, false));
    com::CheckSystem(sys::FlushFolder(to_.folder));
    watcher_.done(MoveStep::kNamed);
    setting.Commit();
    watcher_.done(MoveStep::kStored);
    return true;
  }

  void TakeBack() {
    copy_.reset();
    if (QuarantineFolder() == to_.folder) return;  // a commit that failed may have counted all the same
    sys::DeleteFile(is_named_ ? to_.file : to_.unfinished);
    sys::RemoveFolder(to_.logs);
  }

  std::vector<LeftOver> DeleteOldStore() {
    // Closes the old store too, as an open file keeps its room after its name has gone.
    copy_.reset();
    std::vector<LeftOver> left;
    const auto remove = [&](const std::string& path, bool (*how)(const std::string&)) {
      // A failure is noted and not thrown, since the move itself has succeeded. A file that does
      // not exist, as is usual for the journal, is no failure.
      if (store::MayExist(path) && !how(path)) left.push_back({path, sys::LastError()});
    };
    remove(from_.file, DeleteInPortions);
    remove(from_.journal, sys::DeleteFile);
    watcher_.done(MoveStep::kOldStoreDeleted);
    for (const std::string& name : FilesIn(from_.logs)) remove(JoinPath(from_.logs, name), sys::DeleteFile);
    remove(from_.logs, sys::RemoveFolder);
    return left;
  }

  const StoreFiles from_{QuarantineFolder()}, to_;
  const MoveWatcher& watcher_;
  sys::File file_;  // of the copy
  // Made only when its file exists, and emptied before the files under it are deleted.
  std::optional<store::Copy> copy_;
  bool is_named_ = false;
};

}  // namespace

void RequireFitForQuarantine(const std::string& folder) {
  const StoreFiles from{QuarantineFolder()}, to{folder};
  Require(folder.starts_with('/') && sys::FolderExists(folder), u"There is no such folder.");
  Require(!IsSame(folder, from.folder) && !IsSame(folder, from.logs), u"The quarantine uses this folder already.");
  constexpr int kAll = R_OK | W_OK | X_OK;
  Require(sys::SuiteMay(kAll, folder) && access(folder.c_str(), kAll) == 0,
          u"You or the mail server may not write into it. Give it the owner or the group of "
          u"the installation.");
  Require(sys::SuiteCanReach(folder), u"The mail server may not pass through one of the folders above it.");
  Require(sys::SharesNewFiles(folder),
          u"New files in it would not belong to the installation's group. Give it that group and the mode 2770.");
  // A journal that another store has left would be played into this one.
  Require(!store::MayExist(to.file) && !store::MayExist(to.journal),
          u"It holds a quarantine already. Choose another folder, or take quarantine.edb out of this one.");
  // An unfinished copy counts as room, since CopyMails deletes it first: with 4 GB free and 2 GB
  // in such a copy, a store of 5 GB fits.
  Require(fs::space(folder).available + sys::FileSize(to.unfinished).value_or(0) > sys::FileSize(from.file).value_or(0),
          u"Its disk has too little room for the quarantined mail.");
}

std::vector<LeftOver> MoveQuarantine(const std::string& folder, const MoveWatcher& watcher) {
  sys::NamedMutex moving(u"QuarantineMove");
  // It does not wait: a second move is refused at once.
  Require(moving.Lock(0), u"The quarantine is being moved already.");
  // The mutex is locked already; the guard only unlocks it, also after an exception.
  const std::lock_guard one_at_a_time(moving, std::adopt_lock);
  RequireFitForQuarantine(folder);
  return Move(folder, watcher).Run();
}

}  // namespace scanfw

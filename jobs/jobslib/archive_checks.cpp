/*
 * Decides which archives in the published folder go into a merge and clears away the others.
 * CCheckArchivesJob reports whether each registered server has delivered, and CFilterArchivesJob
 * puts one path per server into archives_to_merge, from which CArchiveJob unpacks. Both settle
 * duplicates through CheckDuplicateArchives, so the same rule picks the survivor.
 * CDeleteOldArchiveJob removes what the previous merge published, which it finds through the
 * updates file. The jobs pass nothing but the parameters to one another, and the first two list
 * the folder anew because uploads keep arriving.
 */
#include "jobs/jobslib/archive_checks.h"

#include <ranges>

#include "jobs/jobslib/archive_job.h"
#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "jobs/jobslib/updates_file.h"
#include "platform/system/path.h"

namespace jobs {
namespace {

using Archives = std::vector<sys::FoundFile>;

// Slaves fetch it until the merge that has begun is published.
std::optional<std::string> PublishedArchive(const CJobParameters& parameters) {
  const auto updates = sys::ReadWholeFile(sys::JoinPath(parameters.PublishedFolder(), parameters.remote_updatesfile));
  return updates ? ArchiveNamedIn(*updates, "CFilterArchivesJob::CheckUnregisteredArchives") : std::nullopt;
}

// Gives those of registered servers, by server.
std::map<std::string, Archives> CheckUnregisteredArchives(const std::string& folder, const Archives& archives,
                                                          const std::vector<std::string>& servers) {
  // An archive goes to the first server whose name fits it, and one that fits none is deleted at
  // once. Servers without an archive get no entry in the map, so every list in it has at least one
  // element, as CheckDuplicateArchives needs.
  const Trace trace("CFilterArchivesJob::CheckUnregisteredArchives");
  std::map<std::string, Archives> registered;
  for (const sys::FoundFile& archive : archives) {
    const auto server =
        std::ranges::find_if(servers, [&](const auto& name) { return IsArchiveOf(name, archive.name); });
    if (server == servers.end()) {
      LogInfo(
          "CFilterArchivesJob::CheckUnregisteredArchives - host not registered in db (recordset empty), deleting "
          "archive [%s]",
          archive.name);
      sys::DeleteFile(sys::JoinPath(folder, archive.name));
    } else {
      LogInfo("CFilterArchivesJob::CheckUnregisteredArchives - host registered in db, archive [%s] should be merged",
              archive.name);
      registered[*server].push_back(archive);
    }
  }
  return registered;
}

// Gives the path of the one that stays: the newest, by the end of its upload, unless it is damaged. A single one is
// read only when it is unpacked.
std::string CheckDuplicateArchives(const std::string& server, Archives archives, CJobParameters& parameters) {
  const std::string method = "CFilterArchivesJob::CheckDuplicateArchives";
  const auto path_of = [&](const sys::FoundFile& file) {
    return sys::JoinPath(parameters.PublishedFolder(), file.name);
  };
  LogInfo("%s - checking for duplicate archives from server [%s]", method, server);
  // Newest first, so that front() is the candidate and everything behind it is older.
  std::ranges::sort(archives, std::greater(), &sys::FoundFile::written);
  // OpenIntactArchive deletes a damaged file itself; one that cannot be read now stays on the disk
  // and merely leaves this list. With a damaged A, a sound B and an older C, A is dropped, B opens
  // and ends the loop, and C is deleted below. The last one left is not opened, so front() stays
  // valid.
  while (archives.size() > 1 && !OpenIntactArchive(path_of(archives.front()), method, parameters))
    archives.erase(archives.begin());
  for (const sys::FoundFile& archive : archives | std::views::drop(1)) {
    LogInfo("%s - deleting [%s], since [%s] is newer", method, archive.name, archives.front().name);
    sys::DeleteFile(path_of(archive));
  }
  return path_of(archives.front());
}

}  // namespace

bool CCheckArchivesJob::Run(CJobParameters& parameters) {
  const Archives archives = ListFiles(parameters.PublishedFolder(), "*.zip");
  const std::vector<std::string> servers = RegisteredServers(parameters.settings);
  // Without registered servers the loop below would find nothing missing and report success.
  if (servers.empty()) return LogError("CheckArchivesJob::Execute [%s] - failed move first!", GetName());
  LogInfo("CheckArchivesJob::Execute [%s] - checking for archives...", GetName());
  bool is_complete = true;
  for (const std::string& server : servers) {
    if (server.empty()) return LogError("CheckArchivesJob::Execute - server not specified in db!");
    LogInfo("CheckArchivesJob::Execute [%s] - checking for archive from server [%s]", GetName(), server);
    // Each server works on its own copy, because erase_if would take away the archives of those
    // that follow.
    Archives own = archives;
    std::erase_if(own, [&](const auto& archive) { return !IsArchiveOf(server, archive.name); });
    if (own.empty()) {
      // The loop goes on after a missing archive, so the log names every server that is late and
      // the duplicates of the others are still cleared.
      is_complete = LogError("CheckArchivesJob::Execute [%s] - archive for this server not received yet", GetName());
      continue;
    }
    LogInfo("CheckArchivesJob::Execute [%s] - archive for this server received", GetName());
    CheckDuplicateArchives(server, std::move(own), parameters);  // they would pile up until the last slave delivers
  }
  LogInfo("CheckArchivesJob::Execute [%s] - checking for archives...done", GetName());
  return is_complete;
}

bool CDeleteOldArchiveJob::Run(CJobParameters& parameters) {
  LogInfo("CDeleteOldArchiveJob::Execute - preparing to delete existing archive and updates xml files");
  const std::string& folder = parameters.PublishedFolder();
  const std::string path = sys::JoinPath(folder, parameters.remote_updatesfile);
  const std::optional<std::string> updates = sys::ReadWholeFile(path);
  // No updates file means that nothing has been published yet, which is a success. An empty one is
  // an error, since the archive to delete cannot be told from it.
  if (!updates) {
    LogInfo(
        "CDeleteOldArchiveJob::Execute - unable to open input file stream to read XML updates file (first merge "
        "process ever?)");
    return true;
  }
  if (updates->empty())
    return LogError("CDeleteOldArchiveJob::Execute - error: unable to read updates xml file contents!");
  LogInfo("CDeleteOldArchiveJob::Execute - XML updates file read successfully [%s], size [%d]", path, updates->size());
  const std::optional<std::string> archive = ArchiveNamedIn(*updates, "CDeleteOldArchiveJob::Execute");
  if (!archive) return false;
  LogInfo("CDeleteOldArchiveJob::Execute - existing archive file: [%s]", *archive);

  // The archive goes before the updates file, which alone holds its name. If this deletion fails,
  // the file is still there and a later run can find the archive again.
  if (!sys::DeleteFile(sys::JoinPath(folder, *archive))) {
    if (sys::LastError() != ERROR_FILE_NOT_FOUND) {
      return LogError("CDeleteOldArchiveJob::Execute - error: unable to delete existing archive");
    }
    LogWarning("CDeleteOldArchiveJob::Execite - warning: existing archive file not found");
    return true;
  }
  LogInfo("CDeleteOldArchiveJob::Execute - existing archive deleted successfully");
  if (!sys::DeleteFile(path) && sys::LastError() != ERROR_FILE_NOT_FOUND) {
    return LogError("CDeleteOldArchiveJob::Execute - error: unable to delete updates xml file deleted successfully");
  }
  LogInfo("CDeleteOldArchiveJob::Execute - updates xml file deleted successfully");
  return true;
}

bool CFilterArchivesJob::Run(CJobParameters& parameters) {
  const std::string& folder = parameters.PublishedFolder();
  Archives archives = ListFiles(folder, "*.zip");
  const std::optional<std::string> published = PublishedArchive(parameters);
  // The published archive must leave the list first, or it would be handled like an upload and
  // could be deleted while slaves fetch it. Without an updates file published is empty, equals no
  // name, and nothing is taken out.
  std::erase_if(archives, [&](const sys::FoundFile& archive) { return archive.name == published; });
  if (archives.empty()) return LogError("CFilterArchivesJob::CheckUnregisteredArchives - Error: no archives found!");
  for (const auto& [server, own] :
       CheckUnregisteredArchives(folder, archives, RegisteredServers(parameters.settings))) {
    // Adds at most one path for each server. If only strangers had uploaded, the list stays empty
    // and the job still succeeds; CArchiveJob::UnpackUploads then fails.
    parameters.archives_to_merge.push_back(CheckDuplicateArchives(server, own, parameters));
  }
  return true;
}

}  // namespace jobs

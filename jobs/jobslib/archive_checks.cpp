#include "jobs/jobslib/archive_checks.h"

#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "jobs/jobslib/updates_file.h"
#include "platform/system/path.h"

namespace jobs {
namespace {

using Archives = std::vector<sys::FoundFile>;

// Gives those of registered servers, by server.
std::map<std::string, Archives> CheckUnregisteredArchives(const std::string& folder, const Archives& archives,
                                                          const std::vector<std::string>& servers) {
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

// Gives the path of the one that stays: a file is last written when its upload ends.
std::string CheckDuplicateArchives(const std::string& folder, const std::string& server, const Archives& archives) {
  LogInfo("CFilterArchivesJob::CheckDuplicateArchives - checking for duplicate archives from server [%s]", server);
  const std::string& newest = std::ranges::max_element(archives, {}, &sys::FoundFile::written)->name;
  for (const sys::FoundFile& archive : archives) {
    if (archive.name == newest) continue;
    LogInfo("CFilterArchivesJob::CheckDuplicateArchives - deleting [%s], since [%s] is newer", archive.name, newest);
    sys::DeleteFile(sys::JoinPath(folder, archive.name));
  }
  return sys::JoinPath(folder, newest);
}

}  // namespace

bool CCheckArchivesJob::Run(CJobParameters& parameters) {
  const Archives archives = ListFiles(parameters.PublishedFolder(), "*.zip");
  const std::vector<std::string> servers = RegisteredServers(parameters.settings);
  if (servers.empty()) return LogError("CheckArchivesJob::Execute [%s] - failed move first!", GetName());
  LogInfo("CheckArchivesJob::Execute [%s] - checking for archives...", GetName());
  for (const std::string& server : servers) {
    if (server.empty()) return LogError("CheckArchivesJob::Execute - server not specified in db!");
    LogInfo("CheckArchivesJob::Execute [%s] - checking for archive from server [%s]", GetName(), server);
    if (std::ranges::none_of(archives, [&](const auto& archive) { return IsArchiveOf(server, archive.name); })) {
      return LogError("CheckArchivesJob::Execute [%s] - archive for this server not received yet", GetName());
    }
    LogInfo("CheckArchivesJob::Execute [%s] - archive for this server received", GetName());
  }
  LogInfo("CheckArchivesJob::Execute [%s] - checking for archives...done", GetName());
  return true;
}

bool CDeleteOldArchiveJob::Run(CJobParameters& parameters) {
  LogInfo("CDeleteOldArchiveJob::Execute - preparing to delete existing archive and updates xml files");
  const std::string& folder = parameters.PublishedFolder();
  const std::string path = sys::JoinPath(folder, parameters.remote_updatesfile);
  const std::optional<std::string> updates = sys::ReadWholeFile(path);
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
  const Archives archives = ListFiles(folder, "*.zip");
  if (archives.empty()) return LogError("CFilterArchivesJob::CheckUnregisteredArchives - Error: no archives found!");
  for (const auto& [server, own] :
       CheckUnregisteredArchives(folder, archives, RegisteredServers(parameters.settings))) {
    parameters.archives_to_merge.push_back(CheckDuplicateArchives(folder, server, own));
  }
  return true;
}

}  // namespace jobs

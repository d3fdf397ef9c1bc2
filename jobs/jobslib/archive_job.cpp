/*
 * Packs the files of a folder into an archive and unpacks archives into the folder where they lie.
 * Run picks the slave's or the master's way by mode_, and each of them packs or unpacks by
 * command_. Packing sets remote_file for the jobs that follow; unpacking relies on what earlier
 * jobs have put into remote_file or archives_to_merge. Every archive passes OpenIntactArchive,
 * which reads it whole before the first file is extracted.
 */
#include "jobs/jobslib/archive_job.h"

#include "jobs/jobslib/files.h"
#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"

namespace jobs {
namespace {

// Far more than lists and tokens take, and no small archive can fill the disk on which the mail lies.
constexpr ULONGLONG kMostUnpackedBytes = ULONGLONG(4) << 30;
constexpr char kFailure[] = "%s - Error while processing an archive: %s";

// What is in a folder for the exchange's own sake, and so in no archive.
bool IsEnvelope(std::string_view name, const CJobParameters& parameters) {
  // Pack leaves these files out, Test refuses an archive that contains them, and UnpackUploads
  // spares them when it empties the folder.
  return IsArchiveName(name) || text::EqualNoCase(name, parameters.remote_updatesfile);
}

void Test(zipfile::Archive& archive, const CJobParameters& parameters) {
  using zipfile::Error;
  if (archive.count() == 0) throw Error(Error::kDamaged, "The archive holds no file");
  // One limit for the whole archive, not for each entry: after an entry of 3 GiB, the next one is
  // tested against the 1 GiB that remains.
  ULONGLONG room = kMostUnpackedBytes;
  for (size_t i = 0; i < archive.count(); ++i) {
    const std::string name = archive.Name(i);
    // A name with a path, such as "../weights.bsp", could be written outside the folder, and an
    // envelope's name could replace the updates file or plant another archive.
    if (!IsBareName(name) || IsEnvelope(name, parameters)) throw Error(Error::kDamaged, "An entry is named " + name);
    room -= archive.Test(i, room);
  }
}

bool DeletePrevious(const std::string& folder, const std::string& extension) {
  if (!DeleteFiles(folder, "*." + extension)) {
    return LogError("CArchiveJob::Execute_MasterMode - deleting previous %s files...failed!", extension);
  }
  LogInfo("CArchiveJob::Execute_MasterMode - deleting previous %s files...done", extension);
  return true;
}

}  // namespace

std::optional<zipfile::Archive> OpenIntactArchive(const std::string& path, const std::string& method,
                                                  CJobParameters& parameters) {
  try {
    zipfile::Archive archive(path, &parameters.GetStopEvent());
    LogInfo("%s - Number of files in archive: %d", method, archive.count());
    Test(archive, parameters);
    return archive;
  } catch (const zipfile::Error& error) {
    LogError(kFailure, method, error.what());
    // Only damage and excessive size condemn the file. Any other cause may lie with this machine
    // or this moment, so the archive stays for another try.
    if (error.cause() != zipfile::Error::kDamaged && error.cause() != zipfile::Error::kTooLarge) return std::nullopt;
  }
  // The archive object went out of scope with the try block, so the file is deleted after its
  // reader is gone.
  sys::DeleteFile(path);
  LogError("%s - damaged archive [%s] deleted", method, sys::FileNameOf(path));
  return std::nullopt;
}

// The base class is constructed before the members, so GetName() can already be used for method_.
CArchiveJob::CArchiveJob(std::string name, ARCHIVE_CMD command, EXEC_MODE mode)
    : CAbstractJob("CArchiveJob", std::move(name)),
      command_(command),
      mode_(mode),
      method_(text::Format("CArchiveJob::Execute_%sMode [%s]", mode == kMaster ? "Master" : "Slave", GetName())) {}

bool CArchiveJob::Run(CJobParameters& parameters) {
  LogInfo("CArchiveJob::Execute [%s] - %s mode set", GetName(), mode_ == kMaster ? "master" : "slave");
  const Trace trace("%s", method_);
  LogInfo("%s - %s mode set", method_, command_ == kCompress ? "compression" : "uncompression");
  if (!(mode_ == kMaster ? Execute_MasterMode(parameters) : Execute_SlaveMode(parameters))) {
    return LogError("%s - failed!", method_);
  }
  LogInfo("%s - succeeded", method_);
  return true;
}

bool CArchiveJob::Execute_SlaveMode(CJobParameters& parameters) const {
  const std::string& folder = parameters.WorkingFolder();
  // Here remote_file names an archive that an earlier job has brought into the working folder.
  if (command_ == kUncompress) return Unpack(sys::JoinPath(folder, parameters.remote_file), parameters);
  // The host name in front is how the master assigns the upload to a server; the eight characters
  // behind it keep later uploads of the same host apart.
  parameters.remote_file = CheckedHostName() + "_" + NewUniqueName().substr(0, 8) + ".zip";
  LogInfo("%s - upload filename [%s]", method_, parameters.remote_file);
  return Pack(folder, parameters);
}

bool CArchiveJob::Execute_MasterMode(CJobParameters& parameters) const {
  if (command_ == kUncompress) return UnpackUploads(parameters);
  const std::string& folder = parameters.PublishedFolder();
  parameters.remote_file = NewUniqueName() + ".zip";
  LogInfo("%s - updates filename [%s]", method_, parameters.remote_file);
  const bool is_packed = Pack(folder, parameters);
  // The loose lists and weights go even if packing has failed. If they cannot be deleted, the new
  // archive is removed instead, so a failed job leaves none behind.
  if (DeletePrevious(folder, "bsp") && DeletePrevious(folder, "xml")) return is_packed;
  sys::DeleteFile(sys::JoinPath(folder, parameters.remote_file));
  return false;
}

// The archives stay until their merge is published.
bool CArchiveJob::UnpackUploads(CJobParameters& parameters) const {
  const std::string& folder = parameters.PublishedFolder();
  LogInfo("%s - uncompression param 1 [%s]", method_, folder);
  // What an earlier merge has left would bring back entries that all slaves have deleted since.
  for (const sys::FoundFile& file : ListFiles(folder, "*")) {
    // Envelopes are skipped before DeleteFile is reached, so the uploads survive. A single file
    // that cannot be deleted ends the job before anything is unpacked.
    if (IsEnvelope(file.name, parameters) || sys::DeleteFile(sys::JoinPath(folder, file.name))) continue;
    return LogError("%s - unable to delete [%s]! GetLastError[%d]", method_, file.name, sys::LastError());
  }
  for (const std::string& path : parameters.archives_to_merge) {
    LogInfo("%s - uncompression param 2 [%s]", method_, path);
    if (!Unpack(path, parameters)) return false;
  }
  // Nothing to unpack counts as a failure, since the merge would otherwise start from an empty
  // folder.
  return !parameters.archives_to_merge.empty();
}

bool CArchiveJob::Pack(const std::string& folder, CJobParameters& parameters) const {
  std::vector<std::string> files;
  // The list is complete before the new archive is created, and archive names are left out, so
  // neither this archive nor an upload ends up inside.
  for (const sys::FoundFile& file : ListFiles(folder, "*")) {
    if (IsBareName(file.name) && !IsEnvelope(file.name, parameters)) files.push_back(sys::JoinPath(folder, file.name));
  }
  LogInfo("%s - compression in progress...", method_);
  try {
    zipfile::Archive::Create(sys::JoinPath(folder, parameters.remote_file), files, &parameters.GetStopEvent());
  } catch (const zipfile::Error& error) {
    return LogError(kFailure, method_, error.what());
  }
  LogInfo("%s - compression successful", method_);
  return true;
}

bool CArchiveJob::Unpack(const std::string& path, CJobParameters& parameters) const {
  LogInfo("%s - uncompression in progress...", method_);
  std::optional<zipfile::Archive> archive = OpenIntactArchive(path, method_, parameters);
  if (!archive) return false;
  try {
    // Testing has succeeded by now, but writing can still fail, on a full disk for instance. The
    // files extracted until then stay where they are.
    for (size_t i = 0; i < archive->count(); ++i) archive->Extract(i, sys::FolderOf(path), archive->Name(i));
  } catch (const zipfile::Error& error) {
    return LogError(kFailure, method_, error.what());
  }
  LogInfo("%s - uncompression successful", method_);
  return true;
}

}  // namespace jobs

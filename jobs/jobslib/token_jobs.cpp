/*
 * Carries the filter's weights from each server to the master and back. The export puts a copy of
 * the live file into the working folder, the merge joins the files in the published folder into
 * one, and the import reconciles that one with the live file. Export and import hold the filter's
 * lock on the live file while they work. IsSound decides which files may take part.
 */
#include "jobs/jobslib/token_jobs.h"

#include <filesystem>
#include <random>

#include "jobs/jobslib/files.h"
#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "outside/spamcore/spamcore.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace jobs {
namespace {

using Spamcore::CSpamFilter;

// Builds the null-terminated list of paths that spamcore expects. The stop event goes along so
// that a long run can be interrupted.
HRESULT Reconcile(const std::string& result, const std::vector<std::string>& inputs, CJobParameters& parameters) {
  std::vector<std::u16string> paths;
  for (const std::string& input : inputs) paths.push_back(text::FromUtf8(input));
  // The pointers are taken in a second pass, because a growing vector moves its strings and would
  // leave earlier pointers dangling.
  std::vector<const char16_t*> list;
  for (const std::u16string& path : paths) list.push_back(path.c_str());
  list.push_back(nullptr);
  return SpamcoreLW::ReconcileTokFiles(text::FromUtf8(result).c_str(), list.data(), &parameters.GetStopEvent());
}

// False for a missing one, too. What keeps a sound one from being read is found out by whoever uses it.
bool IsSound(const std::string& path) {
  // The call wants room for these four counts, but only its result matters here.
  DWORD filterable, spam_mails, good_mails, tokens;
  const HRESULT result = SpamcoreLW::FilterableWeightsFile(text::ToAnsi(text::FromUtf8(path)).c_str(), &filterable,
                                                           &spam_mails, &good_mails, &tokens);
  return sys::FileExists(path) && result != Spamcore::kFileDamaged && result != Spamcore::kFileOfAnotherKind;
}

// Reports a failure as an HRESULT instead of throwing, so that CBSPExportJob gets to its _unlock.
HRESULT Copy(const std::string& from, const std::string& to) {
  std::error_code error;
  std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing, error);
  return error ? HRESULT_FROM_WIN32(sys::ErrorOfErrno(error.value())) : S_OK;
}

}  // namespace

bool CBSPExportJob::Run(CJobParameters& parameters) {
  const std::string live = sys::JoinPath(parameters.data_dir, parameters.bspfile);
  const std::string copy = sys::JoinPath(parameters.work_dir, WithHostName(parameters.bspfile));
  LogInfo("CBSPExportJob::Execute [%s] - export filename [%s]", GetName(), copy);
  Spamcore::LockHandle lock;
  // The lock covers both the check and the copy, so a writer that takes the same lock cannot
  // change the file between them.
  if (FAILED(CSpamFilter::_lock(text::FromUtf8(live), &lock))) {
    return LogError("CBSPExportJob::Execute [%s] - unable to lock file [%s]", GetName(), live);
  }
  LogInfo("CBSPExportJob::Execute [%s] - copying file [%s], locking...", GetName(), live);
  const bool is_sound = IsSound(live);
  // Only a damaged file is logged as an error. A missing one is normal on a new server, though
  // both lead to the empty file below.
  if (!is_sound && sys::FileExists(live)) {
    LogError("CBSPExportJob::Execute [%s] - [%s] is damaged, an empty one goes to the master", GetName(), live);
  }
  const HRESULT result = is_sound ? Copy(live, copy) : CSpamFilter().Save(text::FromUtf8(copy));
  CSpamFilter::_unlock(&lock);
  // WORD keeps the low 16 bits, which hold the Win32 code when the HRESULT was made from one:
  // 0x80070005 is logged as 5.
  if (FAILED(result)) return LogError("CBSPExportJob::Execute - Error: failed! GetLastError[%d]", WORD(result));
  LogInfo("CBSPExportJob::Execute - succeeded: copied bsp file to [%s]", copy);
  return true;
}

bool CBSPImportJob::Run(CJobParameters& parameters) {
  const std::string merged = sys::JoinPath(parameters.work_dir, parameters.bspfile);
  const std::string live = sys::JoinPath(parameters.data_dir, parameters.bspfile);
  Spamcore::LockHandle lock;
  if (FAILED(CSpamFilter::_lock(text::FromUtf8(live), &lock))) {
    return LogError("CBSPImportJob::Execute [%s] - unable to lock file [%s]", GetName(), merged);
  }
  LogInfo("CBSPImportJob::Execute [%s] - copying file [%s], locking...", GetName(), merged);
  // What was learnt since the upload, or by a server whose file the master has skipped, stays.
  std::vector<std::string> inputs = {merged};
  // A missing or damaged live file is left out, and the merged file alone then makes the new one.
  if (IsSound(live)) inputs.push_back(live);
  const HRESULT result = Reconcile(live, inputs, parameters);
  CSpamFilter::_unlock(&lock);
  if (FAILED(result)) {
    return LogError("CBSPImportJob::Execute - Error: failed! [0x%X], the log of spamcore tells why", result);
  }
  LogInfo("CBSPImportJob::Execute - succeeded: copied bsp file to [%s]", live);
  return true;
}

bool CBSPMergeJob::Run(CJobParameters& parameters) {
  const std::string& folder = parameters.PublishedFolder();
  const std::string merged = sys::JoinPath(folder, parameters.bspfile);
  LogInfo("CBSPMergeJob::Execute - listing files in directory");
  std::vector<std::string> inputs;
  // The pattern can also match an earlier merged file, if bspfile fits it. That file then takes
  // part as an input and is spared by the deletion below.
  for (const sys::FoundFile& file : ListFiles(folder, "weights*.bsp"))
    inputs.push_back(sys::JoinPath(folder, file.name));
  if (inputs.empty()) return LogError("CBSPMergeJob::Execute - no files found!");
  LogInfo("CBSPMergeJob::Execute - found %d files", inputs.size());
  LogInfo("CBSPMergeJob::Execute - shuffling bsp files");
  // ListFiles returns the names sorted, and this reorders them with a new seed in each run, so
  // nothing below may count on their order.
  std::ranges::shuffle(inputs, std::minstd_rand(std::random_device()()));
  // The predicate does more than filter: it also deletes each damaged file from the folder.
  std::erase_if(inputs, [](const std::string& input) {
    LogInfo("CBSPMergeJob::MergeFilesEx - bsp file: [%s]", input);
    if (IsSound(input)) return false;
    LogError("CBSPMergeJob::MergeFilesEx [%s] - skipped, for it is damaged; the log of spamcore tells how", input);
    sys::DeleteFile(input);
    return true;
  });

  // Three files found and all three damaged still give a merged file, an empty one, whereas no
  // files at all was a failure above.
  const HRESULT result =
      inputs.empty() ? CSpamFilter().Save(text::FromUtf8(merged)) : Reconcile(merged, inputs, parameters);
  // The inputs are deleted whatever the result, so after a failure or a stop the next merge needs
  // them put here again.
  for (const std::string& input : inputs) {
    if (input != merged) sys::DeleteFile(input);  // the archives still have them
  }
  // The stop is looked at first, so an interrupted merge is not logged as a failed reconciliation.
  // It returns false even if the merge had finished just before.
  if (parameters.IsStopEventSignalled()) {
    LogInfo("CBSPMergeJob::MergeFilesEx - stop event signalled");
  } else if (FAILED(result)) {
    LogError("CBSPMergeJob::MergeFilesEx - bsp file reconciliation failed, the log of spamcore tells why");
  } else {
    LogInfo("CBSPMergeJob::Execute - merge operation succeeded");
    return true;
  }
  return LogError("CBSPMergeJob::Execute - merge operation failed!");
}

}  // namespace jobs

/*
 * Transfers files through the Background Intelligent Transfer Service (BITS). CTransferJob creates
 * a job, records its GUID in the database, resumes it, watches it until it ends and then completes
 * it; a failure on the way cancels the job and clears the GUID. CSuspendedJob starts from a
 * recorded GUID and looks the job up again. Its Run has to come before CancelSuspendedJob, which
 * works on the job found there.
 */
#include "jobs/jobslib/transfer_jobs.h"

#include "jobs/jobslib/log.h"
#include "platform/system/bare_guid.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"
#include "platform/text/convert.h"

namespace jobs {
namespace {

constexpr DWORD kPollMilliseconds = 1000;
// Indexed by BG_JOB_STATE, from BG_JOB_STATE_QUEUED (0) to BG_JOB_STATE_CANCELLED (8), so the
// order must stay that of the enumeration.
constexpr const char* kStateNames[] = {"Queued",          "Connecting",  "Transferring", "Suspended", "Error",
                                       "Transient Error", "Transferred", "Acknowledged", "Cancelled"};

const char* NameOf(BG_JOB_TYPE type) {
  return type == BG_JOB_TYPE_UPLOAD ? "upload" : "download";
}

// Logs one step of Create and turns its HRESULT into a bool, so that steps can be chained with &&
// and the first failure ends the chain.
bool Step(const char* what, HRESULT result) {
  if (FAILED(result)) return LogError("CTransferJob::Create() - %s...failed! - 0x%X", what, result);
  LogInfo("CTransferJob::Create() - %s...done", what);
  return true;
}

// The GUID is cleared even when Cancel fails, so that CSuspendedJob does not take the job up
// later.
void Abandon(IBackgroundCopyJob& job, CJobParameters& parameters) {
  LogInfo("CTransferJob::LogProgress - Cancelling job...");
  if (SUCCEEDED(job.Cancel())) LogInfo("CTransferJob::LogProgress - Job successfully cancelled");
  LogInfo("CTransferJob::LogProgress - Removing job GUID from database...");
  parameters.ClearJobGuidInDB();
}

// Runs before Transfer resumes the job, so the first request can already carry the credentials. A
// failure is only logged, and the transfer goes on without them.
void AddJobCredentials(const com::Ptr<IBackgroundCopyJob>& job, const CJobParameters& parameters) {
  LogInfo("CTransferJob::Execute() - credentials enabled, modifying job");
  const BG_AUTH_CREDENTIALS credentials = {BG_AUTH_TARGET_SERVER, BG_AUTH_SCHEME_BASIC, parameters.username,
                                           parameters.password};
  // SetCredentials belongs to the newer interface, which has to be asked for and may be absent.
  const auto extended = job.As<IBackgroundCopyJob2>();
  if (extended && SUCCEEDED(extended->SetCredentials(&credentials))) {
    return LogInfo("CTransferJob::AddJobCredentials - credentials set successfully");
  }
  LogError("CTransferJob::AddJobCredentials - failed when setting credentials! GetLastError[%d]", sys::LastError());
}

void LogBytes(IBackgroundCopyJob& job) {
  BG_JOB_PROGRESS progress;
  if (FAILED(job.GetProgress(&progress)))
    return void(LogError("CTransferJob::LogProgress - error: cannot get job progress!"));
  const ULONGLONG done = progress.BytesTransferred, total = progress.BytesTotal;
  std::string bytes = text::Format("%I64dk", done / 1024);
  // BITS gives BG_SIZE_UNKNOWN until it knows the size, and then only the bytes done are shown. A
  // total of zero is kept from the division below. With 512000 of 2048000 bytes the text is "500k
  // of 2000k, 25%".
  if (total != BG_SIZE_UNKNOWN) bytes += text::Format(" of %I64dk", total / 1024);
  if (total != BG_SIZE_UNKNOWN && total != 0) bytes += text::Format(", %I64d%%", done * 100 / total);
  // FilesTransferred counts finished files, so the one under way is the next: the single file of a
  // job shows as 1 of 1.
  LogInfo("CTransferJob::LogProgress - state transferring, file %d of %d (%s)", progress.FilesTransferred + 1,
          progress.FilesTotal, bytes);
}

void LogFailure(IBackgroundCopyJob& job) {
  constexpr char kLead[] = "CTransferJob::LogProgress - state/transient error!";
  com::Ptr<IBackgroundCopyError> error;
  // BITS has an error object only for a job in an error state, which is why LogProgress calls this
  // for those two states alone.
  if (FAILED(job.GetError(error.Out()))) return void(LogError("%s GetError() failed! Unable to get job error", kLead));
  std::u16string text;
  if (SUCCEEDED(error->GetErrorDescription(kEnglish, &text))) LogError("%s GetErrorDescription: %S", kLead, text);
  BG_ERROR_CONTEXT context;
  HRESULT code;
  com::Ptr<IBackgroundCopyFile> file;
  // A remote name is asked for only when the error concerns the remote file.
  if (SUCCEEDED(error->GetError(&context, &code)) && context == BG_ERROR_CONTEXT_REMOTE_FILE &&
      SUCCEEDED(error->GetFile(file.Out())) && SUCCEEDED(file->GetRemoteName(&text))) {
    LogError("%s GetRemoteName: %S", kLead, text);
  }
}

// Follows a transfer to its end. True when all of the file has arrived.
bool LogProgress(IBackgroundCopyJob& job, CJobParameters& parameters) {
  // The loop wakes on the stop event, on news from the callback, or once a second from the timer.
  // The timer keeps the progress log going and catches changes that the callback does not report.
  // The event is declared before the timers so that it outlives them.
  sys::Event poll(false);
  sys::TimerQueue timers;
  timers.Add([&] { poll.Set(); }, kPollMilliseconds, kPollMilliseconds);
  while (!parameters.IsStopEventSignalled()) {
    BG_JOB_STATE state;
    if (FAILED(job.GetState(&state))) return LogError("CTransferJob::LogProgress - error: cannot get job state!");
    LogInfo("CTransferJob::LogProgress - state: %s", kStateNames[state]);
    if (state == BG_JOB_STATE_TRANSFERRING) LogBytes(job);
    if (state == BG_JOB_STATE_ERROR || state == BG_JOB_STATE_TRANSIENT_ERROR) LogFailure(job);
    // Relies on the order of the enumeration: every state from BG_JOB_STATE_ERROR (4) on ends the
    // wait, and only BG_JOB_STATE_TRANSFERRED (6) is a success. A transient error (5) therefore
    // ends it too, without waiting for BITS to try again.
    if (state >= BG_JOB_STATE_ERROR) return state == BG_JOB_STATE_TRANSFERRED;
    sys::WaitForAny({&parameters.GetStopEvent(), &parameters.callback->news(), &poll});
  }
  LogInfo("CTransferJob::LogProgress - stop event signalled!");
  return false;
}

bool Transfer(IBackgroundCopyJob& job, CJobParameters& parameters) {
  // BITS creates jobs suspended, so nothing moves before this call.
  if (FAILED(job.Resume())) return LogError("CTransferJob::Execute() - resuming transfer job...failed! [0x%X]", &job);
  LogInfo("CTransferJob::Execute() - resuming transfer job...succeeded [0x%X]", &job);
  if (!LogProgress(job, parameters)) return false;
  // BITS keeps a download under a temporary name until Complete, so later jobs find the file only
  // after this succeeds.
  if (const HRESULT result = job.Complete(); FAILED(result)) {
    return LogError("CTransferJob::LogProgress - Error: Job Complete failed! [%S]", sys::ErrorText(result));
  }
  LogInfo("CTransferJob::LogProgress - Job Complete successful");
  return true;
}

}  // namespace

bool CTransferJob::Run(CJobParameters& parameters) {
  LogInfo("CTransferJob::Execute() - job type set to %s", NameOf(type_));
  // Equal ids lead to the return at the end, so the result is false although nothing went wrong:
  // there is nothing new to process.
  if (parameters.ids_equal) {
    LogInfo("CTransferJob::Execute() - job id's equal, not necessary to create a new download job");
  } else if (const com::Ptr<IBackgroundCopyJob> job = Create(parameters)) {
    LogInfo("CTransferJob::Execute() - transfer job created [0x%X]", job.get());
    if (parameters.credentials_enabled) AddJobCredentials(job, parameters);
    if (Transfer(*job.get(), parameters)) return true;
    // A stop arrives here as well, so an interrupted transfer is cancelled and not left for a
    // later run.
    Abandon(*job.get(), parameters);
    return false;
  } else {
    LogError("CTransferJob::Execute() - cannot create transfer job! [0x%X]", this);
  }
  return LogError("CTransferJob::Execute() - new/suspended transfer not created/resumed");
}

// Returns an empty pointer on failure. Once CreateJob has succeeded, a failing step must go
// through Abandon, since BITS would keep the job after the pointer is released.
com::Ptr<IBackgroundCopyJob> CTransferJob::Create(CJobParameters& parameters) const {
  const Trace trace("CTransferJob::Create() [%s] [0x%X]", GetName(), this);
  const std::string& name = parameters.remote_file;
  if (name.empty()) {
    LogInfo(
        "CTransferJob::Create() - creating job...failed - remotefile not specified! (Either an error, or updates file "
        "on remote server is not ready)");
    return {};
  }
  GUID id;
  com::Ptr<IBackgroundCopyJob> job;
  if (!Step("creating job", parameters.transfers->CreateJob(text::FromUtf8(name), type_, &id, job.Out()))) return {};
  LogInfo("CTransferJob::Create() - transfer name [%s]", name);
  LogInfo("CTransferJob::Create() - transfer guid [%S]", sys::GuidText(id));
  // A BITS job outlives the process that made it, so its GUID is recorded before the job is set up
  // any further.
  parameters.current_transfer_guid = sys::BareGuidText(id);
  parameters.WriteCurrentJobGuidInDB();

  const std::string url = parameters.RemoteUrl(name), path = sys::JoinPath(parameters.work_dir, name);
  LogInfo("CTransferJob::Create() - remote file [%s]", url);
  LogInfo("CTransferJob::Create() - local file [%s]", path);
  // The callback is asked for only two events, transferred and error. Other changes, a transient
  // error among them, are noticed by the timer in LogProgress.
  if (Step("adding remote and local files", job->AddFile(text::FromUtf8(url), text::FromUtf8(path))) &&
      Step("setting job priority to normal", job->SetPriority(BG_JOB_PRIORITY_NORMAL)) &&
      Step("adding notification callback", job->SetNotifyInterface(parameters.callback.get())) &&
      Step("setting notification flags", job->SetNotifyFlags(BG_NOTIFY_JOB_TRANSFERRED | BG_NOTIFY_JOB_ERROR))) {
    return job;
  }
  Abandon(*job.get(), parameters);
  return {};
}

// True means that the recorded job exists and is suspended, with job_ and type_ filled in.
bool CSuspendedJob::Run(CJobParameters& parameters) {
  if (parameters.current_transfer_guid.empty()) {
    LogInfo("CSuspendedJob::Execute - GUID for suspended job empty");
    return false;
  }
  LogInfo("CSuspendedJob::Execute - GUID for suspended job is [%S]", parameters.current_transfer_guid);
  // Forgets the GUID on each failure below, so that the next run does not stumble over the same
  // job.
  const auto give_up = [&](const char* why) {
    LogError("CSuspendedJob::Execute - Error: %s! Clearing GUID from database...", why);
    parameters.ClearJobGuidInDB();
    return false;
  };
  const std::optional<GUID> id = sys::ParseGuid<char16_t>(parameters.current_transfer_guid);
  // The test of id comes first, as it must not be dereferenced when the text is no GUID.
  if (!id || FAILED(parameters.transfers->GetJob(*id, job_.Out())))
    return give_up("unable to obtain suspended job interface");
  BG_JOB_STATE state;
  if (FAILED(job_->GetState(&state))) return give_up("unable to obtain job state");
  // A job that was created but never resumed is in this state too.
  if (state != BG_JOB_STATE_SUSPENDED) return give_up("'suspended' job is not marked as suspended");
  if (FAILED(job_->GetType(&type_))) return give_up("unable to obtain suspended job type (i.e. upload/download)");
  LogInfo("CSuspendedJob::Execute - suspended job is of type [%s]", NameOf(type_));
  return true;
}

// job_ is set as soon as GetJob succeeds, so this can also cancel a job that Run went on to
// reject. The recorded GUID is not touched here.
bool CSuspendedJob::CancelSuspendedJob() {
  const Trace trace("CSuspendedJob::CancelSuspendedJob");
  if (!job_) return false;
  if (FAILED(job_->Cancel()))
    return LogError("CSuspendedJob::CancelSuspendedJob() - Error: unable to cancel suspended job!");
  LogInfo("CSuspendedJob::CancelSuspendedJob() - suspended job cancelled");
  return true;
}

}  // namespace jobs

/*
 * Moves one file per job to or from an HTTP server, on a thread of the job's own. A job starts
 * suspended and takes its file and login; Resume starts the thread, which runs Transfer and
 * reports through Finish. Complete or Cancel then joins the thread and ends the job. A download is
 * written to a successor file, which takes the place of the real one in Complete. What callers can
 * ask about is under status_lock_; where thread_lock_ is needed too, it is taken first.
 */
#include "platform/net/background_transfer.h"

#include <map>
#include <mutex>

#include "platform/com/error.h"
#include "platform/net/client.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/system/threads.h"
#include "platform/text/convert.h"

namespace net {
namespace {

// The status is added to it: 404 gives 0x80190194.
constexpr HRESULT kHttpStatusBase = HRESULT(0x80190000);

template <class T>
HRESULT Put(const T& value, T* out) {
  if (!out) return E_POINTER;
  *out = value;
  return S_OK;
}

struct Failure {
  BG_JOB_STATE state;
  BG_ERROR_CONTEXT context;
  HRESULT code;
  std::u16string description;
};

Failure LocalFailure(const std::string& path) {
  // Read before anything else, as later calls could change it.
  const DWORD error = sys::LastError();
  return {BG_JOB_STATE_ERROR, BG_ERROR_CONTEXT_LOCAL_FILE, HRESULT_FROM_WIN32(error),
          text::FromUtf8(path) + u": " + sys::ErrorText(error)};
}

Failure RemoteFailure(const Response& response) {
  const bool is_answer = response.outcome == Response::kAnswered;
  // Decides whether trying again may help. A 404 is lasting and a 503 is transient; without an
  // answer, a bad address or a refusal is lasting and other outcomes are transient.
  const bool is_lasting = is_answer
                              ? response.status < 500
                              : response.outcome == Response::kBadAddress || response.outcome == Response::kRefused;
  return {is_lasting ? BG_JOB_STATE_ERROR : BG_JOB_STATE_TRANSIENT_ERROR, BG_ERROR_CONTEXT_REMOTE_FILE,
          is_answer ? kHttpStatusBase + response.status : E_FAIL,
          text::FromUtf8(response.reason) + (response.status == 401 ? u": the user name or password is wrong" : u"")};
}

// A job has one file, so its error stands for that too.
class Error final : public com::Object<IBackgroundCopyError, IBackgroundCopyFile> {
 public:
  Error(Failure failure, const std::string& url) : failure_(std::move(failure)), url_(text::FromUtf8(url)) {}

  // A null pointer for either gives E_POINTER, but the context may have been written by then.
  HRESULT GetError(BG_ERROR_CONTEXT* context, HRESULT* code) override {
    return FAILED(Put(failure_.context, context)) ? E_POINTER : Put(failure_.code, code);
  }
  HRESULT GetErrorDescription(DWORD, std::u16string* text) override { return Put(failure_.description, text); }
  HRESULT GetFile(IBackgroundCopyFile** file) override { return com::Give(this, file); }
  HRESULT GetRemoteName(std::u16string* url) override { return Put(url_, url); }

 private:
  const Failure failure_;
  const std::u16string url_;
};

class Job final : public com::Object<IBackgroundCopyJob2> {
 public:
  Job(std::u16string_view name, BG_JOB_TYPE type, std::chrono::milliseconds timeout)
      : name_(name), type_(type), timeout_(timeout) {}

  HRESULT AddFile(std::u16string_view url, std::u16string_view local_path) override;
  HRESULT SetCredentials(const BG_AUTH_CREDENTIALS* credentials) override;
  HRESULT SetPriority(BG_JOB_PRIORITY) override { return S_OK; }
  HRESULT SetNotifyInterface(IUnknown* callback) override;
  HRESULT SetNotifyFlags(ULONG flags) override {
    return Locked([&] { return Put(flags, &notify_flags_); });
  }
  HRESULT Resume() override;
  HRESULT GetState(BG_JOB_STATE* state) override {
    return Locked([&] { return Put(state_, state); });
  }
  HRESULT GetType(BG_JOB_TYPE* type) override { return Put(type_, type); }
  HRESULT GetProgress(BG_JOB_PROGRESS* progress) override {
    return Locked([&] { return Put(progress_, progress); });
  }
  HRESULT GetError(IBackgroundCopyError** error) override;
  HRESULT GetDisplayName(std::u16string* name) override { return Put(name_, name); }
  HRESULT Cancel() override;
  HRESULT Complete() override;

  // Takes status_lock_, which isn't recursive, so it and is_over must not be called from within
  // Locked.
  BG_JOB_STATE state() {
    const std::lock_guard lock(status_lock_);
    return state_;
  }
  // Rests on the order of the enum, in which acknowledged and cancelled come last. A failed or
  // transferred job isn't over: it still waits for Cancel or Complete.
  bool is_over() { return state() >= BG_JOB_STATE_ACKNOWLEDGED; }

 private:
  // The job is declared with the derived interface, so a request for its base is answered here.
  void* FindOther(const IID& id) override {
    return id == IBackgroundCopyJob::kId ? static_cast<IBackgroundCopyJob*>(this) : nullptr;
  }
  template <class Body>
  HRESULT Locked(Body body) {
    const std::lock_guard lock(status_lock_);
    return com::Guard(body);
  }

  void Run();
  std::optional<Failure> Transfer();
  Response Send(Request request, const Client::Take& take);
  void Finish(const std::optional<Failure>& failure);
  void End(BG_JOB_STATE state);

  const std::u16string name_;
  const BG_JOB_TYPE type_;
  const std::chrono::milliseconds timeout_;

  // They change only while the job is suspended.
  std::string url_;
  std::string local_path_;
  Login login_;

  std::mutex status_lock_;
  BG_JOB_STATE state_ = BG_JOB_STATE_SUSPENDED;
  BG_JOB_PROGRESS progress_;
  com::Ptr<IBackgroundCopyError> error_;
  com::Ptr<IBackgroundCopyCallback> callback_;
  ULONG notify_flags_ = BG_NOTIFY_JOB_TRANSFERRED | BG_NOTIFY_JOB_ERROR;

  std::mutex thread_lock_;  // for starting and joining it
  // Has no lock of its own: the job's thread uses it while it runs, Complete and Cancel after they
  // have joined that thread.
  std::optional<sys::Successor> download_;
  sys::Event cancelled_{true};
  // Declared last and so destroyed first, while the members its thread uses still exist.
  std::optional<sys::Thread> thread_;
};

HRESULT Job::AddFile(std::u16string_view url, std::u16string_view local_path) {
  return Locked([&] {
    // Once started, the thread reads the address and path without a lock, so they must not change
    // any more. The same holds for the login in SetCredentials.
    if (state_ != BG_JOB_STATE_SUSPENDED) return BG_E_INVALID_STATE;
    // The count also serves as the mark that a file has been set; Resume refuses a job where it is
    // 0.
    if (progress_.FilesTotal > 0) return BG_E_TOO_MANY_FILES;
    if (url.empty() || !local_path.starts_with('/')) return E_INVALIDARG;
    url_ = text::ToUtf8(url);
    local_path_ = text::ToUtf8(local_path);
    progress_.FilesTotal = 1;
    return S_OK;
  });
}

HRESULT Job::SetCredentials(const BG_AUTH_CREDENTIALS* credentials) {
  return Locked([&] {
    if (!credentials) return E_POINTER;
    if (state_ != BG_JOB_STATE_SUSPENDED) return BG_E_INVALID_STATE;
    login_ = {kBasic, text::ToUtf8(credentials->UserName), text::ToUtf8(credentials->Password)};
    return S_OK;
  });
}

HRESULT Job::SetNotifyInterface(IUnknown* callback) {
  return Locked([&] {
    callback_ = com::Ptr<IUnknown>(callback).As<IBackgroundCopyCallback>();
    // Null takes the callback away and is no error. An object without the interface is refused,
    // yet the earlier callback is gone then too.
    return callback && !callback_ ? E_NOINTERFACE : S_OK;
  });
}

HRESULT Job::GetError(IBackgroundCopyError** error) {
  return Locked([&] { return error_ ? com::Give(error_.get(), error) : BG_E_ERROR_INFORMATION_UNAVAILABLE; });
}

HRESULT Job::Resume() {
  const std::lock_guard lock(thread_lock_);
  return Locked([&] {
    if (state_ != BG_JOB_STATE_SUSPENDED) return BG_E_INVALID_STATE;
    if (progress_.FilesTotal == 0) return BG_E_EMPTY;
    // The new thread may run at once, but its first change of state waits for status_lock_, held
    // here. So CONNECTING can't overwrite a later state, and if the start throws, the job stays
    // suspended.
    thread_.emplace([this] { Run(); });
    state_ = BG_JOB_STATE_CONNECTING;
    return S_OK;
  });
}

HRESULT Job::Cancel() {
  const std::lock_guard lock(thread_lock_);
  if (is_over()) return BG_E_INVALID_STATE;
  // The event comes before the join: it aborts the client, and without it the join would last as
  // long as the transfer. status_lock_ must be free meanwhile, because the thread takes it to note
  // progress.
  cancelled_.Set();
  thread_.reset();
  End(BG_JOB_STATE_CANCELLED);
  return S_OK;
}

HRESULT Job::Complete() {
  const std::lock_guard lock(thread_lock_);
  if (state() != BG_JOB_STATE_TRANSFERRED) return BG_E_INVALID_STATE;
  thread_.reset();
  // An upload has no successor file and counts as placed.
  const bool is_placed = !download_ || download_->TakePlace(local_path_, true);
  // The error is read before End, whose clearing up could change it.
  const HRESULT result = is_placed ? S_OK : HRESULT_FROM_WIN32(sys::LastError());
  // If the file can't be placed, the job ends as cancelled and its download is dropped, so
  // Complete can't be tried again.
  End(is_placed ? BG_JOB_STATE_ACKNOWLEDGED : BG_JOB_STATE_CANCELLED);
  return result;
}

// Expects the thread to be joined, as it drops download_ without a lock. Letting go of the
// callback here also breaks a cycle in case the callback holds the job.
void Job::End(BG_JOB_STATE state) {
  download_.reset();
  const std::lock_guard lock(status_lock_);
  state_ = state;
  callback_.Reset();
}

void Job::Run() {
  std::optional<Failure> failure;
  const HRESULT result = com::Guard([&] {
    failure = Transfer();
    return S_OK;
  });
  // The body itself returns nothing but S_OK, so a failed result comes from Guard and is reported
  // like any other failure.
  if (FAILED(result)) failure = {BG_JOB_STATE_ERROR, BG_ERROR_CONTEXT_LOCAL_FILE, result, sys::ErrorText(result)};
  if (failure) download_.reset();
  // After a cancellation nothing is reported: Cancel is waiting for this thread and sets the final
  // state itself.
  if (!sys::WaitFor(cancelled_, 0)) Finish(failure);
}

std::optional<Failure> Job::Transfer() {
  Response response;
  if (type_ == BG_JOB_TYPE_UPLOAD) {
    sys::File file;
    if (!file.Open(local_path_, {})) return LocalFailure(local_path_);
    response = Send({.url = url_, .method = Request::kPut, .file = &file}, {});
  } else {
    // Opened in the folder of the destination; the destination's own path isn't used for writing,
    // only for messages and later in TakePlace.
    if (!download_.emplace().Open(sys::FolderOf(local_path_), 0600)) return LocalFailure(local_path_);
    std::optional<Failure> unwritten;
    response = Send({.url = url_}, [&](std::string_view piece) {
      // Returning false stops the transfer. The reason is kept and returned ahead of the response,
      // which would blame the server for a local error.
      if (!download_->file().Write(piece)) unwritten = LocalFailure(local_path_);
      return !unwritten;
    });
    if (unwritten) return unwritten;
  }
  return response.succeeded() ? std::nullopt : std::optional(RemoteFailure(response));
}

Response Job::Send(Request request, const Client::Take& take) {
  // Runs during the transfer, so it shares the lock with GetState and GetProgress. The first call
  // moves the state on from CONNECTING.
  const auto note_progress = [this](ULONGLONG bytes, std::optional<ULONGLONG> total) {
    const std::lock_guard lock(status_lock_);
    state_ = BG_JOB_STATE_TRANSFERRING;
    progress_.BytesTransferred = bytes;
    progress_.BytesTotal = total.value_or(BG_SIZE_UNKNOWN);
  };
  Client client({.timeout = timeout_, .abort = &cancelled_, .on_progress = note_progress});
  const Response response = client.Send(request, take);
  // The first request goes without a login. The password is sent only after a 401 that offers the
  // scheme of login_; a second 401 is returned as it is.
  if (response.status != 401 || !(response.offered & login_.scheme)) return response;
  request.login = login_;
  return client.Send(request, take);
}

void Job::Finish(const std::optional<Failure>& failure) {
  std::unique_lock lock(status_lock_);
  state_ = failure ? failure->state : BG_JOB_STATE_TRANSFERRED;
  progress_.FilesTransferred = failure ? 0 : 1;
  // Made under the same lock that sets the state, so whoever sees the failed state also finds the
  // error.
  if (failure) error_ = com::Make<Error>(*failure, url_);
  if (!callback_ || !(notify_flags_ & (failure ? BG_NOTIFY_JOB_ERROR : BG_NOTIFY_JOB_TRANSFERRED))) return;
  // The callback is called without the lock, so that it can ask the job for its state or error,
  // which take the lock again. The copy keeps it alive if SetNotifyInterface replaces it
  // meanwhile.
  const com::Ptr<IBackgroundCopyCallback> callback = callback_;
  lock.unlock();
  failure ? callback->JobError(this, error_.get()) : callback->JobTransferred(this);
}

// It holds each job until that is over, so a job's thread never outlives the job.
class Manager final : public com::Object<IBackgroundCopyManager> {
 public:
  explicit Manager(std::chrono::milliseconds timeout) : timeout_(timeout) {}
  // Running jobs are aborted and joined here; for those already over, Cancel just returns
  // BG_E_INVALID_STATE.
  ~Manager() override {
    for (const auto& [id, job] : jobs_) job->Cancel();
  }

  HRESULT CreateJob(std::u16string_view name, BG_JOB_TYPE type, GUID* id, IBackgroundCopyJob** job) override {
    if (!id || !job) return E_POINTER;
    if (type != BG_JOB_TYPE_DOWNLOAD && type != BG_JOB_TYPE_UPLOAD) return E_INVALIDARG;
    return com::Guard([&] {
      const com::Ptr<Job> made = com::Make<Job>(name, type, timeout_);
      const std::lock_guard lock(jobs_lock_);
      // Jobs that are over are swept out when a new one comes, the one place where the map grows.
      // Until then GetJob reports them as not found.
      std::erase_if(jobs_, [](const auto& each) { return each.second->is_over(); });
      *id = sys::NewGuid();
      jobs_[*id] = made;
      return com::Give(made.get(), job);
    });
  }

  HRESULT GetJob(const GUID& id, IBackgroundCopyJob** job) override {
    const std::lock_guard lock(jobs_lock_);
    const auto found = jobs_.find(id);
    return found == jobs_.end() || found->second->is_over() ? BG_E_NOT_FOUND : com::Give(found->second.get(), job);
  }

 private:
  const std::chrono::milliseconds timeout_;
  std::mutex jobs_lock_;
  std::map<GUID, com::Ptr<Job>> jobs_;
};

}  // namespace

com::Ptr<IBackgroundCopyManager> MakeBackgroundCopyManager(std::chrono::milliseconds timeout) {
  return com::Make<Manager>(timeout);
}

}  // namespace net

// The service's side: one thread answers whoever asks, another runs the controls, so that a long one doesn't keep the
// state from being read.
#include <signal.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <cstdio>
#include <deque>
#include <string>
#include <thread>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/run_file.h"
#include "platform/system/service.h"
#include "platform/system/service_launch.h"
#include "platform/system/service_socket.h"
#include "platform/system/settings_check.h"
#include "platform/system/wait.h"
#include "platform/text/compare.h"

namespace sys {
namespace {

// A single thread reads all requests, so one silent caller would hold up the others for longer
// than this.
constexpr timeval kRequestTime = {.tv_sec = 1, .tv_usec = 0};  // callers send at once
constexpr DWORD kPauseMilliseconds = 100;

// SIGTERM sets it. It is never destroyed, since a signal can arrive at any moment.
Event& Termination() {
  static Event& event = *new Event(false);
  return event;
}

void OnTermination(int) {
  // A signal handler may do very little, so the listening thread does the rest in
  // HandleTermination.
  Termination().Set();
}

void Send(const Socket& caller, const ServiceAnswer& answer) {
  // MSG_NOSIGNAL keeps a caller that has left from ending the service by SIGPIPE.
  send(caller.descriptor(), &answer, sizeof answer, MSG_NOSIGNAL);
}

bool TakesControls(DWORD state) {
  return state == SERVICE_RUNNING || state == SERVICE_PAUSED || state == SERVICE_CONTINUE_PENDING ||
         state == SERVICE_PAUSE_PENDING;
}

// Lets the listening socket stand beside events in WaitForAny. Take consumes nothing, as the
// connection stays queued until Accept.
class Listener final : public Waitable {
 public:
  explicit Listener(Socket socket) : socket_(std::move(socket)) {}
  int descriptor() const override { return socket_.descriptor(); }
  bool Take() override { return true; }
  Socket Accept() { return Socket(accept4(descriptor(), nullptr, nullptr, SOCK_CLOEXEC)); }

 private:
  Socket socket_;
};

struct Request {
  DWORD control;
  // Kept open until the control has run, because the caller waits on it for the answer.
  Socket caller;  // none for a signal
};

}  // namespace

// Shared by the two threads and by whoever calls Report. Listen fills the queue and RunControls
// empties it.
struct ServiceHost::State {
  State(std::u16string_view service, std::function<void(DWORD)> handler, Socket socket)
      : name(service), control(std::move(handler)), listener(std::move(socket)) {}

  void Listen();
  void Answer(Socket caller);
  void HandleTermination();
  void Queue(Request request);
  void RunControls();
  void Stop();

  const std::u16string name;
  const std::function<void(DWORD)> control;
  Listener listener;
  // Both threads wait for it, so it has to stay set after the first has seen it.
  Event end{true};
  Event requested{false};  // set while there are requests
  struct sigaction previous_action;
  std::thread listening, controlling;

  std::mutex lock;  // guards what follows
  ServiceStatus status = {.state = SERVICE_START_PENDING};
  std::deque<Request> requests;
  File instance;  // open, and so locked, until the service has stopped
  Starter starter;
};

void ServiceHost::State::Listen() {
  while (true) {
    // The result is the place in this list: 0 for the end, 1 for SIGTERM, 2 for a caller.
    const auto signalled = WaitForAny({&end, &Termination(), &listener});
    if (signalled == 0u) return;
    if (signalled == 1u) {
      HandleTermination();
    } else if (Socket caller = listener.Accept(); caller.is_open()) {
      Answer(std::move(caller));
    } else {
      // The connection is still pending, so without a pause the loop would spin. Waiting on the
      // end event keeps the pause from delaying the shutdown.
      WaitFor(end, kPauseMilliseconds);  // too many files are open
    }
  }
}

void ServiceHost::State::Answer(Socket caller) {
  setsockopt(caller.descriptor(), SOL_SOCKET, SO_RCVTIMEO, &kRequestTime, sizeof kRequestTime);
  DWORD request;
  // A late or short request gets no answer; the connection closes when caller goes out of scope.
  if (recv(caller.descriptor(), &request, sizeof request, 0) != sizeof request) return;
  const std::lock_guard hold(lock);
  // Answered here at once, so the service's handler never sees SERVICE_CONTROL_INTERROGATE from a
  // caller.
  if (request == kAskStatus || request == SERVICE_CONTROL_INTERROGATE) {
    Send(caller, {ERROR_SUCCESS, status});
  } else if (!TakesControls(status.state)) {
    Send(caller, {ERROR_SERVICE_CANNOT_ACCEPT_CTRL, status});
  } else {
    Queue({request, std::move(caller)});
  }
}

// A service that is still starting has to know as well.
void ServiceHost::State::HandleTermination() {
  const std::lock_guard hold(lock);
  // A service that is already stopping needs no second stop. There is no caller to answer.
  if (status.state != SERVICE_STOP_PENDING) Queue({SERVICE_CONTROL_STOP, Socket()});
}

// The caller must hold the lock.
void ServiceHost::State::Queue(Request request) {
  requests.push_back(std::move(request));
  requested.Set();
}

void ServiceHost::State::RunControls() {
  while (WaitForAny({&end, &requested}) == 1u) {
    std::unique_lock hold(lock);
    const Request request = std::move(requests.front());
    requests.pop_front();
    // One wake-up takes one request. With two queued, the first round leaves one and sets the
    // event again for it.
    if (!requests.empty()) requested.Set();
    // The handler may take long and may call Report, which locks the same mutex; holding it here
    // would be a deadlock.
    hold.unlock();
    // Before the handler runs, so that a service that ends or is killed while stopping doesn't
    // count as died.
    if (request.control == SERVICE_CONTROL_STOP) DeleteFile(DutyFilePath(name));
    control(request.control);
    hold.lock();
    if (request.caller.is_open()) Send(request.caller, {ERROR_SUCCESS, status});
  }
}

void ServiceHost::State::Stop() {
  {
    const std::lock_guard hold(lock);
    // Both a stopped report and the destructor lead here. The closed instance file tells the
    // second that all is done.
    if (!instance.is_open()) return;
    // Has to come before the status is reset below, which clears the exit code.
    KeepExitCode(name, status.exit_code);
    // With an exit code, or while an exception unwinds the stack, the duty file stays and
    // HasServiceDied will see it.
    if (status.exit_code == 0 && std::uncaught_exceptions() == 0) DeleteFile(DutyFilePath(name));
    status = ServiceStatus();
    // Before the instance file is released: a successor listens only once it has that file, so its
    // new socket can't be the one removed.
    RemoveServiceSocket(name);
    instance.Close();
  }
  ServiceConfig config;
  // The socket is gone by now, so IsRunning says no and OpenService may delete a marked key.
  QueryServiceConfig(name, &config);  // removes a service that was deleted while it ran
}

ServiceHost::ServiceHost(std::u16string_view name, std::function<void(DWORD)> control) {
  // Taken first, so that each failure below can be told to the process that waits in
  // LaunchService.
  Starter starter;
  if (const std::string fault = FindUnusableSettings(); !fault.empty()) {
    std::fputs((fault + '\n').c_str(), stderr);
    SetLastError(kUnusableSettings);
    starter.Tell(LastError());
    return;
  }
  File instance;
  // Opened without sharing, the file serves as a lock: a second instance gets a sharing violation,
  // which the next line turns into ERROR_SERVICE_ALREADY_RUNNING.
  const bool is_only_one = instance.Open(RunFilePath("instance", text::FoldCase(name)),
                                         {.disposition = Disposition::kOpenAlways, .share = false, .mode = kGroupFile});
  if (!is_only_one && LastError() == ERROR_SHARING_VIOLATION) SetLastError(ERROR_SERVICE_ALREADY_RUNNING);
  Socket socket = is_only_one ? ListenAsService(name) : Socket();
  if (!socket.is_open()) {
    starter.Tell(LastError());
    return;
  }

  // Only after the socket listens: whoever finds this file and then asks again in HasServiceDied
  // reaches the new instance.
  File().Open(DutyFilePath(name), {.disposition = Disposition::kOpenAlways, .mode = kGroupFile});
  // The service runs again, so a break that led to this start is done with.
  DeleteFile(BreakFilePath(name));
  state_ = std::make_unique<State>(name, std::move(control), std::move(socket));
  state_->instance = std::move(instance);
  state_->starter = std::move(starter);
  // The event belongs to the process and may still be set from an earlier host. Resetting it after
  // the handler is in place could lose a signal.
  Termination().Reset();
  struct sigaction action = {};
  action.sa_handler = OnTermination;
  action.sa_flags = SA_RESTART;
  sigaction(SIGTERM, &action, &state_->previous_action);
  state_->listening = std::thread(&State::Listen, state_.get());
  state_->controlling = std::thread(&State::RunControls, state_.get());
}

// Joining waits for a control that is still being handled, so the handler itself must not destroy
// the host.
ServiceHost::~ServiceHost() {
  if (!state_) return;
  state_->Stop();
  sigaction(SIGTERM, &state_->previous_action, nullptr);
  state_->end.Set();
  state_->listening.join();
  state_->controlling.join();
}

void ServiceHost::Report(const ServiceStatus& status) {
  if (!state_) return;
  {
    const std::lock_guard hold(state_->lock);
    // Once stopped, later reports are ignored, and the state can't come back to life.
    if (!state_->instance.is_open()) return;
    state_->status = status;
    state_->starter.Tell(ERROR_SUCCESS);
  }
  // Outside the block above, because Stop takes the lock itself.
  if (status.state == SERVICE_STOPPED) state_->Stop();
}

}  // namespace sys

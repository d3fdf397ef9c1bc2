// Keeps one call from taking the others along. A process that serves calls may have to end for one of them: it crashes,
// or takes more processor time than it is allowed (sys::Effort::Allow, from within the call). Then the callers of all
// others hear that these were only waiting, and can begin again in the next process.
//
// Who dies in another way, as when the system kills it, leaves all callers in doubt.
#pragma once

#include <list>
#include <memory>
#include <mutex>

#include "platform/com/remote_class.h"
#include "platform/system/effort.h"
#include "platform/system/threads.h"

namespace com {

class CallGuard {
 public:
  CallGuard();
  ~CallGuard();
  CallGuard(const CallGuard&) = delete;
  CallGuard& operator=(const CallGuard&) = delete;

  // A call, from its making to its end on the thread that serves it.
  class Call {
   public:
    Call(CallGuard* guard, std::shared_ptr<Caller> caller);
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

   private:
    friend CallGuard;
    CallGuard& guard_;
    const std::shared_ptr<Caller> caller_;
    const std::shared_ptr<sys::Effort> effort_ = std::make_shared<sys::Effort>();
    const sys::Effort::Part part_{effort_};
    std::list<Call*>::iterator entry_;
  };

 private:
  void Watch();
  void EndIfOverdrawn();
  void FreeOthers(const sys::Effort* culprit);

  std::mutex lock_;  // guards the next two
  std::list<Call*> calls_;
  bool ends_process_ = false;
  sys::Event ends_{true};
  sys::Thread watch_{[this] { Watch(); }};
};

}  // namespace com

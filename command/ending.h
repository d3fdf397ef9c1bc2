// How the mail server ends: on Ctrl-C or a signal like it, or when the event is set. Whatever hangs, the process is
// gone some seconds later, and sooner for whoever asks twice. That loses no mail: the queue survives any end.
#pragma once

#include <csignal>

#include "platform/system/local_socket.h"
#include "platform/system/threads.h"

// To be made before any other thread, so that none of them gets a signal.
class Ending {
 public:
  // `give_up` runs on another thread when the object is still there after that time, or at the second signal; the
  // process then exits, and at a third signal at once.
  Ending(DWORD milliseconds, std::function<void()> give_up);
  ~Ending() { is_over_.Set(); }

  sys::Event& request() { return request_; }

 private:
  class Signals final : public sys::Waitable {
   public:
    Signals();
    int descriptor() const override { return arrived_.descriptor(); }
    bool Take() override;
    void LetNextOneKill() const;

   private:
    sigset_t numbers_;
    sys::Socket arrived_;
  };

  Signals signals_;
  sys::Event request_{true};
  sys::Event is_over_{true};
  const sys::Thread thread_;
};

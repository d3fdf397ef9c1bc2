// The processor time that a piece of work takes, on all threads that work for it. A busy machine makes it no longer.
//
//   const auto effort = std::make_shared<sys::Effort>();
//   const sys::Effort::Part part(effort);  // from here on this thread works for it
//   effort->Allow(std::chrono::seconds(1));
//   Do(work);
//
// What such a thread queues (threads.h) is part of the same effort. Whoever else works for several in turn takes
// Effort::Current() along with the work.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/text/types.h"

namespace sys {

class PLATFORM_API Effort {
 public:
  using Time = std::chrono::nanoseconds;

  // That of this thread; null when it works for nobody.
  static std::shared_ptr<Effort> Current();
  // For a handler of signals: who it is, and nothing more. Threads that work for somebody can be given a stack for such
  // handlers, since one may have used up its own.
  static const Effort* CurrentAddress();
  static void GiveSignalStacks();

  // On a machine like those on which the suite is measured; a slower one has more, in proportion. Without this any
  // amount is allowed.
  void Allow(Time time);
  // How much of what is allowed was taken, threads included that are at work: 1 is all of it.
  double Share();

  // A thread's work for an effort, from its making to its end. With a null one what it does meanwhile counts for
  // nobody, such as reading settings that all will use.
  class PLATFORM_API Part {
   public:
    explicit Part(std::shared_ptr<Effort> effort);
    ~Part();
    Part(const Part&) = delete;
    Part& operator=(const Part&) = delete;

   private:
    friend Effort;
    void Hand(Effort* from, Effort* to) const;

    const std::shared_ptr<Effort> effort_;
    Part* const outer_;
  };

 private:
  struct AtWork {
    clockid_t clock;  // of the thread
    Time start;
  };
  void Begin();  // these are for the thread's own
  void End();

  std::mutex lock_;  // guards what follows
  std::vector<AtWork> threads_;
  Time taken_{0};  // by those that are done
  Time allowed_ = Time::max();
};

}  // namespace sys

// Keeps the tokens that the module judges by up to date. A work item on a thread of its own makes the weights file of
// what the trainers have saved, and loads it; the scanning thread switches to the new set between two messages.
#pragma once

#include <atomic>
#include <condition_variable>

#include "modules/bayesmod/file_look.h"
#include "modules/framework/module_context.h"
#include "outside/spamcore/spamcore.h"
#include "platform/system/threads.h"

namespace bayesmod {

struct Settings {
  bool is_on = false;
  bool makes_weights = false;
  DWORD merge_interval = 0;  // milliseconds
  std::u16string weights_file;
  std::u16string ham_file;
  std::u16string spam_file;
};

// All operations but the last are for the scanning thread.
class CSpamFilterSet {
 public:
  explicit CSpamFilterSet(const framework::CModuleContext& context) : context_(context) {}
  ~CSpamFilterSet() { ends_ = true; }

  // Runs the work item now, and from then on whenever a file has changed after an interval. Waits for nothing.
  void Configure(const Settings& settings);
  // Waits for the first load since the module was switched on, ten seconds at most, and for no later one.
  void SwitchIfPending();
  const Spamcore::CSpamFilter& working() const { return *working_; }
  std::shared_ptr<const Spamcore::CSpamFilter> ShareWorking();

 private:
  using Set = std::shared_ptr<Spamcore::CSpamFilter>;
  using Looks = std::array<FileLook, 3>;
  // Whether a step has to be tried again although no file changes.
  enum class Outcome { kSettled, kTryAgain };

  struct BadFile {
    std::u16string path;
    FileLook look;
  };

  void Restart(const Settings& settings, DWORD switching);
  void Tick();
  void Work();
  Looks LookAtFiles() const;
  Outcome MakeWeights();
  Outcome SlaveSwitch();
  bool MayLoad(sys::NamedMutex& loading);
  HRESULT LoadWeights(Spamcore::CSpamFilter* set) const;
  bool SetPending(Set set);

  const framework::CModuleContext& context_;
  std::atomic<bool> ends_ = false;

  // The scanning thread's own; it holds the lock below to change them.
  Set working_ = std::make_shared<Spamcore::CSpamFilter>();
  bool is_on_ = false;

  std::mutex pending_lock_;
  std::condition_variable first_load_ended_;
  Set pending_;
  DWORD switching_ = 0;  // counts how often the module was switched on or off
  bool awaits_first_load_ = false;

  // The work item's own.
  Settings settings_;
  DWORD settings_switching_ = 0;  // `switching_` as it was for these settings
  DWORD timer_ = 0;
  std::optional<Looks> settled_;    // the files as they were when nothing was left to do
  std::optional<FileLook> loaded_;  // the weights file that the newest set came from
  std::optional<BadFile> bad_file_;

  sys::TimerQueue timers_;  // the last: its end waits for the work item
};

}  // namespace bayesmod

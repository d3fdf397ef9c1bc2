// The pickup folder's reader: each file becomes a mail of the queue.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "platform/smtp/events.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/system/threads.h"

namespace smtp {

class PickupReader {
 public:
  // Whether the receiver may hear that his mail was not delivered; `name` is that of the report.
  using MayReport = std::function<bool(const std::string& receiver, const std::string& name)>;

  // Looks into the folder every second. Throws a std::runtime_error when there can be none.
  PickupReader(const std::string& queue_folder, Accept accept, MayReport may_report, Journal journal);
  ~PickupReader();

 private:
  void Look();
  void Take(const std::string& name);
  void Reject(const std::string& name, const std::string& reason);

  const std::string queue_folder_;
  const Accept accept_;
  const MayReport may_report_;
  const Journal journal_;
  std::set<std::string> left_alone_;         // what is no file, or is done with and cannot be removed
  std::map<std::string, HRESULT> troubles_;  // of files that wait; each is told once
  std::atomic<bool> is_stopping_ = false;
  std::optional<sys::TimerQueue> timers_;
};

}  // namespace smtp

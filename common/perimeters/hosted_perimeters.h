// The servers through which a hosted mail service delivers. It publishes them in the SPF record of its domain, the
// setting PerimeterHost; a thread keeps this list up to date.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "common/ipaddress/ip_list.h"
#include "common/perimeters/spf_record.h"
#include "platform/system/threads.h"

// Where the lines about it go, and what ends those that end in no dots.
struct PerimeterLog {
  std::function<void(bool is_failure, const std::string& line)> write;
  std::string line_end;
};

// Every library that asks has one of these, shared by all its objects.
class COrvelSkywardPerimeters {
 public:
  explicit COrvelSkywardPerimeters(PerimeterLog log) : log_(std::move(log)) {}
  ~COrvelSkywardPerimeters() { Stop(); }

  // Neither waits for a name server, and each does nothing when it is done already. The list stays when the thread
  // stops and when it cannot be fetched.
  void Start();
  void Stop();

  bool Contains(std::string_view address);

 private:
  void RefreshWhenDue();
  void Refresh();
  void Store(const std::vector<AddressRange>& ranges);
  void Write(const std::string& line, bool is_failure = false) const;
  void WriteStep(const std::string& line) const;  // of a refresh

  const PerimeterLog log_;

  std::mutex run_lock_;  // for starting and stopping
  sys::Event stopping_{true};
  std::optional<sys::TimerQueue> refreshing_;  // its thread is the one that refreshes
  DWORD last_refresh_ = 0;

  std::mutex list_lock_;
  IPList list_;
};

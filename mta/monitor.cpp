#include "mta/monitor.h"

#include "outside/scanmon/scanmon.h"
#include "platform/system/clock.h"
#include "platform/system/threads.h"
#include "platform/text/convert.h"

namespace {

constexpr DWORD kCountPeriod = 1000;          // milliseconds: a dashboard needs it no more often
constexpr size_t kMostWaitingLines = 10'000;  // beyond them lines are lost
constexpr std::chrono::milliseconds kPause{10};

}  // namespace

LONG Monitor::Open(const std::string& folder) {
  const LONG result = MonitorOpen(text::FromUtf8(folder).c_str());
  is_on_ = result == 0;
  return result;
}

void Monitor::Close() {
  std::unique_lock hold(lines_lock_);
  if (!is_on_.exchange(false)) return;
  changed_.notify_all();
  changed_.wait(hold, [this] { return !is_writing_; });
  SendCount();
  MonitorClose();
}

void Monitor::Write(std::u16string line) {
  const std::lock_guard hold(lines_lock_);
  if (lines_.size() == kMostWaitingLines) return;
  lines_.push_back(std::move(line));
  if (!std::exchange(is_writing_, true)) sys::QueueWork([this] { WriteLines(); });
}

// Collects lines for a moment, so that nobody has to wake this thread for each of them. Ends when none came.
void Monitor::WriteLines() {
  std::vector<std::u16string> lines;
  std::unique_lock hold(lines_lock_);
  do {
    changed_.wait_for(hold, kPause, [this] { return !is_on_; });
    lines = std::exchange(lines_, {});
    hold.unlock();
    for (const std::u16string& line : lines) MonitorWrite(line.c_str(), kMonitorFields);
    hold.lock();
  } while (!lines.empty());
  is_writing_ = false;
  changed_.notify_all();
}

void Monitor::CountMessage() {
  ++messages_;
  const DWORD now = sys::TickCount();
  if (now - sent_at_ < kCountPeriod) return;
  sent_at_ = now;
  SendCount();
}

void Monitor::SendCount() {
  const MonitorCounter counter{0, messages_};
  MonitorCount(&counter);
}

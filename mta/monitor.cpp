#include "mta/monitor.h"

#include "outside/scanmon/scanmon.h"
#include "platform/system/threads.h"
#include "platform/text/convert.h"

namespace {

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
  MonitorClose();
}

void Monitor::Write(std::u16string line) {
  const std::lock_guard hold(lines_lock_);
  if (lines_.size() == kMostWaitingLines) return;
  lines_.push_back(std::move(line));
  Announce();
}

void Monitor::CountMessage() {
  const std::lock_guard hold(lines_lock_);
  ++messages_;
  if (is_on_) Announce();
}

// Needs the lock. Without a thread now, the next message tries again.
void Monitor::Announce() {
  has_news_ = true;
  if (!is_writing_) is_writing_ = sys::QueueWork([this] { WriteNews(); });
}

// Collects for a moment, so that nobody has to wake this thread for each message. Ends when nothing more came.
void Monitor::WriteNews() {
  std::unique_lock hold(lines_lock_);
  while (true) {
    changed_.wait_for(hold, kPause, [this] { return !is_on_; });
    if (!std::exchange(has_news_, false)) break;
    const std::vector<std::u16string> lines = std::exchange(lines_, {});
    std::vector<const char16_t*> texts;
    for (const std::u16string& line : lines) texts.push_back(line.c_str());
    const MonitorCounter counter{0, messages_};
    hold.unlock();
    if (!texts.empty()) MonitorWriteLines(texts.data(), texts.size(), kMonitorFields);
    MonitorCount(&counter);
    hold.lock();
  }
  is_writing_ = false;
  changed_.notify_all();
}

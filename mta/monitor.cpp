#include "mta/monitor.h"

#include "outside/scanmon/scanmon.h"
#include "platform/system/clock.h"
#include "platform/text/convert.h"

namespace {

constexpr DWORD kCountPeriod = 1000;  // milliseconds: a dashboard needs it no more often

}  // namespace

LONG Monitor::Open(const std::string& folder) {
  const LONG result = MonitorOpen(text::FromUtf8(folder).c_str());
  is_on_ = result == 0;
  return result;
}

void Monitor::Close() {
  if (!is_on_.exchange(false)) return;
  SendCount();
  MonitorClose();
}

void Monitor::Write(const std::u16string& line) {
  MonitorWrite(line.c_str(), kMonitorFields);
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

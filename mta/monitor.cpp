#include "mta/monitor.h"

#include "outside/scanmon/scanmon.h"
#include "platform/text/convert.h"

LONG Monitor::Open(const std::string& folder) {
  const LONG result = MonitorOpen(text::FromUtf8(folder).c_str());
  is_on_ = result == 0;
  return result;
}

void Monitor::Close() {
  if (is_on_.exchange(false)) MonitorClose();
}

void Monitor::Write(const std::u16string& line) {
  MonitorWrite(line.c_str(), kMonitorFields);
}

void Monitor::CountMessage() {
  const MonitorCounter counter{0, ++messages_};
  MonitorCount(&counter);
}

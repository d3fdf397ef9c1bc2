// The monitor: lines about each mail and a count of them, for a dashboard to read. They lie in a folder, the lines in
// monitor.log (an older part in monitor.bak), the count in processed.txt. Any number of processes write there.
#pragma once

#include "platform/text/types.h"

struct MonitorCounter {
  DWORD reserved;
  DWORD messages;  // that this process has processed since its start
};

enum MonitorLine : DWORD {
  kMonitorText = 1,    // for people to read
  kMonitorFields = 2,  // separated by tabs
};

extern "C" {

// 0 for success, else the number of a system error. The folder is made when only it is missing.
PLATFORM_API LONG MonitorOpen(const char16_t* folder);
PLATFORM_API LONG MonitorWrite(const char16_t* line, DWORD kind);
// Several at once, for hardly more than the price of one.
PLATFORM_API LONG MonitorWriteLines(const char16_t* const* lines, size_t count, DWORD kind);
PLATFORM_API LONG MonitorClose();

// Nothing happens while the monitor is closed; the next update makes up for it.
PLATFORM_API void MonitorCount(const MonitorCounter* counter);
}

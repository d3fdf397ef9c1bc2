/*
 * Opens and closes the log of a host object, framing what is written between with a rule and a
 * line at the start and at the end.
 */
#include "scanhost/host_log.h"

#include "platform/system/installation.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"

namespace {

constexpr DWORD kLevel = 3;
constexpr DWORD kSizeLimit = 0x640000;
constexpr char16_t kRule[] = u"=============================================================================";
// std::size counts the terminating null too, hence the 1 taken off.
static_assert(std::size(kRule) - 1 == 77);

}  // namespace

bool HostLog::Open(std::u16string_view source, std::u16string_view file) {
  if (!LogInitW(&context_, u"%Product Directory; %Source; %CSV Log Name; %Log Level; %CSV Limit; %Locking",
                text::FromUtf8(sys::InstallationFolder()), source, file, kLevel, kSizeLimit, 1)) {
    sys::Trace("SafeSentrelLog: failed to init debug logging\n");
    return false;
  }
  source_ = source;
  Write(kLogInfo, kRule);
  Write(kLogInfo, u"%s - Logging started", source_);
  return true;
}

HostLog::~HostLog() {
  // Without a successful Open there is nothing to end. Otherwise the last lines must be written
  // before LogClose, as Write needs the context.
  if (!context_) return;
  Write(kLogInfo, u"%s - Logging stopped", source_);
  Write(kLogInfo, kRule);
  LogClose(context_);
}

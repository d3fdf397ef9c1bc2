#include "command/scan_mark.h"

#include "command/installation_check.h"
#include "command/product.h"
#include "platform/com/local_server.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/format.h"
#include "scanhost/scanhost.h"
#include "sinks/sinks.h"

namespace {

constexpr DWORD kNoScan = DWORD(S_FALSE);

// The sinks leave the others alone.
DWORD FlagsThatCount(EngineId source) {
  switch (source) {
    case kSourceEndOfData:
      return kScanReject | kScanDelay;
    case kSourceSubmission:
      return kScanDelete | kScanModified | kScanHasSpamLevel;
    case kSourceOutbound:
      return kScanModified | kScanNoNdr;
  }
  return 0;
}

DWORD FirstId(IMailMsgProperties* mail) {
  com::Ptr<IMailMsgPropertyManagement> ranges;
  mail->QueryInterface(IMailMsgPropertyManagement::kId, ranges.OutVoid());
  DWORD id = 0;
  return ranges && SUCCEEDED(ranges->AllocPropIDRange(ScanResultRange, 2, &id)) ? id : 0;
}

}  // namespace

void ForgetScan(IMailMsgProperties* mail) {
  const DWORD id = FirstId(mail);
  if (id) mail->PutDWORD(id, kNoScan);
}

std::optional<ScanMark> ReadScanMark(IMailMsgProperties* mail, EngineId source) {
  const DWORD id = FirstId(mail);
  DWORD result = kNoScan, flags = 0;
  if (id == 0 || FAILED(mail->GetDWORD(id, &result)) || result == kNoScan) return std::nullopt;
  mail->GetDWORD(id + 1, &flags);
  return ScanMark{HRESULT(result), flags & FlagsThatCount(source)};
}

std::string WhyNotScanned(EngineId source, HRESULT result) {
  if (!HasFilters(source)) return "no filter is configured for it";
  const std::string program = sys::JoinPath(sys::InstallationFolder(), "scanhost");
  const std::string unusable = FindUnusableFile();
  if (!unusable.empty()) return unusable;
  if (!sys::FileExists(program)) return "the program " + program + " is missing";
  switch (result) {
    case RPC_S_SERVER_UNAVAILABLE:
      return "the program " + program + " does not start";
    case RPC_S_CALL_FAILED:
    case RPC_S_CALL_FAILED_DNE:
      return "the scan host ended while it was at work";
    default:
      return text::Format("the engine reports \"%S\"; more stands in the log files in %s",
                          sys::ErrorText(DWORD(result)), sys::LogFolder());
  }
}

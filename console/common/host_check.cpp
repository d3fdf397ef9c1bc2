/*
 * Runs a DNS check on a worker thread, then tells the person and the log how it went. RunHostCheck
 * keeps the request on its stack; Run starts HostCheckThread with a reference to it, waits, and
 * cancels the check when the time is up; Tell chooses the message. The worker writes its results
 * into the request and the calling thread reads them only after Join, so they need no lock.
 */
#include "console/common/host_check.h"

#include "console/common/settings.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/system/threads.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

enum Message { kTimedOut = 543, kPassed = 544, kFailed = 545, kNoSettings = 20507, kAskedOwn = 22603, kAskedSystem };

constexpr DWORD kPatience = 15000;

// The words of a page in the log.
struct Wording {
  const char16_t *handler, *preparing, *creating;
  const char16_t* outcomes[5];  // in the order of HostCheckOutcome
};
constexpr Wording BlockListWording(const char16_t* handler) {
  return {handler,
          u"preparing struct",
          u"creating thread",
          {u"dnstestsuccess", u"dnstestfailed", u"dnstestfailed (thread timed out)", u"dnstesttimeout",
           u"unable to create thread"}};
}
// In the order of hostcheck::Kind.
constexpr Wording kWordings[] = {
    BlockListWording(u"CPageOpenRelay::OnTestDns()"),
    {u"CPageSPFGeneral::OnBtTest()",
     u"preparing struct",
     u"creating thread",
     {u"dnstestsuccess", u"dnstestfailure", u"dnstestfailure (thread timed out)", u"dnstesttimeout",
      u"unable to create thread"}},
    {u"CPageAntiSpam3::OnBtDNSTest()",
     u"preparing dns params structure",
     u"creating dns checker thread",
     {u"thread returned, test success", u"thread returned, test failed",
      u"thread returned, test failed (thread timed out)", u"thread timed out", u"unable to create thread"}},
    BlockListWording(u"CPageSURBL::OnTestDns()"),
};

void LogStep(hostcheck::Kind kind, const char16_t* step, bool level = kInfo) {
  g_consoleSettings.Log(level, u"%s - %s", kWordings[kind].handler, step);
}

struct HostCheckRequest {
  hostcheck::Kind kind;
  sys::Event cancel{true};
  // This outcome and the findings below describe a check that never got to run. They stand as the
  // answer wherever HostCheckThread returns early, unless it has put a better reason in their
  // place.
  HostCheckOutcome outcome = HostCheckOutcome::kNoSettings;
  std::u16string findings = ui::Text(kNoSettings);
  std::optional<std::u16string> server = {};  // once it is known; empty for those of the system
};

void HostCheckThread(HostCheckRequest& request) {
  com::Ptr<_Connection> connection;
  try {
    connection = ado::OpenConfiguration();
  } catch (const _com_error& error) {
    request.findings = com::ReasonOf(error);
    return;
  }
  const int handle = HOSTCHKInit(connection.get());
  // No handle was given, so there is none to release, and the default outcome and findings stay.
  if (handle < 0) return;
  // Noted before the check starts, so that Tell can name the server even if the check then times
  // out.
  request.server = HOSTCHKServer(handle);
  const int result = HOSTCHKCheck(request.kind, handle, &request.cancel, &request.findings);
  HOSTCHKUninit(handle);
  request.outcome = result == hostcheck::kPassed ? HostCheckOutcome::kPassed : HostCheckOutcome::kFailed;
}

HostCheckOutcome Run(HostCheckRequest& request) {
  std::optional<sys::Thread> worker;
  LogStep(request.kind, kWordings[request.kind].creating);
  try {
    worker.emplace([&] { HostCheckThread(request); });
  } catch (const std::system_error& error) {
    // No worker exists on this path, so there is nothing to wait for or join, and the findings may
    // be written from here.
    request.findings = text::FromUtf8(error.what());
    return HostCheckOutcome::kNoThread;
  }
  LogStep(request.kind, u"thread created...waiting");
  if (ui::Loop::Wait(*worker, kPatience)) {
    worker->Join();
    return request.outcome;
  }
  request.cancel.Set();
  // This wait has no limit: the worker still uses `request`, which lives in the caller's frame,
  // and would be left with a dangling reference if this function returned first. How soon it ends
  // depends on how soon the check heeds the event.
  ui::Loop::Wait(*worker);
  worker->Join();
  // Whatever the worker has stored meanwhile is passed over: a check that passes after 16 seconds
  // still counts as timed out.
  return HostCheckOutcome::kTimedOut;
}

void Tell(HostCheckOutcome outcome, const HostCheckRequest& request) {
  const std::u16string asked =
      request.server ? ui::Text(request.server->empty() ? kAskedSystem : kAskedOwn, *request.server) : u"";
  switch (outcome) {
    case HostCheckOutcome::kPassed:
      return ui::Inform(kPassed, asked);
    case HostCheckOutcome::kTimedOut:
      return ui::Warn(kTimedOut, asked);
    // A failed check, missing settings and a thread that could not start share this message; the
    // findings tell them apart.
    default:
      return ui::Warn(kFailed, asked, request.findings);
  }
}

}  // namespace

HostCheckOutcome RunHostCheck(hostcheck::Kind kind, ui::Control& button) {
  const Wording& wording = kWordings[kind];
  g_consoleSettings.Log(kInfo, u"%s >>", wording.handler);
  // Off until Run is back, so that the button cannot start a second check during the first.
  button.Enable(false);
  LogStep(kind, wording.preparing);
  HostCheckRequest request = {.kind = kind};
  const HostCheckOutcome outcome = Run(request);
  button.Enable();
  button.Focus();
  Tell(outcome, request);
  LogStep(kind, wording.outcomes[size_t(outcome)], outcome == HostCheckOutcome::kPassed ? kInfo : kError);
  g_consoleSettings.Log(kInfo, u"%s <<", wording.handler);
  return outcome;
}

}  // namespace console

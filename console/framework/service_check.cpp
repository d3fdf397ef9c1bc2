#include "console/framework/service_check.h"

#include "console/common/services.h"
#include "console/framework/page_conditions.h"
#include "platform/smtp/mailbox.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr int kMailServerStopped = 521, kNamesRefused = 20291;
constexpr DWORD kLookMilliseconds = 1000;
constexpr text::FileTime kDay = 24 * 3600 * 10'000'000ULL;
constexpr int kLooksOfARestart = 5;  // which is nothing to tell of

struct ServiceCheck {
  const char16_t* service;
  // What the log calls it: before the two queries, and in the two findings.
  const char16_t *asking_type, *asking_state, *disabled, *stopped;
  int disabled_notice, stopped_notice;
  int missing_notice = 0;
};

// clang-format off
constexpr ServiceCheck kAttendant = {kAttendantService,
    u"Orvel Managed Attendant service", u"Orvel Managed Attendant service",
    u"Orvel Managed Attendant Service", u"Orvel Managed Attendant service", 609, 610};
constexpr ServiceCheck kTasks = {kTaskService,
    u"Orvel Legacy Attendant service", kTaskService, kTaskService, kTaskService, 611, 612};
constexpr ServiceCheck kScanHost = {kScanService,
    u"Orvel Quillon Scan Engine service", u"Orvel Quillon Scan Engine Service",
    u"Orvel Quillon Scan Engine service", u"Orvel Quillon Scan Engine service", 613, 614};
constexpr ServiceCheck kMailServer = {kMailService,
    u"SMTPSVC service", u"SMTPSVC service", u"SMTPSVC service", u"SMTPSVC service", 520, kMailServerStopped, 523};
// clang-format on

void Check(const ServiceCheck& check, std::vector<int>* notices) {
  const auto find = [notices](const char16_t* name, const char16_t* finding, int notice) {
    g_consoleSettings.Log(kInfo, u"%s %s - informing user", name, finding);
    notices->push_back(notice);
  };
  g_consoleSettings.Log(kInfo, u"Checking %s startup type (enabled/disabled)...", check.asking_type);
  if (GetServiceStartupType(check.service) == SERVICE_DISABLED)
    find(check.disabled, u"is disabled", check.disabled_notice);
  g_consoleSettings.Log(kInfo, u"Checking %s status (started/stopped)...", check.asking_state);
  const int state = GetServiceStatus(check.service);
  if (state == SERVICE_STOPPED) find(check.stopped, u"is stopped", check.stopped_notice);
  if (state == kUnknownServiceState && check.missing_notice)
    find(check.stopped, u"cannot be found (not installed?)", check.missing_notice);
}

}  // namespace

std::vector<int> FindingsOn(const char16_t* service, int disabled, int stopped) {
  const std::u16string name = text::Format(u"%s service", service);
  std::vector<int> findings;
  Check({service, name.c_str(), name.c_str(), name.c_str(), name.c_str(), disabled, stopped}, &findings);
  return findings;
}

ServiceNotices::ServiceNotices() {
  const ServiceCheck checks[] = {kAttendant, kTasks, RunsInTransport() ? kScanHost : kMailServer};
  std::vector<int> notices;
  for (const ServiceCheck& check : checks) Check(check, &notices);
  if (std::ranges::count(notices, kMailServerStopped)) notices = {kMailServerStopped};
  for (const int notice : notices) ui::host().ShowNotice(ui::MakeBox(notice, ui::Icon::kWarning));
  for (const ServiceCheck& check : checks) {
    const bool is_shown = std::ranges::count(notices, check.stopped_notice);
    if (is_shown || check.stopped_notice == kMailServerStopped) Watch(check.stopped_notice, check.service, is_shown);
  }
  WatchRefusals();
}

// Strangers' mail for new names is put off, as long as nobody says which names exist.
void ServiceNotices::WatchRefusals() {
  const auto look = [alive = std::weak_ptr(alive_), is_shown = std::make_shared<bool>(false)] {
    const std::optional<text::FileTime> refused = sys::LastWriteTime(smtp::RefusedMailboxesFile());
    const bool is_recent = refused && sys::Now() < *refused + kDay;
    if (is_recent == std::exchange(*is_shown, is_recent)) return;
    ui::Loop::Post([=] {
      if (alive.expired()) return;
      ui::host().ShowNotice(is_recent ? ui::MakeBox(kNamesRefused, ui::Icon::kWarning) : ui::Box{.id = kNamesRefused});
    });
  };
  timers_.Add(look, kLookMilliseconds, kLookMilliseconds);
}

void ServiceNotices::Watch(int notice, const char16_t* service, bool is_shown) {
  struct Sight {
    bool is_shown, has_run = false;
    int looks_in_vain = 0;
  };
  const auto look = [=, alive = std::weak_ptr(alive_), seen = std::make_shared<Sight>(is_shown)] {
    sys::ServiceStatus status;
    const bool runs = !sys::QueryServiceStatus(service, &status) && status.state == SERVICE_RUNNING;
    seen->has_run |= runs;
    seen->looks_in_vain = runs ? 0 : seen->looks_in_vain + 1;
    const bool is_gone = seen->has_run && seen->looks_in_vain >= kLooksOfARestart;
    if (seen->is_shown ? !runs : !is_gone) return;
    seen->is_shown = !runs;
    ui::Loop::Post([=] {
      if (alive.expired()) return;
      ui::host().ShowNotice(runs ? ui::Box{.id = notice} : ui::MakeBox(notice, ui::Icon::kWarning));
    });
  };
  timers_.Add(look, kLookMilliseconds, kLookMilliseconds);
}

}  // namespace console

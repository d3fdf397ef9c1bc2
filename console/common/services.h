// The services that nodes and pages ask about, and the restart of the mail server.
#pragma once

#include "outside/svcctl/svcctl.h"
#include "outside/taskhost/task.h"
#include "platform/system/service.h"

namespace console {

// Beside svcctl's kMailService. A new installation does not have the last three, which is no finding.
constexpr const char16_t* kAttendantService = u"quillon-attendant";
constexpr const char16_t* kTaskService = taskhost::kService;
constexpr const char16_t* kScanService = u"scanhost";
constexpr const char16_t* kQueuingService = u"MSMQ";
constexpr const char16_t* kListService = u"listsvc";

constexpr int kUnknownServiceState = -1;

int GetServiceStatus(std::u16string_view name);       // SERVICE_STOPPED and its like, or kUnknownServiceState
int GetServiceStartupType(std::u16string_view name);  // SERVICE_DISABLED and its like, or 0

// For a change that counts from the mail server's next start. While that runs, the question is asked, and after a yes
// it is restarted; the person is told how it went.
void OfferRestart(int question);

}  // namespace console

/*
 * Answers what state a service is in and how it starts, logging each query, and restarts the mail
 * server if the person agrees. Both queries go through Ask, which takes the system call and its
 * log texts as arguments and turns any error into an empty optional; the callers turn that into a
 * number of their own. OfferRestart looks at the state first, then asks, restarts and tells how it
 * went.
 */
#include "console/common/services.h"

#include "console/common/settings.h"
#include "platform/system/error.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr int kCountsFromStart = 20200, kRestarted = 20201, kRestartFailed = 20202;

// The log of one query: the name of the function, and its lines for the attempt, the success and the failure.
struct QueryTexts {
  const char16_t *function, *asking, *answered, *failed;
};
constexpr QueryTexts kStatusTexts = {u"GetServiceStatus", u"Querying Service status...",
                                     u"Service status retrieved successfully", u"Failed to retrieve Service status!"};
constexpr QueryTexts kStartupTexts = {u"GetServiceStartupType", u"Querying Service startup type...",
                                      u"Service startup type retrieved successfully",
                                      u"Unable to retrieve Service startup type!"};

template <class Answer>
std::optional<Answer> Ask(std::u16string_view name, DWORD (*query)(std::u16string_view, Answer*),
                          const QueryTexts& texts) {
  g_consoleSettings.Log(kInfo, u"%s(%s) >>", texts.function, name);
  g_consoleSettings.Log(kInfo, texts.asking);
  Answer answer;
  const DWORD error = query(name, &answer);
  // A service that does not exist gets its own line, though still as information, since an
  // installation may well lack some of them.
  const char16_t* const failed = error == ERROR_SERVICE_DOES_NOT_EXIST ? u"Failed to open Service info!" : texts.failed;
  g_consoleSettings.Log(kInfo, error ? failed : texts.answered);
  g_consoleSettings.Log(kInfo, u"%s(%s) <<", texts.function, name);
  return error ? std::nullopt : std::optional(answer);
}

}  // namespace

int GetServiceStatus(std::u16string_view name) {
  const std::optional<sys::ServiceStatus> status = Ask(name, sys::QueryServiceStatus, kStatusTexts);
  return status ? int(status->state) : kUnknownServiceState;
}

int GetServiceStartupType(std::u16string_view name) {
  const std::optional<sys::ServiceConfig> config = Ask(name, sys::QueryServiceConfig, kStartupTexts);
  return config ? int(config->start_type) : 0;
}

void OfferRestart(int question) {
  // Only a stopped server skips the question; an unknown state goes on to it.
  if (GetServiceStatus(kMailService) == SERVICE_STOPPED) return ui::Inform(kCountsFromStart);
  if (!ui::Ask(question)) return;
  DWORD error = ERROR_SUCCESS;
  ui::Loop::Await([&error] { error = SVCDoRestart(kMailServiceHost); });
  if (error == ERROR_SUCCESS) return ui::Inform(kRestarted);
  // The server may have stopped since the first look, so this ends with the same message as the
  // check at the top.
  if (error == ERROR_SERVICE_NOT_ACTIVE) return ui::Inform(kCountsFromStart);
  g_consoleSettings.Log(kError, u"Failed to restart the mail server (%lu)", error);
  ui::ShowError(kRestartFailed, sys::ErrorText(error));
}

}  // namespace console

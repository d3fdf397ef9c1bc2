/*
 * Writes and removes what the registry and the service manager hold about the scan host.
 * RegisterScanHost first clears an earlier registration, then writes the application, the service
 * if one is wanted, the permissions and at last the classes. UnregisterScanHost takes these away
 * again. Service and permission steps work on one open key, the application's, and a registry
 * error ends the registration at that step.
 */
#include "scanhost/registration.h"

#include <cstdio>

#include "platform/system/installation.h"
#include "platform/system/registry.h"
#include "platform/system/service.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "scanhost/scanhost.h"
#include "scanhost/security_descriptor.h"

namespace {

constexpr char16_t kProgramKey[] = u"scanhost.EXE";
constexpr char16_t kDisplayName[] = u"Orvel Quillon Scan Engine";
constexpr char16_t kTypeLibrary[] = u"{3D786968-E240-44BB-997F-C82E06958B09}";

// Registering and unregistering share this list, so a class added here is also removed again.
std::vector<com::ClassEntry> Classes() {
  return {
      {CLSID_ScanEngine, u"ScanEngine Class", u"scanhost.ScanEngine.1", u"scanhost.ScanEngine", nullptr, kTypeLibrary},
      {CLSID_ListRouteWrapper, u"ListRouteWrapper Class", u"scanhost.ListRouteWrapper.1", u"scanhost.ListRouteWrapper",
       nullptr, kTypeLibrary}};
}

void Debug(const std::string& text) {
  sys::Trace("scanhost: " + text);
}

// A string_view need not end in a null character, so the length is passed along, as the int that
// printf expects.
void TellPeople(std::string_view text) {
  std::fprintf(stderr, "scanhost: %.*s\n", int(text.size()), text.data());
}

// Any failure of the query counts as not installed.
bool IsInstalled() {
  sys::ServiceConfig config;
  return sys::QueryServiceConfig(kScanHostService, &config) == ERROR_SUCCESS;
}

void Install() {
  if (IsInstalled()) return;
  // The path stands in quotes because the service's command line would otherwise split at a space
  // in a folder's name.
  const DWORD error = sys::CreateService(kScanHostService, {.display_name = kDisplayName,
                                                            .program = '"' + sys::ProgramPath() + '"',
                                                            .start_type = SERVICE_AUTO_START,
                                                            .description = kDisplayName});
  if (error != ERROR_SUCCESS) TellPeople("Couldn't create service");
}

void Uninstall() {
  if (!IsInstalled()) return;
  // The result doesn't matter, since a service that isn't running can't be stopped. A service that
  // runs is asked to end first because its deletion takes effect only after that.
  sys::ControlService(kScanHostService, SERVICE_CONTROL_STOP);
  if (sys::DeleteService(kScanHostService) != ERROR_SUCCESS) TellPeople("Service could not be deleted");
}

// These return an error number.
DWORD SetServiceValues(const sys::RegKey& key) {
  // The value that ties the application to the service: with it, activation starts the service
  // instead of the program.
  DWORD error = key.SetText(kLocalService, kScanHostService);
  if (error != ERROR_SUCCESS) {
    Debug(text::Format("failed to set LocalService value[%ld]", error));
    return error;
  }
  error = key.SetText(u"ServiceParameters", u"-Service");
  if (error != ERROR_SUCCESS) Debug(text::Format("failed to set ServiceParameters value[%ld]", error));
  return error;
}

DWORD SetPermissions(const sys::RegKey& key) {
  const struct {
    const char16_t* value;
    const char* done;
    const char* failed;
    std::vector<Grant> grants;
  } permissions[] = {
      {u"LaunchPermission",
       "LaunchPermission set",
       "Failed to set LaunchPermissions registry value[%ld]",
       {{kAllClassRights, kLocalSystem},
        {kExecute | kExecuteLocally | kActivateLocally, kNetworkService},
        {kAllClassRights, kAdministrators},
        {kAllClassRights, kInteractiveUsers}}},
      {u"AccessPermission",
       "AccessPermission set",
       "Failed to set AccessPermissions registry value[%ld]",
       {{kExecute | kExecuteLocally, kLocalSystem},
        {kExecute | kExecuteLocally, kNetworkService},
        {kExecute | kExecuteLocally | kExecuteRemotely, kAdministrators},
        {kExecute | kExecuteLocally | kExecuteRemotely, kInteractiveUsers}}},
  };
  // Stops at the first failure, so AccessPermission is not written when LaunchPermission couldn't
  // be.
  for (const auto& permission : permissions) {
    const std::string descriptor = SecurityDescriptor(permission.grants);
    const DWORD error = key.Set(permission.value, REG_BINARY, descriptor.data(), DWORD(descriptor.size()));
    Debug(error == ERROR_SUCCESS ? permission.done : text::Format(permission.failed, error));
    if (error != ERROR_SUCCESS) return error;
  }
  return ERROR_SUCCESS;
}

}  // namespace

std::u16string ScanHostKeyPath() {
  // Gives "AppID\{E11E52AF-2FF5-47EB-B83A-9978196A5EFA}".
  return u"AppID\\" + sys::GuidText(kScanHostApplication);
}

HRESULT RegisterScanHost(bool as_service) {
  // Both removals come first so that a change from service to plain program leaves neither the
  // LocalService value nor the service behind.
  com::UnregisterApplication(kScanHostApplication, kProgramKey);
  Uninstall();
  com::RegisterApplication(kScanHostApplication, u"scanhost", kProgramKey);
  sys::RegKey key;
  DWORD error = key.Create(sys::RegRoot::kClassesRoot, ScanHostKeyPath());
  if (error != ERROR_SUCCESS) {
    Debug(text::Format("failed to open/create reg key HKCR\\AppID\\%S lRes[%ld]", sys::GuidText(kScanHostApplication),
                       error));
    return HRESULT(error);
  }
  if (as_service) {
    error = SetServiceValues(key);
    if (error != ERROR_SUCCESS) return HRESULT(error);
    // Comes after the values in the registry, so that a service isn't created when they couldn't
    // be written.
    Install();
  }
  error = SetPermissions(key);
  if (error != ERROR_SUCCESS) return HRESULT_FROM_WIN32(error);
  return com::RegisterLocalClasses(Classes(), text::FromUtf8(sys::ProgramPath()), kScanHostApplication);
}

void UnregisterScanHost() {
  com::UnregisterApplication(kScanHostApplication, kProgramKey);
  Uninstall();
  com::UnregisterClasses(Classes());
}

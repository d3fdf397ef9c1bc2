// What the installation's registry says about the scan host.
#pragma once

#include "platform/com/activation.h"

constexpr GUID kScanHostApplication = sys::Guid("{E11E52AF-2FF5-47EB-B83A-9978196A5EFA}");
constexpr char16_t kScanHostService[] = u"scanhost";

// With `as_service` the program runs as a service from then on, else as long as it has clients.
HRESULT RegisterScanHost(bool as_service);
void UnregisterScanHost();

// Below HKEY_CLASSES_ROOT. It has this value when the program is a service.
std::u16string ScanHostKeyPath();
constexpr char16_t kLocalService[] = u"LocalService";

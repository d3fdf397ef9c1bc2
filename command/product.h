// Where the installation's settings stand in the registry.
#pragma once

#include <string>

#include "mta/mta.h"

// The service as which ./quillon serve reports.
constexpr char16_t kMailService[] = u"SMTPSVC";

// Below HKEY_LOCAL_MACHINE; empty when the installation names none.
std::u16string ProductKey();

// Whether the engine for this kind of mail has a module.
bool HasFilters(EngineId source);

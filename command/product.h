// Where the installation's settings stand in the registry.
#pragma once

#include <string>

#include "mta/mta.h"
#include "outside/svcctl/svcctl.h"

// Whether the engine for this kind of mail has a module.
bool HasFilters(EngineId source);

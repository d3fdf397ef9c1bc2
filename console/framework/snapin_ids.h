// The classes of the console library.
#pragma once

#include "platform/system/guid.h"

constexpr CLSID CLSID_Snapin = sys::Guid("{C34F8242-779C-4C20-B2E9-11826112B293}");  // also the type of the root node
constexpr CLSID CLSID_SnapinAbout = sys::Guid("{E3AA076A-CA0F-4821-92BC-4CDDD1A6299F}");

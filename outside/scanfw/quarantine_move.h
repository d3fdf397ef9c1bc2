// Moves the quarantine's store to another folder while mail comes and is released. However it ends, also by a kill,
// config.mdb names a store that has every mail. Failures are exceptions with a sentence for the administrator.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/text/types.h"

namespace scanfw {

// Refuses the folder that is in use, one with a store, one with too little room, and one that the suite cannot use.
void RequireFitForQuarantine(const std::string& folder);

// Mail waits during the three in the middle.
enum class MoveStep { kCopied, kEvenedOut, kNamed, kStored, kOldStoreDeleted };

struct MoveWatcher {
  std::function<void(ULONGLONG bytes, ULONGLONG total)> copying = [](ULONGLONG, ULONGLONG) {};
  std::function<void(MoveStep)> done = [](MoveStep) {};
};

// A file or folder of the old store that could not be deleted.
struct LeftOver {
  std::string path;
  DWORD error;
};

// After an exception the store is where it was.
std::vector<LeftOver> MoveQuarantine(const std::string& folder, const MoveWatcher& watcher = {});

}  // namespace scanfw

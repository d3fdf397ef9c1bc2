// Downloads that a person has asked for: a window shows how they go and can cancel them, and one message tells how they
// have ended. The library is `updui`.
#pragma once

#include <functional>

#include "update/phishupdate/block_list_update.h"

namespace updui {

// The result is this only when new data are in place.
constexpr LONG kUpdated = phishupdate::kApplied;

struct PhishingDownloadRequest {
  phishupdate::UpdateRequest files;
  UpdateConfig* config = nullptr;
  LONG result = 0;
};

// Brings the block list up to date, and triggers the refresh.
void DownloadBlockList(PhishingDownloadRequest& request);

// Fetches the archive that `config` names, if there is a newer one. `take` then gets the folder that it was unpacked
// to, shows the message in place of this library, and says whether the data are in place; if not, the archive will be
// fetched again.
LONG DownloadArchive(const UpdateConfig& config, const std::function<bool(const std::string& folder)>& take);

}  // namespace updui

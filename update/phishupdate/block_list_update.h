// Brings the anti-phishing block list to the revision that the update server announces: by the missing revisions, or by
// the full list when a hundred or more are missing. The task calls it, and whoever wants the update at once. The
// library is `block_list_update`.
#pragma once

#include <string>

#include "outside/updconfig/updconfig.h"
#include "platform/system/wait.h"
#include "update/updfetch/updfetch.h"

namespace phishupdate {

constexpr char kLogSource[] = "vozizozar2";
constexpr char kLogFile[] = "vozizozar2.txt";

struct UpdateRequest {
  std::u16string blocklist_path;
  std::u16string file_name;                // of the file with the revision's number; with ".zip" that of the full list
  std::u16string revision_prefix;          // with a number, the name of a revision's file
  std::u16string local_path;               // the folder for downloads
  std::u16string application_folder = {};  // empty for the installation's
  updfetch::ProgressCallback progress = nullptr;  // called on another thread than the caller's
  std::uintptr_t progress_data = 0;
};

enum Outcome : LONG {
  kDownloadFailed = 1,  // also after a stop, and when the server's revision is older than the list's
  kApplied = 2,         // the list is saved, and the refresh is triggered
  kUpdateFailed = 3,    // a list cannot be read or saved
  kNothingToDo = 4,
};

// `config` has the source, the remote path and the servers; its file name and local path are set here. Unless the
// outcome is kApplied the list's file is as it was, and the log tells the reason of a failure. It ends promptly when
// `stop` is signalled. `last_status` becomes the updfetch::DownloadStatus of the last download.
Outcome UpdateBlockList(UpdateConfig& config, const UpdateRequest& request, sys::Waitable& stop,
                        LONG* last_status = nullptr);

}  // namespace phishupdate

// Reads the block list's file beside the flow of mail, seconds after it has changed. No mail waits for that: it is
// checked against the list that was there before, or against none.
#pragma once

#include "common/blocklist/store.h"
#include "modules/framework/module_context.h"
#include "platform/system/work_group.h"
#include "platform/text/date.h"

namespace phishcheck {

using CStoreRef = std::shared_ptr<const orvelBerkelyDB::orvelBDB>;

class BlocklistLoader {
 public:
  explicit BlocklistLoader(const framework::CModuleContext& context);
  ~BlocklistLoader() { is_ending_ = true; }

  // These two are for the thread of the messages.
  void QueueLoad(const std::string& path);
  const CStoreRef& TakeStore();  // the latest that was loaded; empty before the first

 private:
  struct FileState {
    std::string path;
    std::optional<text::FileTime> written;

    bool operator==(const FileState&) const = default;
  };

  void LookForNewFile();
  void LoaderThreadProc(const std::string& path);
  void LoadBlocklistData(const std::string& path);
  bool IsUpToDate(const FileState& file);
  CStoreRef ReadFile(const std::string& path) const;
  void Publish(CStoreRef store, const FileState& file);

  const framework::CModuleContext& context_;

  std::mutex swap_lock_;  // for the next five
  std::string path_;
  CStoreRef current_;
  CStoreRef pending_;  // the same, once it was taken over
  FileState loaded_file_, illegible_file_;

  std::atomic<bool> is_ending_ = false;
  sys::WorkGroup loads_;  // these two come last: they wait for those who use the others
  sys::TimerQueue timers_;
};

}  // namespace phishcheck

// The object that outside programs create to compact a database: at once, or on a thread that can be abandoned.
#pragma once

#include <memory>
#include <mutex>

#include "common/context/module_context.h"
#include "jetstore/maint/jetmaint.h"
#include "platform/system/threads.h"
#include "platform/system/wait.h"

namespace jetmaint {

class CJetMan final : public com::Object<IJetMan, IJetManCompact, IJetManAsynchCompact> {
 public:
  ~CJetMan() override { uninit(); }

  HRESULT init(BSTR product_path) override;
  HRESULT uninit() override;
  HRESULT compact(BSTR provider, BSTR database_path) override;
  HRESULT startCompact(BSTR provider, BSTR database_path) override;
  HRESULT terminateCompact() override;

 private:
  using Log = std::shared_ptr<context::CModuleContext>;  // held by every call that writes to it

  // One compaction on a worker thread. Nobody waits for an abandoned one, whatever comes of it.
  struct Run {
    std::atomic<bool> is_abandoned = false;
    sys::Event abandoned{true}, failed{true}, succeeded{true};
  };

  Log GetLog();
  HRESULT Compact(const Log& log, std::u16string_view provider, std::u16string_view path, std::atomic<bool>* abandoned);
  std::shared_ptr<Run> StartRun(const Log& log, const std::u16string& provider, const std::u16string& path);
  void Work(const Log& log, Run& run, std::u16string_view provider, std::u16string_view path);
  static HRESULT WaitForRun(const Log& log, Run& run);
  void AbandonRun();

  std::mutex files_lock_;  // the copy beside a database: one compaction at a time has it

  std::mutex state_lock_;
  Log log_;
  std::shared_ptr<Run> run_;  // null when it is over or abandoned
  std::vector<std::unique_ptr<sys::Thread>> workers_;
};

}  // namespace jetmaint

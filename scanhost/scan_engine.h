// The scan engine: the door through which the mail of all callers reaches the message engine. There is one object in a
// process, and one engine context for each source of mail; a context stays as long as the object does.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "msgobjects/tnefconv/tnefconv.h"
#include "scanhost/host_log.h"
#include "scanhost/scanhost.h"

struct SourceEntry {
  DWORD context = 0;  // of the message engine
  LONG count = 0;     // how often a caller has asked for it
};

class CScanEngine final : public com::Object<com::Dual<IScanEngine>, ISupportErrorInfo> {
 public:
  // Before anything else. After a failure the object is good for nothing.
  HRESULT FinalConstruct();

  HRESULT Init(IPropertyBag* source, DWORD* context) override;
  HRESULT Uninit(IPropertyBag*, DWORD) override { return S_OK; }
  // Raises what the message engine raised, unless the registry says that it is to be trapped.
  HRESULT Scan(IStream* properties, IStream* mail, DWORD context, DWORD* flags) override;
  HRESULT InterfaceSupportsErrorInfo(const IID& id) override { return id == IScanEngine::kId ? S_OK : S_FALSE; }

  // For a running scan.
  const HostLog& log() const { return log_; }
  const std::string& temp_folder() const { return temp_folder_; }
  tnefconv::CTnefconv2& converter() { return converter_; }
  std::optional<SourceEntry> FindSource(DWORD id);
  // Whether exceptions are trapped, read again once a minute.
  void RefreshExceptionHandlingStatus();
  bool traps_exceptions() const { return traps_exceptions_; }

 protected:
  ~CScanEngine() override { FinalRelease(); }
  void* FindOther(const IID& id) override { return id == IDispatch::kId ? static_cast<IDispatch*>(this) : nullptr; }

 private:
  void FinalRelease();
  void SetExchangeMode(std::optional<DWORD> mode);

  HostLog log_;
  std::string temp_folder_;
  tnefconv::CTnefconv2 converter_;

  std::mutex sources_lock_;
  std::map<DWORD, SourceEntry> sources_;  // by source id

  std::mutex refresh_lock_;
  std::optional<DWORD> last_refresh_;  // tick count of the last reading that succeeded
  std::atomic<bool> traps_exceptions_ = false;
};

// remotefolders: the training task for the folders on an IMAP server.
#pragma once

#include "platform/net/imap_namespaces.h"
#include "platform/system/named_area.h"
#include "tasks/process_now.h"
#include "tasks/remotefolders/imap_client.h"
#include "tasks/training/commands.h"

namespace remotefolders {

class ImapTask final : public training::CPFCommands {
 public:
  explicit ImapTask(training::HostSettings host);

 private:
  static constexpr DWORD kUsualTimeout = 60;

  // imap_settings.cpp
  void InitRoad() override;
  void ReadConfigKey(const sys::RegKey& config) override;
  void ReadRoadSettings(_Recordset& row) override;
  void TakeSettings(bool is_requested) override;
  HRESULT RefreshContextFromMem();
  void ReadPluginKey();
  training::ImapSettingsArea& area() const { return *static_cast<training::ImapSettingsArea*>(area_->data()); }

  // imap_task.cpp
  HRESULT ProcessInternal(sys::Event& stop) override;
  void CheckServer(CImapClient& client);
  std::optional<net::ImapNamespace> FindSharedNamespace(CImapClient& client);
  std::optional<net::ImapNamespace> Choose(const std::vector<net::ImapNamespace>& shared) const;

  std::unique_ptr<sys::NamedArea> area_;  // there whenever the event is
  net::ImapAccount account_;
  DWORD timeout_ = kUsualTimeout;  // seconds
  std::optional<net::ImapNamespace> namespace_from_registry_;
  LONG namespace_index_ = -1;
  std::string server_;  // of the last pass
  bool is_server_checked_ = false;
  bool is_critical_ = false;  // the server has no NAMESPACE command
};

}  // namespace remotefolders

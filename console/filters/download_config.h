// The description of a download, filled from what config.mdb holds. Everything here fails by a _com_error whose
// description can be shown.
#pragma once

#include "outside/updconfig/updconfig.h"
#include "platform/ado/ado.h"

namespace console {

// An empty configuration, and updconfig's use while it lasts.
class DownloadConfig {
 public:
  DownloadConfig();

  UpdateConfig& get() const { return *config_; }

  void SetSource(LONG source);
  void SetFtpMode(bool passive);
  void SetFiles(_Recordset& profile);
  // The administrator's address, the product's version and its build.
  void SetIdentity();
  // Each with the proxy. A row without a server's name is left out.
  void AddServers(_Recordset& servers);

  // Says where to name one if there is none.
  bool RequireServer() const;

 private:
  struct Library {
    Library();
    ~Library() { UPDL_Deinit(); }
  };

  void Set(LONG property, const com::Variant& value, const char16_t* failure);

  const Library library_;
  updconfig::Config config_;
  LONG servers_ = 0;
};

// For the archive of a row of au_profiles, from the servers of the source that au_settings names.
void LoadUpdateDownloadConfig(std::u16string_view profile, DownloadConfig& config);

// For Attempt: why a download could not be prepared or made.
constexpr int kDownloadNotMade = 22930;

}  // namespace console

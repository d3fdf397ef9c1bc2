// The greylisting database in the hands of the module: opened, or made when there is none.
#pragma once

#include "modules/greylisting/grey_listing.h"
#include "modules/greylisting/maintenance.h"
#include "modules/greylisting/start_settings.h"

namespace greylisting {

class Store {
 public:
  // Throws a StoreFailure.
  Store(const framework::CModuleLogger& log, const std::string& path, const StartSettings& settings);

  CGreyListing& triplets() { return *triplets_; }

  // Once it has begun it goes on as long as the store.
  void StartMaintenance(const framework::OrvelQlDbConfig& config, const StartSettings& settings, bool is_enabled);

 private:
  void Prepare(const framework::CModuleLogger& log);

  const std::string path_;
  const JetConnection connection_;
  JetSession session_;
  std::optional<CGreyListing> triplets_;
  const framework::CModuleLogger maintenance_log_;
  std::optional<Maintenance> maintenance_;
};

}  // namespace greylisting

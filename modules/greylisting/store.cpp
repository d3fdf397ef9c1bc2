/*
 * Opens or creates the greylisting database and owns what works on it. The constructor attaches
 * the session, completes the tables and only then makes the triplets object; maintenance starts
 * later, on request. The order of the members matters: maintenance is declared last, so it is
 * destroyed before the log, connection and path it was given.
 */
#include "modules/greylisting/store.h"

#include "modules/framework/module_object.h"

namespace greylisting {
namespace {

constexpr SessionTexts kTexts = {u"Cannot create Session, hr = [0x%X]", u"Cannot open Session, hr = [0x%X]",
                                 u"Failed to Attach to database, hr = [0x%X]"};

}  // namespace

Store::Store(const framework::CModuleLogger& log, const std::string& path, const StartSettings& settings)
    : path_(path),
      connection_(settings.log_folder),
      session_(connection_, path, kTexts),
      maintenance_log_(framework::CreateLogger("ase_greylisting_maint")) {
  Prepare(log);
  triplets_.emplace(log, session_, settings.block_minutes);
  log.WriteInfoF(u"Temporary Table Exists & opened successfully.");
  log.WriteInfoF(u"Permanent Table Exists & opened successfully.");
}

// A first start that was cut off may have left a part of the database.
void Store::Prepare(const framework::CModuleLogger& log) {
  const bool is_new = !session_.Attach();
  if (is_new) {
    session_.Create();
    log.WriteInfoF(u"Database created successfully; Path = [%S].", path_);
  }
  // Done for an existing database as well, since attaching does not show that both tables were
  // finished.
  for (const TripletTable& table : {kTempTriplets, kPermTriplets}) session_.CompleteTable(table);
  if (is_new) log.WriteInfoF(u"Temporary & Permanent Tables created successfully.");
}

void Store::StartMaintenance(const framework::OrvelQlDbConfig& config, const StartSettings& settings, bool is_enabled) {
  // A running maintenance is left alone, even if is_enabled is now false. After a call that found
  // it disabled, a later call can still start it.
  if (maintenance_) return;
  if (!is_enabled) return maintenance_log_.WriteInfoF(u"Greylist Maintenance disabled.");
  maintenance_.emplace(maintenance_log_, config, connection_, path_, settings.periods);
}

}  // namespace greylisting

/*
 * Turns rows of the configuration database into the settings of greylisting. Settings builds its
 * members one after another in the order of their declaration, and an exception from one of them
 * ends the construction, so a caller never gets a half-read object.
 */
#include "modules/greylisting/settings.h"

namespace greylisting {
namespace {

constexpr GreylistState::Texts kTexts = {
    u"Greylist disabled, Maintenace enabled.", u"Greylist enabled, Maintenace enabled.",
    u"Greylist disabled, Maintenance disabled.", u"Failed to load greylist state from config, disable Greylist"};

}  // namespace

GreylistState::GreylistState(const framework::OrvelQlDbConfig& config, const framework::CModuleContext& context,
                             const Texts& texts) {
  const com::Ptr<_Recordset> records = config.Query(u"SELECT * FROM edt");
  if (records->Eof()) return;
  constexpr LONG kUnknown = 2;
  const LONG value = records->Field(u"greylist").Number(kUnknown);
  // 1 turns both switches on, 0 leaves only maintenance and -1 turns both off. Another number,
  // such as the fallback 2, also leaves both off but logs a warning.
  is_enabled = value == 1;
  is_maintained = value == 0 || value == 1;
  if (is_maintained) {
    LogInfo(context, is_enabled ? texts.all_on : texts.only_maintained);
  } else if (value == -1) {
    LogInfo(context, texts.all_off);
  } else {
    LogWarning(context, texts.unknown);
  }
}

GreylistRow::GreylistRow(const framework::OrvelQlDbConfig& config) {
  const com::Ptr<_Recordset> records = config.Query(u"SELECT * FROM GREYLISTING");
  if (records->Eof()) return;
  path = records->Field(u"greylist_db").Text();
  // VARIANT_TRUE is -1, so a plain 1 does not count as on. The fallback 0 means off, whereas a
  // table without a row keeps the default true.
  uses_ip_allow = records->Field(u"UseIPAllow").Number(0) == VARIANT_TRUE;
  uses_email_whitelist = records->Field(u"UseEmailWhitelist").Number(0) == VARIANT_TRUE;
}

Settings::Settings(framework::CModuleContext& context, lists::AutoAllowDatabase& auto_allow)
    : state(context.db_config(), context, kTexts),
      row(context.db_config()),
      ip_allow(context),
      whitelist(context, auto_allow),
      exclusions(context),
      perimeters(context, context.db_config().GetConnection()) {}

}  // namespace greylisting

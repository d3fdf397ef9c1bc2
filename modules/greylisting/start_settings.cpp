/*
 * Builds the start settings in one constructor: the log folder first, then the numbers and
 * switches under the registry key Greylisting. The numbers already hold their defaults when
 * reading begins, are overwritten by what the registry has, and are then checked. Only after the
 * checks are they logged, so that line shows the values in force. Missing or invalid values lead
 * to a line in the log and a fallback.
 */
#include "modules/greylisting/start_settings.h"

#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace greylisting {
namespace {

// 64 bits wide so that multiplying a DWORD by it cannot overflow. In 32 bits, 2982617 days would
// wrap round to 1184 minutes and a sensible block period would be refused.
constexpr ULONGLONG kMinutesOfADay = 1440;

// The key Greylisting, with a line in the log for each value that is not what it should be.
class Reader {
 public:
  explicit Reader(const framework::CModuleContext& context) : context_(context) {
    key_.Open(sys::RegRoot::kLocalMachine, context.reg_config().base_path() + u"\\Greylisting");
  }

  // The caller must have put the default into the value beforehand, since an absent entry leaves
  // it untouched. Ranges are not looked at here; that is left to Check, which can then compare
  // values with each other.
  void Read(const char16_t* name, DWORD* value, const char16_t* missing) {
    const auto stored = key_.Number(name);
    if (!stored) LogWarning(context_, missing);
    *value = stored.value_or(*value);
  }
  void Check(bool is_valid, DWORD* value, DWORD usual, const char16_t* invalid) {
    if (is_valid) return;
    LogWarning(context_, invalid);
    *value = usual;
  }

  // The calls fill this by position, so a change of order here would put the wrong lines in the
  // log.
  struct SwitchTexts {
    const char16_t* on;
    const char16_t* off;
    const char16_t* invalid;
    const char16_t* missing;
  };
  // Only 0 and 1 are accepted. A stored 2 logs the invalid text, an absent entry the missing text,
  // and both count as off.
  bool ReadSwitch(const char16_t* name, const SwitchTexts& texts) {
    const auto stored = key_.Number(name);
    if (!stored || *stored > 1) {
      LogWarning(context_, stored ? texts.invalid : texts.missing);
      return false;
    }
    LogInfo(context_, *stored ? texts.on : texts.off);
    return *stored == 1;
  }

 private:
  const framework::CModuleContext& context_;
  sys::RegKey key_;
};

std::string ReadLogFolder(const framework::CModuleContext& context) {
  const std::u16string& base = context.reg_config().base_path();
  LogInfo(context, u"Base Registry Path : %s", base);
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, base);
  const auto path = key.Text(u"Path");
  // Not fatal: the folder is then built from an empty base path and the start goes on.
  if (!path) LogError(context, u"Failed to read QL base path from registry");
  const std::string folder = sys::JoinPath(text::ToUtf8(path.value_or(u"")), "Data/greylistLogs");
  LogInfo(context, u"Greylisting DB Logs path : %S", folder);
  return folder;
}

}  // namespace

StartSettings::StartSettings(const framework::CModuleContext& context) : log_folder(ReadLogFolder(context)) {
  Reader registry(context);
  // Another name for the field in periods, so what is read or corrected through it also reaches
  // the maintenance that is given periods.
  DWORD& pass_days = periods.temp_days;
  registry.Read(u"BlockPeriod", &block_minutes,
                u"Failed to read Block Period from registry, set to default value (10).");
  registry.Read(u"PassPeriod", &pass_days, u"Failed to read Pass Period from registry, set to default value (4).");
  registry.Read(u"AuthMaintPeriod", &periods.auth_days,
                u"Failed to read Maintenance Period from registry, set to default value (35).");
  registry.Read(u"TempMaintInterval", &periods.temp_hours,
                u"Failed to read TempMaintInterval from registry, set to default value (2).");
  registry.Read(u"AuthMaintInterval", &periods.auth_hours,
                u"Failed to read AuthMaintInterval, set to default value (12).");

  // The registry may have overwritten the defaults in periods, so a fresh object supplies them for
  // the checks.
  const MaintenancePeriods usual;
  // The block period must end before the pass period does: with 4 days the limit is 5760 minutes,
  // so 5759 stays and 5760 becomes 10. This runs before a pass period of 0 is replaced; with 0 no
  // block period is below the limit, so both go back to their defaults.
  registry.Check(block_minutes < pass_days * kMinutesOfADay, &block_minutes, kBlockMinutes,
                 u"Block Period set to default; invalid value");
  registry.Check(pass_days != 0, &pass_days, usual.temp_days, u"Pass Period set to defualt; invalid value");
  registry.Check(periods.auth_days != 0, &periods.auth_days, usual.auth_days,
                 u"Authorized Maintenance Period set to default; invalid value");
  registry.Check(periods.auth_hours != 0, &periods.auth_hours, usual.auth_hours,
                 u"Authorized Maintenance Interval set to default; invalid value");
  registry.Check(periods.temp_hours != 0, &periods.temp_hours, usual.temp_hours,
                 u"Temporary Maintenance Interval set to default; invalid value");
  LogInfo(context,
          u"Block Period : %u mins, Pass Period : %u days, Auth Maintenance Period: %u days, "
          u"Auth Maintenance Interval: %u hrs, Temp Maintenance Interval: %u hrs",
          block_minutes, pass_days, periods.auth_days, periods.auth_hours, periods.temp_hours);

  needs_all_authorized = registry.ReadSwitch(
      u"AcceptFullAuthorized",
      {u"AcceptFullAuthorized enabled; all recipients must be authorized.",
       u"AcceptFullAuthorized disabled; at least one recipient must be authorized.",
       u"AcceptFullAuthorized disabled; value not valid.",
       u"Failed to read AcceptFullAuthorized, disabled by default (at least one recipient must be authorized)."});
  excludes_only_smtp = registry.ReadSwitch(
      u"ExcludeOnlyWLSMTP",
      {u"ExcludeOnlyWLSMTP enabled; only SMTP whitelisted addresses used for exlcusions",
       u"ExcludeOnlyWLSMTP disabled; Both SMTP & MIME whitelisted addresses used for exclusions",
       u"ExcludeOnlyWLSMTP disabled; value not valid.",
       u"Failed to read ExcludeOnlyWLSMTP, disabled by default (Both SMTP & MIME whitelisted addresses used for "
       u"exclusions)."});
}

}  // namespace greylisting

#include "modules/scorvane/shared/au_profile.h"

#include "modules/framework/text.h"
#include "platform/text/convert.h"

namespace scorvane {

using framework::DebugPrint;

// A column that is written, with the words of its lines.
struct AuProfile::Column {
  const char16_t* name;
  const char16_t* operation;
  const char16_t* no_lock;
  const char16_t* failing;
};

void AuProfile::Refresh() {
  const auto records = database_.QueryValues(u"select * from au_profiles where Id=?", {com::Variant(kModuleId)});
  if (records->Eof()) return DebugPrint(u"Failed to load auto update profile for [%s]", kModuleId);
  try {
    const std::lock_guard hold(local_path_lock_);
    local_path_ = text::ToUtf8(records->Field(u"localpath").Text());
    DebugPrint(records->Field(u"enabled").Number(1) == 1 ? u"Scorvane Downloads Enabled"
                                                         : u"Scorvane Downloads Disabled");
  } catch (const _com_error& error) {
    DebugPrint(u"[AuProfile::Refresh] COM Exception updating current version [%s (0x%X)]", error.ErrorMessage(),
               error.Error());
  }
}

std::string AuProfile::local_path() const {
  const std::lock_guard hold(local_path_lock_);
  return local_path_;
}

bool AuProfile::SetCurrentVersion(std::string_view version) {
  return Write({.name = u"currentversion",
                .operation = u"SetCurrentVersion",
                .no_lock = u"[SetCurrentVersion] Failed to get lock on configuration",
                .failing = u"updating current version"},
               com::Variant(text::FromUtf8(version.empty() ? "n/a" : version)));
}

bool AuProfile::SetLastAttemptResult(AttemptResult result) {
  return Write({.name = u"lastattemptresult",
                .operation = u"SetLastAttemptResult",
                .no_lock = u"Failed to obtain lock on configuration ...",
                .failing = u"while setting last download attempt"},
               com::Variant(LONG(result)));
}

bool AuProfile::Write(const Column& column, const com::Variant& value) {
  const std::u16string statement = text::Format(u"UPDATE au_profiles SET %s = ? WHERE id = ?", column.name);
  DebugPrint(u"[%s] SQLQuery \"%s\"", column.operation, statement);
  if (!config_mutex_.Lock()) {
    DebugPrint(column.no_lock);
    return false;
  }
  LONG affected = 0;
  const HRESULT result = com::Guard([&] {
    ado::NewCommand(database_.GetConnection(), statement)->Execute({value, com::Variant(kModuleId)}, &affected);
    return S_OK;
  });
  if (SUCCEEDED(result)) {
    DebugPrint(u"[%s] Records affected by query: %d", column.operation, affected);
  } else {
    DebugPrint(u"[%s] COM Exception %s [%s (0x%X)]", column.operation, column.failing, sys::ErrorText(result), result);
  }
  if (config_mutex_.Release()) DebugPrint(u"[%s] Config mutex released", column.operation);
  return affected > 0;
}

}  // namespace scorvane

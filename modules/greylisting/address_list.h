// Lists of addresses in a table that holds several kinds of them. Plain entries are looked up in the database; only
// those with wildcards are kept here.
#pragma once

#include <string>
#include <vector>

#include "common/wildcards/wildcards.h"
#include "modules/framework/module_context.h"

namespace greylisting {

struct AddressTable {
  const char16_t* name;
  const char16_t* type;  // its columns
  const char16_t* entry;
  const char16_t* found;  // lines of the log
  const char16_t* not_found;
};

// The current message's; "" for one without a sender, such as a bounce.
std::u16string SenderOf(framework::CModuleContext& context);

// Whether one of the addresses is in the list of that kind.
bool IsListed(framework::CModuleContext& context, const AddressTable& table, const ExclusionGroup& group,
              const std::vector<std::u16string>& addresses);

// An entry that cannot be added is left out, with a warning.
void AddEntry(const framework::CModuleContext& context, const std::u16string& entry, ExclusionGroup* group);

// Thrown when the settings cannot be read and the log has told why.
struct SettingsFailure {};

// Reads all rows of a query. A database error ends it, with the name of the function in the log.
template <class Use>
void ReadRows(const framework::CModuleContext& context, const com::Ptr<_Recordset>& records, const char16_t* function,
              Use use) {
  try {
    for (; !records->Eof(); records->MoveNext()) use(*records);
  } catch (const _com_error& error) {
    LogError(context, u"_com_error exception caught in %s:%d -> '%s' (0x%X)", function, __LINE__, error.ErrorMessage(),
             error.Error());
    throw SettingsFailure();
  }
}

}  // namespace greylisting

// For the questions that are asked for every mail: is this address in that list?
#pragma once

#include "platform/ado/ado.h"

namespace ado {

// As a command's Execute, for a SELECT whose rows depend on nothing but its values and the tables. A database file that
// has not changed since it gave the answer is not asked again; whatever anybody has committed counts at once.
PLATFORM_API com::Ptr<_Recordset> LookUp(const com::Ptr<_Connection>& connection, std::u16string_view statement,
                                         const std::vector<com::Variant>& values);

// Whether a column may have one of the texts, without regard to case. "No" is certain, and mostly takes no question:
// the hashes of a database file's texts are remembered until it changes, for all connections of the process.
PLATFORM_API bool MayHave(const com::Ptr<_Connection>& connection, std::u16string_view table,
                          std::u16string_view column, const std::vector<std::u16string>& texts);

}  // namespace ado

// config.mdb, as the console's own thread uses it. A worker opens a connection of its own.
#pragma once

#include <functional>
#include <vector>

#include "platform/ado/ado.h"

namespace console {

// The root node opens it, and empties it at its end.
extern com::Ptr<_Connection> g_spConfigConnection;

// All of these fail with a _com_error.
const com::Ptr<_Connection>& ConfigConnection();
bool IsConfigBusy();  // somebody else is writing
com::Ptr<_Recordset> OpenConfig(std::u16string_view query, ado::Lock lock = ado::Lock::kReadOnly);
com::Ptr<_Recordset> ExecuteConfig(std::u16string_view statement, const std::vector<com::Variant>& values = {});
std::vector<std::u16string> ReadLocalDomains();
// Makes all the changes or none, and then has the suite read its settings anew. `change` shows nothing.
// Before it begins, the loop may run while somebody else holds the database.
void ChangeConfig(const std::function<void()>& change);

}  // namespace console

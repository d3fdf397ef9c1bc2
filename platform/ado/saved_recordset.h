// Recordsets saved as XML: a file with the columns and then the rows, as lists are exchanged and exported.
//
//   ado::SaveRecordset(connection->Execute(u"SELECT entry, type FROM list WHERE 1 = 0"), path);
//   com::Ptr<_Recordset> saved = ado::OpenSavedRecordset(path);
//   saved->AddNew();
//   saved->Field(u"entry").SetValue(com::Variant(address));
//   ado::SaveRecordset(saved, path);
//
// A failing call raises a _com_error with a description.
#pragma once

#include <string>

#include "platform/ado/ado.h"

namespace ado {

// The file is not of this form, or is cut off. One that cannot be read gives the system's error instead.
constexpr HRESULT kNotASavedRecordset = HRESULT(0x800A0E9B);

// Writes the records that count, after storing what was set in the current one. The file takes the place of any other
// when it is whole; a new one is for its owner alone. A character that XML forbids becomes U+FFFD.
PLATFORM_API void SaveRecordset(const com::Ptr<_Recordset>& records, const std::string& path);

// It has no connection and does not hold the file: records are changed, added and deleted in memory, and Requery fails.
// A value that does not fit its column's type fails when it is read. Fails when the rows would take more memory than
// that.
PLATFORM_API com::Ptr<_Recordset> OpenSavedRecordset(const std::string& path, size_t most_bytes = SIZE_MAX);

}  // namespace ado

// The types of a saved recordset's columns, and how their values are written.
#pragma once

#include <string>
#include <string_view>

#include "platform/ado/rows.h"

namespace ado::saved {

constexpr char kSchemaSpace[] = "uuid:BDC6E3F0-6DA3-11d1-A2A3-00AA00C14882";
constexpr char kTypeSpace[] = "uuid:C2F41010-65B3-11d1-A29F-00AA00C14882";
constexpr char kRowsetSpace[] = "urn:schemas-microsoft-com:rowset";
constexpr char kRowSpace[] = "#RowsetSchema";

struct Type {
  VARTYPE type;
  std::string_view name;
  int size;
};
// Both give text for what they don't know.
const Type& TypeNamed(std::string_view name);
const Type& TypeFor(VARTYPE type);

// A text that does not fit the type is kept as bytes: they have no form in any of these types, so reading them fails.
Value Parse(std::string_view text, VARTYPE type, Rows* rows);
// Of a value that is not NULL, in UTF-8.
std::string Spell(const Value& value, VARTYPE type);

// What a field was set to, as a value of `rows`.
Value Keep(const com::Variant& value, Rows* rows);

}  // namespace ado::saved

// The text that names a database: "Provider=...;Data Source=...;User ID=...".
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace ado {

// Of the first keyword with this name, in any case and with any blanks. `keyword` has none.
std::optional<std::u16string> ValueOf(std::u16string_view connection_string, std::u16string_view keyword);

}  // namespace ado

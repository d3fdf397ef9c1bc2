// How the data logging engine names a database file to a connection.
#pragma once

#include <string>
#include <string_view>

#include "platform/ado/ado.h"

namespace datalog {

// A path that stands in quotes already stays as it is.
inline std::u16string FileConnectionString(std::u16string_view path) {
  const bool is_quoted = path.size() > 1 && path.starts_with(u'"') && path.ends_with(u'"');
  return u"Provider=Microsoft.Jet.OLEDB.4.0; Data Source=" +
         (is_quoted ? std::u16string(path) : ado::ConnectionValue(path));
}

}  // namespace datalog

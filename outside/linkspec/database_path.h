// The file of the suite's own list of users, out of the text that ULGetConStr gives.
#pragma once

#include <string>

#include "platform/text/compare.h"

// The first DBPATH of "KEY=value;KEY=value"; empty without one.
inline std::u16string UserDatabasePath(std::u16string_view connection) {
  while (!connection.empty()) {
    const std::u16string_view entry = connection.substr(0, connection.find(u';'));
    const size_t equals = entry.find(u'=');
    if (equals != entry.npos && text::EqualNoCaseAscii(text::Trim(entry.substr(0, equals)), u"DBPATH")) {
      return std::u16string(text::Trim(entry.substr(equals + 1)));
    }
    connection.remove_prefix(std::min(entry.size() + 1, connection.size()));
  }
  return {};
}

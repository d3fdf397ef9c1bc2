// The names of the files that servers exchange, and their removal.
#pragma once

#include <string>
#include <string_view>

namespace jobs {

// Whether a name that another server has sent is that of a file in the folder, and of no hidden one.
bool IsBareName(std::string_view name);

// These two throw when this server's name is none. "list.xml" becomes "list_<server>.xml".
std::string CheckedHostName();
std::string WithHostName(std::string file_name);

// A new GUID without its braces.
std::string NewUniqueName();

// True also where nothing matches; else sys::LastError tells why. Folders stay.
bool DeleteFiles(const std::string& folder, std::string_view pattern);

// Each "%s" of a format, which comes from a database and may hold anything, takes the next value.
template <class Text>
Text Fill(Text format, std::initializer_list<Text> values) {
  size_t at = 0;
  for (const Text& value : values) {
    at = format.find(Text{'%', 's'}, at);
    if (at == format.npos) break;
    format.replace(at, 2, value);
    at += value.size();
  }
  return format;
}

}  // namespace jobs

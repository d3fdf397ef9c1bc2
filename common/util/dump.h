// Raw bytes as text, for logs.
#pragma once

#include <string>

namespace util {

// Rows of 16 bytes, in UTF-8 and each with CR LF: the offset, the bytes in hexadecimal and as Latin-1 characters. Bytes
// that the process cannot read show as "??".
std::string DumpRows(const void* data, size_t length);

}  // namespace util

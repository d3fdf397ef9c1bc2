/*
 * Composes the connection text for a folder and copies it out whole or not at all.
 */
#include "outside/linkspec/linkspec.h"

#include <string>

#include "platform/text/convert.h"

int ULGetConStr(const char16_t* folder, char16_t* buffer, DWORD room) {
  const std::u16string path(text::View(folder));
  const std::u16string connection = u"DBPATH=" + path + u"/userlist.mdb;PRODUCTDIR=" + path;
  if (path.empty() || !buffer || connection.size() >= room) return 0;
  // copy() adds no zero but returns the count, which is the zero's index.
  buffer[connection.copy(buffer, connection.size())] = 0;
  return 1;
}

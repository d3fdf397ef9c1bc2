// A mail on its way into a folder from which others read: it appears there whole or not at all.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/com/interfaces.h"
#include "platform/system/successor.h"

namespace smtp {

// A name that no other file has.
PLATFORM_API std::string NewFileName();

// Hands over the whole message, whatever the stream's position is; no piece is empty. Throws a _com_error.
PLATFORM_API void ReadInPieces(IStream* message, const std::function<void(std::string_view piece)>& use);

class PLATFORM_API MailFile {
 public:
  // Writes the text and then the whole message, whatever the stream's position is. `folder` must exist; the file waits
  // there, hidden, for its name.
  HRESULT Write(const std::string& folder, DWORD mode, std::string_view head, IStream* message);

  // Complete on the disk when it succeeds. A name that is taken fails with 183 as its code, unless `replace` is set;
  // another name can then be tried.
  HRESULT TakePlace(const std::string& path, bool replace = false);
  HRESULT TakePlaceUnflushed(const std::string& path);  // as sys::Successor does

 private:
  sys::Successor file_;
};

}  // namespace smtp

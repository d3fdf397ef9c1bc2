// How the library fails: by an exception inside, by a result code and a line in its log at its edge.
#pragma once

#include <string>

#include "common/log/library_log.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace Spamcore {

inline const logging::ComponentLog& Log() {
  static constexpr char kName[] = "spamcore";
  return logging::LibraryLog<kName>();
}

struct Failure {
  HRESULT code;
  std::string path;
  std::string reason;  // follows the path in a sentence
};

// For what has just set sys::LastError.
inline Failure SystemFailure(const std::string& path, const std::string& what) {
  const DWORD error = sys::LastError();
  return {HRESULT_FROM_WIN32(error), path, what + ": " + text::ToUtf8(sys::ErrorText(error))};
}

template <class Body>
HRESULT Guard(const char* operation, Body body, std::u16string* culprit = nullptr) {
  return com::Guard([&]() -> HRESULT {
    try {
      return body();
    } catch (const Failure& failure) {
      const std::u16string path = text::FromUtf8(failure.path);
      Log().Error("%s: <%S> %s", operation, path, failure.reason);
      if (culprit) *culprit = path;
      return failure.code;
    } catch (const std::exception& error) {
      Log().Error("%s: %s", operation, error.what());
      throw;
    }
  });
}

}  // namespace Spamcore

// What the engine's parts throw. The call that was made logs the reason and answers with the status.
#pragma once

#include <stdexcept>
#include <string>

#include "outside/scoring/scoring.h"
#include "platform/system/error.h"
#include "platform/text/convert.h"

namespace scoring {

struct Failure : std::runtime_error {
  Failure(Status status, const std::string& reason) : runtime_error(reason), status(status) {}
  const Status status;
};

// For a file or folder on which an operation of the platform has just failed.
inline Failure FileFailure(Status status, const std::string& path) {
  return Failure(status, path + ": " + text::ToUtf8(sys::ErrorText(sys::LastError())));
}

}  // namespace scoring

// Greylisting reads its settings as a whole: a part that cannot be read ends that.
#pragma once

namespace greylisting {

// Thrown when the log has told why.
struct SettingsFailure {};

inline void Require(bool is_read) {
  if (!is_read) throw SettingsFailure();
}

}  // namespace greylisting

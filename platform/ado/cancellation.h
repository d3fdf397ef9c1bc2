// For code that does not make its connections itself, and yet has to end their waits.
#pragma once

#include <functional>

#include "platform/text/types.h"

namespace ado {

// While it lives, `is_cancelled` is that of all new connections of this thread whose options have none.
class PLATFORM_API Cancellation {
 public:
  explicit Cancellation(std::function<bool()> is_cancelled);
  ~Cancellation();
  Cancellation(const Cancellation&) = delete;
  Cancellation& operator=(const Cancellation&) = delete;
};

}  // namespace ado

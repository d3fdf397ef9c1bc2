// Work that blocks, done so that a stop is prompt.
#pragma once

#include <functional>

#include "platform/system/wait.h"
#include "update/frame/failure.h"

namespace update {

// Runs `work` on a thread of its own and waits for its end; what it throws is thrown here. When `stop` is signalled
// first, `cancel` is called to make it end, and the result is false.
bool RunWorker(const Log& log, sys::Waitable& stop, const std::function<void()>& work,
               const std::function<void()>& cancel);

}  // namespace update

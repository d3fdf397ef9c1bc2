// The one channel for debugger output: off by default, standard error when QUILLON_TRACE is set, readable by tests.
#pragma once

#include <functional>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

// Whether anybody listens: a text that takes time to make is made only then.
PLATFORM_API bool IsTracing();
PLATFORM_API void Trace(std::string_view text);
PLATFORM_API void Trace(std::u16string_view text);

// For tests: gets every text until it is replaced by null.
PLATFORM_API void SetTraceSink(std::function<void(std::string_view)> sink);

}  // namespace sys

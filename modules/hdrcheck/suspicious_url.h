// Links that hide where they lead.
#pragma once

#include <string_view>

namespace hdrcheck {

// Whether a link names an account, or a host by a mere number. It comes with or without its scheme.
bool IsSuspiciousUrl(std::string_view link);

}  // namespace hdrcheck

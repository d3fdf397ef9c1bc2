// The number by which this installation knows its own shares. It is random, and made when it first learns something.
// What fails here throws a Failure.
#pragma once

#include <cstdint>
#include <optional>

namespace Spamcore {

std::optional<std::uint64_t> FindInstallationId();
std::uint64_t FindOrMakeInstallationId();

}  // namespace Spamcore

// What the service's journal still has of a mail. Only systemd keeps one, and only some may read it.
#pragma once

#include <optional>
#include <string>
#include <vector>

// The lines about a mail with this id of the queue, and about those as which it went on. Empty when there is no
// journal, or none that the caller may read. `since` spares the search through what is older, in seconds since 1970.
std::vector<std::string> JournalLines(const std::string& id, std::optional<long long> since);

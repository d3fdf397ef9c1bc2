// Senders who call themselves what they are not.
#pragma once

#include "outside/scoring/places.h"

namespace scoring {

// What the sender's name claims and nothing backs: the words of it that the subject takes up, and the domains in it, a
// line each in small letters. It is empty if anything of the name stands in the address, the links, or the fields for
// replies, lists and DKIM: firms send their newsletters through others, and people have any address.
std::string BorrowedName(const Places& places);

}  // namespace scoring

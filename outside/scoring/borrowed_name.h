// Whether somebody writes in another one's name.
#pragma once

#include "outside/scoring/places.h"

namespace scoring {

// A line for each word of the sender's name that his address hasn't. " in subject" stands behind those that the subject
// has too, if his address has no word of the name at all. Where his domain has one, as that of "Acme Repairs Miller
// <info@miller.example>", only domains in the name count. Nothing else can speak for a name, for who forges one can
// write all the rest as well.
std::string BorrowedName(const Places& places);

}  // namespace scoring

// What follows when the quarantine is chosen as an action.
#pragma once

namespace console {

// Where a web site is known and does not have the quarantine's folder yet, asks whether to publish it there, and does.
// The quarantine works whatever comes of it.
void OfferToPublishQuarantine();

}  // namespace console

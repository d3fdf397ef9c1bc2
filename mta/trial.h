// A mail that is only tried, as by ./quillon scan: every filter is asked for its verdict, and nothing is stored, sent
// or learnt. The engine keeps back the actions, the records and all that goes through the channels. What a module does
// by itself is its own affair, so only those that know of trials take part.
#pragma once

#include "mta/bag.h"
#include "mta/properties.h"

inline bool IsTrial(IPropertyBag* message) {
  return ReadProperty(message, ORVEL_MTAMSGPROPS_IS_TRIAL).has_value();
}

extern "C" {

// A content module with this function takes part in trials when it returns true. It promises to store, send and learn
// nothing for a message for which IsTrial says yes. A filter that only judges has nothing more to do.
PLATFORM_API bool MTAM_TakesTrials();
}

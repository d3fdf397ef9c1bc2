// Remembers the ids of the last messages, so that one that comes again is known.
#pragma once

#include "outside/idcache/idcache.h"

class SeenMessages {
 public:
  // False when the id is known already. Only the beginning of a long one counts.
  bool Add(std::u16string_view message_id) { return ids_.Add(message_id.substr(0, 250)); }

 private:
  CMemMsgTrack ids_{500};
};

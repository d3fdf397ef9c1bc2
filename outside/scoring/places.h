// A mail as rules see it: a text in UTF-8 for each place. Lines are parted by "\n"; none follows the last.
#pragma once

#include <re2/re2.h>

#include "outside/scoring/rule_file.h"
#include "outside/scoring/scoring.h"
#include "platform/text/types.h"

namespace scoring {

using Places = std::array<std::string, kPlaceCount>;

// Any number of threads may use it. What fails raises a _com_error.
class PlaceReader {
 public:
  PlaceReader();
  ~PlaceReader();
  PlaceReader(const PlaceReader&) = delete;
  PlaceReader& operator=(const PlaceReader&) = delete;

  // `whole` is the mail of which only the beginning is given.
  Places Read(std::string_view mail, std::string_view envelope, const WholeMail& whole = {}) const;
  Places Read(IMimeEntity* mail, std::string_view envelope, const WholeMail& whole = {}) const;

 private:
  void AddPage(std::u16string_view source, Places* places) const;
  void AddText(std::u16string_view text, Places* places) const;

  const RE2 written_link_;
  DWORD mime_library_ = 0;
};

}  // namespace scoring

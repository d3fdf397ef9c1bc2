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

  // `parsed` is the mail, or the whole of which `mail` is the beginning. Without it the mail is parsed here.
  Places Read(std::string_view mail, std::string_view envelope, const WholeMail& parsed = {}) const;

 private:
  // These answer how much of the room they have used.
  size_t AddPage(const ShownText& text, size_t room, Worksheet* sheet, Places* places) const;
  size_t AddPlainText(const ShownText& text, size_t room, Worksheet* sheet, Places* places) const;
  void AddText(std::u16string_view text, Places* places) const;

  const RE2 written_link_;
  DWORD mime_library_ = 0;
};

}  // namespace scoring

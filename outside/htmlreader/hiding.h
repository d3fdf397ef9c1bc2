// Which stretch of a page an element keeps out of sight. No tree is built: the element is taken to end where a browser
// would end most elements of its kind.
#pragma once

#include <string_view>

#include "outside/htmlreader/name.h"

namespace html {

// What the value of a style attribute says of its element: kHidden for "display: none" and for letters without size.
enum class Sight { kUnsaid, kShown, kHidden };
Sight SightByStyle(std::u16string_view style);

class Hiding {
 public:
  // For each tag. True when it lies in such a stretch, or begins or ends it.
  bool Takes(Name tag, bool is_end, bool hides);
  bool is_on() const { return depth_ > 0; }

 private:
  Name element_;
  size_t depth_ = 0;   // of elements of its name
  size_t blocks_ = 0;  // that began in it
};

}  // namespace html

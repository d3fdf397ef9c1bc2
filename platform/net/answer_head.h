// What the client needs of the head of an HTTP answer. Of several, as after a redirection or in front of a tunnel, the
// last one counts.
#pragma once

#include <string_view>

#include "platform/text/types.h"

namespace net {

class AnswerHead {
 public:
  // True for the first line of a head. Lines of other protocols are passed over.
  bool Read(std::string_view line);

  int status() const { return status_; }      // 0 before the first head
  DWORD offered() const { return offered_; }  // the AuthSchemes of its challenges

 private:
  int status_ = 0;
  DWORD offered_ = 0;
};

}  // namespace net

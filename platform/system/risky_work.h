// Work on what strangers have sent, in a process that has other work, too. Should an input end the process, or take it
// for minutes, then the next process knows of it: after the fifth time nobody is to touch that input again.
//
//   const sys::RiskyWork work("training", name_of_mail);
//   if (work.is_hopeless()) return SetAside();
//   Read(mail);
#pragma once

#include <time.h>

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

class PLATFORM_API RiskyWork {
 public:
  // The input's name is any text that it alone has, such as its content. One thread does the work.
  RiskyWork(std::string_view kind, std::string_view input);
  ~RiskyWork();
  RiskyWork(const RiskyWork&) = delete;
  RiskyWork& operator=(const RiskyWork&) = delete;

  bool is_hopeless() const { return is_hopeless_; }
  // For whoever has to fetch the input first, which is no part of the risky work.
  static bool IsHopeless(std::string_view kind, std::string_view input);

 private:
  const std::string mark_;  // path of a file in run/ with a byte for each process that is at it, or has ended for it
  const bool is_hopeless_;
  std::optional<timer_t> limit_;
};

}  // namespace sys

// How often another server gets the mail of each group, learnt from what it says. When it puts off several of a group
// in a row, one of them asks now and then, and as soon as that one is taken the others follow. Who stops them again
// within minutes takes so many in so much time: then they are spread out, and what others of the group send comes in
// between.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/text/types.h"

namespace smtp {

class Paces {
 public:
  bool MayBegin(const std::string& group);
  void NoteBeginning(const std::string& group);
  // By the uptime at which the mail has begun.
  void NoteTaken(const std::string& group, ULONGLONG beginning);
  // Who objects to a recipient may want to see each mail once, and take it later.
  void NotePutOff(const std::string& group, bool is_first_try, bool is_for_recipient);

 private:
  struct Pace {
    bool is_stopped = false;
    ULONGLONG pause = 0;  // between the beginnings of two mails, in milliseconds
    ULONGLONG next = 0;   // the uptime of the next beginning
    ULONGLONG last_stop = 0, last_opening = 0, last_taken = 0;
    DWORD put_off = 0;  // in a row
    DWORD taken = 0;    // since the last opening
    DWORD batch = 0;    // as many as there were between the last two
  };

  std::mutex lock_;  // guards the next one
  std::map<std::string, Pace> paces_;
};

}  // namespace smtp

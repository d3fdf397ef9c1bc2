// How often another server gets mail of each own sender, learnt from what it says. When it puts off several in a row,
// his other mails wait, and one of all that wait so asks now and then. As soon as one is taken all follow. Who is
// stopped again within minutes sends more than the server takes in so much time: then his mails are spread out, and
// those of others come in between.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/text/types.h"

namespace smtp {

class Paces {
 public:
  bool MayBegin(const std::string& sender);
  void NoteBeginning(const std::string& sender);
  // By the uptime at which the mail has begun.
  void NoteTaken(const std::string& sender, ULONGLONG beginning);
  void NotePutOff(const std::string& sender);
  bool HasStopped();                               // anybody whose mails still ask
  ULONGLONG LastTaken(const std::string& sender);  // the uptime; 0 when that is long ago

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

  static void Open(Pace* pace, ULONGLONG now);

  std::mutex lock_;  // guards all below
  std::map<std::string, Pace> paces_;
  ULONGLONG next_ask_ = 0;  // of all who are stopped: the uptime
};

}  // namespace smtp

// Since when another server refuses, and when it is asked next: for all mail, and for that of each own sender there.
// One of all that wait asks, after a twelfth of the time that this has lasted.
//
// Who is stopped again and again sends more than the server takes in so much time. Then his mails are spread out, and
// those of others come in between.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "platform/text/types.h"

namespace smtp {

class Paces {
 public:
  // Whether a mail may go. Strangers have no pace of their own, and for them `sender` is empty.
  bool MayBegin(const std::string& sender);
  void NoteBeginning(const std::string& sender);
  // What the server has against all his mail; nothing while it takes some.
  std::optional<std::string> Refusal(const std::string& sender);

  // It lets nobody begin. Where there is no reason yet, one may try it at once.
  void Close(const std::string& reason, bool refuses_login);
  bool Open();  // it does, and that is new
  // It has put off this mail for his sake.
  void NotePutOff(const std::string& sender, const std::string& mail, const std::string& reason);
  // It has nothing against him, by a mail that has begun at this uptime. True when that is new.
  bool NoteTaken(const std::string& sender, ULONGLONG beginning);

  // So many wait that it has put off for their own sake: whether one of them asks before its time. Few don't.
  bool MayRetry(size_t waiting);
  void NoteRetried();  // it has taken one

  bool HasStopped();                               // anybody whose mails still ask
  ULONGLONG LastTaken(const std::string& sender);  // the uptime; 0 when that is long ago

 private:
  struct Door {
    bool is_closed = false;
    std::string reason = {};
    ULONGLONG since = 0, next = 0;  // the uptimes of the refusal, and of the next beginning
  };
  struct Pace : Door {
    std::set<std::string> put_off = {};  // mails, in a row
    ULONGLONG pause = 0;                 // between two beginnings, in milliseconds
    ULONGLONG last_stop = 0, last_opening = 0, last_taken = 0, last_wish = 0;
    DWORD taken = 0;  // since the last opening
    DWORD batch = 0;  // as many as there were between the last two
    DWORD stops = 0;  // in a row that came soon after an opening
  };

  void NoteQuestion(Door* door, ULONGLONG now) const;
  void EndStop(Pace* pace, ULONGLONG now);
  Pace& PaceOf(const std::string& sender, ULONGLONG now);
  void ForgetOld(ULONGLONG now);

  std::mutex lock_;  // guards all below
  Door all_;         // while it is open, its clock is that of all who are stopped
  Door retries_;     // closed from the fifth mail on, until none is left
  bool refuses_login_ = false;
  std::map<std::string, Pace> paces_;
};

}  // namespace smtp

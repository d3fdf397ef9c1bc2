// A copy of the quarantine's store that follows it while mail comes and goes. It only reads the store, whose disk may
// be full, and in steps so small that no writer waits long.
#pragma once

#include <functional>
#include <map>

#include "outside/scanfw/quarantine_file.h"

namespace scanfw::store {

class Copy {
 public:
  // `to` is an empty file. Nothing of it is safe on the disk until the caller flushes it.
  Copy(const std::string& from, const std::string& to);

  // Evens out what came and went before the call. `after_step` runs while nothing of the store is held.
  void CatchUp(const std::function<void()>& after_step = {});
  // Whether CatchUp needs to look only at new mails, and so takes no longer for a large store than for a small one.
  bool OnlyMailCame() { return StartOfChanges(nullptr) != kBeforeAll; }

  void CheckFile() const;  // reads all of the copy
  // The last CatchUp, for which the store has to stand still; it checks its own work.
  void Complete();

 private:
  static constexpr LONGLONG kBeforeAll = INT64_MIN;

  struct Mark {
    DWORD commits = 0;
    LONGLONG last_id = kBeforeAll;
  };
  struct Mail;
  using Labels = std::map<LONGLONG, std::string>;  // by id

  LONGLONG StartOfChanges(Mark* now);
  size_t EvenOut(LONGLONG after, const std::function<void()>& after_step);
  bool ReadStep(LONGLONG* after, Labels* gone, std::vector<Mail>* missing);
  void WriteStep(const Labels& gone, const std::vector<Mail>& missing);
  void KeepIdsUsed();

  const Database store_, copy_;
  Mark mark_;  // all that happened before it is in the copy
};

}  // namespace scanfw::store

/*
 * Keeps a count of unfinished attempts in one file per kind and input. The constructor adds a byte
 * before the work starts and the destructor deletes the file, so bytes pile up only when a process
 * ends in between. At five the constructor neither adds a byte nor starts the timer, and the file
 * stays.
 */
#include "platform/system/risky_work.h"

#include <signal.h>

#include "platform/system/file.h"
#include "platform/system/run_file.h"
#include "platform/text/convert.h"

namespace sys {
namespace {

constexpr size_t kMostEnds = 5;          // a process may also be killed for other reasons, again and again
constexpr time_t kMostSeconds = 2 * 60;  // of processor time

// Ends the process when this thread has used up its time.
std::optional<timer_t> StartLimit() {
  constexpr itimerspec kLimit = {.it_interval = {}, .it_value = {.tv_sec = kMostSeconds, .tv_nsec = 0}};
  sigevent event = {};
  event.sigev_notify = SIGEV_SIGNAL;
  event.sigev_signo = SIGXCPU;
  timer_t timer;
  // Measures the calling thread, so the object must be constructed on the thread that does the
  // work.
  if (timer_create(CLOCK_THREAD_CPUTIME_ID, &event, &timer) != 0) return std::nullopt;
  timer_settime(timer, 0, &kLimit, nullptr);
  return timer;
}

std::string MarkOf(std::string_view kind, std::string_view input) {
  // The kind comes last because a run file's name shows the end of its text.
  return RunFilePath("risky", text::FromAnsi(std::string(input).append(" ").append(kind)));
}

bool HasEndedTooMany(const std::string& mark) {
  return ReadWholeFile(mark).value_or("").size() >= kMostEnds;
}

}  // namespace

bool RiskyWork::IsHopeless(std::string_view kind, std::string_view input) {
  return HasEndedTooMany(MarkOf(kind, input));
}

RiskyWork::RiskyWork(std::string_view kind, std::string_view input)
    : mark_(MarkOf(kind, input)), is_hopeless_(HasEndedTooMany(mark_)) {
  if (is_hopeless_) return;
  File mark;
  if (mark.Open(mark_, {.disposition = Disposition::kOpenAlways, .write = true}) && mark.Seek(0, SEEK_END)) {
    mark.Write("x");
  }
  limit_ = StartLimit();
}

RiskyWork::~RiskyWork() {
  if (limit_) timer_delete(*limit_);
  if (!is_hopeless_) DeleteFile(mark_);
}

}  // namespace sys

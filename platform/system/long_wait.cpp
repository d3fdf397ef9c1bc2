#include "platform/system/long_wait.h"

#include <utility>

namespace sys {
namespace {

thread_local LongWaitListener* listener = nullptr;

}  // namespace

LongWait::LongWait() {
  for (LongWaitListener* each = listener; each; each = each->outer_) {
    if (++each->waits_ == 1) each->hear_(true);
  }
}

LongWait::~LongWait() {
  for (LongWaitListener* each = listener; each; each = each->outer_) {
    if (--each->waits_ == 0) each->hear_(false);
  }
}

LongWaitListener::LongWaitListener(std::function<void(bool waits)> hear)
    : hear_(std::move(hear)), outer_(std::exchange(listener, this)) {}

LongWaitListener::~LongWaitListener() {
  listener = outer_;
}

}  // namespace sys

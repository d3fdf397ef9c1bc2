#include "platform/system/long_wait.h"

#include <utility>

namespace sys {
namespace {

thread_local LongWaitListener* listener = nullptr;

}  // namespace

LongWait::LongWait() {
  if (listener && ++listener->waits_ == 1) listener->hear_(true);
}

LongWait::~LongWait() {
  if (listener && --listener->waits_ == 0) listener->hear_(false);
}

LongWaitListener::LongWaitListener(std::function<void(bool waits)> hear)
    : hear_(std::move(hear)), outer_(std::exchange(listener, this)) {}

LongWaitListener::~LongWaitListener() {
  listener = outer_;
}

}  // namespace sys

#include "platform/system/long_wait.h"

#include <utility>

namespace sys {
namespace {

thread_local LongWaitListener* listener = nullptr;

}  // namespace

LongWait::LongWait() {
  if (listener) listener->hear_(true);
}

LongWait::~LongWait() {
  if (listener) listener->hear_(false);
}

LongWaitListener::LongWaitListener(std::function<void(bool waits)> hear)
    : hear_(std::move(hear)), outer_(std::exchange(listener, this)) {}

LongWaitListener::~LongWaitListener() {
  listener = outer_;
}

}  // namespace sys

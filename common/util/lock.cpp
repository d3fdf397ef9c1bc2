#include "common/util/lock.h"

#include "platform/system/error.h"
#include "platform/system/trace.h"
#include "platform/text/format.h"

namespace util {

CHlpMutex::CHlpMutex(const TextArg& name, bool initially_owned) {
  const std::u16string wide = name.Wide();
  mutex_.emplace(wide, initially_owned);
  if (mutex_->is_valid()) return;
  char16_t message[256];
  text::FormatTo(message, std::size(message), u"mutexobj: failed to create mutex[%s], err[%ld]", wide,
                 sys::LastError());
  sys::Trace(message);
  Close();
}

CHlpMutexLock::CHlpMutexLock(CHlpMutex& mutex, bool wait) : mutex_(mutex) {
  if (wait && mutex_.Handle()) mutex_.Handle()->Lock();
}

void CHlpMutexLock::Unlock() {
  if (!released_ && mutex_.Handle()) mutex_.Handle()->Unlock();
  released_ = true;
}

int CHlpMutexLock::IsBusy() {
  return mutex_.Handle() && !mutex_.Handle()->Lock(0);
}

CHlpCritSecLock::CHlpCritSecLock(std::recursive_mutex* section, bool enter) : section_(section) {
  if (enter) Enter();
}

void CHlpCritSecLock::Enter() {
  if (!section_ || entered_) return;
  section_->lock();
  entered_ = true;
}

void CHlpCritSecLock::Leave() {
  if (!entered_) return;
  entered_ = false;
  section_->unlock();
}

}  // namespace util

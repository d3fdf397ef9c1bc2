// Elements of a message are held by the tree, by collections and by COM objects, and live as long as any of them.
#pragma once

#include <atomic>

#include "platform/text/types.h"

namespace mime {

// The base of a class whose references com::Ptr owns.
template <class T>
class Counted {
 public:
  void AddRef() { ++references_; }
  void Release() {
    if (--references_ == 0) delete static_cast<T*>(this);
  }
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;

 protected:
  Counted() = default;
  ~Counted() = default;

 private:
  std::atomic<ULONG> references_{0};
};

}  // namespace mime

// What the model's own files need around a call that may throw.
#pragma once

#include <exception>
#include <functional>

namespace ui {

// One more, as long as it exists.
class Counted {
 public:
  explicit Counted(int& count) : count_(++count) {}
  ~Counted() { --count_; }
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;

 private:
  int& count_;
};

// What the work throws, or null.
inline std::exception_ptr Caught(const std::function<void()>& work) {
  try {
    work();
    return nullptr;
  } catch (...) {
    return std::current_exception();
  }
}

}  // namespace ui

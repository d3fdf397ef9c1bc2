// Things a thread can wait for. Each has a descriptor that is readable while it is signalled. Time-outs go by
// real time, also under a test's clock. Making an object throws std::system_error when the system has none left.
#pragma once

#include <atomic>
#include <initializer_list>
#include <optional>
#include <span>

#include "platform/text/types.h"

namespace sys {

constexpr DWORD kInfinite = 0xFFFFFFFF;

class Waitable {
 public:
  virtual ~Waitable() = default;
  virtual int descriptor() const = 0;
  // Takes the signal (an event with automatic reset goes back); false when another thread was faster.
  virtual bool Take() = 0;
};

class PLATFORM_API Event final : public Waitable {
 public:
  explicit Event(bool manual_reset, bool signalled = false);
  ~Event() override;
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;
  void Set();
  void Reset();
  int descriptor() const override { return descriptor_; }
  bool Take() override;

 private:
  int descriptor_;
  bool manual_reset_;
  std::atomic<bool> was_set_ = false;  // hands on what the setting thread wrote before
};

// The lowest index that is signalled, or nothing after the time-out.
PLATFORM_API std::optional<size_t> WaitForAny(std::span<Waitable* const> objects, DWORD milliseconds = kInfinite);
inline std::optional<size_t> WaitForAny(std::initializer_list<Waitable*> objects, DWORD milliseconds = kInfinite) {
  return WaitForAny(std::span<Waitable* const>(objects.begin(), objects.size()), milliseconds);
}
inline bool WaitFor(Waitable& object, DWORD milliseconds = kInfinite) {
  return WaitForAny({&object}, milliseconds).has_value();
}

}  // namespace sys

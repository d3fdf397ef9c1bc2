// An event shared by the processes of one installation. Any text can be its name; "Global\X" is "X". It exists as long
// as somebody holds it, and so ends with the last process that does, also one that is killed.
#pragma once

#include <memory>
#include <string_view>

#include "platform/system/wait.h"

namespace sys {

class PLATFORM_API NamedEvent final : public Waitable {
 public:
  // An event that exists already keeps its kind and its state. Null on failure; LastError tells why.
  static std::unique_ptr<NamedEvent> Create(std::u16string_view name, bool manual_reset, bool signalled = false);
  // Null with ERROR_FILE_NOT_FOUND when nobody holds the event.
  static std::unique_ptr<NamedEvent> Open(std::u16string_view name);

  ~NamedEvent() override;
  NamedEvent(const NamedEvent&) = delete;
  NamedEvent& operator=(const NamedEvent&) = delete;

  bool existed() const { return existed_; }  // before this object was made

  void Set();
  void Reset();
  bool IsSet() const;  // leaves the signal where it is, unlike a wait

  int descriptor() const override { return descriptor_; }
  bool Take() override;

 private:
  NamedEvent(int descriptor, bool manual_reset, bool existed)
      : descriptor_(descriptor), manual_reset_(manual_reset), existed_(existed) {}
  bool TakeBytes();

  const int descriptor_;
  const bool manual_reset_;
  const bool existed_;
};

}  // namespace sys

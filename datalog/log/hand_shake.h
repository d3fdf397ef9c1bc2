// What the log engine and the transfer of an instance agree on, each in its own process. The transfer writes Managing,
// the cache that it takes, and signals; the engine's service thread changes to the other cache and answers.
#pragma once

#include <memory>
#include <string>

#include "datalog/log_context.h"
#include "platform/system/named_event.h"

namespace datalog {

constexpr char16_t kManaging[] = u"Managing";
constexpr char16_t kServiceThreadRunning[] = u"ServiceThreadRunning";

// Everything here logs its failure and throws it as a Failure.

// Values of the instance's key that must be there.
std::u16string RequiredText(const CDatalogLogContext& log, const char16_t* name, const char16_t* name_in_log);
DWORD RequiredNumber(const CDatalogLogContext& log, const char16_t* name);

struct CachePaths {
  explicit CachePaths(const CDatalogLogContext& log);

  const std::string& OfEngine(DWORD managing) const { return managing == 0 || managing == 2 ? first : second; }

  const std::string first, second;
};

struct AttendantSignals {
  explicit AttendantSignals(const CDatalogLogContext& log);

  const std::unique_ptr<sys::NamedEvent> from_attendant, to_attendant;
};

// A killed process leaves ServiceThreadRunning at 1. What a service thread holds goes with it.
std::unique_ptr<sys::NamedEvent> HoldSignOfLife(const CDatalogLogContext& log);
bool HasSignOfLife(LONG instance);

}  // namespace datalog

#include "platform/smtp/service/refusals.h"

#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr DWORD kMinute = 60'000;

}  // namespace

Refusals::Refusals(std::string what, Journal journal) : what_(std::move(what)), journal_(std::move(journal)) {
  timers_.emplace().Add([this] { EndMinute(); }, kMinute, kMinute);
}

Refusals::~Refusals() {
  timers_.reset();
  EndMinute();
}

void Refusals::Tell(std::string_view line) {
  if (++count_ <= kLinesOfMinute) journal_(line);
}

void Refusals::EndMinute() {
  const DWORD count = count_.exchange(0);
  if (count > kLinesOfMinute) journal_(text::Format("%lu more %s in the last minute", count - kLinesOfMinute, what_));
}

}  // namespace smtp

#include "platform/smtp/service/refusal_lines.h"

#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr DWORD kMinute = 60'000;

}  // namespace

RefusalLines::RefusalLines(std::string what, Journal journal) : what_(std::move(what)), journal_(std::move(journal)) {
  timers_.Add([this] { EndMinute(); }, kMinute, kMinute);
}

RefusalLines::~RefusalLines() {
  EndMinute();
}

void RefusalLines::Tell(std::string_view line) {
  if (++count_ <= kLinesOfMinute) journal_(line);
}

void RefusalLines::EndMinute() {
  const DWORD count = count_.exchange(0);
  if (count > kLinesOfMinute) journal_(text::Format("%lu more %s in the last minute", count - kLinesOfMinute, what_));
}

}  // namespace smtp

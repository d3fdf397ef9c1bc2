#include "platform/system/trace.h"

#include <unistd.h>

#include <cstdlib>

#include "platform/text/convert.h"

namespace sys {
namespace {

struct State {
  std::mutex lock;
  std::function<void(std::string_view)> sink;
  const bool to_standard_error = std::getenv("QUILLON_TRACE") != nullptr;
  std::atomic<bool> active = to_standard_error;
};

// Never destroyed: libraries trace while the process ends.
State& TheState() {
  static State& state = *new State;
  return state;
}

// One write a text, so that texts of several threads and processes don't mix.
void WriteToStandardError(std::string_view text) {
  std::string line(text);
  if (!line.ends_with('\n')) line += '\n';
  if (write(STDERR_FILENO, line.data(), line.size()) < 0) return;  // There is no other place to tell it.
}

}  // namespace

bool IsTracing() {
  return TheState().active;
}

void Trace(std::string_view text) {
  State& state = TheState();
  if (!state.active) return;
  std::lock_guard guard(state.lock);
  if (state.sink) state.sink(text);
  if (state.to_standard_error) WriteToStandardError(text);
}

void Trace(std::u16string_view text) {
  if (IsTracing()) Trace(text::ToUtf8(text));
}

void SetTraceSink(std::function<void(std::string_view)> sink) {
  State& state = TheState();
  std::lock_guard guard(state.lock);
  state.sink = std::move(sink);
  state.active = state.sink || state.to_standard_error;
}

}  // namespace sys

/*
 * Runs deeds so that a failure ends in a message box, either at once or from a queue that the
 * event loop starts.
 */
#include "console/view/guard.h"

#include <deque>

#include "console/view/texts.h"
#include "platform/com/described.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"
#include "platform/ui/scope.h"

namespace view {

void Guard(const std::function<void()>& deed) {
  std::u16string reason;
  try {
    return deed();
  } catch (const _com_error& error) {
    reason = com::ReasonOf(error);
  } catch (const std::exception& error) {
    reason = text::FromUtf8(error.what());
  }
  ui::host().ShowBox(MessageOf(Word::kFailed, ui::Icon::kError, reason));
}

void Later(std::function<void()> deed) {
  ui::Loop::Post([deed = std::move(deed)] {
    static std::deque<std::function<void()>> due;
    static int running = 0;
    due.push_back(deed);
    // A deed that opens a dialog runs the loop inside itself; what arrives then only joins `due`,
    // and the outer round takes it up in order.
    if (running > 0) return;
    const ui::Counted counted(running);
    while (!due.empty()) {
      const std::function<void()> next = std::move(due.front());
      due.pop_front();
      Guard(next);
    }
  });
}

}  // namespace view

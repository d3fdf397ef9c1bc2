#include "console/view/guard.h"

#include "console/view/texts.h"
#include "platform/com/described.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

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

}  // namespace view

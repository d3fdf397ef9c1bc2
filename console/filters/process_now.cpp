/*
 * Wakes a training task through a named event, which must already exist, and tells the user how
 * that went. Both requests go through Signal, which opens the event, stops if it is already set,
 * runs a preparation and only then sets it. For IMAP the preparation tries the settings and copies
 * them into a shared memory area, so they are in place before the task is woken.
 */
#include "console/filters/process_now.h"

#include "console/common/settings.h"
#include "platform/system/error.h"
#include "platform/system/named_area.h"
#include "platform/system/named_event.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "tasks/process_now.h"

namespace console {
namespace {

using training::ImapSettingsArea;

constexpr int kUnderWay = 461, kBegun = 22937, kNotRunning = 22938;

// Clearing the field first wipes the rest of a longer earlier value and leaves a closing null. A
// value that does not fit is cut to one byte less than the field.
void Fill(std::span<char> field, const std::u16string& value) {
  std::ranges::fill(field, '\0');
  text::ToAnsi(value).copy(field.data(), field.size() - 1);
}

bool WriteSharedImapSettings(const ImapSettings& settings) {
  const auto shared = sys::NamedArea::Open(training::kImapSettingsArea, sizeof(ImapSettingsArea));
  if (!shared) {
    g_consoleSettings.Log(kError, u"CPFIMAPDlg::OpenFileMapping failed (0x%X)", sys::LastError());
    return false;
  }
  ImapSettingsArea& area = *static_cast<ImapSettingsArea*>(shared->data());
  area.revision = ImapSettingsArea::kFresh;
  Fill(area.server, settings.server);
  Fill(area.user, settings.user);
  Fill(area.password, settings.password);
  area.port = WORD(settings.port);
  area.use_ssl = settings.use_ssl;
  return true;
}

void Signal(
    std::u16string_view event_name, const std::function<bool()>& prepare = [] { return true; }) {
  const auto event = sys::NamedEvent::Open(event_name);
  if (!event) return ui::ShowError(kNotRunning);
  if (event->IsSet()) return ui::Inform(kUnderWay);
  // No message here, since the preparation reports its own failure. The event stays unset, so no
  // pass begins with half-prepared settings.
  if (!prepare()) return;
  event->Set();
  ui::Inform(kBegun);
}

}  // namespace

void RequestProcessNow() {
  Signal(training::kStoreTaskEvent);
}

void RequestProcessNow(const ImapSettings& settings, const std::function<bool()>& test) {
  Signal(training::kImapTaskEvent, [&] {
    if (!test()) return false;
    if (WriteSharedImapSettings(settings)) return true;
    g_consoleSettings.Log(kError, u"Failed to write shared memory, not polling");
    ui::ShowError(kNotRunning);
    return false;
  });
}

}  // namespace console

// The host that has a screen. The loop stays the model's: Qt's own is never run, only asked for its events.
#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>
#include <functional>
#include <map>
#include <vector>

#include "platform/ui/host.h"

class QSocketNotifier;

namespace view {

class Window;

// It is the host as long as it exists.
class QtHost : public ui::Host, private QObject {
 public:
  QtHost();
  ~QtHost() override;

  // Sheets stand above `window`, and `show` gets the notices, those that have come so far too.
  void SetMainWindow(QWidget* window, std::function<void(const ui::Box&)> show);
  Window* WindowOf(const void* dialog_or_sheet) const { return windows_.at(dialog_or_sheet); }
  QWidget* Front() const;  // the window that a new one belongs to

  void Open(ui::Dialog& dialog, bool modal) override;
  void Close(ui::Dialog& dialog) override { Dismiss(&dialog); }
  void Open(ui::Sheet& sheet) override;
  void Raise(ui::Sheet& sheet) override;
  void Close(ui::Sheet& sheet) override { Dismiss(&sheet); }
  size_t ShowBox(const ui::Box& box) override;
  void ShowNotice(const ui::Box& notice) override;
  std::optional<ui::FileChoice> ChooseFile(const ui::FileRequest& request) override;
  int PopUp(const std::vector<ui::MenuItem>& items, const ui::Control& at) override;
  void ShowHelp(int number) override;
  bool OpenAddress(std::u16string_view address) override;
  void WaitForEvents(std::span<const int> descriptors, DWORD milliseconds) override;
  void SetWaiting(bool waiting) override;

 private:
  void Dismiss(const void* model);
  void NoteUse(QWidget& window, const QEvent& event);
  bool eventFilter(QObject* receiver, QEvent* event) override;

  QPointer<QWidget> main_window_;
  QPointer<QWidget> in_use_;  // Qt's active window would be one that has just closed, or none
  std::function<void(const ui::Box&)> show_notice_;
  std::vector<ui::Box> early_notices_;
  std::map<const void*, Window*> windows_;
  std::vector<QWidgetList> deaf_;                            // for each wait, the windows that were open when it began
  std::vector<std::unique_ptr<QSocketNotifier>> notifiers_;  // of the innermost WaitForEvents
};

}  // namespace view

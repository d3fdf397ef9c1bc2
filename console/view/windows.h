// The windows of dialogs, sheets and messages: content that scrolls if it must, above a line of buttons.
#pragma once

#include <QDialog>
#include <optional>

#include "platform/ui/host.h"

class QBoxLayout;
class QPushButton;
class QScrollArea;

namespace view {

class Window : public QDialog {
 public:
  void Present();
  // Lets go of the model, gives the focus back and deletes itself as soon as it can.
  void Dismiss();

 protected:
  // The width that it has at least, in characters.
  Window(QWidget* parent, int width);

  QBoxLayout& footer() const { return *footer_; }
  void SetHeader(QWidget* header);
  // What was shown before is kept, hidden. The window grows with its content, by `spare_lines` more at first.
  void SetContent(QWidget* content, int spare_lines = 0);
  void Fit();

  virtual void Detach() {}
  virtual void OnEnter() = 0;
  virtual void OnAccept() { OnEnter(); }  // Ctrl+Enter, which no control keeps for itself
  virtual void OnEscape() = 0;            // and the close box
  virtual void OnHelp() {}

 private:
  void StepAside();
  void MoveWithinScreen(QPoint place);
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  bool eventFilter(QObject*, QEvent* event) override;

  QScrollArea* const area_;
  QWidget* const footer_widget_;
  QBoxLayout* const footer_;
  const int least_width_;
  int spare_lines_ = 0;
  bool dismissed_ = false;
};

Window* NewDialogWindow(ui::Dialog& dialog, QWidget* parent);
Window* NewSheetWindow(ui::Sheet& sheet, QWidget* parent);

class BoxWindow final : public Window {
 public:
  BoxWindow(const ui::Box& box, QWidget* parent);
  std::optional<size_t> answer() const { return answer_; }

 private:
  void OnEnter() override { answer_ = 0; }
  void OnEscape() override { answer_ = last_; }

  size_t last_ = 0;
  std::optional<size_t> answer_;
};

}  // namespace view

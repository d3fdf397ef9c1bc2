// The controls of one dialog or page, laid out. All rules of layout stand in form.cpp.
#pragma once

#include <QWidget>
#include <vector>

#include "platform/ui/dialog.h"

class QBoxLayout;
class QLabel;

namespace view {

class ControlView;

class Form final : public QWidget {
 public:
  // The `buttons` of a dialog go into `footer`.
  Form(ui::Dialog& dialog, QBoxLayout& footer);

  // From now on the dialog may go.
  void Detach();
  // The control that the dialog has asked for, or else the first that takes the focus.
  void TakeFocus();
  bool grows() const { return grows_; }  // it has use for more height

 private:
  // A control with all that belongs to it.
  struct Piece {
    QWidget* whole = nullptr;
    QLabel* caption = nullptr;        // in front of it, where it can line up with others
    bool tall = false, wide = false;  // it takes what room there is
  };

  Piece Make(ui::Control& control, bool fills = false);
  Piece MakeField(ui::Control& control, ControlView& view, bool fills);
  Piece MakeSwitch(ui::Control& control, ControlView& view);
  Piece MakeGroup(ui::Control& control, ControlView& view);
  Piece MakeRow(ui::Control& control, ControlView& view);
  Piece Flow(const std::vector<ui::Control*>& controls, QBoxLayout& column);

  ui::Dialog& dialog_;
  std::vector<ControlView*> views_;
  QWidget* asked_for_ = nullptr;
  bool grows_ = false;
};

}  // namespace view

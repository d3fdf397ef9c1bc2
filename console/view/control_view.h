// What shows one control of the model, and hands on to it what the person does. It decides nothing.
#pragma once

#include <QWidget>

#include "console/view/guard.h"
#include "platform/ui/control.h"

class QLabel;

namespace view {

// It belongs to its widget, which may outlive the control: after Detach it touches the control no more.
class ControlView : public QObject {
 public:
  QWidget& widget() const { return widget_; }
  // `whole` holds the widget with all that belongs to it, such as its caption, which may be null.
  void Attach(QWidget& whole, QLabel* caption);
  void Detach();

 protected:
  ControlView(ui::Control& control, QWidget* widget) : QObject(widget), control_(&control), widget_(*widget) {}

  bool attached() const { return control_ != nullptr; }
  virtual void Update(ui::Change) {}

  // Runs what a person has done, and then shows what the model has made of it.
  template <class Deed>
  void Act(const Deed& deed) {
    if (!control_ || updating_) return;
    Guard(deed);
    Follow(ui::Change::kValue);
  }
  template <class Sender, class Signal, class Deed>
  void On(Sender* sender, Signal signal, Deed deed) {
    connect(sender, signal, this, [this, deed] { Act(deed); });
  }

 private:
  void Follow(ui::Change change);

  ui::Control* control_;
  QWidget& widget_;
  QWidget* whole_ = nullptr;
  QLabel* caption_ = nullptr;
  bool updating_ = false;
};

// For any control; one that only holds others gets an empty widget.
ControlView* NewControlView(ui::Control& control);
ControlView* NewListView(ui::Control& list);
ControlView* NewWeekView(ui::Control& week);

}  // namespace view

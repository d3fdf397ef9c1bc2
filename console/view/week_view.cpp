// The week grid: a row for each day and a cell for each hour. Dragging switches a block; a heading, its row or column.
#include <QKeyEvent>
#include <QPainter>

#include "console/view/control_view.h"
#include "console/view/icons.h"
#include "console/view/texts.h"
#include "platform/ui/user.h"

namespace view {
namespace {

// The day and hour counts come from the control, so grid and model can't differ on them.
constexpr int kDays = ui::WeekControl::kDays, kHours = ui::WeekControl::kHours;

// A cell is a point: x is the hour and y the day. The headings stand at -1.
class Grid final : public QWidget {
 public:
  // The text behind `days_` has to hold a line for each day, as `paintEvent` takes `days_[day]`
  // unchecked. The widest name decides where the first hour begins.
  Grid() : days_(Say(Word::kDays).split(u'\n')) {
    for (const QString& day : days_) left_ = std::max(left_, fontMetrics().horizontalAdvance(day) + kSpacing);
    setMinimumSize(left_ + kHours * Lines(1.1), top_ + kDays * RowHeight());
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setFocusPolicy(Qt::StrongFocus);
    setToolTip(Say(Word::kWeekTip));
  }

  // Row after row: day 2, hour 5 is at 2 * kHours + 5. This is a copy for painting, which the grid
  // itself never changes.
  ui::WeekControl::Hours hours;
  std::function<void(const QRect& block, bool on)> mark;

 private:
  bool IsOn(QPoint cell) const { return hours[size_t(cell.y() * kHours + cell.x())]; }
  // Brings a heading's -1 to 0, and a place beyond the far edge to the last cell.
  static QPoint Inside(QPoint cell) {
    return {std::clamp(cell.x(), 0, kHours - 1), std::clamp(cell.y(), 0, kDays - 1)};
  }
  // Each corner counts as a rectangle of one cell, so a drag may go in any direction: from hour 5,
  // day 3 back to hour 2, day 1 gives hours 2 to 5 of days 1 to 3.
  QRect Block() const { return QRect(anchor_, anchor_).united(QRect(cursor_, cursor_)); }
  // Multiplies before it divides, so that rounding does not add up. With 250 pixels for 24 hours,
  // the columns start at 0, 10, 20, 31, and the last one ends at exactly 250.
  int LeftOf(int hour) const { return left_ + (width() - left_) * hour / kHours; }
  QRect PlaceOf(QPoint cell) const {
    return {LeftOf(cell.x()), top_ + cell.y() * RowHeight(), LeftOf(cell.x() + 1) - LeftOf(cell.x()), RowHeight()};
  }
  // The headings are tested for first, because division rounds towards zero and would turn a place
  // just left of the grid into hour 0. The result can lie past the last cell, so callers clamp it.
  QPoint CellAt(QPoint place) const {
    return {place.x() < left_ ? -1 : (place.x() - left_) * kHours / (width() - left_),
            place.y() < top_ ? -1 : (place.y() - top_) / RowHeight()};
  }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.setPen(palette().placeholderText().color());
    for (int hour = 0; hour < kHours; hour += 3) {
      painter.drawText(QRect(LeftOf(hour) + 1, 0, width(), top_), Qt::AlignVCenter, QString::asprintf("%02d:00", hour));
    }
    painter.setPen(palette().text().color());
    for (int day = 0; day < kDays; ++day) {
      painter.drawText(QRect(0, top_ + day * RowHeight(), left_, RowHeight()), Qt::AlignVCenter, days_[day]);
      for (int hour = 0; hour < kHours; ++hour) PaintCell(painter, {hour, day});
    }
    if (hasFocus()) PaintBox(painter, PlaceOf(anchor_).united(PlaceOf(cursor_)), {}, ColourOf(Tone::kText), 3);
  }

  void PaintCell(QPainter& painter, QPoint cell) const {
    const QRect place = PlaceOf(cell).adjusted(1, 1, -1, -1);
    // During a drag the cells of the block show what they would become, while `hours` stays as it
    // is.
    if (!(dragging_ && Block().contains(cell) ? *dragging_ : IsOn(cell))) {
      return PaintBox(painter, place, Mix(palette().base().color(), ColourOf(Tone::kText), 0.07), {}, 3);
    }
    PaintBox(painter, place, ColourOf(isEnabled() ? Tone::kAccent : Tone::kBorder), {}, 3);
    Icon("tick", Tone::kOnAccent).paint(&painter, QRect(place.center() - QPoint(5, 5), QSize(12, 12)));
  }

  // A press on a heading puts the two corners at the ends of its row or column; in the top left
  // corner, where both are -1, it takes the whole week. The anchor's cell decides the new state
  // for all of the block.
  void mousePressEvent(QMouseEvent* event) override {
    const QPoint cell = CellAt(event->position().toPoint());
    anchor_ = cursor_ = Inside(cell);
    if (cell.x() < 0) cursor_.setX(kHours - 1);
    if (cell.y() < 0) cursor_.setY(kDays - 1);
    dragging_ = !IsOn(anchor_);
    update();
  }

  void mouseMoveEvent(QMouseEvent* event) override {
    const QPoint cell = CellAt(event->position().toPoint());
    // A move over the headings is passed over, so that a row chosen by its heading stays whole if
    // the mouse trembles there.
    if (!dragging_ || cell.x() < 0 || cell.y() < 0) return;
    cursor_ = Inside(cell);
    update();
  }

  void mouseReleaseEvent(QMouseEvent*) override {
    // The drag ends before `mark` is called, so a repaint that this causes shows `hours` again. A
    // release without a press does nothing.
    if (const std::optional<bool> on = std::exchange(dragging_, std::nullopt)) mark(Block(), *on);
  }

  void keyPressEvent(QKeyEvent* event) override {
    const int key = event->key();
    if (key == Qt::Key_Space) return mark(Block(), !IsOn(anchor_));
    const QPoint step((key == Qt::Key_Right) - (key == Qt::Key_Left), (key == Qt::Key_Down) - (key == Qt::Key_Up));
    // Other keys, such as Enter and Escape, go on to the window.
    if (step.isNull()) return event->ignore();
    cursor_ = Inside(cursor_ + step);
    // With Shift the anchor stays and the block stretches; without it the block shrinks to the
    // cell under the cursor.
    if (!(event->modifiers() & Qt::ShiftModifier)) anchor_ = cursor_;
    update();
  }

  const QStringList days_;
  const int top_ = Lines(1.4);
  int left_ = 0;
  // Opposite corners of the block, both always within the grid.
  QPoint anchor_, cursor_;
  std::optional<bool> dragging_;  // what the block will become
};

// Ties the grid to its control: a finished block goes to the control as user input, and `Update`
// fetches the hours that result.
class WeekView final : public ControlView {
 public:
  explicit WeekView(ui::Control& control)
      : ControlView(control, new Grid),
        week_(static_cast<ui::WeekControl&>(control)),
        grid_(static_cast<Grid&>(widget())) {
    grid_.mark = [this](const QRect& block, bool on) {
      // Day before hour, and both ends belong to the block: hours 2 to 5 of days 1 to 3 are passed
      // as 1, 2, 3, 5.
      Act([&] { ui::user::Mark(week_, block.top(), block.left(), block.bottom(), block.right(), on); });
    };
  }

 private:
  void Update(ui::Change) override {
    grid_.hours = week_.hours();
    grid_.update();
  }

  ui::WeekControl& week_;
  Grid& grid_;
};

}  // namespace

ControlView* NewWeekView(ui::Control& week) {
  return new WeekView(week);
}

}  // namespace view

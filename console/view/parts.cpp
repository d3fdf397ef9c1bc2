/*
 * Builds and paints the small widgets that windows are put together from. WrappingRow measures and
 * places its items with one routine, so the height it promises and the lines it lays out agree.
 * Note hands its icon's name to a Picture and picks a tone by the same name, which becomes colours
 * only when it paints.
 */
#include "console/view/parts.h"

#include <QAbstractItemView>
#include <QBoxLayout>
#include <QHelpEvent>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QToolTip>

#include "console/view/flat_style.h"
#include "console/view/icons.h"

namespace view {
namespace {

QBoxLayout* NewBox(QBoxLayout::Direction direction, QWidget* owner, int spacing) {
  auto* const layout = new QBoxLayout(direction, owner);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(spacing);
  return layout;
}

}  // namespace

QBoxLayout* NewColumn(QWidget* owner, int spacing) {
  return NewBox(QBoxLayout::TopToBottom, owner, spacing);
}

QBoxLayout* NewRow(QWidget* owner, int spacing) {
  return NewBox(QBoxLayout::LeftToRight, owner, spacing);
}

// The caller owns the item from here on. Past the end comes null, which ends Qt's loops that empty
// a layout.
QLayoutItem* WrappingRow::takeAt(int index) {
  if (!itemAt(index)) return nullptr;
  QLayoutItem* const taken = items_[index].release();
  items_.erase(items_.begin() + index);
  return taken;
}

// One item to a line is the narrowest form, so the largest item sets the size. The height of
// further lines comes from heightForWidth.
QSize WrappingRow::minimumSize() const {
  QSize size;
  for (const auto& item : items_) size = size.expandedTo(item->minimumSize());
  return size.grownBy(contentsMargins());
}

void WrappingRow::setGeometry(const QRect& place) {
  QLayout::setGeometry(place);
  Arrange(place, true);
}

int WrappingRow::Arrange(const QRect& place, bool moves) const {
  const QRect inside = place.marginsRemoved(contentsMargins());
  QPoint next = inside.topLeft();
  int line_height = 0;
  for (const auto& item : items_) {
    if (item->isEmpty()) continue;
    const QSize size = item->sizeHint();
    // The first item of a line stays even if it is too wide, as a new line has no more room.
    // QRect::right() is one short of the edge: in 100 pixels from 0 it is 99, so an item 40 wide
    // at 60 fits and one 41 wide wraps.
    if (next.x() > inside.left() && next.x() + size.width() > inside.right() + 1) {
      next = {inside.left(), next.y() + line_height + kSpacing};
      line_height = 0;
    }
    if (moves) item->setGeometry({next, size});
    next.rx() += size.width() + kSpacing;
    line_height = std::max(line_height, size.height());
  }
  return next.y() + line_height + contentsMargins().bottom() - place.top();
}

QPushButton* NewButton(const QString& caption, bool prominent) {
  auto* const button = new QPushButton(caption);
  button->setAutoDefault(false);
  button->setProperty(kProminent, prominent);
  return button;
}

// The names stand in the order of ui::Icon's values, so a change there has to be made here too.
const char* IconName(ui::Icon icon) {
  constexpr const char* kNames[] = {"information", "warning", "error", "question"};
  return kNames[int(icon)];
}

Picture::Picture(int size, bool on_tile) : on_tile_(on_tile) {
  setFixedSize(size, size);
}

void Picture::Set(std::string_view name) {
  icon_ = Icon(name, Tone::kAccent);
  // A widget without a parent is a window of its own, and setHidden(false) would put it on the
  // screen. Until it has a parent it can only be hidden.
  if (icon_.isNull() || parentWidget()) setHidden(icon_.isNull());
  update();
}

void Picture::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  if (on_tile_) return PaintTile(painter, rect(), icon_);
  icon_.paint(&painter, rect(), Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
}

void PaintTile(QPainter& painter, const QRect& place, const QIcon& icon) {
  QColor ground = ColourOf(Tone::kAccent);
  ground.setAlphaF(0.1F);
  // A tile 40 wide has an inset of 8, which leaves the icon 24.
  const int inset = place.width() / 5;
  PaintBox(painter, place, ground, {}, inset);
  icon.paint(&painter, place.adjusted(inset, inset, -inset, -inset));
}

Note::Note() : picture_(new Picture(Lines(1.2))), label_(NewLabel({})) {
  QBoxLayout* const row = NewRow(this, 10);
  row->setContentsMargins(12, kSpacing, kSpacing, kSpacing);
  row->addWidget(picture_);
  row->addWidget(label_, 1);
  label_->setTextInteractionFlags(Qt::TextSelectableByMouse);
  // Has to follow the line above, since selectable text makes a QLabel take the focus on a click.
  label_->setFocusPolicy(Qt::NoFocus);
}

void Note::Set(const QString& text, std::string_view icon) {
  label_->setText(text);
  picture_->Set(icon);
  tone_ = OwnTone(icon).value_or(Tone::kAccent);
  update();
}

void Note::Add(QWidget* at_the_end) {
  layout()->addWidget(at_the_end);
}

void Note::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const QColor ground = palette().base().color(), colour = ColourOf(isEnabled() ? tone_ : Tone::kBorder);
  PaintBox(painter, rect(), Mix(ground, colour, 0.08), Mix(ground, colour, 0.3));
}

void MakeSidebar(QAbstractItemView& items) {
  QPalette palette = items.palette();
  palette.setColor(QPalette::Base, palette.window().color());
  items.setPalette(palette);
  items.setProperty(kSidebar, true);
  items.setFrameShape(QFrame::NoFrame);
  items.setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  items.setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
}

bool TableCells::helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                           const QModelIndex& cell) {
  const bool has_room = sizeHint(option, cell).width() <= option.rect.width();
  // Escaped, a less-than sign in the cell stays a plain character. The paragraph makes the text
  // rich, so the tip can wrap it. An empty text hides a tip that is still showing.
  const QString text = "<p>" + cell.data().toString().toHtmlEscaped() + "</p>";
  QToolTip::showText(event->globalPos(), has_room ? QString() : text, view);
  return true;
}

QLabel* AddEmptyText(QAbstractScrollArea& list, const QString& text) {
  QLabel* const label = NewLabel(text, TextRole::kMuted);
  label->setAlignment(Qt::AlignCenter);
  // Clicks on the text have to reach the list below it.
  label->setAttribute(Qt::WA_TransparentForMouseEvents);
  QBoxLayout* const layout = NewColumn(list.viewport());
  layout->setContentsMargins(kMargin, 0, kMargin, 0);
  layout->addWidget(label);
  return label;
}

}  // namespace view

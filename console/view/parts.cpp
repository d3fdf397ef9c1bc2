#include "console/view/parts.h"

#include <QAbstractItemView>
#include <QBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QPushButton>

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

QPushButton* NewButton(const QString& caption, bool prominent) {
  auto* const button = new QPushButton(caption);
  button->setAutoDefault(false);
  button->setProperty(kProminent, prominent);
  return button;
}

const char* IconName(ui::Icon icon) {
  constexpr const char* kNames[] = {"information", "warning", "error", "question"};
  return kNames[int(icon)];
}

Picture::Picture(int size, bool on_tile) : on_tile_(on_tile) {
  setFixedSize(size, size);
}

void Picture::Set(std::string_view name) {
  icon_ = Icon(name, Tone::kAccent);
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

QLabel* AddEmptyText(QAbstractScrollArea& list, const QString& text) {
  QLabel* const label = NewLabel(text, TextRole::kMuted);
  label->setAlignment(Qt::AlignCenter);
  label->setAttribute(Qt::WA_TransparentForMouseEvents);
  QBoxLayout* const layout = NewColumn(list.viewport());
  layout->setContentsMargins(kMargin, 0, kMargin, 0);
  layout->addWidget(label);
  return label;
}

}  // namespace view

/*
 * Goes through a window twice and returns what is wrong with its layout as short sentences.
 * LookInto descends through the widgets and compares sizes, positions and scroll ranges; LookFor
 * descends through the dialog's controls and compares their visibility with that of the widgets
 * named after their ids. Both append to the one list that FindLayoutFlaws makes, so an empty list
 * means that nothing was found. Sizes are read as they stand, so the layout has to be settled
 * before the call.
 */
#include "console/view/shots/flaws.h"

#include <QAbstractButton>
#include <QLabel>
#include <QLayout>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>

namespace view {
namespace {

QString NameOf(const QWidget& widget) {
  const QString text = widget.property("text").toString().left(40);
  return QString(widget.metaObject()->className()) + u' ' + (text.isEmpty() ? widget.objectName() : u'"' + text + u'"');
}

bool IsCutOff(const QWidget& widget) {
  // A widget's geometry is in its parent's coordinates, as the parent's rect() is, so the two
  // compare directly. A widget without a parent must not come here.
  if (!widget.parentWidget()->rect().contains(widget.geometry())) return true;
  const auto* const label = qobject_cast<const QLabel*>(&widget);
  if (label && label->wordWrap()) {
    // The height that a wrapped label needs depends on the width it was given, so its minimum size
    // hint alone can't tell.
    return !label->text().isEmpty() && (widget.height() < widget.heightForWidth(widget.width()) ||
                                        widget.width() < widget.minimumSizeHint().width());
  }
  const bool has_one_line = label || qobject_cast<const QAbstractButton*>(&widget);
  // expandedTo() takes the larger of each dimension: 80 × 20 with a hint of 90 × 18 becomes 90 ×
  // 20, which differs, so the text lacks room.
  return has_one_line && widget.sizePolicy().horizontalPolicy() != QSizePolicy::Ignored &&
         widget.size().expandedTo(widget.minimumSizeHint()) != widget.size();
}

void LookInto(const QWidget& parent, bool may_scroll, QStringList& flaws) {
  if (const auto* const area = qobject_cast<const QScrollArea*>(&parent)) {
    if (area->horizontalScrollBar()->maximum() > 0) flaws.append("it is too wide for the screen");
    if (area->verticalScrollBar()->maximum() > 0 && !may_scroll) flaws.append("it is too tall for the screen");
    return LookInto(*area->widget(), may_scroll, flaws);
  }
  // What is inside Qt's own widgets is not ours to judge.
  if (!parent.layout() && !parent.inherits("QSplitter")) return;
  QList<const QWidget*> before;
  for (const QWidget* const child : parent.findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
    if (!child->isVisible() || child->isWindow() || child->size().isEmpty() || child->inherits("QSplitterHandle"))
      continue;
    if (IsCutOff(*child)) flaws.append(NameOf(*child) + " is cut off");
    // Comparing with the earlier siblings alone names a pair once, and no widget is compared with
    // itself.
    for (const QWidget* const other : before) {
      if (other->geometry().intersects(child->geometry())) flaws.append(NameOf(*child) + " overlaps " + NameOf(*other));
    }
    before.append(child);
    LookInto(*child, may_scroll, flaws);
  }
}

void LookFor(const ui::Control& holder, const QWidget& window, QStringList& flaws) {
  for (const ui::Control* const control : holder.children()) {
    const QString id = QString::number(control->id());
    const auto is_shown = [](const QWidget* widget) { return widget->isVisible(); };
    // Several widgets may bear the same id, and one that is visible is enough. Controls with the
    // id 0 can't be told apart and are passed over, but their children are still looked at.
    if (control->id() && std::ranges::any_of(window.findChildren<QWidget*>(id), is_shown) != control->visible()) {
      flaws.append("control " + id + (control->visible() ? " is missing" : " is shown, though hidden"));
    }
    LookFor(*control, window, flaws);
  }
}

}  // namespace

QStringList FindLayoutFlaws(const QWidget& window, const ui::Dialog* dialog, bool may_scroll) {
  QStringList flaws;
  const QSize screen = window.screen()->availableSize();
  if (window.size().boundedTo(screen) != window.size()) flaws.append("it is larger than the screen");
  LookInto(window, may_scroll || !dialog, flaws);  // a node's cards scroll
  if (dialog) LookFor(dialog->root(), window, flaws);
  return flaws;
}

}  // namespace view

// Small widgets that the windows share.
#pragma once

#include <QIcon>
#include <QLayout>
#include <QStyledItemDelegate>
#include <QWidget>
#include <memory>
#include <string_view>
#include <vector>

#include "console/view/look.h"
#include "platform/ui/host.h"

class QAbstractItemView;
class QAbstractScrollArea;
class QBoxLayout;
class QLabel;
class QPushButton;

namespace view {

// Without margins.
QBoxLayout* NewColumn(QWidget* owner = nullptr, int spacing = kSpacing);
QBoxLayout* NewRow(QWidget* owner = nullptr, int spacing = kSpacing);

// Widgets side by side, in as many lines as they need.
class WrappingRow final : public QLayout {
 public:
  int count() const override { return int(items_.size()); }
  void addItem(QLayoutItem* item) override { items_.emplace_back(item); }
  QLayoutItem* itemAt(int index) const override {
    return size_t(index) < items_.size() ? items_[index].get() : nullptr;
  }
  QLayoutItem* takeAt(int index) override;

  QSize minimumSize() const override;
  QSize sizeHint() const override { return minimumSize(); }
  bool hasHeightForWidth() const override { return true; }
  int heightForWidth(int width) const override { return Arrange({0, 0, width, 0}, false); }
  void setGeometry(const QRect& place) override;

 private:
  int Arrange(const QRect& place, bool moves) const;  // returns the height

  std::vector<std::unique_ptr<QLayoutItem>> items_;
};

// Enter presses it only while it has the focus; which one is the default is for the window to say.
QPushButton* NewButton(const QString& caption, bool prominent = false);

const char* IconName(ui::Icon icon);

// An icon, alone or on a tile. Without one it is hidden.
class Picture final : public QWidget {
 public:
  explicit Picture(int size, bool on_tile = false);
  void Set(std::string_view name);

 private:
  void paintEvent(QPaintEvent*) override;

  const bool on_tile_;
  QIcon icon_;
};
void PaintTile(QPainter& painter, const QRect& place, const QIcon& icon);

// A text that is set apart on a tinted ground, behind an icon.
class Note final : public QWidget {
 public:
  Note();
  void Set(const QString& text, std::string_view icon);
  void Add(QWidget* at_the_end);

 private:
  void paintEvent(QPaintEvent*) override;

  Picture* const picture_;
  QLabel* const label_;
  Tone tone_ = Tone::kAccent;
};

// Makes a list or a tree the side of its window, on whose ground it then stands.
void MakeSidebar(QAbstractItemView& items);

// The cells of a table. A text that has no room in its cell is shown whole while the mouse rests on it.
class TableCells : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

 private:
  bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                 const QModelIndex& cell) override;
};

// Says in the middle of a list what belongs in it. The list shows it while it is empty.
QLabel* AddEmptyText(QAbstractScrollArea& list, const QString& text);

}  // namespace view

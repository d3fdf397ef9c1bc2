// The right side of the main window: what the selected node says of itself, its buttons, and its rows or its page.
#pragma once

#include <QWidget>

#include "platform/ui/frame/frame.h"

class QLabel;
class QScrollArea;
class QStyledItemDelegate;
class QTreeWidget;

namespace view {

class Document;
class Note;
class Picture;
class WrappingRow;

class PaneView final : public QWidget {
 public:
  explicit PaneView(ui::Frame& frame);

  void Show();
  void ShowSelection();
  void BeginRename();
  QTreeWidget& rows() const { return *rows_; }

 private:
  QWidget* NewHeader();
  void Listen();
  void ShowText(const ui::Pane& pane);
  void ShowButtons(const ui::Pane& pane);
  void AddButton(const QString& caption, const char* icon, std::function<void()> deed);
  void ShowRows(const ui::Pane& pane);
  bool HasCards() const;
  void GiveRoom();
  void OpenRow();
  void Rename(const QString& name);
  void Follow(const QString& link);
  bool eventFilter(QObject*, QEvent* event) override;

  ui::Frame& frame_;
  Picture* const picture_;
  QLabel *const title_, *const body_;
  Note* const note_;
  WrappingRow* const buttons_;
  QWidget *const header_, *const rows_holder_;
  QScrollArea* const scroller_;
  QTreeWidget* const rows_;
  QLabel* const empty_;
  Document* const page_;
  QStyledItemDelegate *const cards_, *const names_;
  std::vector<ui::PageSummary> pages_;  // that stand in place of rows
  const ui::TreeItem* shown_ = nullptr;
  bool filling_ = false;
};

}  // namespace view

// The console's window: menus, a toolbar with the verbs, the tree, notices above the pane, and a status line.
#pragma once

#include <QMainWindow>
#include <map>

#include "platform/ui/frame/frame.h"
#include "platform/ui/host.h"

class QBoxLayout;
class QLabel;
class QTreeWidget;
class QTreeWidgetItem;

namespace view {

class PaneView;
class QtHost;

class MainWindow final : public QMainWindow {
 public:
  MainWindow(ui::Frame& frame, QtHost& host);
  ~MainWindow() override;

  void ShowAbout();
  void DismissNotices();

 private:
  QAction* NewAction(const char* icon, const QString& text, const QKeySequence& keys, std::function<void()> deed);
  void MakeMenus();
  void MakeTree();
  void MakeBody();
  void Follow(ui::Frame::Change change);
  void AddToTree(const ui::TreeItem& node, QTreeWidgetItem* parent);
  void ShowActions();
  void ShowNotice(const ui::Box& notice);
  void closeEvent(QCloseEvent* event) override;

  ui::Frame& frame_;
  QTreeWidget* const tree_;
  PaneView* const pane_;
  QBoxLayout* const notices_;
  QLabel* const status_;
  QToolBar* tools_ = nullptr;
  QMenu* action_menu_ = nullptr;
  QAction* tools_gap_ = nullptr;  // the commands stand before it
  std::map<MMC_CONSOLE_VERB, QAction*> verbs_;
  QList<QAction*> commands_;
  std::map<const ui::TreeItem*, QTreeWidgetItem*> items_;
  bool following_ = false;
};

}  // namespace view

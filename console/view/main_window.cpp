/*
 * Builds the main window around a ui::Frame, which holds the state, and redraws it when the frame
 * reports a change. What the person does goes the other way: menus, toolbar and tree turn it into
 * calls to the frame, mostly put off with Later, as such a call can rebuild the very thing that
 * sent the signal. Changes come back through Follow. following_ is set meanwhile, so that the
 * tree's own updates are not taken for a choice, and items_ ties the frame's nodes to the tree's
 * rows until the next rebuild.
 */
#include "console/view/main_window.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCloseEvent>
#include <QLabel>
#include <QMenuBar>
#include <QScopedValueRollback>
#include <QScreen>
#include <QSplitter>
#include <QStatusBar>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>

#include "console/view/guard.h"
#include "console/view/icons.h"
#include "console/view/pane_view.h"
#include "console/view/parts.h"
#include "console/view/qt_host.h"
#include "console/view/texts.h"
#include "console/view/windows.h"

namespace view {
namespace {

using Change = ui::Frame::Change;

// AddToTree has put the pointer there. The row does not own the node, so this holds while the
// frame keeps that node.
const ui::TreeItem& NodeOf(const QTreeWidgetItem& item) {
  return *static_cast<const ui::TreeItem*>(item.data(0, Qt::UserRole).value<void*>());
}

}  // namespace

MainWindow::MainWindow(ui::Frame& frame, QtHost& host)
    : frame_(frame),
      tree_(new QTreeWidget),
      pane_(new PaneView(frame)),
      notices_(NewColumn()),
      status_(NewLabel({}, TextRole::kMuted)) {
  setContextMenuPolicy(Qt::NoContextMenu);
  MakeMenus();
  MakeTree();
  // The window is filled before it observes the frame. The second call needs the menus and the
  // toolbar, since ShowActions puts commands into them.
  Follow(Change::kTree);
  MakeBody();
  Follow(Change::kPane);
  frame.Observe([this](Change change) { Follow(change); });
  host.SetMainWindow(this, [this](const ui::Box& notice) { ShowNotice(notice); });
  // resize() counts without the desktop's frame: on a screen with 768 pixels free the window is at
  // most 768 - 48 = 720 high.
  resize(QSize(Characters(165), Lines(54)).boundedTo(screen()->availableSize() - QSize(0, kTitleBar)));
  tree_->setFocus();
}

MainWindow::~MainWindow() {
  frame_.Observe({});
  // Taking the tree apart can change its current row; the handler in MakeTree then returns before
  // it puts off a call on a dying window.
  following_ = true;
  // Sheets that are still open are the host's, and go when the frame closes them.
  for (QDialog* const window : findChildren<QDialog*>(Qt::FindDirectChildrenOnly)) {
    if (dynamic_cast<Window*>(window)) window->setParent(nullptr);
  }
  // Now, while items_ and following_ still exist: the base class would delete the tree after the
  // members its handlers use.
  delete takeCentralWidget();
}

QAction* MainWindow::NewAction(const char* icon, const QString& text, const QKeySequence& keys,
                               std::function<void()> deed) {
  auto* const action = new QAction(Icon(icon), text, this);
  action->setShortcut(keys);
  // The deed may end in ShowActions, which discards the commands, so it does not run within the
  // action's own signal.
  connect(action, &QAction::triggered, this, [deed] { Later(deed); });
  return action;
}

void MainWindow::MakeMenus() {
  const auto verb = [this](MMC_CONSOLE_VERB which) { return [this, which] { frame_.Do(which); }; };
  const QList<QAction*> verbs = {
      verbs_[MMC_VERB_PROPERTIES] =
          NewAction("properties", Say(Word::kSettings), Qt::ALT | Qt::Key_Return, verb(MMC_VERB_PROPERTIES)),
      verbs_[MMC_VERB_RENAME] = NewAction("rename", Say(Word::kRename), Qt::Key_F2, [this] { pane_->BeginRename(); }),
      verbs_[MMC_VERB_DELETE] = NewAction("remove", Say(Word::kRemove), Qt::Key_Delete, verb(MMC_VERB_DELETE))};
  QAction* const help = NewAction("help", Say(Word::kHelpOnThis), Qt::Key_F1, [this] { frame_.Help(); });
  help->setIconText(Say(Word::kHelp));

  QAction* const quit = NewAction("", Say(Word::kQuit), Qt::CTRL | Qt::Key_Q, [this] { close(); });
  quit->setShortcutContext(Qt::ApplicationShortcut);

  menuBar()->addMenu(Say(Word::kFileMenu))->addAction(quit);
  action_menu_ = menuBar()->addMenu(Say(Word::kActionMenu));
  action_menu_->addActions(verbs);
  action_menu_->addSeparator();
  menuBar()
      ->addMenu(Say(Word::kHelpMenu))
      ->addActions({help, NewAction("book", Say(Word::kContents), {}, [] { ui::host().ShowHelp(0); }),
                    NewAction("about", Say(Word::kAbout), {}, [this] { ShowAbout(); })});

  tools_ = addToolBar(Say(Word::kActionMenu));
  tools_->setMovable(false);
  tools_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  tools_->addActions(verbs);
  auto* const gap = new QWidget;
  gap->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
  tools_gap_ = tools_->addWidget(gap);
  tools_->addAction(help);
}

void MainWindow::MakeTree() {
  MakeSidebar(*tree_);
  tree_->setHeaderHidden(true);
  tree_->setRootIsDecorated(false);
  tree_->setExpandsOnDoubleClick(false);  // being chosen opens a folder
  tree_->setIndentation(Lines(1.2));
  tree_->setAccessibleName(Say(Word::kFeatures));
  tree_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(tree_, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* item) {
    // Follow moves the current row by itself, and clearing the tree leaves none.
    if (following_ || !item) return;
    Later([this, node = &NodeOf(*item)] {
      // The tree may have been rebuilt since, so node is a mere address until items_ is found to
      // know it.
      if (items_.contains(node) && node != &frame_.selected()) frame_.Select(*node);
    });
  });
  // Also for a node that was current already, when currentItemChanged stays silent.
  connect(tree_, &QTreeWidget::pressed, this, [this] { Later([this] { frame_.SelectRow(std::nullopt); }); });
  connect(tree_, &QTreeWidget::activated, this,
          [this] { Later([this] { frame_.DoDefault(ui::Frame::Target::kNode); }); });
  connect(tree_, &QWidget::customContextMenuRequested, this, [this](const QPoint& place) {
    // Put off like the choice that the same press makes; at once, the menu would show the actions
    // of the earlier selection.
    Later([this, place] { action_menu_->popup(tree_->viewport()->mapToGlobal(place)); });
  });
  connect(&pane_->rows(), &QWidget::customContextMenuRequested, this,
          [this](const QPoint& place) { action_menu_->popup(pane_->rows().viewport()->mapToGlobal(place)); });
}

void MainWindow::MakeBody() {
  auto* const left = new QWidget;
  QBoxLayout* const side = NewColumn(left);
  side->setContentsMargins(kSpacing, kSpacing, 0, 0);
  side->addWidget(tree_);

  auto* const right = new QWidget;
  right->setBackgroundRole(QPalette::Base);
  right->setAutoFillBackground(true);
  QBoxLayout* const column = NewColumn(right, 0);
  column->addLayout(notices_);
  column->addWidget(pane_, 1);

  auto* const splitter = new QSplitter;
  splitter->setChildrenCollapsible(false);
  splitter->addWidget(left);
  splitter->addWidget(right);
  splitter->setStretchFactor(1, 1);
  splitter->setSizes({Characters(42), Characters(100)});

  setCentralWidget(new QWidget);
  QBoxLayout* const body = NewColumn(centralWidget(), 0);
  body->addWidget(NewRule());
  body->addWidget(splitter, 1);
  body->addWidget(NewRule());

  status_->setWordWrap(false);
  // A long status is cut off instead of making the window wider.
  status_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
  status_->setContentsMargins(12, 1, 0, 2);
  statusBar()->setSizeGripEnabled(false);
  statusBar()->addWidget(status_, 1);
}

void MainWindow::Follow(Change change) {
  // Puts back the earlier value, not false, so that a nested call leaves the outer one protected.
  const QScopedValueRollback following(following_, true);
  if (change == Change::kTree) {
    items_.clear();
    tree_->clear();
    AddToTree(frame_.root(), tree_->invisibleRootItem());
    // Depth counts from 0: the root and its children are opened, which shows three levels.
    tree_->expandToDepth(1);
  }
  if (const auto item = items_.find(&frame_.selected()); item != items_.end()) {
    tree_->setCurrentItem(item->second);
    // Not on other changes, or a folder that the person has closed would spring open again.
    if (change == Change::kPane) item->second->setExpanded(true);
  }
  if (change == Change::kTree) return;
  if (change == Change::kPane) pane_->Show();
  setWindowTitle(ToQt(ui::TitleOf(frame_.selected().parent, frame_.selected().name)));
  pane_->ShowSelection();
  ShowActions();
  status_->setText(ToQt(frame_.status()));
}

void MainWindow::AddToTree(const ui::TreeItem& node, QTreeWidgetItem* parent) {
  QTreeWidgetItem* const item = items_[&node] = new QTreeWidgetItem(parent, {ToQt(node.name)});
  item->setIcon(0, Icon(IconName(node.image), Tone::kAccent));
  item->setData(0, Qt::UserRole, QVariant::fromValue(static_cast<void*>(const_cast<ui::TreeItem*>(&node))));
  if (!node.children.empty()) {
    QFont font = tree_->font();
    font.setBold(true);
    item->setFont(0, font);
  }
  for (const auto& child : node.children) AddToTree(*child, item);
}

void MainWindow::ShowActions() {
  const ui::Actions& actions = frame_.actions();
  for (const auto& [verb, action] : verbs_) action->setEnabled(actions.Has(verb));
  for (QAction* const action : std::exchange(commands_, {})) {
    // Hidden at once, because the deletion waits for the event loop.
    action->setVisible(false);
    action->deleteLater();  // it may be the one that is being done
  }
  for (const CONTEXTMENUITEM& command : actions.commands) {
    const bool is_new = command.lInsertionPointID == CCM_INSERTIONPOINTID_PRIMARY_NEW;
    // The id is copied, as the frame's list may be another by the time the deed runs.
    commands_.append(NewAction(is_new ? "add" : "switch-on", ToQt(command.strName), {},
                               [this, id = command.lCommandID] { frame_.DoCommand(id); }));
    commands_.back()->setToolTip(ToQt(command.strStatusBarText));
  }
  action_menu_->addActions(commands_);
  tools_->insertActions(tools_gap_, commands_);
}

// One notice for an id: a new one replaces the old, and one without text just removes it.
void MainWindow::ShowNotice(const ui::Box& notice) {
  // Backwards, since deleting a widget takes its item out of the layout: when 1 of 0, 1 and 2
  // goes, 2 moves to a place already seen.
  for (int i = notices_->count(); i-- > 0;)
    if (QWidget* const other = notices_->itemAt(i)->widget(); other->property("id") == notice.id) delete other;
  if (notice.text.empty()) return;
  auto* const note = new Note;
  note->Set(ToQt(notice.text), IconName(notice.icon));
  auto* const dismiss = new QToolButton;
  dismiss->setIcon(Icon("close"));
  dismiss->setToolTip(Say(Word::kDismiss));
  dismiss->setAccessibleName(Say(Word::kDismiss));
  note->Add(dismiss);
  auto* const holder = new QWidget;
  holder->setProperty("id", notice.id);
  QBoxLayout* const margins = NewColumn(holder);
  margins->setContentsMargins(12, 12, 12, 0);
  margins->addWidget(note);
  // The button lies within the holder, and must outlive its own signal.
  connect(dismiss, &QToolButton::clicked, holder, &QObject::deleteLater);
  notices_->addWidget(holder);
}

// The loop ends because a deleted widget takes its layout item along; ShowNotice adds nothing but
// widgets.
void MainWindow::DismissNotices() {
  while (!notices_->isEmpty()) delete notices_->itemAt(0)->widget();
}

void MainWindow::ShowAbout() {
  const ui::About about = frame_.about();
  QString text = ToQt(about.name) + u'\n' + Say(Word::kVersion, about.version);
  text += "\n\n" + ToQt(about.description) + "\n\n" + ToQt(about.provider);
  // Trimming cuts the blank lines that an empty provider leaves at the end. The & that marks a key
  // in the menu would show in a title.
  ui::host().ShowBox({.id = int(Word::kAbout),
                      .text = text.trimmed().toStdU16String(),
                      .title = Say(Word::kAbout).remove(u'&').toStdU16String()});
}

void MainWindow::closeEvent(QCloseEvent* event) {
  // Refused first: if Close fails inside Guard, setAccepted is not reached and the window stays.
  event->ignore();
  Guard([&] { event->setAccepted(frame_.Close()); });
}

}  // namespace view

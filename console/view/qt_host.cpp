/*
 * Puts the model's dialogs, sheets, boxes and menus on the screen as Qt windows. Calls that need
 * an answer show their window and run ui::Loop until it is there, while WaitForEvents lets Qt
 * handle its events. windows_ leads from a model's address to its window, from Open until Close. A
 * filter on the whole application notes which window is in use, from which Front() picks the
 * parent of a new one, and swallows input during a wait.
 */
#include "console/view/qt_host.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QCheckBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QMenu>
#include <QProcess>
#include <QSocketNotifier>
#include <QTimer>
#include <QUrl>

#include "console/view/help_topics.h"
#include "console/view/help_window.h"
#include "console/view/look.h"
#include "console/view/windows.h"
#include "platform/ui/loop.h"
#include "platform/ui/sheet.h"

namespace view {
namespace {

bool IsInput(QEvent::Type type) {
  constexpr QEvent::Type kInput[] = {QEvent::MouseButtonPress,
                                     QEvent::MouseButtonRelease,
                                     QEvent::MouseButtonDblClick,
                                     QEvent::KeyPress,
                                     QEvent::KeyRelease,
                                     QEvent::ShortcutOverride,
                                     QEvent::Wheel,
                                     QEvent::ContextMenu,
                                     QEvent::InputMethod,
                                     QEvent::Drop,
                                     QEvent::Close};
  return std::ranges::count(kInput, type);
}

void Describe(QFileDialog& chooser, const ui::FileRequest& request) {
  using For = ui::FileRequest::For;
  const bool writes = request.purpose == For::kSaving || request.purpose == For::kAppending;
  chooser.setOption(QFileDialog::DontConfirmOverwrite, request.purpose == For::kAppending);
  chooser.setAcceptMode(writes ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  chooser.setFileMode(request.purpose == For::kFolder ? QFileDialog::Directory
                      : writes                        ? QFileDialog::AnyFile
                                                      : QFileDialog::ExistingFile);
  chooser.setOption(QFileDialog::ShowDirsOnly, request.purpose == For::kFolder);
  chooser.setDefaultSuffix(ToQt(request.extension));
  QStringList filters;
  for (const auto& [name, patterns] : request.filters) filters.append(ToQt(name + u" (" + patterns + u")"));
  if (!filters.isEmpty()) chooser.setNameFilters(filters);
}

}  // namespace

QtHost::QtHost() {
  QApplication::setQuitOnLastWindowClosed(false);
  qApp->installEventFilter(this);
  ui::SetHost(this);
}

QtHost::~QtHost() {
  ui::SetHost(nullptr);
  // No WaitForEvents comes after this to carry out what deleteLater has left.
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

void QtHost::SetMainWindow(QWidget* window, std::function<void(const ui::Box&)> show) {
  main_window_ = window;
  show_notice_ = std::move(show);
  // main_window_ has to be set by now, or ShowNotice would only store the notices again. The list
  // is emptied before the first one is shown, so one that comes meanwhile cannot disturb the loop.
  for (const ui::Box& notice : std::exchange(early_notices_, {})) ShowNotice(notice);
}

QWidget* QtHost::Front() const {
  if (QWidget* const modal = QApplication::activeModalWidget()) return modal;
  return in_use_ ? in_use_ : main_window_;
}

void QtHost::Open(ui::Dialog& dialog, bool) {
  (windows_[&dialog] = NewDialogWindow(dialog, Front()))->Present();
}

void QtHost::Open(ui::Sheet& sheet) {
  (windows_[&sheet] = NewSheetWindow(sheet, sheet.is_wizard() ? Front() : main_window_.data()))->Present();
}

void QtHost::Raise(ui::Sheet& sheet) {
  WindowOf(&sheet)->Present();
}

void QtHost::Dismiss(const void* model) {
  // Taken out of the map first, so a second Close for the same model finds nothing and returns.
  const auto entry = windows_.extract(model);
  if (!entry) return;
  // A window that stands on this one may stay longer.
  for (QDialog* const child : entry.mapped()->findChildren<QDialog*>(Qt::FindDirectChildrenOnly)) {
    if (!child->isVisible()) continue;
    // Qt deletes children with their parent. Without its flags the dialog would become a plain
    // part of the main window, and setParent hides it, hence the show.
    child->setParent(main_window_, child->windowFlags());
    child->show();
  }
  entry.mapped()->Dismiss();
}

size_t QtHost::ShowBox(const ui::Box& box) {
  auto* const window = new BoxWindow(box, Front());
  window->Present();
  ui::Loop::RunUntil([window] { return window->answer().has_value(); });
  window->Dismiss();
  // The window is read after its Dismiss, which therefore must not delete it at once.
  return *window->answer();
}

void QtHost::ShowNotice(const ui::Box& notice) {
  if (main_window_) return show_notice_(notice);
  early_notices_.push_back(notice);
}

std::optional<ui::FileChoice> QtHost::ChooseFile(const ui::FileRequest& request) {
  QFileDialog chooser(Front(), ToQt(request.title), ToQt(request.start));
  QCheckBox* tick = nullptr;
  // The desktop's own chooser has no place for a check box.
  chooser.setOption(QFileDialog::DontUseNativeDialog, !request.tick_caption.empty());
  if (auto* const grid = qobject_cast<QGridLayout*>(chooser.layout()); grid && !request.tick_caption.empty()) {
    tick = new QCheckBox(ToQt(request.tick_caption));
    tick->setChecked(request.ticked);
    // rowCount() is the first free row: below rows 0 to 3 the box goes into row 4. The -1
    // stretches it to the last column.
    grid->addWidget(tick, grid->rowCount(), 0, 1, -1);
  }
  Describe(chooser, request);
  bool finished = false;
  connect(&chooser, &QDialog::finished, &chooser, [&finished] { finished = true; });
  chooser.setModal(true);
  chooser.show();
  chooser.activateWindow();
  ui::Loop::RunUntil([&finished] { return finished; });
  if (chooser.parentWidget()) chooser.parentWidget()->activateWindow();
  if (chooser.result() != QDialog::Accepted || chooser.selectedFiles().isEmpty()) return std::nullopt;
  return ui::FileChoice{QFile::encodeName(chooser.selectedFiles().first()).toStdString(), tick && tick->isChecked()};
}

int QtHost::PopUp(const std::vector<ui::MenuItem>& items, const ui::Control& at) {
  QMenu menu(Front());
  for (const ui::MenuItem& item : items) {
    // An id of 0 marks a separator, which leaves 0 free to mean that nothing was chosen.
    QAction* const action = item.id ? menu.addAction(ToQt(item.text)) : menu.addSeparator();
    action->setEnabled(item.enabled);
    action->setData(item.id);
  }
  QPoint place = QCursor::pos();
  const QList<QWidget*> named = Front() ? Front()->findChildren<QWidget*>(QString::number(at.id())) : QWidgetList();
  for (const QWidget* const widget : named) {
    // A button's menu hangs from its lower left corner. For other controls it opens at the mouse
    // if that is over them, or else, as after a key press, in their middle.
    if (!widget->isVisible() || (at.kind() != ui::Kind::kButton && widget->underMouse())) continue;
    place = widget->mapToGlobal(at.kind() == ui::Kind::kButton ? QPoint(0, widget->height()) : widget->rect().center());
  }
  int chosen = 0;
  connect(&menu, &QMenu::triggered, &menu, [&chosen](const QAction* action) { chosen = action->data().toInt(); });
  menu.popup(place);
  ui::Loop::RunUntil([&menu] { return !menu.isVisible(); });
  return chosen;
}

void QtHost::ShowHelp(int number) {
  QWidget* const modal = QApplication::activeModalWidget();
  // A modal window blocks windows that are not its children, so help has to belong to it to be
  // usable. The prefix is needed, as the bare name would find this method.
  view::ShowHelp(HelpPlace(number), modal ? modal : main_window_.data());
}

// QDesktopServices starts the same program, but does not wait to hear that there is no browser.
bool QtHost::OpenAddress(std::u16string_view address) {
  constexpr DWORD kLongestWait = 5000;
  auto opener = std::make_unique<QProcess>();
  sys::Event ended(false);
  connect(opener.get(), &QProcess::finished, [&] { ended.Set(); });
  opener->setProcessChannelMode(QProcess::ForwardedChannels);
  opener->setStandardInputFile(QProcess::nullDevice());
  // In a session of its own the browser does not get the terminal's Ctrl+C.
  opener->setChildProcessModifier([] { setsid(); });
  opener->start("xdg-open", {QUrl(ToQt(address)).toString(QUrl::FullyEncoded)});
  if (!opener->waitForStarted()) return false;
  if (ui::Loop::Wait(ended, kLongestWait)) return opener->exitCode() == 0;
  // Where there is no desktop it runs as long as the browser.
  opener->disconnect();
  // Deleting a QProcess kills its program, so this one lives on until the program ends. The
  // earlier connection had to go first, as it refers to a local variable.
  connect(opener.get(), &QProcess::finished, opener.get(), &QObject::deleteLater);
  opener.release();
  return true;
}

void QtHost::WaitForEvents(std::span<const int> descriptors, DWORD milliseconds) {
  QAbstractEventDispatcher& dispatcher = *QAbstractEventDispatcher::instance();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  // A wait that this one has interrupted returns after it, and needs its descriptors watched no longer.
  notifiers_.clear();
  // Once something has been handled, the caller's condition may hold, so it gets to look before
  // any sleep.
  if (dispatcher.processEvents(QEventLoop::AllEvents) || milliseconds == 0) return;

  for (const int descriptor : descriptors) {
    notifiers_.push_back(std::make_unique<QSocketNotifier>(descriptor, QSocketNotifier::Read));
  }
  QTimer limit;
  limit.setSingleShot(true);
  // A larger number would turn negative as an int: 3000000000 is cut to 2147483647. An endless
  // wait gets no timer.
  if (milliseconds != sys::kInfinite) limit.start(int(std::min<DWORD>(milliseconds, INT_MAX)));
  dispatcher.processEvents(QEventLoop::WaitForMoreEvents);
  notifiers_.clear();
}

void QtHost::SetWaiting(bool waiting) {
  if (waiting) {
    // Windows that open later are not in the list and keep their input. Waits nest, so each true
    // needs its false, which takes away the newest list.
    QWidgetList open = QApplication::topLevelWidgets();
    open.removeIf([](const QWidget* window) { return !window->isVisible(); });
    deaf_.push_back(open);
    QApplication::setOverrideCursor(Qt::BusyCursor);
  } else {
    deaf_.pop_back();
    QApplication::restoreOverrideCursor();
  }
}

void QtHost::NoteUse(QWidget& window, const QEvent& event) {
  if (event.type() == QEvent::HideToParent && &window == in_use_) in_use_ = window.parentWidget();
  if (event.type() != QEvent::WindowActivate || !window.isVisible()) return;
  // Menus and file choosers come and go, and do not count as a window to stand on.
  if (&window == main_window_ || dynamic_cast<Window*>(&window)) in_use_ = &window;
}

bool QtHost::eventFilter(QObject* receiver, QEvent* event) {
  if (!receiver->isWidgetType()) return false;
  auto& widget = static_cast<QWidget&>(*receiver);
  if (widget.isWindow()) NoteUse(widget, *event);
  if (deaf_.empty() || !IsInput(event->type()) || !deaf_.back().contains(widget.window())) return false;
  // An ignored Close leaves the window open. Other input is accepted, so that Qt does not offer it
  // to the parent widget.
  event->setAccepted(event->type() != QEvent::Close);
  return true;
}

}  // namespace view

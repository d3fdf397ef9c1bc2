/*
 * Shows dialogs, sheets and message boxes in windows with one frame: an optional header, content
 * that scrolls, and a footer for buttons. `Window` handles size, place, keys and closing, while
 * the classes derived from it fill it and pass Enter, Escape and F1 on to what they show. Dialogs
 * and sheets report back through a watcher, which brings title, page or buttons up to date.
 * Content has to be set before `Present`, because `Fit` measures it. Escape and the close box do
 * not close a window themselves; it goes away in `Dismiss`, which first cuts its ties to the
 * model.
 */
#include "console/view/windows.h"

#include <QApplication>
#include <QBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QShortcut>
#include <QTabBar>

#include "console/view/form.h"
#include "console/view/guard.h"
#include "console/view/parts.h"
#include "console/view/texts.h"
#include "platform/ui/sheet.h"
#include "platform/ui/user.h"

namespace view {
namespace {

// In characters and lines.
constexpr int kBoxWidth = 62, kDialogWidth = 70, kWideDialogWidth = 104, kSheetWidth = 100;
constexpr int kSheetHeight = 42;  // has room for each page, so that a sheet keeps its size from tab to tab
// Extra height for a dialog whose form can grow, given once, when it is first fitted.
constexpr int kSpareLines = 6;

// Gathers the letters that a page's own texts use, children included. A doubled ampersand stands
// for the character itself and is dropped first: "Save && &Close" yields C.
void CollectMnemonics(const ui::Element& element, QString& letters) {
  if (const qsizetype at = ToQt(element.text).remove("&&").indexOf(u'&'); at >= 0) {
    letters += ToQt(element.text).remove("&&").mid(at + 1, 1);
  }
  for (const ui::Element& child : element.children) CollectMnemonics(child, letters);
}

// Marks the first letter that is not taken, and takes it.
QString WithMnemonic(QString caption, QString& taken) {
  // With "ap" taken, "Apply" becomes "App&ly" and l is taken too. A caption without a free letter
  // comes back unmarked.
  for (qsizetype at = 0; at < caption.size(); ++at) {
    if (!caption[at].isLetter() || taken.contains(caption[at], Qt::CaseInsensitive)) continue;
    taken += caption[at];
    return caption.insert(at, u'&');
  }
  return caption;
}

// Shows one dialog. Keys are handed to the dialog as user input, so what Enter or Escape means is
// settled there and not in the window.
class DialogWindow final : public Window {
 public:
  DialogWindow(ui::Dialog& dialog, QWidget* parent)
      : Window(parent, dialog.element().Has("wide") ? kWideDialogWidth : kDialogWidth), dialog_(dialog) {
    setModal(true);
    if (dialog.help()) {
      QPushButton* const help = NewButton(Say(Word::kHelp));
      connect(help, &QPushButton::clicked, this, [this] { OnHelp(); });
      footer().addWidget(help);
    }
    // The form gets the footer too, after Help is in it, so whatever it appends there comes after
    // Help.
    form_ = new Form(dialog, footer());
    SetContent(form_, form_->grows() ? kSpareLines : 0);
    dialog.root().Watch([this](ui::Change) { Follow(); });
    // The watcher reports changes only, so the first title is set by hand.
    Follow();
    form_->TakeFocus();
  }

 private:
  void Follow() { setWindowTitle(ToQt(dialog_.title())); }
  // The watcher holds a bare pointer to this window and has to go before the window does.
  void Detach() override {
    dialog_.root().Watch({});
    form_->Detach();
  }
  void OnEnter() override { ui::user::Key(dialog_, ui::KeyCode::kEnter); }
  // Clicks OK wherever the focus is. A dialog without that button ignores Ctrl+Enter.
  void OnAccept() override {
    if (dialog_.Has(ui::kOk)) ui::user::Click(dialog_.Button(ui::kOk));
  }
  void OnEscape() override { ui::user::Key(dialog_, ui::KeyCode::kEscape); }
  void OnHelp() override { ui::user::Key(dialog_, ui::KeyCode::kF1); }

  ui::Dialog& dialog_;
  Form* form_ = nullptr;
};

// With tabs, or as a wizard with the title of its page.
class SheetWindow final : public Window {
 public:
  SheetWindow(ui::Sheet& sheet, QWidget* parent) : Window(parent, kSheetWidth), sheet_(sheet) {
    setWindowTitle(ToQt(sheet.title()));
    setModal(sheet.is_wizard());
    // With several pages the height is set beforehand, and as `Fit` does not shrink a window,
    // shorter pages leave it alone. A single page gets the height that its content needs.
    if (sheet.pages().size() > 1) resize(width(), Lines(kSheetHeight));
    SetHeader(sheet.is_wizard() ? NewWizardHeader() : NewTabs());
    AddButton(Word::kHelp, [this] { OnHelp(); });
    footer().addStretch();
    if (sheet.is_wizard()) {
      AddButton(Word::kBack, [this] { sheet_.Back(); });
      AddButton(
          Word::kNext, [this] { sheet_.Next(); }, true);
      AddButton(
          Word::kFinish, [this] { sheet_.Finish(); }, true);
    } else {
      AddButton(
          Word::kOk, [this] { sheet_.Ok(); }, true);
    }
    AddButton(Word::kCancel, [this] { sheet_.Cancel(); });
    if (!sheet.is_wizard()) AddButton(Word::kApply, [this] { sheet_.Apply(); });
    // Comes after the header and the buttons, since `Follow` uses both.
    sheet.Watch([this] { Follow(); });
    Follow();
  }

 private:
  QWidget* NewTabs() {
    tabs_ = new QTabBar;
    tabs_->setExpanding(false);
    tabs_->setUsesScrollButtons(false);
    tabs_->setElideMode(Qt::ElideRight);
    // A tab bar reads a single ampersand as the mark of a shortcut, so those in titles are
    // doubled.
    for (const ui::Page* const page : sheet_.pages()) tabs_->addTab(ToQt(page->title()).replace(u'&', "&&"));
    // Connected after the tabs are in, because adding the first one already changes the current
    // index.
    connect(tabs_, &QTabBar::currentChanged, this, [this](int index) { Turn(size_t(index)); });
    // Wraps around at both ends. The index is unsigned, so a step back is made as size - 1 steps
    // forward: with 5 pages, from page 0, (0 + 4) % 5 is 4.
    const auto step = [this](size_t steps) { Turn((sheet_.current() + steps) % sheet_.pages().size()); };
    for (const char* const keys : {"Ctrl+Tab", "Ctrl+PgDown"}) new QShortcut(QString(keys), this, [step] { step(1); });
    for (const char* const keys : {"Ctrl+Shift+Tab", "Ctrl+PgUp"}) {
      new QShortcut(QString(keys), this, [this, step] { step(sheet_.pages().size() - 1); });
    }
    auto* const header = new QWidget;
    QBoxLayout* const row = NewRow(header);
    row->setContentsMargins(kMargin - 12, 2, kMargin - 12, 0);
    row->addWidget(tabs_);
    return header;
  }

  QWidget* NewWizardHeader() {
    auto* const header = new QWidget;
    QBoxLayout* const row = NewRow(header);
    row->setContentsMargins(kMargin, 14, kMargin, 14);
    row->addWidget(title_ = NewLabel({}, TextRole::kTitle), 1);
    row->addWidget(step_ = NewLabel({}, TextRole::kMuted));
    step_->setWordWrap(false);
    return header;
  }

  // Buttons stand in the footer in the order of these calls, and are found again by their word.
  // Each deed runs inside `Guard`.
  void AddButton(Word word, std::function<void()> deed, bool prominent = false) {
    QPushButton* const button = buttons_[word] = NewButton(Say(word), prominent);
    connect(button, &QPushButton::clicked, this, [deed] { Guard(deed); });
    footer().addWidget(button);
  }

  // Called for clicks on a tab and for the shortcuts. The sheet has the last word: if it stays on
  // page 0 when tab 2 was clicked, the tab bar is put back to 0. That calls `Turn` once more,
  // which ends at the first line, as the index is then the current one.
  void Turn(size_t index) {
    if (index == sheet_.current()) return;
    Guard([&] { sheet_.Turn(index); });
    tabs_->setCurrentIndex(int(sheet_.current()));
  }

  void Follow() {
    // A page without controls can't be shown yet; a later call from the watcher does it.
    if (!sheet_.page().has_controls()) return;
    // Only another page replaces the content, so a mere change of state leaves focus and scrolling
    // alone.
    if (shown_ != &sheet_.page()) ShowPage(sheet_.page());
    buttons_[Word::kHelp]->setVisible(sheet_.page().help() != 0);
    // From here on, having no tabs means being a wizard.
    if (tabs_) {
      tabs_->setCurrentIndex(int(sheet_.current()));
      buttons_[Word::kApply]->setEnabled(sheet_.modified());
      return;
    }
    title_->setText(ToQt(sheet_.page().title()));
    const auto [back, next, finish] = sheet_.wizard_buttons();
    step_->setText(Say(Word::kStep, int(sheet_.current() + 1)));  // how many there are depends on the answers
    buttons_[Word::kBack]->setEnabled(back);
    buttons_[Word::kNext]->setEnabled(next);
    // One way forward stays in sight: if neither Next nor Finish is possible, Next is shown
    // disabled; if only Finish is, it stands alone; if both are, both are shown.
    buttons_[Word::kNext]->setVisible(next || !finish);
    buttons_[Word::kFinish]->setVisible(finish);
  }

  // Makes a page's form on the first visit and shows the same one on later visits.
  void ShowPage(ui::Page& page) {
    // Set before the form is made, so that a `Follow` in between does not begin with this page
    // again.
    shown_ = &page;
    Form*& form = forms_[&page];
    if (!form) form = new Form(page, footer());
    // Asked before the content changes, since that can move the focus. Someone who goes through
    // the tabs by keyboard stays on them.
    const bool was_on_tabs = isVisible() && tabs_ && tabs_->hasFocus();
    SetContent(form);
    if (!was_on_tabs) form->TakeFocus();
    QString taken;
    CollectMnemonics(page.element(), taken);
    for (const auto& [word, button] : buttons_) {
      // The page's own letters come first and the buttons take what is left, in the order of their
      // words. Captions are fetched anew, so no mark from the previous page remains. OK and Cancel
      // get no letter.
      if (word != Word::kOk && word != Word::kCancel) button->setText(WithMnemonic(Say(word), taken));
    }
  }

  // Forms of pages visited earlier are still alive, hidden, so all of them are detached and not
  // just the one on view.
  void Detach() override {
    sheet_.Watch({});
    for (const auto& [page, form] : forms_) form->Detach();
  }

  void OnEnter() override {
    // The page may use Enter for itself; only if it doesn't does the key move the sheet on.
    if (!ui::user::Key(sheet_.page(), ui::KeyCode::kEnter)) OnAccept();
  }
  void OnAccept() override {
    if (!sheet_.is_wizard()) return void(sheet_.Ok());
    // Next goes before Finish, so that Ctrl+Enter does not end a wizard that has more pages to
    // offer.
    buttons_[sheet_.wizard_buttons().next ? Word::kNext : Word::kFinish]->click();
  }
  void OnEscape() override { sheet_.Cancel(); }
  void OnHelp() override { ui::host().ShowHelp(sheet_.page().help()); }

  ui::Sheet& sheet_;
  // Null in a wizard, just as the two labels below are null in a sheet with tabs.
  QTabBar* tabs_ = nullptr;
  QLabel *title_ = nullptr, *step_ = nullptr;
  std::map<Word, QPushButton*> buttons_;
  std::map<const ui::Page*, Form*> forms_;
  // The page whose form is in the window, null until the first one is shown.
  const ui::Page* shown_ = nullptr;
};

}  // namespace

// `footer_` is built on `footer_widget_`, so the members have to keep their order in the class.
Window::Window(QWidget* parent, int width)
    : QDialog(parent),
      area_(new QScrollArea),
      footer_widget_(new QWidget),
      footer_(NewRow(footer_widget_)),
      least_width_(Characters(width)) {
  // Lets `eventFilter` see when the buttons change, as `SetContent` does for the content.
  footer_widget_->installEventFilter(this);
  area_->setFrameShape(QFrame::NoFrame);
  area_->setWidgetResizable(true);
  area_->setFocusPolicy(Qt::NoFocus);
  area_->setBackgroundRole(QPalette::Base);
  footer_->setContentsMargins(kMargin, 12, kMargin, 12);
  QBoxLayout* const column = NewColumn(this, 0);
  // Keeps the layout from setting size limits of its own; `Fit` sets them.
  column->setSizeConstraint(QLayout::SetNoConstraint);
  column->addWidget(area_, 1);
  column->addWidget(NewRule());
  column->addWidget(footer_widget_);
  // Height 1 is a start to grow from: `Fit` goes by the present size and never below it.
  resize(least_width_, 1);
}

void Window::SetHeader(QWidget* header) {
  auto* const column = static_cast<QBoxLayout*>(layout());
  column->insertWidget(0, header);
  column->insertWidget(1, NewRule());
}

void Window::SetContent(QWidget* content, int spare_lines) {
  // Taken out first, because the scroll area deletes the widget it holds when it gets another. As
  // a child of the window it stays alive, and can be shown again.
  if (QWidget* const before = area_->takeWidget()) before->setParent(this);
  spare_lines_ = spare_lines;
  content->setBackgroundRole(QPalette::Base);
  content->installEventFilter(this);
  area_->setWidget(content);
  content->show();
  // Tab goes through widgets in the order in which they came into the window, and the buttons are to be last.
  footer_widget_->setParent(nullptr);
  layout()->addWidget(footer_widget_);
  // A change of parent hides a widget, so it has to be shown anew.
  footer_widget_->show();
  // A hidden window is fitted in `Present`.
  if (isVisible()) Fit();
}

// Adds up header, rules and footer, then the height that the content needs at the resulting width,
// and grows the window to that as far as the screen allows. It runs again whenever the layout of
// content or footer changes.
void Window::Fit() {
  const QWidget& content = *area_->widget();
  // Asks whether a button would show within the footer, which has an answer even before the window
  // is on screen. A footer without such a button is folded to height 0.
  const auto is_there = [this](const QWidget* button) { return button->isVisibleTo(footer_widget_); };
  footer_widget_->setMaximumHeight(
      std::ranges::any_of(footer_widget_->findChildren<QPushButton*>(), is_there) ? QWIDGETSIZE_MAX : 0);
  QSize wanted(std::max({width(), least_width_, content.minimumSizeHint().width()}), 0);
  for (int i = 0; i < layout()->count(); ++i) {
    const QLayoutItem& part = *layout()->itemAt(i);
    // The scroll area's own hint says little about its content, which is measured below.
    if (part.widget() == area_) continue;
    wanted = {std::max(wanted.width(), part.sizeHint().width()), wanted.height() + part.sizeHint().height()};
  }
  const QSize room = screen()->availableSize() - QSize(0, kTitleBar);
  const int content_width = std::min(wanted.width(), room.width());
  wanted.rheight() += content.hasHeightForWidth() ? content.heightForWidth(content_width) : content.sizeHint().height();
  // Cleared as it is used, or each later fit would add the spare lines again.
  wanted.rheight() += Lines(std::exchange(spare_lines_, 0));
  if (wanted.height() > room.height()) wanted.rwidth() = std::max(width(), content.minimumSizeHint().width() + 12);
  setMinimumSize(QSize(content.minimumSizeHint().width(), Lines(8)).boundedTo(room));
  if (isMaximized()) return;
  const QSize before = size();
  // Never shrinks. A visible window may stay larger than the room if it already is: at height 1100
  // with room for 1000 it keeps 1100, whereas one not yet shown is cut to 1000.
  resize(wanted.expandedTo(before).boundedTo(isVisible() ? room.expandedTo(before) : room));
  // Growth can push an edge off the screen.
  if (isVisible() && size() != before) MoveWithinScreen(pos());
}

// Sheets have one size, and would all open in the same place: the last would hide the others.
void Window::StepAside() {
  if (isModal() || !parentWidget()) return;
  const QWidget* last = nullptr;
  for (const QDialog* const other : parentWidget()->findChildren<QDialog*>(Qt::FindDirectChildrenOnly)) {
    // This window is still hidden here, so it does not find itself.
    if (other->isVisible() && dynamic_cast<const Window*>(other)) last = other;
  }
  if (last) MoveWithinScreen(last->pos() + QPoint(kTitleBar, kTitleBar));
}

void Window::MoveWithinScreen(QPoint place) {
  const QRect room = screen()->availableGeometry();
  // The left and top limits are applied last and win if the window is too large: with a room from
  // 0 to 999 and a width of 1200, x is first cut to -201 and then raised to 0. So the title bar
  // stays within reach.
  place.setX(std::max(room.left(), std::min(place.x(), room.right() - width())));
  place.setY(std::max(room.top(), std::min(place.y(), room.bottom() - height() - kTitleBar)));
  if (place != pos()) move(place);
}

void Window::Present() {
  // Style, size and place are settled before the window shows, so that it does not jump. One
  // already on view is only restored and brought to the front.
  if (!isVisible()) {
    ensurePolished();
    Fit();
    StepAside();
  }
  setWindowState(windowState() & ~Qt::WindowMinimized);
  show();
  raise();
  activateWindow();
}

void Window::Dismiss() {
  // The order counts. From here on keys and the close box do nothing, and the model is let go
  // before hiding can set off further events. Whether the window was active has to be read while
  // it is still shown. Deletion waits for the event loop, as the call may come from one of the
  // window's own buttons.
  dismissed_ = true;
  Detach();
  const bool was_active = isActiveWindow();
  hide();
  if (was_active && parentWidget()) parentWidget()->activateWindow();
  deleteLater();
}

// Takes the place of the dialog's own handling in Qt, where Escape would close the window and
// Enter press a default button.
void Window::keyPressEvent(QKeyEvent* event) {
  if (dismissed_) return;
  switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
      if (event->modifiers() & Qt::ControlModifier) return Guard([this] { OnAccept(); });
      // Enter presses the button that has the focus, before the dialog or sheet is asked.
      if (auto* const button = qobject_cast<QPushButton*>(focusWidget())) return button->click();
      return Guard([this] { OnEnter(); });
    case Qt::Key_Escape:
      return Guard([this] { OnEscape(); });
    case Qt::Key_F1:
      return OnHelp();
    default:
      event->ignore();
  }
}

// The event is always refused, so the close box acts as Escape and the model decides whether the
// window goes.
void Window::closeEvent(QCloseEvent* event) {
  event->ignore();
  if (!dismissed_) Guard([this] { OnEscape(); });
}

bool Window::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::LayoutRequest && isVisible()) Fit();
  // Only looks on: the event still reaches its widget.
  return false;
}

Window* NewDialogWindow(ui::Dialog& dialog, QWidget* parent) {
  return new DialogWindow(dialog, parent);
}

Window* NewSheetWindow(ui::Sheet& sheet, QWidget* parent) {
  return new SheetWindow(sheet, parent);
}

// Leaves its result in `answer_`, which stays empty until a button, Enter or Escape sets it.
// Escape gives the last button, so with Yes, No and Cancel it answers 2.
BoxWindow::BoxWindow(const ui::Box& box, QWidget* parent) : Window(parent, kBoxWidth) {
  setModal(true);
  setWindowTitle(box.title.empty() ? QApplication::applicationDisplayName() : ToQt(box.title));
  auto* const content = new QWidget;
  QBoxLayout* const row = NewRow(content, 16);
  row->setContentsMargins(kMargin, kMargin + 4, kMargin, kMargin + 4);
  const bool is_about = box.id == int(Word::kAbout);
  auto* const icon = new Picture(Lines(is_about ? 4 : 2.4), is_about);
  icon->Set(is_about ? "quillon" : IconName(box.icon));
  row->addWidget(icon, 0, Qt::AlignTop);
  QLabel* const text = NewLabel({});
  SetParagraphs(*text, ToQt(box.text));
  text->setTextInteractionFlags(Qt::TextSelectableByMouse);
  text->setFocusPolicy(Qt::NoFocus);
  row->addWidget(text, 1);
  SetContent(content);

  QStringList captions;
  // `taken` lives through the whole loop, so no two buttons share a letter.
  for (QString taken; const std::u16string& caption : box.buttons) captions.append(WithMnemonic(ToQt(caption), taken));
  // There is at least one button, which also keeps the subtraction below from going under zero.
  if (captions.isEmpty()) captions.append(Say(Word::kOk));
  last_ = size_t(captions.size() - 1);
  footer().addStretch();
  for (size_t index = 0; index <= last_; ++index) {
    QPushButton* const button = NewButton(captions[qsizetype(index)], index == box.preset);
    connect(button, &QPushButton::clicked, this, [this, index] { answer_ = index; });
    footer().addWidget(button);
    // Enter then presses this button. If `preset` names none of them, no button is made prominent
    // or given the focus here.
    if (index == box.preset) button->setFocus();
  }
}

}  // namespace view

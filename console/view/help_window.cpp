/*
 * Shows one help page beside a list of all pages, with a history and a search. Links, the list,
 * ShowHelp and a search that leaves the page all call Go, which records the place and lets Step
 * show it. Step also serves the Back and Forward actions, and brings the list and both actions
 * into line with the page. `visited_` and `at_` hold the history, and only Go and Step change
 * them.
 */
#include "console/view/help_window.h"

#include <QAction>
#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QScreen>
#include <QShortcut>
#include <QToolBar>

#include "console/view/document.h"
#include "console/view/help_topics.h"
#include "console/view/icons.h"
#include "console/view/parts.h"
#include "console/view/texts.h"

namespace view {
namespace {

constexpr char kName[] = "help";

class HelpWindow final : public QDialog {
 public:
  explicit HelpWindow(QWidget* owner) : QDialog(owner) {
    setObjectName(kName);
    setWindowTitle(Say(Word::kHelpTitle));
    QBoxLayout* const column = NewColumn(this, 0);
    column->addWidget(NewTools());
    column->addWidget(NewRule());
    QBoxLayout* const row = NewRow(nullptr, 0);
    column->addLayout(row, 1);
    QBoxLayout* const side = NewColumn();
    side->setContentsMargins(kSpacing, kSpacing, 0, 0);
    side->addWidget(contents_);
    row->addLayout(side);
    row->addWidget(page_, 1);
    FillContents();
    page_->follow = [this](const QString& place) { Go(place); };
    resize(QSize(Characters(150), Lines(48)).boundedTo(screen()->availableSize() * 0.9));
  }

  void Go(const QString& place) {
    // A new place drops whatever lay ahead: with a, b, c visited and `at_` 0, going to d leaves a,
    // d. At the start `at_` is -1, so this resizes to nothing and Step(1) lands on 0.
    visited_.resize(at_ + 1);
    visited_.append(place);
    Step(1);
  }

 private:
  QWidget* NewTools() {
    auto* const tools = new QToolBar;
    back_ = tools->addAction(Icon("back"), Say(Word::kBack), QKeySequence::Back, this, [this] { Step(-1); });
    forward_ = tools->addAction(Icon("forward"), Say(Word::kForward), QKeySequence::Forward, this, [this] { Step(1); });
    auto* const gap = new QWidget;
    gap->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    tools->addWidget(gap);
    finding_->setWordWrap(false);
    finding_->setContentsMargins(0, 0, kSpacing, 0);
    tools->addWidget(finding_);
    auto* const search = new QLineEdit;
    search->setPlaceholderText(Say(Word::kFind));
    search->addAction(Icon("search", Tone::kMuted), QLineEdit::LeadingPosition);
    search->setFixedWidth(Characters(34));
    tools->addWidget(search);
    new QShortcut(QKeySequence::Find, this, [search] { search->setFocus(Qt::ShortcutFocusReason); });
    connect(search, &QLineEdit::textEdited, this, [this](const QString& text) { Find(text, true); });
    connect(search, &QLineEdit::returnPressed, this, [this, search] { Find(search->text(), false); });
    return tools;
  }

  void FillContents() {
    for (const HelpPage& page : HelpPages()) {
      auto* const item = new QListWidgetItem(Icon(page.icon, Tone::kAccent), page.title, contents_);
      item->setData(Qt::UserRole, page.file);
    }
    MakeSidebar(*contents_);
    contents_->setFixedWidth(contents_->sizeHintForColumn(0) + 2 * kMargin);
    connect(contents_, &QListWidget::currentItemChanged, this, [this](const QListWidgetItem* item) {
      const QString file = item ? item->data(Qt::UserRole).toString() : QString();
      // Step selects the item of the page it has just shown, which ends up here too. The
      // comparison stops that from adding a second visit, and from losing the heading in the
      // place.
      if (item && file != page_->file().section(u'/', -1)) Go(file);
    });
    page_->setFocus();
  }

  void Step(int steps) {
    at_ += steps;
    page_->Show(visited_[at_]);
    back_->setEnabled(at_ > 0);
    forward_->setEnabled(at_ + 1 < visited_.size());
    const QAbstractItemModel& pages = *contents_->model();
    const QString file = page_->file().section(u'/', -1);
    // A page that isn't in the list gives an invalid index, so no item stays selected.
    contents_->setCurrentIndex(pages.match(pages.index(0, 0), Qt::UserRole, file, 1, Qt::MatchExactly).value(0));
  }

  // Typing searches the page, and Enter goes on: behind its last place to the next page that has one.
  void Find(const QString& text, bool is_typing) {
    // While the word grows, each search starts from the top again; otherwise every letter would
    // move on from the last match.
    if (is_typing) page_->moveCursor(QTextCursor::Start);
    const bool is_found = text.isEmpty() || page_->find(text) || (!is_typing && FindOnOtherPages(text));
    finding_->setText(is_found ? QString() : Say(is_typing ? Word::kNotOnThisPage : Word::kNotInTheHelp));
  }

  // The last of them is the one that is shown, from its top on.
  bool FindOnOtherPages(const QString& text) {
    const QString shown = page_->file().section(u'/', -1);
    const std::span<const HelpPage> pages = HelpPages();
    const size_t here = std::ranges::find(pages, shown, &HelpPage::file) - pages.begin();
    Document page;
    for (size_t i = 1; i <= pages.size(); ++i) {
      // Starts behind the shown page and wraps round: with 25 pages and `here` 24, the first step
      // gives 25 % 25 = 0. The last step is the shown page itself, so that matches above the
      // cursor are found too.
      const char* const file = pages[(here + i) % pages.size()].file;
      if (!page.Show(file) || !page.find(text)) continue;
      if (file != shown) Go(file);
      // The search in `page` didn't touch the visible one, so it is repeated here from the top to
      // mark the match.
      page_->moveCursor(QTextCursor::Start);
      return page_->find(text);
    }
    return false;
  }

  QLabel* const finding_ = NewLabel({}, TextRole::kMuted);
  QListWidget* const contents_ = new QListWidget;
  Document* const page_ = new Document;
  QAction *back_ = nullptr, *forward_ = nullptr;
  QStringList visited_;
  qsizetype at_ = -1;
};

}  // namespace

// A window found under the owner is used again with its history. The cast relies on `kName` being
// the object name of a HelpWindow only. Without an owner each call makes a new window.
QWidget* ShowHelp(const QString& place, QWidget* owner) {
  auto* window =
      static_cast<HelpWindow*>(owner ? owner->findChild<QDialog*>(kName, Qt::FindDirectChildrenOnly) : nullptr);
  if (!window) window = new HelpWindow(owner);
  window->show();
  window->Go(place);
  window->raise();
  window->activateWindow();
  return window;
}

}  // namespace view

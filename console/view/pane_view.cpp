/*
 * Shows what the frame's pane holds for the selected node: a header with title, text and buttons
 * and a list of rows below it, or a local page in place of the header. Show draws it anew from the
 * frame; choices, presses, links and new names go back to the frame, put off with Later where they
 * open or rename something. One list serves as a table and as a stack of cards: HasCards decides
 * which, and delegate, height, scrolling and clicks follow from it. filling_ is set while code,
 * not the person, changes the rows.
 */
#include "console/view/pane_view.h"

#include <QBoxLayout>
#include <QEvent>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QScrollArea>
#include <QScrollBar>
#include <QTreeWidget>

#include "console/view/document.h"
#include "console/view/flat_style.h"
#include "console/view/guard.h"
#include "console/view/help_window.h"
#include "console/view/icons.h"
#include "console/view/parts.h"
#include "console/view/texts.h"

namespace view {
namespace {

using Target = ui::Frame::Target;

constexpr int kPaneMargin = 32;   // pixels
constexpr int kLongestLine = 96;  // characters

// A row as a card: its icon, its name, and below that its description.
class Cards final : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

 private:
  // All cards are as high as the one with the longest description needs.
  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& card) const override {
    const QFontMetrics font(option.font);
    const QAbstractItemModel& cards = *card.model();
    // 60 is the width that paint() leaves free: 2 beside the card, 10 and 12 within it, 12 behind
    // the icon and 24 for the arrow. Change them together, or the text is measured for another
    // width than it is drawn in.
    const int width = static_cast<const QTreeView*>(option.widget)->viewport()->width() - Lines(2.3) - 60;
    int height = font.height();
    for (int row = 0; row < cards.rowCount(); ++row) {
      const QString words = cards.index(row, 1).data().toString();
      height = std::max(height, font.boundingRect(QRect(0, 0, width, 9999), Qt::TextWordWrap, words).height());
    }
    // 26 is the gap of 6 below a card and its padding of 10 above and 10 below; with one line of
    // description the inside is just as high as the icon. With a line of 20 and a longest text of
    // 60, 40 more are added.
    return {0, Lines(2.3) + 26 + height - font.height()};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& row) const override {
    const QRect card = option.rect.adjusted(0, 0, -2, -6);
    const bool is_chosen =
        option.widget->hasFocus() && static_cast<const QTreeView*>(option.widget)->currentIndex() == row;
    const QColor base = option.palette.base().color();
    const bool is_lit = is_chosen || (option.state & QStyle::State_MouseOver);
    PaintBox(*painter, card, is_lit ? Mix(base, ColourOf(Tone::kAccent), 0.06) : base,
             ColourOf(is_chosen ? Tone::kAccent : Tone::kLine), 7);
    const QRect inside = card.adjusted(10, 10, -12, -10);
    const QIcon icon = row.data(Qt::DecorationRole).value<QIcon>();
    const int tile = std::min(inside.height(), Lines(2.3));
    if (!icon.isNull()) PaintTile(*painter, QRect(inside.left(), inside.center().y() - tile / 2, tile, tile), icon);
    Icon("chevron-right", Tone::kMuted).paint(painter, QRect(inside.right() - 16, inside.center().y() - 7, 16, 16));

    // A card is as high as the longest text needs; a shorter one stands in the middle.
    QRect text = inside.adjusted(icon.isNull() ? 6 : tile + 12, 0, -24, 0);
    const QString description = row.siblingAtColumn(1).data().toString();
    const int lines = QFontMetrics(option.font).boundingRect(text, Qt::TextWordWrap, description).height();
    // Half of what name and description leave free goes above: in 80 pixels, with 24 for the name
    // and 20 for the text, they start 18 lower. When they do not fit, max() keeps them from
    // starting too high.
    text.setTop(text.top() + std::max(0, (text.height() - Lines(1.2) - lines) / 2));
    const auto write = [&](int column, Tone tone, const QRect& room) {
      QFont font = option.font;
      font.setBold(column == 0);
      painter->setFont(font);
      painter->setPen(ColourOf(tone));
      const QString words = row.siblingAtColumn(column).data().toString();
      painter->drawText(room, Qt::AlignTop | Qt::TextWordWrap, words);
    };
    // The view paints its other rows with the same painter, so font and pen are put back.
    painter->save();
    write(0, Tone::kText, text);
    write(1, Tone::kMuted, text.adjusted(0, Lines(1.2), 0, 0));
    painter->restore();
  }
};

// Rows whose name can be typed over. The new name is only handed on.
class Names final : public TableCells {
 public:
  Names(QObject* owner, std::function<void(const QString&)> rename) : TableCells(owner), rename_(std::move(rename)) {}

 private:
  QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const override {
    return new QLineEdit(parent);
  }
  // Leaves the model alone: the row shows the new name when the frame has taken it and the pane is
  // filled again. A name left as it was is not reported.
  void setModelData(QWidget* editor, QAbstractItemModel*, const QModelIndex& row) const override {
    if (const QString name = static_cast<QLineEdit*>(editor)->text(); name != row.data().toString()) rename_(name);
  }

  const std::function<void(const QString&)> rename_;
};

}  // namespace

// Members are made in the order of their declaration: NewHeader needs picture_, title_, body_,
// note_ and buttons_ before it, and empty_ is put on rows_.
PaneView::PaneView(ui::Frame& frame)
    : frame_(frame),
      picture_(new Picture(Lines(3.8), true)),
      title_(NewLabel({}, TextRole::kTitle)),
      body_(NewLabel({})),
      note_(new Note),
      buttons_(new WrappingRow),
      header_(NewHeader()),
      rows_holder_(new QWidget),
      scroller_(new QScrollArea),
      rows_(new QTreeWidget),
      empty_(AddEmptyText(*rows_, Say(Word::kEmptyFolder))),
      page_(new Document),
      cards_(new Cards(this)),
      names_(new Names(this, [this](const QString& name) { Rename(name); })) {
  setBackgroundRole(QPalette::Base);
  setAutoFillBackground(true);
  rows_->setRootIsDecorated(false);
  // True of cards too, since sizeHint gives them one height. It also spares work: sizeHint
  // measures the descriptions of all rows whenever it is asked.
  rows_->setUniformRowHeights(true);
  rows_->setAllColumnsShowFocus(true);
  rows_->setEditTriggers(QTreeWidget::NoEditTriggers);
  rows_->setVerticalScrollMode(QTreeWidget::ScrollPerPixel);
  rows_->setContextMenuPolicy(Qt::CustomContextMenu);
  rows_->viewport()->setAttribute(Qt::WA_Hover);
  QBoxLayout* const holder = NewColumn(rows_holder_);
  holder->setContentsMargins(kPaneMargin, 0, kPaneMargin, kMargin);
  holder->addWidget(rows_);

  // In a small window the text and the rows do not fit together.
  scroller_->setFrameShape(QFrame::NoFrame);
  scroller_->setFocusPolicy(Qt::NoFocus);
  scroller_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  scroller_->setWidgetResizable(true);
  auto* const content = new QWidget;
  scroller_->setWidget(content);
  content->setBackgroundRole(QPalette::Base);
  NewColumn(this, 0)->addWidget(scroller_);

  QBoxLayout* const column = NewColumn(content, 0);
  column->addWidget(header_);
  column->addWidget(rows_holder_, 1);
  column->addWidget(page_, 1);
  column->addStretch();
  Listen();
}

QWidget* PaneView::NewHeader() {
  auto* const words = new QWidget;
  words->setMaximumWidth(Characters(kLongestLine));
  QBoxLayout* const column = NewColumn(words, 10);
  for (QWidget* const part : std::initializer_list<QWidget*>{title_, body_, note_}) column->addWidget(part);
  body_->setTextInteractionFlags(Qt::TextSelectableByMouse);
  body_->setFocusPolicy(Qt::NoFocus);
  buttons_->setContentsMargins(0, 6, 0, 0);
  column->addLayout(buttons_);

  auto* const header = new QWidget;
  QBoxLayout* const row = NewRow(header, kMargin);
  row->setContentsMargins(kPaneMargin, kPaneMargin - 4, kPaneMargin, kMargin);
  row->addWidget(picture_, 0, Qt::AlignTop);
  row->addWidget(words, 1);
  row->addStretch();
  return header;
}

void PaneView::Listen() {
  page_->follow = [this](const QString& link) { Guard([&] { Follow(link); }); };
  connect(rows_, &QTreeWidget::itemSelectionChanged, this, [this] {
    // Refilling changes the selection too, and would send the frame its own state back, or none at
    // all.
    if (filling_) return;
    const QModelIndexList chosen = rows_->selectionModel()->selectedRows();
    Guard([&] { frame_.SelectRow(chosen.empty() ? std::nullopt : std::optional<size_t>(chosen.front().row())); });
  });
  connect(rows_, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* item) {
    if (filling_ || !item) return;
    const QRect row = rows_->visualItemRect(item);
    const QPoint middle = rows_->viewport()->mapTo(scroller_->widget(), row.center());
    // A list of cards is as high as its content, so the outer scroller must follow the arrow keys.
    // The margin is a whole row around its middle: for a row of 60 with its middle at 300, 240 to
    // 360 is brought into view.
    scroller_->ensureVisible(middle.x(), middle.y(), 0, row.height());
  });
  // Opening can refill the rows, and the list is still within its signal.
  const auto open = [this] { Later([this] { OpenRow(); }); };
  connect(rows_, &QTreeWidget::activated, this, open);
  connect(rows_, &QTreeWidget::clicked, this, [this, open] { HasCards() ? open() : void(); });
  rows_->viewport()->installEventFilter(this);
}

// The first click has opened the card, and the second would open the one that lies in its place now.
bool PaneView::eventFilter(QObject*, QEvent* event) {
  // Another width breaks the descriptions into other lines, so the cards are measured again.
  if (event->type() == QEvent::Resize && HasCards()) GiveRoom();
  return event->type() == QEvent::MouseButtonDblClick && HasCards();
}

// Cards scroll with the text above them; a table scrolls by itself.
void PaneView::GiveRoom() {
  int height = Lines(8);
  if (HasCards()) {
    cards_->sizeHintChanged({});
    // Room for all cards, say 5 of 90 = 450 pixels, so that the list has nothing to scroll itself.
    // A table gets 8 lines at least.
    height = rows_->sizeHintForRow(0) * rows_->topLevelItemCount();
  }
  rows_->setMinimumHeight(height);
}

void PaneView::Show() {
  const ui::Pane& pane = frame_.pane();
  // To the top for another node only; a refresh of the same one keeps the place.
  if (std::exchange(shown_, &frame_.selected()) != &frame_.selected()) scroller_->verticalScrollBar()->setValue(0);
  const bool is_local_page = pane.kind == ui::Pane::Kind::kPage && !IsOnTheWeb(ToQt(pane.address));
  header_->setVisible(!is_local_page);
  page_->setVisible(is_local_page);
  // Set before ShowRows, which asks HasCards, and that looks at pages_.
  pages_ = pane.kind == ui::Pane::Kind::kMessage ? frame_.pages() : std::vector<ui::PageSummary>();
  // An empty list is shown as well, or its text for an empty folder would be hidden.
  rows_holder_->setVisible(pane.kind == ui::Pane::Kind::kList || !pages_.empty() || !pane.rows.empty());
  if (is_local_page) page_->Show(ToQt(pane.address));
  ShowText(pane);
  ShowButtons(pane);
  ShowRows(pane);
}

void PaneView::ShowText(const ui::Pane& pane) {
  picture_->Set(IconName(frame_.selected().image));
  title_->setText(ToQt(pane.title));
  const bool is_web = pane.kind == ui::Pane::Kind::kPage;
  const bool is_alarm = pane.icon == Icon_Warning || pane.icon == Icon_Error;
  const QString body = is_web ? Say(Word::kOnTheWeb) : ToQt(pane.body);
  SetParagraphs(*body_, body);
  body_->setVisible(!body.isEmpty() && !is_alarm);
  note_->Set(is_web ? ToQt(pane.address) : body, is_web ? "domain" : pane.icon == Icon_Error ? "error" : "warning");
  note_->setVisible(is_web || is_alarm);
}

void PaneView::ShowButtons(const ui::Pane& pane) {
  // The pointer deletes the layout item, not the widget in it. Out of the layout, the button would
  // stay visible where it was until its deletion, so it is hidden first.
  while (const std::unique_ptr<QLayoutItem> item{buttons_->takeAt(0)}) {
    if (!item->widget()) continue;
    item->widget()->hide();
    item->widget()->deleteLater();  // it may be the one that was pressed
  }
  const ui::Actions& actions = frame_.actions(Target::kNode);
  if (pane.kind == ui::Pane::Kind::kPage) {
    AddButton(Say(Word::kOpenInBrowser), "open-link", [address = ToQt(pane.address)] { OpenInBrowser(address); });
  }
  for (const CONTEXTMENUITEM& command : actions.commands) {
    const char* const icon = command.lInsertionPointID == CCM_INSERTIONPOINTID_PRIMARY_NEW ? "add" : "";
    AddButton(ToQt(command.strName), icon, [this, id = command.lCommandID] { frame_.DoCommand(id, Target::kNode); });
  }
  if (actions.Has(MMC_VERB_PROPERTIES)) {
    AddButton(Say(Word::kSettings), "properties", [this] { frame_.Do(MMC_VERB_PROPERTIES, Target::kNode); });
  }
  if (pane.kind == ui::Pane::Kind::kMessage) AddButton(Say(Word::kReadMore), "book", [this] { frame_.Help(); });
}

// The first one stands out, unless it only leads to the help.
void PaneView::AddButton(const QString& caption, const char* icon, std::function<void()> deed) {
  // ShowButtons has emptied the layout, so a count of 0 means the first. string_view compares the
  // letters, where two char pointers would compare addresses.
  const bool is_prominent = buttons_->count() == 0 && icon != std::string_view("book");
  QPushButton* const button = NewButton(caption, is_prominent);
  button->setIcon(Icon(icon, is_prominent ? Tone::kOnAccent : Tone::kText));
  connect(button, &QPushButton::clicked, this, [deed = std::move(deed)] { Later(deed); });
  buttons_->addWidget(button);
  button->show();
  // Puts the rows behind the newest button, so that Tab goes through the buttons in their order
  // and then to the rows.
  setTabOrder(button, rows_);
}

void PaneView::ShowRows(const ui::Pane& pane) {
  const QScopedValueRollback filling(filling_, true);
  const auto name_field = [this] {
    return dynamic_cast<QLineEdit*>(rows_->indexWidget(rows_->currentIndex().siblingAtColumn(0)));
  };
  // A new name outlasts what others change meanwhile.
  const QLineEdit* const field = name_field();
  // A field whose text still equals the row's name has not been typed in; it is opened again, but
  // with the name as it then is.
  const bool is_renaming = field, is_typed = field && field->text() != rows_->currentItem()->text(0);
  // Copied now, since clear() deletes the field.
  const QString typed = field ? field->text() : QString();
  rows_->clear();
  for (const ui::Pane::Row& row : pane.rows) {
    auto* const item = new QTreeWidgetItem(rows_);
    for (int column = 0; const std::u16string& cell : row.cells) item->setText(column++, ToQt(cell));
    item->setIcon(0, Icon(IconName(row.image), Tone::kAccent));
    item->setFlags(item->flags() | Qt::ItemIsEditable);
  }
  for (const ui::PageSummary& page : pages_) new QTreeWidgetItem(rows_, {ToQt(page.title), ToQt(page.guide)});

  const bool has_cards = HasCards();
  QStringList titles;
  for (const std::u16string& column : pane.columns) titles.append(ToQt(column));
  rows_->setColumnCount(std::max(has_cards ? 2 : 1, int(titles.size())));
  rows_->setHeaderLabels(titles);
  rows_->setHeaderHidden(has_cards || titles.empty());
  rows_->setFrameShape(has_cards ? QFrame::NoFrame : QFrame::StyledPanel);
  rows_->setProperty(kSidebar, has_cards);
  rows_->setItemDelegate(has_cards ? cards_ : names_);
  rows_->setAccessibleName(ToQt(pane.title));
  rows_->header()->setSectionResizeMode(QHeaderView::Stretch);
  // Cards draws the description within column 0, which then has the full width.
  for (int column = 1; column < rows_->columnCount(); ++column) rows_->setColumnHidden(column, has_cards);
  empty_->setVisible(rows_->topLevelItemCount() == 0);
  // Measures with the new delegate and columns, so it comes after them. ShowSelection in turn
  // comes before BeginRename, which opens the field in the current row.
  GiveRoom();
  ShowSelection();
  if (is_renaming) BeginRename();
  // If no row is selected any more, no field has opened, and the typed text is dropped.
  if (QLineEdit* const again = name_field(); again && is_typed) again->setText(typed);
}

// Rows that lead somewhere else: to a node of the tree, or to a page of the settings.
bool PaneView::HasCards() const {
  const std::vector<ui::Pane::Row>& rows = frame_.pane().rows;
  // all_of is true of no rows at all, hence the test for empty.
  return !pages_.empty() || (!rows.empty() && std::ranges::all_of(rows, &ui::Pane::Row::item));
}

void PaneView::OpenRow() {
  // Without a current row, -1 becomes the largest size_t, which is below no page count.
  const size_t row = size_t(rows_->currentIndex().row());
  if (row < pages_.size()) return frame_.OpenPage(pages_[row].id);
  if (frame_.pane().selected_row) frame_.DoDefault();
}

void PaneView::ShowSelection() {
  const QScopedValueRollback filling(filling_, true);
  const std::optional<size_t> row = frame_.pane().selected_row;
  if (!row) return rows_->clearSelection();
  // Whole rows, because Listen reads selectedRows(), which leaves out a row that is selected in
  // part.
  rows_->setCurrentItem(rows_->topLevelItem(int(*row)), 0,
                        QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
}

void PaneView::BeginRename() {
  if (frame_.pane().selected_row) rows_->editItem(rows_->currentItem());
}

// Not at once: the rows are filled anew, and the field that was typed in is among them. The click that ends the typing
// may have chosen another row by then.
void PaneView::Rename(const QString& name) {
  const ui::Pane& pane = frame_.pane();
  if (!pane.selected_row) return;
  // The row is remembered by its cookie, as its number may change before this runs; if it is gone,
  // the name is dropped.
  Later([this, &pane, name, item = pane.rows[*pane.selected_row].cookie] {
    // Read when this runs: after typing in row 0 and clicking on row 1 it is 1. Row 0 is then
    // selected for the renaming, and row 1 chosen again.
    const std::optional<size_t> chosen = pane.selected_row;
    const auto row = std::ranges::find(pane.rows, item, &ui::Pane::Row::cookie);
    if (row == pane.rows.end()) return;
    frame_.SelectRow(row - pane.rows.begin());
    frame_.Rename(name.toStdU16String());
    frame_.SelectRow(chosen);
  });
}

void PaneView::Follow(const QString& link) {
  // The frame is asked first. Then "help:120" shows help 120, and "help:" without a number 0, as
  // the contents in the menu do. A link whose part before the # is the page now shown moves within
  // that page; the rest goes to the help window.
  if (frame_.FollowLink(link.toStdU16String())) return;
  if (link.startsWith("help:")) return ui::host().ShowHelp(link.section(u':', 1).toInt());
  if (link.section(u'#', 0, 0) == page_->file()) return void(page_->Show(link));
  ShowHelp(link, window());
}

}  // namespace view

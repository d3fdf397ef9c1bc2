// A list: a table that asks the model only for the rows on the screen.
#include <QAbstractTableModel>
#include <QApplication>
#include <QClipboard>
#include <QElapsedTimer>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QScrollBar>
#include <QTableView>

#include "console/view/control_view.h"
#include "console/view/icons.h"
#include "console/view/parts.h"
#include "platform/ui/user.h"

namespace view {
namespace {

using Ranges = std::vector<ui::ListControl::Range>;

// kNone means that the control has no use for the key as such; TakeKey may then still take it as a
// typed letter.
ui::KeyCode CodeOf(const QKeyEvent& event) {
  if (event.matches(QKeySequence::SelectAll)) return ui::KeyCode::kSelectAll;
  switch (event.key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
      return ui::KeyCode::kEnter;
    case Qt::Key_F2:
      return ui::KeyCode::kF2;
    case Qt::Key_Delete:
      return ui::KeyCode::kDelete;
    case Qt::Key_Space:
      return ui::KeyCode::kSpace;
    default:
      return ui::KeyCode::kNone;
  }
}

// The model holds no rows, only their number and the titles. Texts, ticks and icons are read from
// the control whenever the table draws a cell. `list_` gives null once the view is detached, and
// the cells are then empty.
class Rows final : public QAbstractTableModel {
 public:
  Rows(const ui::Element& element, std::function<const ui::ListControl*()> list, std::function<void(size_t)> tick)
      : has_ticks_(element.Has("ticks")), list_(std::move(list)), tick_(std::move(tick)) {
    for (const ui::Element& column : element.children) titles_.append(ToQt(column.text));
  }

  // The table believes `count_` until the next call, so each change of the items needs one. The
  // list must still be attached here.
  void Refill() {
    beginResetModel();
    count_ = int(list_()->size());
    endResetModel();
  }

  int rowCount(const QModelIndex& = {}) const override { return count_; }
  // A list described without columns still needs one to show its rows in.
  int columnCount(const QModelIndex& = {}) const override { return std::max(1, int(titles_.size())); }

 private:
  QVariant headerData(int column, Qt::Orientation orientation, int role) const override {
    return orientation == Qt::Horizontal && role == Qt::DisplayRole ? titles_.value(column) : QVariant();
  }

  QVariant data(const QModelIndex& cell, int role) const override {
    const ui::ListControl* const list = list_();
    const size_t row = size_t(cell.row());
    // The control may have lost rows since the last Refill, and Qt may ask for one of them before
    // the next.
    if (!list || row >= list->size()) return {};
    if (role == Qt::DisplayRole) return ToQt(list->text(row, cell.column()));
    // Tick and icon belong to the row, so only its first cell carries them.
    if (cell.column() != 0) return {};
    if (role == Qt::CheckStateRole && has_ticks_) return list->ticked(row) ? Qt::Checked : Qt::Unchecked;
    if (role != Qt::DecorationRole) return {};
    const std::string icon = list->icon(row);
    return icon.empty() ? QVariant() : Icon(icon, Tone::kAccent);
  }

  Qt::ItemFlags flags(const QModelIndex&) const override {
    // Each cell may say that it can be ticked: a box appears only where `data` has a check state,
    // which is the first column of a list with ticks.
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable;
  }

  // The value isn't stored. The click goes to the control, and the table shows whatever `ticked`
  // says afterwards.
  bool setData(const QModelIndex& cell, const QVariant&, int) override {
    tick_(size_t(cell.row()));
    return true;
  }

  const bool has_ticks_;
  const std::function<const ui::ListControl*()> list_;
  const std::function<void(size_t)> tick_;
  QStringList titles_;
  int count_ = 0;
};

// A row is one thing: no cell of it has a frame of its own.
class Cells final : public TableCells {
  void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& cell) const override {
    QStyledItemDelegate::initStyleOption(option, cell);
    option->state &= ~QStyle::State_HasFocus;
  }
};

// QHeaderView would look at every selected row whenever it is drawn.
class Header final : public QHeaderView {
 public:
  Header() : QHeaderView(Qt::Horizontal) {}
  void setSelectionModel(QItemSelectionModel* selection) override {
    // The header gets a selection model of its own, which stays empty, and so has nothing to look
    // through.
    QHeaderView::setSelectionModel(new QItemSelectionModel(selection->model(), this));
  }
};

// Joins a QTableView to a ListControl, which owns the truth about rows, selection and sorting.
// What a person does in the table goes through Act to the functions of ui::user, which work on the
// control; Update carries the control's state back into the table. The selection exists on both
// sides, so ShowSelection compares the two before it touches the table.
class ListView final : public ControlView {
 public:
  explicit ListView(ui::Control& control)
      : ControlView(control, new QTableView),
        list_(static_cast<ui::ListControl&>(control)),
        table_(static_cast<QTableView&>(widget())),
        rows_(new Rows(
            control.element(), [this] { return attached() ? &list_ : nullptr; },
            [this](size_t row) { Act([&] { ui::user::ClickTick(list_, row); }); })),
        empty_(AddEmptyText(table_, ToQt(control.element().Text("empty")))) {
    rows_->setParent(this);
    table_.setHorizontalHeader(new Header);
    // setModel gives the table a new selection model, so the connection to selectionModel() below
    // has to come after it.
    table_.setModel(rows_);
    Shape(control.element());
    table_.installEventFilter(this);
    On(table_.selectionModel(), &QItemSelectionModel::selectionChanged, [this] { ui::user::Select(list_, Chosen()); });
    // A click with Ctrl can take a row out of the selection, and then it doesn't count as a click
    // on the row.
    OnRow(&QTableView::clicked, [this](size_t row) { return list_.selected(row) && ui::user::Click(list_, row); });
    OnRow(&QTableView::doubleClicked, [this](size_t row) { return ui::user::DoubleClick(list_, row); });
    connect(table_.horizontalHeader(), &QHeaderView::sectionClicked, this,
            [this](int column) { Act([&] { ui::user::ClickHeader(list_, column); }); });
  }

 private:
  void Shape(const ui::Element& element) {
    auto* const cells = new Cells;
    cells->setParent(this);
    table_.setItemDelegate(cells);
    table_.setShowGrid(false);
    table_.setWordWrap(false);
    // Tab leaves the table for the next control instead of going from cell to cell.
    table_.setTabKeyNavigation(false);
    table_.setHorizontalScrollMode(QTableView::ScrollPerPixel);
    table_.setSelectionBehavior(QTableView::SelectRows);
    table_.verticalHeader()->hide();
    table_.verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    table_.verticalHeader()->setDefaultSectionSize(RowHeight());

    QHeaderView& header = *table_.horizontalHeader();
    header.setHidden(element.children.empty());
    header.setSectionsClickable(true);
    header.setSortIndicatorShown(true);
    header.setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    // Columns without a width share the room that is left. If all have one, the last is stretched,
    // so that no gap remains at the right.
    header.setSectionResizeMode(QHeaderView::Stretch);
    const auto has_width = [](const ui::Element& column) { return column.Has("width"); };
    header.setStretchLastSection(std::ranges::all_of(element.children, has_width));
    for (int column = 0; const ui::Element& described : element.children) {
      if (has_width(described)) {
        header.setSectionResizeMode(column, QHeaderView::Interactive);
        // A width of 20 makes room for 24 characters, and for the title if that needs more.
        header.resizeSection(
            column, std::max(Characters(double(described.Number("width") + 4)), header.sectionSizeHint(column)));
      }
      ++column;
    }
  }

  void OnRow(void (QAbstractItemView::*signal)(const QModelIndex&), std::function<bool(size_t)> deed) {
    connect(&table_, signal, this, [this, deed](const QModelIndex& cell) {
      // The cell comes from the table's idea of the rows, so its row is checked against the
      // control before `deed` uses it.
      Act([&] { return size_t(cell.row()) < list_.size() && deed(size_t(cell.row())); });
    });
  }

  // Both ends of a range are included: rows 3 to 5 give {3, 5}. The ranges come in the order of
  // Qt's selection, which needn't be that of the rows.
  Ranges Chosen() const {
    Ranges ranges;
    for (const QItemSelectionRange& range : table_.selectionModel()->selection()) {
      ranges.push_back({size_t(range.top()), size_t(range.bottom())});
    }
    return ranges;
  }

  // Equal when each row chosen in the table is selected in the control and the numbers agree. With
  // 3 to 5 in the table and 3 to 6 in the control every row passes, but 3 against 4 gives false.
  bool ShowsTheSelection() const {
    size_t count = 0;
    for (const auto& [first, last] : Chosen()) {
      for (size_t row = first; row <= last; ++row, ++count) {
        if (row >= list_.size() || !list_.selected(row)) return false;
      }
    }
    return count == list_.selected_count();
  }

  void ShowSelection() {
    // If the table already shows the selection, its current cell and scroll position stay where
    // the person has left them.
    if (ShowsTheSelection()) return;
    const std::vector<size_t> chosen = list_.selection();
    QItemSelection selection;
    // Joins neighbours into one range, which relies on ascending rows: 2, 3, 4, 7 become 2 to 4
    // and 7 to 7. A large selection thus costs Qt a few ranges instead of one for each row.
    for (size_t first = 0, last = 0; first < chosen.size(); first = ++last) {
      while (last + 1 < chosen.size() && chosen[last + 1] == chosen[last] + 1) ++last;
      selection.select(rows_->index(int(chosen[first]), 0), rows_->index(int(chosen[last]), rows_->columnCount() - 1));
    }
    if (!chosen.empty()) {
      // The keys move on from the current cell, so it goes to the first selected row; NoUpdate
      // keeps this from changing the selection.
      table_.selectionModel()->setCurrentIndex(selection.first().topLeft(), QItemSelectionModel::NoUpdate);
      table_.scrollTo(selection.first().topLeft());
    }
    table_.selectionModel()->select(selection, QItemSelectionModel::ClearAndSelect);
  }

  void Update(ui::Change change) override {
    table_.setSelectionMode(list_.single() ? QTableView::SingleSelection : QTableView::ExtendedSelection);
    if (change == ui::Change::kItems) {
      // Resetting the model loses the scroll position. The layout has to be done before it is
      // restored, as the scroll bar limits the value to the range it knows.
      const int scrolled = table_.verticalScrollBar()->value();
      rows_->Refill();
      table_.doItemsLayout();
      table_.verticalScrollBar()->setValue(scrolled);
      // Asks for total(), not size(): the text stays away while total() counts anything, even if
      // no row is shown.
      empty_->setVisible(list_.total() == 0);
    }
    // The reset has also cleared the table's selection, so new items need this as much as a new
    // selection does.
    if (change == ui::Change::kItems || change == ui::Change::kSelection) ShowSelection();
    const std::optional<ui::ListControl::Sorted>& sorted = list_.sorted();
    const bool descends = sorted && sorted->direction == ui::Direction::kDescending;
    // Column -1 shows no arrow.
    table_.horizontalHeader()->setSortIndicator(sorted ? sorted->column : -1,
                                                descends ? Qt::DescendingOrder : Qt::AscendingOrder);
    // Rows doesn't report changes of single cells, so a new tick, text or icon appears only
    // through this.
    table_.viewport()->update();
  }

  // Sees the table's events before the table does. True keeps a key from it; a context menu event
  // is passed to the control as kMenu and still goes on.
  bool eventFilter(QObject*, QEvent* event) override {
    if (!attached()) return false;
    if (event->type() == QEvent::ContextMenu) Act([this] { ui::user::Key(list_, ui::KeyCode::kMenu); });
    return event->type() == QEvent::KeyPress && TakeKey(*static_cast<QKeyEvent*>(event));
  }

  // Every selected row is a line, with a tab between its columns.
  void Copy() const {
    QStringList lines;
    for (const size_t row : list_.selection()) {
      QStringList cells;
      for (int column = 0; column < rows_->columnCount(); ++column) cells.append(ToQt(list_.text(row, column)));
      lines.append(cells.join(u'\t'));
    }
    // With nothing selected the clipboard keeps what it has.
    if (!lines.isEmpty()) QApplication::clipboard()->setText(lines.join(u'\n'));
  }

  // Home or End; `extends` selects all rows up to there.
  void GoTo(size_t row, bool extends) {
    ui::ListControl::Range range{row, row};
    // With 3 to 5 selected among 10 rows, Shift+End gives 3 to 9 and Shift+Home gives 0 to 5. A
    // list with single selection ignores Shift.
    if (extends && !list_.single() && list_.selected_count() > 0)
      range = {std::min(row, *list_.first_selected()), std::max(row, list_.selection().back())};
    Act([&] { ui::user::Select(list_, std::array{range}); });
    const QModelIndex cell = rows_->index(int(row), 0);
    table_.selectionModel()->setCurrentIndex(cell, QItemSelectionModel::NoUpdate);
    table_.scrollTo(cell);
  }

  // True means that the key is used up; with false the table handles it, as with Page Down. The
  // order counts: Home, End and copying come before the codes, and typing takes only what is left.
  bool TakeKey(const QKeyEvent& event) {
    if (event.matches(QKeySequence::Copy)) return Copy(), true;
    if ((event.key() == Qt::Key_Home || event.key() == Qt::Key_End) && list_.size() > 0) {
      return GoTo(event.key() == Qt::Key_Home ? 0 : list_.size() - 1, event.modifiers() & Qt::ShiftModifier), true;
    }
    const ui::KeyCode code = CodeOf(event);
    // Enter is left alone if there is no row to open, or if Ctrl is held.
    if (code == ui::KeyCode::kEnter && (list_.selected_count() == 0 || (event.modifiers() & Qt::ControlModifier))) {
      return false;
    }
    // Without a selection, Down starts at the first row, wherever the table's current cell may be.
    if (event.key() == Qt::Key_Down && list_.selected_count() == 0) {
      return Act([this] { ui::user::Select(list_, {size_t(0)}); }), true;
    }
    // Space has a code and ends here, so it never becomes part of `typed_`.
    if (code != ui::KeyCode::kNone) return Act([&] { ui::user::Key(list_, code); }), true;
    const bool is_letter = !event.text().isEmpty() && event.text().front().isPrint();
    if (!is_letter || (event.modifiers() & (Qt::ControlModifier | Qt::AltModifier))) return false;
    // Letters in quick succession form one word to look for. With an interval of 400 ms, a pause
    // of more than 800 ms starts a new word.
    if (!last_key_.isValid() || last_key_.hasExpired(2 * QApplication::keyboardInputInterval())) typed_.clear();
    last_key_.start();
    typed_ += event.text().toStdU16String();
    Act([this] { ui::user::Type(list_, typed_); });
    return true;
  }

  ui::ListControl& list_;
  QTableView& table_;
  Rows* const rows_;
  QLabel* const empty_;
  std::u16string typed_;
  QElapsedTimer last_key_;
};

}  // namespace

ControlView* NewListView(ui::Control& list) {
  return new ListView(list);
}

}  // namespace view

/*
 * Gives each control of a dialog's model a Qt widget and keeps the two in step. NewControlView
 * picks the view by kind; Attach replays the control's state and then watches it, so that later
 * changes pass through Follow to the view's Update. In the other direction a widget's signal
 * passes through On and Act to a function of ui::user, after which Follow shows what the model has
 * made of it. While Follow writes to a widget, updating_ makes Act ignore the signals this causes,
 * or the two would answer each other.
 */
#include "console/view/control_view.h"

#include <QAbstractSpinBox>
#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QFontDatabase>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QSlider>
#include <QTextBrowser>

#include "console/view/flat_style.h"
#include "console/view/icons.h"
#include "console/view/parts.h"
#include "platform/ui/user.h"

namespace view {
namespace {

using ui::Change;
using ui::Kind;

constexpr int kOneLine = 60;  // characters that every dialog has room for

// A view whose control and widget are of known classes.
template <class Model, class Widget>
class ViewOf : public ControlView {
 protected:
  // The cast is not checked, so NewControlView must send here only kinds whose control is a Model.
  // shown_ is the same widget as widget(), with its class known.
  explicit ViewOf(ui::Control& control, Widget* widget = new Widget)
      : ControlView(control, widget), model_(static_cast<Model&>(control)), shown_(*widget) {}

  Model& model_;
  Widget& shown_;
};

// Code is typed in a font of fixed width.
template <class Model, class Widget>
class FieldView : public ViewOf<Model, Widget> {
 protected:
  explicit FieldView(ui::Control& control, Widget* widget = new Widget) : ViewOf<Model, Widget>(control, widget) {
    if (control.element().Has("code")) {
      QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
      // The system's fixed font comes with a size of its own; the widget's is kept, so code stands
      // as large as other text.
      font.setPointSizeF(widget->font().pointSizeF());
      widget->setFont(font);
    }
  }
};

// Update stays the empty one of the base, so such a widget follows just the state, the caption and
// the focus.
class LayoutView final : public ControlView {
 public:
  explicit LayoutView(ui::Control& control) : ControlView(control, new QWidget) {}
};

class TextView final : public ViewOf<ui::LabelControl, QWidget> {
 public:
  explicit TextView(ui::Control& control)
      : ViewOf(control),
        picture_(new Picture(Lines(control.kind() == Kind::kPicture ? 2.2 : 1.2))),
        label_(NewLabel({}, RoleOf(control.kind()))) {
    QBoxLayout* const row = NewRow(&shown_);
    row->addWidget(picture_);
    row->addWidget(label_, 1);
    if (control.kind() == Kind::kLink) {
      label_->setTextFormat(Qt::RichText);
      label_->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
      // Follow gives the focus to the outer widget, but it is the label that handles the keys of a
      // link.
      shown_.setFocusProxy(label_);
      On(label_, &QLabel::linkActivated, [this] { ui::user::Click(model_); });
    }
    // A plain QWidget has no signal for a click, so the filter watches for the release of the
    // mouse.
    if (control.kind() == Kind::kPicture) shown_.installEventFilter(this);
  }

 private:
  static TextRole RoleOf(Kind kind) {
    return kind == Kind::kHeading ? TextRole::kHeading : kind == Kind::kGuide ? TextRole::kMuted : TextRole::kBody;
  }

  void Update(Change) override {
    const QString text = ToQt(model_.text());
    if (model_.kind() == Kind::kLink) {
      // Escaped, so that a < or & in the text is shown and not read as markup. The address #
      // merely makes it a link; what a click does is up to the model.
      label_->setText("<a href='#'>" + text.toHtmlEscaped() + "</a>");
    } else if (model_.kind() == Kind::kGuide || text.size() > kOneLine) {
      // A text of 61 characters is set as paragraphs, one of 60 as it is, unless it is a guide.
      SetParagraphs(*label_, text);
    } else {
      label_->setTextFormat(Qt::PlainText);
      label_->setText(text);
    }
    picture_->Set(model_.icon());
  }

  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::MouseButtonRelease) Act([this] { ui::user::Click(model_); });
    return false;
  }

  Picture* const picture_;
  QLabel* const label_;
};

class NoteView final : public ViewOf<ui::LabelControl, Note> {
 public:
  explicit NoteView(ui::Control& control) : ViewOf(control) {}

 private:
  void Update(Change) override {
    // An icon that the model names goes before the usual one.
    const char* const usual = model_.element().Has("warning") ? "warning" : "information";
    shown_.Set(ToQt(model_.text()), model_.icon().empty() ? usual : model_.icon());
  }
};

// Searches depth first, so of several marked buttons the first in the order of the elements wins.
// Null means that none is marked, and then NewWidget takes OK.
const ui::Element* FindDefault(const ui::Element& element) {
  if (element.kind == Kind::kButton && element.Has("default")) return &element;
  for (const ui::Element& child : element.children) {
    if (const ui::Element* const found = FindDefault(child)) return found;
  }
  return nullptr;
}

class ButtonView final : public ViewOf<ui::ButtonControl, QAbstractButton> {
 public:
  explicit ButtonView(ui::Control& control) : ViewOf(control, NewWidget(control)) {
    // Qt would otherwise uncheck neighbouring radio buttons by itself, and refuse to uncheck the
    // last one. Update must be able to set each as the model has it.
    shown_.setAutoExclusive(false);
    On(&shown_, &QAbstractButton::clicked, [this] { ui::user::Click(model_); });
    if (control.kind() == Kind::kRadio) shown_.installEventFilter(this);
  }

 private:
  static QAbstractButton* NewWidget(const ui::Control& control) {
    if (control.kind() == Kind::kCheck) return new QCheckBox;
    if (control.kind() == Kind::kRadio) return new QRadioButton;
    const ui::Element& element = control.element();
    const ui::Element* const named = FindDefault(control.dialog().element());
    // A marked button takes the place of OK, which is then an ordinary one. If the outermost
    // element is not a dialog, no button is the default. The marked one is known by its address,
    // so both pointers must come from the same tree of elements.
    const bool is_default =
        control.dialog().element().kind == Kind::kDialog && (named ? named == &element : control.id() == ui::kOk);
    QPushButton* const button = NewButton({}, is_default);
    const Tone tone = is_default ? Tone::kOnAccent : Tone::kText;
    if (element.Has("icon")) button->setIcon(Icon(ToQt(element.Text("icon")).toStdString(), tone));
    button->setProperty(kOpensMenu, element.Has("menu"));
    return button;
  }

  void Update(Change) override {
    shown_.setText(ToQt(model_.caption()));
    // Qt has toggled a check box before it reports the click. This sets the mark to what the model
    // says, also when the model has not gone along.
    shown_.setChecked(model_.checked());
  }

  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::KeyPress) return false;
    const int key = static_cast<QKeyEvent*>(event)->key();
    const bool goes_on = key == Qt::Key_Down || key == Qt::Key_Right;
    if (!goes_on && key != Qt::Key_Up && key != Qt::Key_Left) return false;
    Act([&] { ui::user::Step(model_, goes_on); });
    // The key ends here, or Qt would also move among the radio buttons in its own way. Down and
    // Right go on, Up and Left go back.
    return true;
  }
};

// Its arrows only ask for a step; the text is the model's business.
class Spin final : public QAbstractSpinBox {
 public:
  using QAbstractSpinBox::lineEdit;
  // Must be set before the first step, since calling an empty function throws. EditView does so in
  // its constructor.
  std::function<void(int)> step;

 private:
  void stepBy(int steps) override { step(steps); }
  // The widget knows no range, so both arrows stay enabled unless the field is read-only; where
  // the steps end is for the model to say.
  StepEnabled stepEnabled() const override { return isReadOnly() ? StepNone : StepUpEnabled | StepDownEnabled; }
};

// What fields of one line and of several have in common: Type marks the time during which the
// model takes in a text, and TakesSelection reads that mark.
template <class Widget>
class TypedView : public FieldView<ui::EditControl, Widget> {
 protected:
  using FieldView<ui::EditControl, Widget>::FieldView;

  void Type(std::u16string_view text) {
    // The rollback clears the mark even if the model throws; left set, it would keep later
    // selections of the model from being shown.
    const QScopedValueRollback typing(is_typing_, true);
    ui::user::Type(this->model_, text);
  }

  // The caret stays where a person types, and a field that he is not in shows its beginning.
  bool TakesSelection(Change change) const {
    const auto [from, to] = this->model_.selection();
    if (change == Change::kFocus) return true;
    // A range such as 0 to 5 is taken in any field, a bare caret such as 5 to 5 only in the one
    // that has the focus.
    return change == Change::kSelection && !is_typing_ && (from != to || this->shown_.hasFocus());
  }

 private:
  bool is_typing_ = false;
};

// line_ is either the widget itself or the line inside a spin box, so that the rest of the class
// need not tell them apart.
class EditView final : public TypedView<QWidget> {
 public:
  explicit EditView(ui::Control& control)
      : TypedView(control, control.element().Has("spin") ? static_cast<QWidget*>(new Spin) : new QLineEdit) {
    if (auto* const spin = dynamic_cast<Spin*>(&shown_)) {
      line_ = spin->lineEdit();
      spin->step = [this](int steps) { Act([&] { ui::user::Step(model_, steps); }); };
    } else {
      line_ = static_cast<QLineEdit*>(&shown_);
    }
    line_->setMaxLength(INT_MAX);  // what is too long is refused, not cut
    if (control.element().Has("password")) line_->setEchoMode(QLineEdit::Password);
    if (control.element().Has("search")) line_->installEventFilter(this);
    // One act can raise several of these signals, in an order that does not matter: Report
    // compares the whole state and types only a text that differs.
    On(line_, &QLineEdit::textEdited, [this] { Report(); });
    On(line_, &QLineEdit::cursorPositionChanged, [this] { Report(); });
    On(line_, &QLineEdit::selectionChanged, [this] { Report(); });
  }

 private:
  // Whoever ends a search with Enter does not mean OK. The list has followed his typing already.
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::KeyPress) return false;
    const auto* const press = static_cast<QKeyEvent*>(event);
    // True swallows the key. With Ctrl alone held, Enter goes on to the widget.
    return (press->key() == Qt::Key_Return || press->key() == Qt::Key_Enter) &&
           press->modifiers() != Qt::ControlModifier;
  }

  void Report() {
    const std::u16string text = line_->text().toStdU16String();
    // Without a selection selectionStart is -1, so the caret is taken instead; the length is 0
    // then, and a caret at 3 is reported as 3 to 3.
    const int from = line_->hasSelectedText() ? line_->selectionStart() : line_->cursorPosition();
    const int to = from + line_->selectionLength();
    if (text != model_.text()) Type(text);
    // Typing may have closed the dialog, so attached() is asked before the model is touched again.
    // If the model holds another text than the one typed, the positions would not fit it and are
    // left out; Follow then shows the model's text.
    if (attached() && text == model_.text()) ui::user::Select(model_, size_t(from), size_t(to));
  }

  void Update(Change change) override {
    line_->setReadOnly(model_.read_only());
    line_->setPlaceholderText(ToQt(model_.hint()));
    if (const QString text = ToQt(model_.text()); text != line_->text()) {
      // The caret keeps its distance from the end. In 1234 with the caret after the 2, two
      // characters are behind it; if the model makes 12.34 of it, the caret goes to 5 - 2 = 3,
      // after the point.
      const qsizetype behind_caret = line_->text().size() - line_->cursorPosition();
      line_->setText(text);
      line_->setCursorPosition(line_->hasFocus() ? int(text.size() - behind_caret) : 0);
    }
    const auto [from, to] = model_.selection();
    // Setting a range that is there already would put the caret at its end, and so turn round a
    // selection made backwards.
    const bool is_shown = from == to ? !line_->hasSelectedText() && line_->cursorPosition() == int(to)
                                     : line_->selectionStart() == int(from) && line_->selectionEnd() == int(to);
    if (TakesSelection(change) && !is_shown) line_->setSelection(int(from), int(to - from));
  }

  QLineEdit* line_ = nullptr;
};

// The model ends its lines with CR LF, the widget with LF.
class LinesView final : public TypedView<QPlainTextEdit> {
 public:
  explicit LinesView(ui::Control& control) : TypedView(control) {
    shown_.setTabChangesFocus(true);
    On(&shown_, &QPlainTextEdit::textChanged, [this] { Report(); });
    On(&shown_, &QPlainTextEdit::cursorPositionChanged, [this] { Report(); });
    On(&shown_, &QPlainTextEdit::selectionChanged, [this] { Report(); });
  }

 private:
  // The pairs go first, or each CR LF would become two line ends. A CR that stands alone counts as
  // a line end too.
  static QString Shown(std::u16string_view text) { return ToQt(text).replace("\r\n", "\n").replace(u'\r', u'\n'); }
  static std::u16string Stored(QString text) { return text.replace(u'\n', "\r\n").toStdU16String(); }
  // Unlike toPlainText it keeps spaces that don't break.
  QString Typed() const { return shown_.document()->toRawText().replace(QChar::ParagraphSeparator, u'\n'); }

  void Report() {
    const QString text = Typed();
    const QTextCursor cursor = shown_.textCursor();
    // Texts are compared in the widget's form, since the model's CR LF would never equal a bare
    // LF.
    if (text != Shown(model_.text())) Type(Stored(text));
    if (!attached() || text != Shown(model_.text())) return;
    // Positions are found by converting the text before them. In ab, LF, c the end is 4 for the
    // widget and 5 for the model, where the line end takes two characters. Update goes the
    // opposite way.
    ui::user::Select(model_, Stored(text.left(cursor.selectionStart())).size(),
                     Stored(text.left(cursor.selectionEnd())).size());
  }

  void Update(Change change) override {
    shown_.setReadOnly(model_.read_only());
    shown_.setPlaceholderText(ToQt(model_.hint()));
    const std::u16string_view text = model_.text();
    if (Shown(text) != Typed()) {
      shown_.setPlainText(Shown(text));
      // setPlainText leaves the caret at the beginning, where whoever is typing could not go on.
      if (shown_.hasFocus()) shown_.moveCursor(QTextCursor::End);
    }
    if (!TakesSelection(change)) return;
    const int from = int(Shown(text.substr(0, model_.selection().first)).size());
    const int to = int(Shown(text.substr(0, model_.selection().second)).size());
    QTextCursor cursor = shown_.textCursor();
    if (cursor.selectionStart() == from && cursor.selectionEnd() == to) return;
    // The first call moves anchor and caret together, the second the caret alone, which leaves the
    // range between them selected.
    cursor.setPosition(from);
    cursor.setPosition(to, QTextCursor::KeepAnchor);
    shown_.setTextCursor(cursor);
  }
};

class Combo final : public QComboBox {
 public:
  std::function<void()> dropping;

 private:
  void showPopup() override {
    // The model can still fill in its items here. It must come first, because Qt opens no list for
    // a box that is empty.
    dropping();
    QComboBox::showPopup();
  }
};

class ComboView final : public FieldView<ui::ComboControl, Combo> {
 public:
  explicit ComboView(ui::Control& control) : FieldView(control) {
    const ui::Element& element = control.element();
    shown_.setSizeAdjustPolicy(QComboBox::AdjustToContents);
    shown_.setMinimumContentsLength(int(element.Number("width", 12)));
    shown_.setMaxVisibleItems(16);
    shown_.dropping = [this] { Act([this] { ui::user::DropDown(model_); }); };
    // Unlike currentIndexChanged, activated comes only from a person's choice, and also when he
    // picks the same item again.
    On(&shown_, &QComboBox::activated, [this] { ui::user::Choose(model_, shown_.currentIndex()); });
    if (!element.Has("editable")) {
      shown_.setPlaceholderText(ToQt(element.Text("hint")));
      return;
    }
    shown_.setEditable(true);
    // Qt would add a typed text to the items on Enter, and complete it from them while typing.
    // Both would make the field differ from the model. The completer is made by setEditable, so it
    // can be removed only after that.
    shown_.setInsertPolicy(QComboBox::NoInsert);
    shown_.setCompleter(nullptr);
    shown_.lineEdit()->setPlaceholderText(ToQt(element.Text("hint")));
    On(shown_.lineEdit(), &QLineEdit::textEdited,
       [this] { ui::user::Type(model_, shown_.currentText().toStdU16String()); });
  }

 private:
  void Update(Change change) override {
    if (change == Change::kItems) {
      shown_.clear();
      for (const ui::ComboControl::Item& item : model_.items()) shown_.addItem(ToQt(item.text));
    }
    const QString text = ToQt(model_.text());
    // Setting an equal text again would move the caret to the end while a person types. After a
    // change of items it is needed nonetheless, because clear has emptied the field too.
    if (shown_.isEditable() && shown_.currentText() == text && change != Change::kItems) return;
    shown_.setCurrentIndex(model_.selected());
    // Comes after the index, which puts the item's text into the field; so a text that is no item
    // stands. A box that can't be edited ignores it.
    shown_.setEditText(text);
  }
};

class SliderView final : public ViewOf<ui::RangeControl, QSlider> {
 public:
  explicit SliderView(ui::Control& control) : ViewOf(control, new QSlider(Qt::Horizontal)) {
    shown_.setMinimumHeight(RowHeight());
    On(&shown_, &QSlider::valueChanged, [this] { ui::user::Slide(model_, shown_.value()); });
  }

 private:
  void Update(Change) override {
    // The range goes before the value, which Qt would otherwise cut to the old range.
    shown_.setRange(model_.lowest(), model_.highest());
    // A tenth of the range, but at least 1: 10 for 0 to 100, and 1 for 0 to 5, where the division
    // gives 0.
    shown_.setPageStep(std::max(1, (model_.highest() - model_.lowest()) / 10));
    shown_.setValue(model_.position());
  }
};

class ProgressView final : public ViewOf<ui::RangeControl, QProgressBar> {
 public:
  explicit ProgressView(ui::Control& control) : ViewOf(control) {
    shown_.setTextVisible(false);
    shown_.setFixedHeight(8);
  }

 private:
  void Update(Change) override {
    const int span = model_.highest() - model_.lowest();
    // Counted from 0: a position of 45 between 20 and 70 is shown as 25 of 50. If both ends are
    // equal, Qt draws 0 to 0 as a bar that is busy without a measure.
    shown_.setRange(0, span);
    shown_.setValue(model_.position() - model_.lowest());
  }
};

class Preview final : public QTextBrowser {
  // Given nothing, Qt would look for a file of that name by itself.
  QVariant loadResource(int type, const QUrl&) override {
    // Neither answer depends on the name asked for, so what a mail refers to is not looked up.
    if (type != QTextDocument::ImageResource) return QString(" ");
    QImage blank(16, 16, QImage::Format_RGB32);
    blank.fill(Qt::lightGray);
    return blank;
  }
};

class HtmlView final : public ViewOf<ui::HtmlControl, Preview> {
 public:
  explicit HtmlView(ui::Control& control) : ViewOf(control) {
    shown_.setOpenLinks(false);
    shown_.setContextMenuPolicy(Qt::NoContextMenu);
    shown_.setTextInteractionFlags(Qt::TextSelectableByMouse);
    shown_.setTabChangesFocus(true);
    shown_.setPlaceholderText(ToQt(control.element().Text("empty")));
    // Mail is written for white paper.
    QPalette paper = shown_.palette();
    // The colours belong together: in a dark theme, white paper alone would be left with light
    // text.
    paper.setColor(QPalette::Base, Qt::white);
    paper.setColor(QPalette::Text, Qt::black);
    paper.setColor(QPalette::PlaceholderText, Qt::darkGray);
    shown_.setPalette(paper);
  }

 private:
  void Update(Change change) override {
    // Setting the page again loses the place and the selection, so a change of state or caption
    // must not do it.
    if (change == Change::kValue) shown_.setHtml(ToQt(model_.html()));
  }
};

}  // namespace

void ControlView::Attach(QWidget& whole, QLabel* caption) {
  whole_ = &whole;
  caption_ = caption;
  const ui::Element& element = control_->element();
  if (element.id) widget_.setObjectName(QString::number(element.id));
  if (element.Has("name")) widget_.setAccessibleName(ToQt(element.Text("name")));
  if (element.Has("tip")) widget_.setToolTip("<p>" + ToQt(element.Text("tip")).toHtmlEscaped() + "</p>");
  // Items come before value and selection, which may refer to them. kFocus is left out, so that a
  // view does not draw the focus to itself by being attached.
  for (const Change change : {Change::kState, Change::kCaption, Change::kItems, Change::kValue, Change::kSelection}) {
    Follow(change);
  }
  control_->Watch([this](Change change) { Follow(change); });
}

void ControlView::Detach() {
  // The control is forgotten before the watcher goes, so Act and Follow do nothing from here on.
  // It may be called once only, as it follows the pointer it clears.
  std::exchange(control_, nullptr)->Watch({});
}

void ControlView::Follow(Change change) {
  if (!control_) return;
  // The former value is put back rather than false, since Follow can run within another Follow
  // that is still writing.
  const bool was_updating = std::exchange(updating_, true);
  if (change == Change::kState) {
    whole_->setEnabled(control_->enabled());
    // A widget that has no parent yet would become a window.
    if (!control_->visible() || whole_->parentWidget()) whole_->setVisible(control_->visible());
  }
  if (change == Change::kCaption && caption_) caption_->setText(ToQt(control_->caption()));
  // The focus goes first, because Update looks at it when it places the caret.
  if (change == Change::kFocus) widget_.setFocus();
  Update(change);
  updating_ = was_updating;
}

// The view is a child of its widget and goes with it. It shows nothing of the control before
// Attach.
ControlView* NewControlView(ui::Control& control) {
  switch (control.kind()) {
    case Kind::kGuide:
    case Kind::kHeading:
    case Kind::kText:
    case Kind::kLink:
    case Kind::kPicture:
      return new TextView(control);
    case Kind::kNote:
      return new NoteView(control);
    case Kind::kButton:
    case Kind::kCheck:
    case Kind::kRadio:
      return new ButtonView(control);
    case Kind::kEdit:
      if (control.element().Number("lines") > 1) return new LinesView(control);
      return new EditView(control);
    case Kind::kCombo:
      return new ComboView(control);
    case Kind::kList:
      return NewListView(control);
    case Kind::kSlider:
      return new SliderView(control);
    case Kind::kProgress:
      return new ProgressView(control);
    case Kind::kHtml:
      return new HtmlView(control);
    case Kind::kWeek:
      return NewWeekView(control);
    // A new kind without a case of its own ends up here too, and is an empty widget.
    default:
      return new LayoutView(control);
  }
}

}  // namespace view

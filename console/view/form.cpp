/*
 * Builds the widgets of a dialog from its tree of controls and lays them out. The constructor
 * sends the top controls through Flow, which calls Make for each one; Make creates the view and
 * passes it to the function for its kind, and those with children call Flow or Make again. What
 * comes back is a Piece: the widget to place, a caption to align, and whether it wants height or
 * width. These wishes travel upwards, so an outer layout knows where to give room. The views stay
 * listed until Detach.
 */
#include "console/view/form.h"

#include <QBoxLayout>
#include <QLabel>

#include "console/view/control_view.h"
#include "console/view/parts.h"

namespace view {
namespace {

using ui::Kind;

// Counted in characters, while the captions are aligned by their width in pixels.
constexpr size_t kLongCaption = 34;  // characters; a longer one lines up with no other
constexpr size_t kShortText = 40;    // one that is no longer stays on its line in a row
constexpr long kWideField = 24;      // one of this width fills its line
constexpr int kCaptionGap = 4;       // above a list
constexpr int kTakesTheRoom = 1000;  // as a stretch factor

bool IsField(Kind kind) {
  // Relies on the order of the enum: the kinds of field must stay together between kEdit and
  // kWeek.
  return kind >= Kind::kEdit && kind <= Kind::kWeek;
}

bool IsTall(const ui::Control& control) {
  const Kind kind = control.kind();
  return kind == Kind::kList || kind == Kind::kHtml || (kind == Kind::kEdit && control.element().Number("lines") > 1);
}

// In characters; 0 when the file does not tell.
long WidthOf(const ui::Element& field) {
  if (field.kind != Kind::kEdit || field.Number("lines") > 1) return 0;
  if (field.Has("width")) return field.Number("width") + (field.Has("spin") ? 3 : 0);
  // Room for the digits, at least four, and four more for the arrows and edges. An upper end of
  // 100000 has six digits and gives 10.
  if (field.Has("spin")) return std::max(4L, long(std::to_string(field.Number("spin", 0, 1)).size())) + 4;
  // One more than the limit, but from 5 to 12: a limit of 3 gives 5, and one of 20 gives 12.
  return field.Has("digits") ? std::clamp(field.Number("limit", 8) + 1, 5L, 12L) : 0;
}

bool IsWide(const ui::Element& field) {
  // An unknown width counts as wide. A combo box is wide only if one can type in it.
  return field.kind == Kind::kCombo ? field.Has("editable") : WidthOf(field) == 0 || WidthOf(field) >= kWideField;
}

bool HasCaptionAbove(const ui::Control& control) {
  if (!IsField(control.kind()) || control.caption().empty()) return false;
  // Beside a wide field a long caption would take the room the field needs, so it goes above; a
  // narrow field keeps it on its line.
  return IsTall(control) || control.kind() == Kind::kWeek ||
         (IsWide(control.element()) && control.caption().size() > kLongCaption);
}

void SetSize(QWidget& widget, const ui::Control& field) {
  const ui::Element& element = field.element();
  if (IsTall(field)) {
    const double lines = double(element.Number("lines", 5));
    const bool is_list = field.kind() == Kind::kList;
    widget.setMinimumSize(Characters(24),
                          is_list ? int(lines + !element.children.empty()) * RowHeight() + 4 : Lines(lines) + 14);
    // Ignored makes the layout disregard the size hints, so only the minimum above holds and the
    // widget takes whatever room is left.
    widget.setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
  } else if (const long width = WidthOf(element)) {
    widget.setMinimumWidth(Characters(double(width) * 1.1) + 18);
    // Equal minimum and maximum fix the width of a narrow field.
    if (!IsWide(element)) widget.setMaximumWidth(widget.minimumWidth());
  } else if (field.kind() != Kind::kWeek && IsWide(element)) {
    widget.setMinimumWidth(Characters(18));
  }
}

// A short text in a row takes no more room than it needs, unless nothing else would fill the row.
bool StaysOnItsLine(const ui::Control& text, bool is_crowded) {
  if (text.kind() != Kind::kText && text.kind() != Kind::kLink && text.kind() != Kind::kPicture) return false;
  // Without a caption only a picture stays; an empty text may get a long one later.
  if (text.caption().empty()) return text.kind() == Kind::kPicture;
  return is_crowded && text.caption().size() <= kShortText;
}

QLabel* NewCaption(QWidget& field) {
  QLabel* const caption = NewLabel({});
  // On one line the size hint is the full width of the text, which Flow needs to align the
  // captions.
  caption->setWordWrap(false);
  // Makes the mnemonic in the caption move the focus to the field.
  caption->setBuddy(&field);
  return caption;
}

// More room above a heading, and below a guide, a group or a note.
int GapBetween(const ui::Control& above, const ui::Control& below) {
  // What follows is looked at first, so a heading after a note gets the full gap, not half.
  if (below.kind() == Kind::kGroup || below.kind() == Kind::kHeading) return kGroupGap;
  const bool is_apart = above.kind() == Kind::kGuide || above.kind() == Kind::kGroup || above.kind() == Kind::kNote;
  return is_apart ? kGroupGap / 2 : 0;
}

// The margin belongs to the widget, so that it is hidden with it.
QWidget* Lowered(QWidget* widget, int pixels) {
  if (pixels == 0) return widget;
  // Added to the margins the widget has, which would otherwise be lost.
  widget->setContentsMargins(widget->contentsMargins() + QMargins(0, pixels, 0, 0));
  return widget;
}

}  // namespace

Form::Form(ui::Dialog& dialog, QBoxLayout& footer) : dialog_(dialog) {
  // A copy, so that taking the buttons off its end leaves the dialog's own list alone.
  std::vector<ui::Control*> controls = dialog.root().children();
  ui::Control* buttons = nullptr;
  if (!controls.empty() && controls.back()->kind() == Kind::kButtons) {
    buttons = controls.back();
    controls.pop_back();
  }
  QBoxLayout* const column = NewColumn(this);
  column->setContentsMargins(kMargin, kMargin - 2, kMargin, kMargin);
  grows_ = Flow(controls, *column).tall;
  // Against the factor of 1000 for a tall piece this stretch takes next to nothing. Without a tall
  // piece it gets the spare height and keeps the controls at the top.
  column->addStretch(1);
  if (buttons) footer.addWidget(Make(*buttons).whole, 1);
}

void Form::Detach() {
  // The list is emptied before the first view is detached, so a second call finds nothing to do.
  for (ControlView* const view : std::exchange(views_, {})) view->Detach();
}

void Form::TakeFocus() {
  // The wish is used once. If the widget is disabled it is kept for a later call, and the search
  // below finds another.
  if (asked_for_ && asked_for_->isEnabled()) return std::exchange(asked_for_, nullptr)->setFocus(Qt::TabFocusReason);
  // The focus chain is a ring through the whole window, so it comes back to the form and the loop
  // ends. Widgets outside the form, such as those in the footer, are passed over.
  for (QWidget* next = nextInFocusChain(); next != this; next = next->nextInFocusChain()) {
    if (isAncestorOf(next) && next->isEnabled() && next->isVisibleTo(this) && (next->focusPolicy() & Qt::TabFocus)) {
      return next->setFocus(Qt::TabFocusReason);
    }
  }
}

Form::Piece Form::Make(ui::Control& control, bool fills) {
  // The reference is to the view, not to its place in the list, so it stays good when the children
  // add theirs.
  ControlView& view = *views_.emplace_back(NewControlView(control));
  if (&control == dialog_.focused()) asked_for_ = &view.widget();
  if (IsField(control.kind())) return MakeField(control, view, fills);
  switch (control.kind()) {
    case Kind::kButton:
    case Kind::kCheck:
    case Kind::kRadio:
      return MakeSwitch(control, view);
    case Kind::kRow:
    case Kind::kButtons:
      return MakeRow(control, view);
    case Kind::kGroup:
    case Kind::kStack:
    case Kind::kForm:
      return MakeGroup(control, view);
    default:
      view.Attach(view.widget(), nullptr);
      return {.whole = &view.widget(), .wide = true};
  }
}

Form::Piece Form::MakeField(ui::Control& control, ControlView& view, bool fills) {
  const ui::Element& element = control.element();
  QWidget& field = view.widget();
  SetSize(field, control);
  Piece piece = {.whole = new QWidget, .tall = IsTall(control), .wide = fills || IsWide(element)};
  QLabel* const caption = control.caption().empty() ? nullptr : NewCaption(field);
  QBoxLayout* const column = NewColumn(piece.whole, kCaptionGap);
  QBoxLayout* const line = NewRow();
  if (HasCaptionAbove(control)) {
    column->addWidget(caption);
  } else if (caption) {
    line->addWidget(caption);
    // A longer caption is not reported, or it would push the fields of the whole column to the
    // right.
    if (control.caption().size() <= kLongCaption) piece.caption = caption;
  }
  column->addLayout(line, 1);
  // The flag serves as stretch factor, 1 or 0. A field that isn't wide gets an empty stretch at
  // the end instead, which holds it beside its caption.
  line->addWidget(&field, piece.wide);
  if (element.Has("unit")) {
    QLabel* const unit = NewLabel(ToQt(element.Text("unit")), TextRole::kMuted);
    unit->setWordWrap(false);
    line->addWidget(unit);
  }
  if (!piece.wide) line->addStretch();
  view.Attach(*piece.whole, caption);
  return piece;
}

// A button of any kind, with what depends on it indented below.
Form::Piece Form::MakeSwitch(ui::Control& control, ControlView& view) {
  Piece piece = {.whole = new QWidget};
  QBoxLayout* const column = NewColumn(piece.whole);
  // A button fills the width it is given; a check box or radio button ends with its label, so a
  // click far to the right does not hit it.
  column->addWidget(&view.widget(), 0, control.kind() == Kind::kButton ? Qt::Alignment() : Qt::AlignLeft);
  if (!control.children().empty()) {
    QBoxLayout* const below = NewColumn();
    below->setContentsMargins(kIndent, 0, 0, 2);
    column->addLayout(below, 1);
    const Piece content = Flow(control.children(), *below);
    // The captions of the content are not passed on, as their indent would keep them from lining
    // up with those outside.
    piece.tall = content.tall;
    piece.wide = content.wide;
  }
  view.Attach(*piece.whole, nullptr);
  return piece;
}

Form::Piece Form::MakeGroup(ui::Control& control, ControlView& view) {
  QBoxLayout* const column = NewColumn(&view.widget());
  QLabel* heading = nullptr;
  if (!control.caption().empty()) {
    heading = NewLabel({}, TextRole::kHeading);
    heading->setWordWrap(false);
    QBoxLayout* const line = NewRow(nullptr, 12);
    column->addLayout(line);
    line->addWidget(heading);
    line->addWidget(NewRule(), 1);
  }
  // Flow aligns the captions inside the group and reports none, so groups don't affect each
  // other's columns.
  Piece piece = Flow(control.children(), *column);
  piece.whole = &view.widget();
  if (heading) heading->setBuddy(piece.whole);  // so that "&&" is one ampersand here too
  view.Attach(*piece.whole, heading);
  return piece;
}

Form::Piece Form::MakeRow(ui::Control& control, ControlView& view) {
  const std::vector<ui::Control*>& children = control.children();
  QBoxLayout* const line = NewRow(&view.widget());
  Piece row = {.whole = &view.widget()};
  std::vector<Piece> pieces;
  for (ui::Control* const child : children) {
    Piece& piece = pieces.emplace_back(Make(*child));
    // The last child counts as crowded only when something before it is wide. Otherwise it may
    // wrap and fill the rest of the row.
    if (StaysOnItsLine(*child, row.wide || child != children.back())) {
      piece.whole->findChild<QLabel*>()->setWordWrap(false);
      piece.wide = false;
    }
    row.tall |= piece.tall;
    row.wide |= piece.wide;
  }
  // The first caption stands for the row, so that Flow lines it up with the fields above and
  // below.
  if (!pieces.empty()) row.caption = pieces.front().caption;

  const bool to_the_right = control.element().Has("right") || control.kind() == Kind::kButtons;
  const bool has_caption_above = std::ranges::any_of(children, [](auto* child) { return HasCaptionAbove(*child); });
  const bool has_blocks = std::ranges::any_of(children, [](auto* child) { return child->children().size() > 1; });
  // The empty stretch goes before or after the pieces to push them to one side. A wide piece takes
  // the spare room itself.
  if (to_the_right && !row.wide) line->addStretch(1);
  for (size_t i = 0; i < pieces.size(); ++i) {
    const Piece& piece = pieces[i];
    // Buttons begin where their list does, below its caption.
    if (has_caption_above && !HasCaptionAbove(*children[i])) Lowered(piece.whole, Lines(1) + kCaptionGap + 1);
    // Sets a caption apart from the field before it, so that it isn't read as belonging there.
    if (i > 0 && (piece.caption || children[i]->kind() == Kind::kGroup)) line->addSpacing(kSpacing);
    line->addWidget(piece.whole, piece.wide,
                    piece.tall               ? Qt::Alignment()
                    : row.tall || has_blocks ? Qt::AlignTop
                                             : Qt::AlignVCenter);
  }
  if (!to_the_right && !row.wide) line->addStretch(1);
  view.Attach(*row.whole, nullptr);
  return row;
}

// One below the other, with the captions in one column.
Form::Piece Form::Flow(const std::vector<ui::Control*>& controls, QBoxLayout& column) {
  const bool only_buttons = std::ranges::all_of(controls, [](auto* one) { return one->kind() == Kind::kButton; });
  // A combo box among fields that fill their lines ends where they do.
  const bool has_wide_edit = std::ranges::any_of(
      controls, [](auto* one) { return one->kind() == Kind::kEdit && !IsTall(*one) && IsWide(one->element()); });
  Piece all;
  std::vector<QLabel*> captions;
  for (const ui::Control* above = nullptr; ui::Control* const control : controls) {
    const Piece piece = Make(*control, has_wide_edit && control->kind() == Kind::kCombo && !control->caption().empty());
    // Buttons in a stack of their own have one width; among other controls a button keeps its own.
    const bool keeps_width = control->kind() == Kind::kButton && (!only_buttons || column.contentsMargins().left());
    // The first control gets no gap, and neither does a note, which stays close to what it
    // follows.
    if (above && control->kind() != Kind::kNote) Lowered(piece.whole, GapBetween(*above, *control));
    column.addWidget(piece.whole, piece.tall ? kTakesTheRoom : 0, keeps_width ? Qt::AlignLeft : Qt::Alignment());
    if (piece.caption) captions.push_back(piece.caption);
    all.tall |= piece.tall;
    all.wide |= piece.wide;
    above = control;
  }
  // The width is known only after the last caption is made, hence two passes: captions of 60, 95
  // and 80 all become 95, and their fields start in one line.
  int widest = 0;
  for (const QLabel* const caption : captions) widest = std::max(widest, caption->sizeHint().width());
  for (QLabel* const caption : captions) caption->setMinimumWidth(widest);
  return all;
}

}  // namespace view

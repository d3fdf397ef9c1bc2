/*
 * Does to controls what a mouse or keyboard would, for views and tests alike. Each call first asks
 * whether a person could do it, and gives false without touching anything if the control is hidden
 * or disabled, or the row or choice doesn't exist. Otherwise it changes the control and then tells
 * the event, in this order, so that handlers read the new state. Person is the one door to the
 * members of controls that other code can't reach.
 */
#include "platform/ui/user.h"

#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace ui {

// What only a person may do to a control.
struct Person {
  static void Tell(Control& control, Event event, size_t index = 0, KeyCode key = KeyCode::kNone) {
    control.Tell(event, index, key);
  }
  static void Enter(EditControl& edit, std::u16string text) {
    // Read before the move, which may leave the text empty. The caret ends up behind the last
    // character.
    const size_t caret = text.size();
    edit.Take(std::move(text), caret);
  }
  static void Enter(ComboControl& combo, std::u16string text) {
    combo.Take(std::move(text));
    combo.Tell(Event::kChanged);
  }
  static void Mark(EditControl& edit, size_t from, size_t to) {
    // Accepts both directions and ends beyond the text: with 5 characters, from 9 to 2 becomes 2
    // to 5. The braces matter, as minmax then returns values; with two plain arguments it would
    // return references to temporaries.
    edit.selection_ = std::minmax({std::min(from, edit.text_.size()), std::min(to, edit.text_.size())});
  }
  static const ListRules& Rules(const ListControl& list) { return list.rules_; }
  // Acts as a click on Cancel for a dialog that has no such button.
  static void Cancel(Dialog& dialog) { dialog.Handle({Event::kClicked, kCancel}); }
};

namespace user {
namespace {

bool Reachable(const Control& control) {
  return control.enabled() && control.visible();
}

bool Reachable(const ListControl& list, size_t position) {
  return Reachable(list) && position < list.size();
}

// What a field of one line makes of pasted lines: a blank stands for a break, and nothing at the ends.
std::u16string InOneLine(std::u16string_view text, std::u16string_view blank = u" ") {
  constexpr std::u16string_view kBreaks = u"\n\v\f\r\u0085\u2028\u2029";
  std::u16string line;
  // Jumps over a whole run of breaks, so empty lines leave no trace: "\na\r\n\nb\n" with ", "
  // becomes "a, b".
  for (size_t from = 0; (from = text.find_first_not_of(kBreaks, from)) != text.npos;) {
    // The last line has no break after it, and npos is then cut to the length.
    const size_t to = std::min(text.find_first_of(kBreaks, from), text.size());
    if (!line.empty()) line += blank;
    line += text.substr(from, to - from);
    from = to;
  }
  return line;
}

// Searches depth first: all that is inside a control comes before its next neighbour, and the
// first default button found wins.
ButtonControl* DefaultButton(const Control& holder) {
  for (Control* control : holder.children()) {
    if (control->kind() == Kind::kButton && control->element().Has("default"))
      return static_cast<ButtonControl*>(control);
    if (ButtonControl* found = DefaultButton(*control)) return found;
  }
  return nullptr;
}

}  // namespace

bool Click(ButtonControl& button) {
  if (!Reachable(button)) return false;
  // A push button has no state to change. A radio button goes on and stays on, while a check box
  // turns over. The click is told even when a radio button was on already.
  if (button.kind() != Kind::kButton) button.SetChecked(button.kind() == Kind::kRadio || !button.checked());
  Person::Tell(button, Event::kClicked);
  return true;
}

bool Step(ButtonControl& radio, bool forwards) {
  if (!Reachable(radio)) return false;
  std::vector<ButtonControl*> group = radio.group();
  // Arrow keys pass over buttons that can't be used. The radio button itself has passed the same
  // test above, so it stays in the group.
  std::erase_if(group, [](const ButtonControl* other) { return !Reachable(*other); });
  const size_t at = std::ranges::find(group, &radio) - group.begin();
  // Goes round at both ends. In a group of three, backwards from 0 is (0 + 2) % 3 = 2, and
  // forwards from 2 is 3 % 3 = 0.
  ButtonControl& next = *group[(at + (forwards ? 1 : group.size() - 1)) % group.size()];
  next.Focus();
  return Click(next);
}

bool Click(LabelControl& link) {
  if (!Reachable(link)) return false;
  Person::Tell(link, Event::kClicked);
  return true;
}

bool Type(EditControl& edit, std::u16string_view text) {
  if (!Reachable(edit) || edit.read_only()) return false;
  // A field with several lines keeps the text as it is, one for entries parts the lines by commas,
  // and the others by blanks.
  std::u16string kept = edit.element().Has("lines")     ? std::u16string(text)
                        : edit.element().Has("entries") ? InOneLine(text, u", ")
                                                        : InOneLine(text);
  // Runs after the joining, so the blanks put in there go as well: "12\n34" becomes "1234".
  if (edit.element().Has("digits")) std::erase_if(kept, [](char16_t c) { return !text::IsDigit(c); });
  Person::Enter(edit, std::move(kept));
  return true;
}

bool Step(EditControl& edit, int steps) {
  if (!Reachable(edit) || edit.read_only() || !edit.element().Has("spin")) return false;
  const long long low = edit.element().Number("spin", 0, 0), high = edit.element().Number("spin", 0, 1);
  const std::optional<long long> now = edit.number();
  // The inner clamp brings a number from far outside to just beside the range, so that one step
  // lands on its edge: with 0 to 30, a step down from 500 goes to 31 and then 30. A step up from
  // 30 stays there. A field without a number starts at the low end.
  edit.SetNumber(now ? std::clamp(std::clamp(*now, low - 1, high + 1) + steps, low, high) : low);
  return true;
}

bool Select(EditControl& edit, size_t from, size_t to) {
  // Read-only fields are not refused here, unlike in Type, since their text can be marked too.
  if (!Reachable(edit)) return false;
  Person::Mark(edit, from, to);
  return true;
}

bool Type(ComboControl& combo, std::u16string_view text) {
  if (!Reachable(combo) || !combo.element().Has("editable")) return false;
  Person::Enter(combo, InOneLine(text));
  return true;
}

bool DropDown(ComboControl& combo) {
  if (!Reachable(combo)) return false;
  Person::Tell(combo, Event::kDropDown);
  return true;
}

bool Choose(ComboControl& combo, int index) {
  if (!Reachable(combo) || index < 0 || size_t(index) >= combo.items().size()) return false;
  combo.Select(index);
  Person::Tell(combo, Event::kSelectionChanged, index);
  return true;
}

bool Choose(ComboControl& combo, std::u16string_view text) {
  // A text that isn't there gives the number of items as index, which the other Choose refuses. Of
  // equal texts the first is taken.
  return Choose(combo, int(std::ranges::find(combo.items(), text, &ComboControl::Item::text) - combo.items().begin()));
}

bool Slide(RangeControl& slider, int position) {
  if (!Reachable(slider)) return false;
  const int before = slider.position();
  slider.SetPosition(position);
  // Compared with what the slider holds afterwards, so a slide that moves nothing tells nothing,
  // yet counts as done.
  if (slider.position() != before) Person::Tell(slider, Event::kChanged);
  return true;
}

bool Mark(WeekControl& week, int day, int hour, int other_day, int other_hour, bool on) {
  if (!Reachable(week)) return false;
  const auto between = [](int value, int a, int b) { return value >= std::min(a, b) && value <= std::max(a, b); };
  WeekControl::Hours hours = week.hours();
  for (int i = 0; i < int(hours.size()); ++i) {
    // The hours of all days lie in one row, so the quotient is the day and the remainder the hour.
    // The two corners may come in any order and span a block: from day 2, hour 9 to day 1, hour 8
    // is four cells, not all the hours between.
    if (between(i / week.kHours, day, other_day) && between(i % week.kHours, hour, other_hour)) hours[i] = on;
  }
  if (hours == week.hours()) return true;
  week.SetHours(hours);
  Person::Tell(week, Event::kChanged);
  return true;
}

bool Select(ListControl& list, std::span<const ListControl::Range> ranges) {
  if (!Reachable(list)) return false;
  list.Select(ranges);
  return true;
}

bool Select(ListControl& list, std::initializer_list<size_t> positions) {
  std::vector<ListControl::Range> ranges;
  for (const size_t position : positions) {
    // One bad position refuses the whole call before the selection has changed.
    if (position >= list.size()) return false;
    ranges.push_back({position, position});
  }
  return Select(list, ranges);
}

bool Click(ListControl& list, size_t position) {
  if (!Reachable(list, position)) return false;
  // A click on a selected row keeps a selection of several rows; DoubleClick always selects anew.
  if (!list.selected(position)) list.Select(position);
  Person::Tell(list, Event::kClicked, position);
  return true;
}

bool DoubleClick(ListControl& list, size_t position) {
  if (!Reachable(list, position)) return false;
  list.Select(position);
  Person::Tell(list, Event::kDoubleClicked, position);
  return true;
}

bool ClickTick(ListControl& list, size_t position) {
  if (!Reachable(list, position) || !list.element().Has("ticks")) return false;
  list.SetTicked(position, !list.ticked(position));
  Person::Tell(list, Event::kTickClicked, position);
  return true;
}

bool ClickHeader(ListControl& list, int column) {
  if (!Reachable(list)) return false;
  // A header that doesn't sort can be clicked without effect, and the answer is still true.
  if (list.sorts_by(column)) {
    Direction direction = Person::Rules(list).first_click;
    // first_click counts only while the list is unsorted. After that each click reverses the
    // direction in use, whichever column it was for.
    if (list.sorted())
      direction = list.sorted()->direction == Direction::kAscending ? Direction::kDescending : Direction::kAscending;
    list.Sort({column, direction});
  }
  return true;
}

bool Type(ListControl& list, std::u16string_view beginning) {
  const Typing typing = Person::Rules(list).typing;
  if (!Reachable(list) || typing == Typing::kFindsNothing) return false;
  // A first letter goes on to the next row; further ones may still mean the selected one.
  const std::optional<size_t> selected = list.first_selected();
  // With row 2 of five selected, one letter searches 3, 4, 0, 1 and 2, so the selected row comes
  // last and is found again if no other fits. Two letters start at 2 itself.
  const size_t start = selected ? *selected + (beginning.size() == 1) : 0;
  for (size_t step = 0; step < list.size(); ++step) {
    const size_t position = (start + step) % list.size();
    // A row shorter than the typed text gives a shorter head, which can't match.
    const std::u16string head = list.text(position).substr(0, beginning.size());
    if (typing == Typing::kAnyCase ? text::EqualNoCase(head, beginning) : head == beginning) {
      list.Select(position);
      return true;
    }
  }
  return false;
}

bool Key(ListControl& list, KeyCode key) {
  if (!Reachable(list)) return false;
  const std::optional<size_t> selected = list.first_selected();
  // Without ticks ClickTick gives false, and the blank goes on as an ordinary key to the handlers.
  // Only the first selected row is ticked.
  if (key == KeyCode::kSpace && selected && ClickTick(list, *selected)) return true;
  if (key == KeyCode::kEnter && selected) {
    // Enter works like a double click but leaves the selection as it is.
    Person::Tell(list, Event::kDoubleClicked, *selected);
    return true;
  }
  if (key == KeyCode::kSelectAll && !list.single()) list.SelectAll();
  // The key for selecting everything gets here too, after it has done its work. The index is that
  // of the row selected before, or 0 when there was none.
  Person::Tell(list, Event::kKey, selected.value_or(0), key);
  return true;
}

bool Key(Dialog& dialog, KeyCode key) {
  if (key == KeyCode::kF1 && dialog.help() != 0) {
    host().ShowHelp(dialog.help());
    return true;
  }
  if (key == KeyCode::kEnter) {
    // A default button anywhere in the dialog goes before OK. If it can't be clicked, the key does
    // nothing, and OK isn't tried.
    if (ButtonControl* button = DefaultButton(dialog.root())) return Click(*button);
    return dialog.Has(kOk) && Click(dialog.Button(kOk));
  }
  // Escape closes dialogs only; on a page it is left to the caller by the false.
  if (key != KeyCode::kEscape || dialog.element().kind != Kind::kDialog) return false;
  if (dialog.Has(kCancel)) return Click(dialog.Button(kCancel));
  Person::Cancel(dialog);
  return true;
}

}  // namespace user
}  // namespace ui

/*
 * Holds the state of a dialog's controls and spreads each change. Place ties a control to its
 * dialog, element and parent and resets it; from then on setters store the new state and Notify
 * the view's watcher. Tell is the other way out: it sends a report to Dialog::Handle, where the
 * dialog's handlers run. An edit's text does both, the view first.
 */
#include "platform/ui/control.h"

#include <charconv>

#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/dialog.h"

namespace ui {

// Reset comes last because it reads the element, and the watcher is cleared before it so that no
// earlier view hears of it. The element is kept by pointer and must outlive the control's use.
void Control::Place(Dialog& dialog, const Element& element, Control* parent) {
  dialog_ = &dialog;
  element_ = &element;
  parent_ = parent;
  if (parent) parent->children_.push_back(this);
  enabled_ = !element.Has("disabled");
  visible_ = !element.Has("hidden");
  caption_ = element.text;
  watcher_ = nullptr;
  Reset();
}

void Control::Enable(bool enable) {
  if (std::exchange(enabled_, enable) != enable) NotifyState();
}

void Control::Show(bool show) {
  if (std::exchange(visible_, show) != show) NotifyState();
}

void Control::Focus() {
  dialog_->focused_ = this;
  Notify(Change::kFocus);
}

void Control::SetCaption(std::u16string caption) {
  caption_ = std::move(caption);
  Notify(Change::kCaption);
}

void Control::NotifyState() const {
  Notify(Change::kState);
  // enabled() and visible() depend on the controls above, so those below may look different now
  // though their own flags are unchanged.
  for (const Control* child : children_) child->NotifyState();
}

void Control::Notify(Change change) const {
  if (watcher_) watcher_(change);
}

void Control::Tell(Event event, size_t index, KeyCode key) {
  // A list that outlives its dialog's controls has no dialog in between, and its reports are
  // dropped then.
  if (dialog_) dialog_->Handle({event, id(), index, key});
}

void LabelControl::Reset() {
  icon_ = text::ToUtf8(element().Text("icon"));
}

void LabelControl::SetIcon(std::string icon) {
  icon_ = std::move(icon);
  Notify(Change::kValue);
}

std::vector<ButtonControl*> ButtonControl::group() const {
  std::vector<ButtonControl*> radios;
  for (const std::unique_ptr<Control>& control : dialog().owned_) {
    if (control->kind() != Kind::kRadio) continue;
    auto& radio = static_cast<ButtonControl&>(*control);
    if (radio.radio_group_ == radio_group_) radios.push_back(&radio);
  }
  return radios;
}

void ButtonControl::SetChecked(bool checked) {
  if (checked_ == checked) return;
  if (checked && kind() == Kind::kRadio) {
    // The group includes this button, but it is still unchecked here and returns at once. That is
    // why checked_ is set only afterwards.
    for (ButtonControl* other : group()) other->SetChecked(false);
  }
  checked_ = checked;
  Notify(Change::kValue);
}

void EditControl::Reset() {
  limit_ = TextLimit(element().Number("limit"));
  read_only_ = element().Has("readonly");
  hint_ = element().Text("hint");
}

void EditControl::Take(std::u16string text, size_t caret) {
  // Compared before the move, which leaves nothing to compare with. The report goes out last, so
  // handlers find text, caret and view up to date.
  const bool differs = text != text_;
  text_ = std::move(text);
  selection_ = {caret, caret};
  Notify(Change::kValue);  // also when it is the same: the view may show what was refused
  if (differs) Tell(Event::kChanged);
}

void EditControl::SetText(std::u16string text) {
  if (text == text_) return;
  // Must run while text_ still has the old text. With a limit of 10, code that replaces 5 units by
  // 15 raises what is allowed to 15; if the old text already broke the limit, nothing is raised.
  limit_.Store(text, text_);
  Take(std::move(text), 0);
}

std::optional<long long> EditControl::number() const {
  const std::string digits = text::ToUtf8(text::Trim(text_));
  long long number = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  // The whole trimmed text must be used up: " 42 " gives 42, while "42a", an empty text and a
  // number too large give nothing.
  return error == std::errc() && end == digits.data() + digits.size() ? std::optional(number) : std::nullopt;
}

void EditControl::SetNumber(long long number) {
  SetText(text::FromUtf8(std::to_string(number)));
}

void EditControl::SetReadOnly(bool read_only) {
  read_only_ = read_only;
  Notify(Change::kState);
}

void EditControl::SetHint(std::u16string hint) {
  hint_ = std::move(hint);
  Notify(Change::kState);
}

void EditControl::Select(size_t from, size_t to) {
  // The braces matter: with a list minmax returns values, not references to temporaries. In a text
  // of 5 units Select(9, 2) gives 2 to 5.
  selection_ = std::minmax({std::min(from, text_.size()), std::min(to, text_.size())});
  Notify(Change::kSelection);
}

void EditControl::ReplaceSelection(std::u16string_view text) {
  const auto [from, to] = selection_;
  // With 1 to 3 selected in "abcd", "xyz" makes "axyzd" and puts the caret at 4. The limit is not
  // raised, unlike in SetText.
  Take(std::u16string(text_).replace(from, to - from, text), from + text.size());
  Notify(Change::kSelection);
}

void ComboControl::Reset() {
  limit_ = TextLimit(element().Number("limit"));
  for (const Element& item : element().children) items_.push_back({item.text, item.id});
}

void ComboControl::SetItems(std::vector<Item> items) {
  items_ = std::move(items);
  selected_ = kNone;
  if (!element().Has("editable")) text_.clear();
  Notify(Change::kItems);
}

void ComboControl::SetItems(const std::vector<std::u16string>& texts) {
  std::vector<Item> items;
  for (const std::u16string& text : texts) items.push_back({text, int(items.size())});
  SetItems(std::move(items));
}

void ComboControl::Select(int index) {
  selected_ = index >= 0 && size_t(index) < items_.size() ? index : kNone;
  text_ = selected_ == kNone ? u"" : items_[selected_].text;
  Notify(Change::kValue);
}

std::optional<int> ComboControl::value() const {
  return selected_ == kNone ? std::nullopt : std::optional(items_[selected_].value);
}

void ComboControl::SelectValue(int value) {
  // A value not found gives the index behind the last item, which Select takes as none. Of equal
  // values the first wins.
  Select(int(std::ranges::find(items_, value, &Item::value) - items_.begin()));
}

void ComboControl::SetText(std::u16string text) {
  limit_.Store(text, text_);
  Take(std::move(text));
}

void ComboControl::Take(std::u16string text) {
  const auto item = std::ranges::find(items_, text, &Item::text);
  // A box that isn't editable also ends in Select when the text is unknown, which clears both
  // choice and text.
  if (item != items_.end() || !element().Has("editable")) return Select(int(item - items_.begin()));
  selected_ = kNone;
  text_ = std::move(text);
  Notify(Change::kValue);
}

void RangeControl::Reset() {
  position_ = lowest_ = int(element().Number("range", 0, 0));
  highest_ = int(element().Number("range", 100, 1));
}

void RangeControl::SetRange(int lowest, int highest) {
  lowest_ = lowest;
  // Clamping needs a range that isn't reversed, so SetRange(5, 2) becomes 5 to 5. SetPosition then
  // brings the old position inside and notifies the view.
  highest_ = std::max(lowest, highest);
  SetPosition(position_);
}

void RangeControl::SetPosition(int position) {
  position_ = std::clamp(position, lowest_, highest_);
  Notify(Change::kValue);
}

void HtmlControl::SetHtml(std::u16string html) {
  html_ = std::move(html);
  Notify(Change::kValue);
}

void WeekControl::SetHours(const Hours& hours) {
  hours_ = hours;
  Notify(Change::kValue);
}

}  // namespace ui

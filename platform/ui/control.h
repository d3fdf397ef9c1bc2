// The controls of a dialog, without a screen. Each holds its state; code changes it through the setters here, a person
// through platform/ui/user.h, and the view follows. Lists are in platform/ui/list.h.
#pragma once

#include <bitset>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/ui/resources.h"

namespace ui {

class Dialog;

// What a control reports to its dialog.
enum class Event {
  kClicked,           // button, check box, radio button, link, picture, a list's row
  kChanged,           // an edit's text (also from code); typing in a combo box; a slider's step; the week grid
  kSelectionChanged,  // a choice in a combo box; a list's selection (also from code)
  kDropDown,          // combo box
  kTickChanged,       // list (also from code)
  kTickClicked,       // list: by mouse or space bar, after kTickChanged
  kDoubleClicked,     // list: also Enter on a row
  kKey,               // list
};
enum class KeyCode { kNone, kEnter, kEscape, kF1, kF2, kDelete, kSpace, kSelectAll, kMenu /* or a right click */ };

struct Report {
  Event event;
  int id = 0;
  size_t index = 0;  // a list's row
  KeyCode key = KeyCode::kNone;
};

// What the view has to bring up to date.
enum class Change { kState, kCaption, kValue, kItems, kSelection, kFocus };

// Also what rows, stacks, groups and forms are. A control that is disabled or hidden takes those below it along.
class PLATFORM_API Control {
 public:
  Control() = default;
  virtual ~Control() = default;
  Control(const Control&) = delete;
  Control& operator=(const Control&) = delete;

  const Element& element() const { return *element_; }
  int id() const { return element_->id; }
  Kind kind() const { return element_->kind; }
  Dialog& dialog() const { return *dialog_; }
  const std::vector<Control*>& children() const { return children_; }

  bool enabled() const { return enabled_ && (!parent_ || parent_->enabled()); }
  bool visible() const { return visible_ && (!parent_ || parent_->visible()); }
  void Enable(bool enable = true);
  void Show(bool show = true);
  void Focus();

  // A button's or group's words, or those in front of a field; with the mnemonic.
  const std::u16string& caption() const { return caption_; }
  void SetCaption(std::u16string caption);

  // For the view. kState also comes when a control above this one has changed.
  void Watch(std::function<void(Change)> watcher) { watcher_ = std::move(watcher); }

 protected:
  virtual void Reset() {}  // to what the dialog file says
  void Notify(Change change) const;
  void Tell(Event event, size_t index = 0, KeyCode key = KeyCode::kNone);

 private:
  friend class Dialog;
  friend struct Person;
  void Place(Dialog& dialog, const Element& element, Control* parent);
  void NotifyState() const;

  Dialog* dialog_ = nullptr;
  const Element* element_ = nullptr;
  Control* parent_ = nullptr;
  std::vector<Control*> children_;
  bool enabled_ = true, visible_ = true;
  std::u16string caption_;
  std::function<void(Change)> watcher_;
};

// Guide, heading, text, note, link and picture. The text is plain, without a mnemonic.
class PLATFORM_API LabelControl final : public Control {
 public:
  const std::u16string& text() const { return caption(); }
  void SetText(std::u16string text) { SetCaption(std::move(text)); }
  const std::string& icon() const { return icon_; }  // the name of an SVG file, without ".svg"
  void SetIcon(std::string icon);

 private:
  void Reset() override;
  std::string icon_;
};

// Push button, check box and radio button. Changes from code are not reported.
class PLATFORM_API ButtonControl final : public Control {
 public:
  bool checked() const { return checked_; }
  void SetChecked(bool checked);  // a radio button clears the others of its group
  void Choose() { SetChecked(true); }
  std::vector<ButtonControl*> group() const;  // of a radio button, with itself

 private:
  friend class Dialog;
  bool checked_ = false;
  int radio_group_ = 0;
};

// How much a person may enter, in UTF-16 units; 0 is no limit. Nothing is cut: a dialog or page is not left while a
// field holds too much (Dialog::TextsFit). What code has set may be longer, and loses nothing by being touched.
class TextLimit {
 public:
  explicit TextLimit(size_t most = 0) : most_(most) {}
  size_t most() const { return most_; }
  bool Allows(const std::u16string& text) const { return most_ == 0 || text.size() <= std::max(most_, stored_); }
  void Store(const std::u16string& text, const std::u16string& before) {
    if (Allows(before)) stored_ = text.size();
  }

 private:
  size_t most_, stored_ = 0;
};

// One line, or several with CR LF between them.
class PLATFORM_API EditControl final : public Control {
 public:
  const std::u16string& text() const { return text_; }
  void SetText(std::u16string text);        // reports kChanged if it differs
  std::optional<long long> number() const;  // nothing unless the text is a whole number
  void SetNumber(long long number);

  const TextLimit& limit() const { return limit_; }
  bool read_only() const { return read_only_; }
  void SetReadOnly(bool read_only);
  const std::u16string& hint() const { return hint_; }  // shown while it is empty
  void SetHint(std::u16string hint);

  std::pair<size_t, size_t> selection() const { return selection_; }  // from, to; equal for the caret
  void Select(size_t from, size_t to);
  void SelectAll() { Select(0, text_.size()); }
  void ReplaceSelection(std::u16string_view text);  // leaves the caret behind it

 private:
  friend struct Person;
  void Reset() override;
  void Take(std::u16string text, size_t caret);

  std::u16string text_, hint_;
  TextLimit limit_;
  bool read_only_ = false;
  std::pair<size_t, size_t> selection_;
};

// Changes from code are not reported.
class PLATFORM_API ComboControl final : public Control {
 public:
  struct Item {
    std::u16string text;
    int value = 0;  // in a dialog file the item's id, or else its position
  };
  static constexpr int kNone = -1;

  const std::vector<Item>& items() const { return items_; }
  void SetItems(std::vector<Item> items);  // nothing is selected then; a typed text stays
  void SetItems(const std::vector<std::u16string>& texts);

  int selected() const { return selected_; }
  void Select(int index);            // out of range: none
  std::optional<int> value() const;  // of the selected item
  void SelectValue(int value);
  const std::u16string& text() const { return text_; }
  void SetText(std::u16string text);  // selects the item with that text; any other is kept only by an editable box
  const TextLimit& limit() const { return limit_; }

 private:
  friend struct Person;
  void Reset() override;
  void Take(std::u16string text);

  std::vector<Item> items_;
  int selected_ = kNone;
  std::u16string text_;
  TextLimit limit_;
};

// Slider and progress bar. Changes from code are not reported.
class PLATFORM_API RangeControl final : public Control {
 public:
  int lowest() const { return lowest_; }
  int highest() const { return highest_; }  // a progress bar with an empty range only shows that work goes on
  int position() const { return position_; }
  void SetRange(int lowest, int highest);
  void SetPosition(int position);  // kept within the range

 private:
  void Reset() override;
  int lowest_ = 0, highest_ = 100, position_ = 0;
};

// Shows HTML from memory. It loads nothing and follows no link.
class PLATFORM_API HtmlControl final : public Control {
 public:
  const std::u16string& html() const { return html_; }
  void SetHtml(std::u16string html);

 private:
  std::u16string html_;
};

// The hours of a week, each on or off. Changes from code are not reported.
class PLATFORM_API WeekControl final : public Control {
 public:
  static constexpr int kDays = 7, kHours = 24;
  using Hours = std::bitset<kDays * kHours>;  // day * 24 + hour; day 0 is Monday

  const Hours& hours() const { return hours_; }
  void SetHours(const Hours& hours);

 private:
  Hours hours_;
};

}  // namespace ui

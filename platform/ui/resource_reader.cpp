/*
 * Turns the text of a dialog file into a tree of Elements, and a file of texts into entries of a
 * map. Both go through ForEachLine, which skips blank lines and comments and adds path and line
 * number to complaints. For dialogs, one DialogReader takes the lines in order: Words cuts a line
 * into words, numbers and quoted texts, kKinds says what each kind accepts, and the indentation,
 * two blanks a level, picks the parent. What is open and which text came last carry over from line
 * to line, so Finish may run only after the last one.
 */
#include "platform/ui/resource_reader.h"

#include <charconv>
#include <set>

#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/dialog.h"

namespace ui {
namespace {

struct KindOfLine {
  std::string_view word;
  Kind kind;
  std::string_view attributes;  // each with a blank on both sides
};
constexpr std::string_view kEveryKindsAttributes = " hidden disabled tip name ";
constexpr KindOfLine kKinds[] = {
    {"page", Kind::kPage, " help wide "},
    {"dialog", Kind::kDialog, " help wide "},
    {"menu", Kind::kMenu, ""},
    {"row", Kind::kRow, " right "},
    {"stack", Kind::kStack, " right "},
    {"group", Kind::kGroup, ""},
    {"form", Kind::kForm, ""},
    {"buttons", Kind::kButtons, ""},
    {"guide", Kind::kGuide, ""},
    {"heading", Kind::kHeading, " icon "},
    {"text", Kind::kText, " icon "},
    {"note", Kind::kNote, " icon warning "},
    {"link", Kind::kLink, " icon "},
    {"picture", Kind::kPicture, " icon "},
    {"button", Kind::kButton, " default menu icon "},
    {"check", Kind::kCheck, ""},
    {"radio", Kind::kRadio, " first "},
    {"edit", Kind::kEdit, " limit hint unit password readonly lines digits spin width code search entries "},
    {"combo", Kind::kCombo, " editable limit hint unit "},
    {"list", Kind::kList, " single ticks lines empty "},
    {"slider", Kind::kSlider, " range "},
    {"progress", Kind::kProgress, " range "},
    {"html", Kind::kHtml, " lines empty "},
    {"week", Kind::kWeek, ""},
    {"item", Kind::kItem, ""},
    {"column", Kind::kColumn, " width "},
};
// These lists tell what follows an attribute's name. One that is in none of them, such as
// "disabled", stands alone and counts by being there. A new attribute with a value has to be
// entered both here and with its kind.
constexpr std::string_view kTakesText = " tip name icon hint unit empty ";
constexpr std::string_view kTakesNumber = " help limit lines width ";
constexpr std::string_view kTakesTwoNumbers = " spin range ";

// The blanks round the word keep a part from matching: "tick" is not found in " single ticks ".
bool Holds(std::string_view words, std::string_view word) {
  return words.find(" " + std::string(word) + " ") != words.npos;
}

// Only n has a meaning of its own; any other character after a backslash, such as a quote or a
// second backslash, stands for itself.
char Unescaped(char c) {
  return c == 'n' ? '\n' : c;
}

// Calls `read` for each line that is neither empty nor a comment, and puts the line's place in front of its complaints.
void ForEachLine(std::string_view path, std::string_view content, const std::function<void(std::string_view)>& read) {
  for (int number = 1; !content.empty(); ++number) {
    const std::string_view line = content.substr(0, content.find('\n'));
    // The last line may have no line break; without the min, the prefix would then be one longer
    // than what is left.
    content.remove_prefix(std::min(line.size() + 1, content.size()));
    if (text::Trim(line).empty() || text::Trim(line).front() == '#') continue;
    try {
      // The line goes on with its indentation, which DialogReader needs.
      read(line);
    } catch (const std::invalid_argument& fault) {
      throw std::invalid_argument(text::Format("%s:%d: %s", path, number, fault.what()));
    }
  }
}

// Reads one line from left to right. The rest is trimmed after every step, so ended() is also true
// when only blanks are left. It is a view, so the line has to outlive it.
class Words {
 public:
  explicit Words(std::string_view line) : rest_(text::Trim(line)) {}
  bool ended() const { return rest_.empty(); }
  bool at_text() const { return rest_.starts_with('"'); }
  bool at_number() const { return !ended() && (text::IsDigit(rest_[0]) || rest_[0] == '-'); }

  std::string_view Word() {
    const std::string_view word = rest_.substr(0, rest_.find(' '));
    rest_ = text::Trim(rest_.substr(word.size()));
    return word;
  }
  long Number() {
    const std::string_view word = Word();
    long number = 0;
    // The whole word has to be a number: "12x" is refused. An empty word needs its own check, for
    // from_chars would stop at its end at once and 0 would pass as read.
    if (word.empty() || std::from_chars(word.begin(), word.end(), number).ptr != word.end())
      throw std::invalid_argument("a number is missing");
    return number;
  }
  std::u16string Text() {
    if (!at_text()) throw std::invalid_argument("a text is missing");
    std::string result;
    for (size_t i = 1; i < rest_.size(); ++i) {
      if (rest_[i] == '"') {
        rest_ = text::Trim(rest_.substr(i + 1));
        return text::FromUtf8(result);
      }
      // Stepping over the escaped character here keeps \" from ending the text: "a\"b" gives a"b.
      // Bytes are collected and converted only at the closing quote, so characters of several
      // bytes stay whole.
      result += rest_[i] == '\\' && i + 1 < rest_.size() ? Unescaped(rest_[++i]) : rest_[i];
    }
    throw std::invalid_argument("a text has no end");
  }

 private:
  std::string_view rest_;
};

class DialogReader {
 public:
  void ReadLine(std::string_view line) {
    Words words(line);
    // A line that starts with a quote goes on with the last text, whether caption or attribute,
    // with no blank put between. If the element has no text yet, the line is read as a new element
    // and refused.
    if (words.at_text() && last_text_) {
      *last_text_ += words.Text();
    } else {
      BeginElement(words, line.find_first_not_of(' '));
    }
    while (!words.ended()) ReadAttribute(words);
  }

  Element Finish(std::string_view path) {
    // This runs outside ForEachLine, so it has to name the path itself.
    if (open_.empty()) throw std::invalid_argument(std::string(path) + " is empty");
    // Only the last child counts: a dialog that doesn't end in a "buttons" line gets OK and
    // Cancel. Pages and menus get none.
    if (root_.kind == Kind::kDialog && (root_.children.empty() || root_.children.back().kind != Kind::kButtons))
      root_.children.push_back(UsualButtons());
    return std::move(root_);
  }

 private:
  static Element UsualButtons() {
    return {
        Kind::kButtons, 0, u"", {}, {{Kind::kButton, kOk, u"OK", {}, {}}, {Kind::kButton, kCancel, u"Cancel", {}, {}}}};
  }

  void BeginElement(Words& words, size_t indent) {
    const std::string_view word = words.Word();
    kind_ = std::ranges::find(kKinds, word, &KindOfLine::word);
    if (kind_ == std::end(kKinds)) throw std::invalid_argument("there is no \"" + std::string(word) + "\"");
    // A line may be one level deeper than the last at most: below a row at indent 2, a line may
    // stand at 4 but not at 6.
    if (indent % 2 || indent / 2 > open_.size()) throw std::invalid_argument("the line is wrongly indented");
    // The comparison relies on kPage, kDialog and kMenu being the first in Kind. Exactly these
    // stand at indent 0, and only on the first line that counts.
    if ((kind_->kind <= Kind::kMenu) != (indent == 0) || (indent == 0 && !open_.empty()))
      throw std::invalid_argument("a file is one page, dialog or menu");

    // Closing the deeper levels comes first, because adding a child may move its siblings in
    // memory; by then open_ holds pointers only to the elements above, which stay where they are.
    open_.resize(indent / 2);
    Element& element = open_.empty() ? root_ : open_.back()->children.emplace_back();
    open_.push_back(&element);
    element.kind = kind_->kind;
    if (words.at_number()) element.id = int(words.Number());
    // The file's own id and those of items are left out, so a control may have the same number as
    // its dialog.
    if (element.id != 0 && indent != 0 && element.kind != Kind::kItem && !ids_.insert(element.id).second)
      throw std::invalid_argument(text::Format("the id %d stands twice", element.id));
    // An item of a combo box without an id, or with id 0, gets its place among the children,
    // counted from 0. It has been added already, hence the minus one: the third gets 2.
    if (element.kind == Kind::kItem && element.id == 0 && open_[open_.size() - 2]->kind == Kind::kCombo)
      element.id = int(open_[open_.size() - 2]->children.size() - 1);
    last_text_ = nullptr;
  }

  void ReadAttribute(Words& words) {
    Element& element = *open_.back();
    if (words.at_text()) {
      last_text_ = &(element.text = words.Text());
      return;
    }
    const std::string_view name = words.Word();
    if (!Holds(kind_->attributes, name) && !Holds(kEveryKindsAttributes, name))
      throw std::invalid_argument(text::Format("\"%s\" takes no \"%s\"", kind_->word, name));
    // The entry is made even when no value follows, which is what Element::Has looks for.
    Element::Attribute& attribute = element.attributes[std::string(name)];
    if (Holds(kTakesText, name)) last_text_ = &(attribute.text = words.Text());
    if (Holds(kTakesNumber, name) || Holds(kTakesTwoNumbers, name)) attribute.numbers.push_back(words.Number());
    // "range 0 100" leaves {0, 100}, which Element::Number picks from by `which`.
    if (Holds(kTakesTwoNumbers, name)) attribute.numbers.push_back(words.Number());
  }

  Element root_;
  std::vector<Element*> open_;  // the last line's element, behind those that hold it
  const KindOfLine* kind_ = nullptr;
  std::u16string* last_text_ = nullptr;
  std::set<int> ids_;
};

}  // namespace

Element ReadDialogFile(std::string_view path, std::string_view content) {
  DialogReader reader;
  ForEachLine(path, content, [&](std::string_view line) { reader.ReadLine(line); });
  return reader.Finish(path);
}

void ReadTextsFile(std::string_view path, std::string_view content, std::map<int, std::u16string>& texts) {
  ForEachLine(path, content, [&](std::string_view line) {
    const int id = int(Words(line).Number());
    std::string text;
    // The text is all that follows the first blank, without quotes. With no blank the min makes
    // the loop start past the end and the text is empty; npos + 1 would be 0 and take the number
    // as text.
    for (size_t i = std::min(line.find(' '), line.size()) + 1; i < line.size(); ++i)
      text += line[i] == '\\' && i + 1 < line.size() ? Unescaped(line[++i]) : line[i];
    // The map may hold texts of earlier files, so an id has to be unique across all that share it.
    if (!texts.emplace(id, text::FromUtf8(text)).second)
      throw std::invalid_argument(text::Format("there is another text %d", id));
  });
}

}  // namespace ui

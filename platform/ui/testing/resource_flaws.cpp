/*
 * Walks the tree of every dialog and writes a line for whatever hinders a person who reads it or
 * works by keyboard. Each dialog gets an Inspection of its own, so a mnemonic may return in
 * another dialog but not in the same one. The flaws of a dialog come in the order of its elements,
 * after the one about the guide.
 */
#include "platform/ui/testing/resource_flaws.h"

#include <set>

#include "platform/text/compare.h"
#include "platform/ui/dialog.h"

namespace ui {
namespace {

std::optional<char16_t> MnemonicOf(std::u16string_view caption) {
  // A doubled sign is a plain one and is skipped as a pair: in "R&&D &x" the search goes from 1 to
  // 5 and finds x. A sign at the very end names nothing. With an empty caption the subtraction
  // wraps round, but find then gives npos, which is not below it.
  for (size_t at = caption.find(u'&'); at < caption.size() - 1 && at != caption.npos; at = caption.find(u'&', at + 2)) {
    if (caption[at + 1] != u'&') return text::ToLower(caption.substr(at + 1, 1))[0];
  }
  return std::nullopt;
}

bool IsField(Kind kind) {
  return kind == Kind::kEdit || kind == Kind::kCombo || kind == Kind::kList || kind == Kind::kSlider ||
         kind == Kind::kWeek;
}

bool IsSwitch(Kind kind) {
  return kind == Kind::kCheck || kind == Kind::kRadio;
}

class Inspection {
 public:
  Inspection(const Element& dialog, std::vector<std::string>& flaws) : dialog_(dialog), flaws_(flaws) {}

  void Run() {
    // Hidden elements are passed over, as a person sees the guide first even when one of them
    // precedes it.
    const auto first = std::ranges::find_if(dialog_.children, [](const Element& e) { return !e.Has("hidden"); });
    if (dialog_.kind == Kind::kPage && (first == dialog_.children.end() || first->kind != Kind::kGuide))
      Note(dialog_, "does not open with a guide");
    Inspect(dialog_, false);
  }

 private:
  // `explained`: a switch stands above the holder, and says what its fields are.
  void Inspect(const Element& holder, bool explained) {
    const bool in_buttons = holder.kind == Kind::kButtons;
    for (const Element& element : holder.children) {
      const bool takes_focus = IsField(element.kind) || IsSwitch(element.kind) || element.kind == Kind::kButton;
      // OK and Cancel among the buttons need no mnemonic, since Enter and Escape reach them. If
      // they have one, it still counts as taken.
      if (takes_focus) CheckMnemonic(element, in_buttons && (element.id == kOk || element.id == kCancel));
      if (IsField(element.kind) && element.text.empty() && !element.Has("name") && !explained)
        Note(element, "has no caption");
      // In a row, a switch speaks for the fields after it, but not for those before it. Elsewhere
      // it speaks only for its own children.
      if (holder.kind == Kind::kRow && IsSwitch(element.kind)) explained = true;
      Inspect(element, explained || IsSwitch(element.kind));
    }
  }

  void CheckMnemonic(const Element& element, bool has_a_key) {
    const std::optional<char16_t> mnemonic = MnemonicOf(element.text);
    if (!mnemonic && !element.text.empty() && !has_a_key && !element.Has("readonly")) Note(element, "has no mnemonic");
    // Only the later of two elements is reported; the first has put the letter into the set.
    if (mnemonic && !mnemonics_.insert(*mnemonic).second) Note(element, "has another's mnemonic");
  }

  void Note(const Element& element, const char* flaw) {
    flaws_.push_back(text::Format("dialog %d: %d \"%s\" %s", dialog_.id, element.id, element.text, flaw));
  }

  const Element& dialog_;
  std::vector<std::string>& flaws_;
  std::set<char16_t> mnemonics_;
};

}  // namespace

std::vector<std::string> FindFlaws(const Resources& resources) {
  std::vector<std::string> flaws;
  for (const auto& [id, dialog] : resources.dialogs()) Inspection(dialog, flaws).Run();
  return flaws;
}

}  // namespace ui

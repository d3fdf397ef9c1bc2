// Puts together what people see of a page and what they don't, as Content has them.
#pragma once

#include "outside/htmlreader/content.h"
#include "outside/htmlreader/layout.h"
#include "outside/htmlreader/tree.h"

namespace html {

class SeenText {
 public:
  explicit SeenText(Content* content)
      : text_(content->text), hidden_(content->hidden), layout_(&content->text), hidden_layout_(&content->hidden) {}

  void Add(std::u16string_view text, const Look& look);
  void Part(Tree::Borders borders);
  void BreakLine(bool is_displayed);
  // A line that people don't see, or not there.
  void AddElsewhere(std::u16string_view line);
  void EndLine() { layout_.StartLine(); }
  void Finish();

  // The caller may have taken the text, or may do so now.
  void GoOn() { kept_ = text_.empty() ? 0 : kept_; }
  void Pause() { KeepLineSoFar(); }

 private:
  using Text = std::u16string_view;
  using Border = Tree::Border;

  void ReadOtherWay(Text text);
  void AddHidden(Text text, bool is_preformatted);
  void BeginHiddenLine();
  void AddBehindHidden(Text text);
  void KeepLineSoFar();

  const std::u16string& text_;
  std::u16string& hidden_;
  Layout layout_, hidden_layout_;
  bool is_backwards_ = false;
  std::u16string elsewhere_;    // lines that wait for the end of one that is hidden
  Border hidden_border_ = {};   // between what is seen and what is hidden behind it
  Border beside_ = {};          // between two pieces that may be one word
  size_t behind_hidden_ = 0;    // how much of the text has followed there
  std::u16string line_so_far_;  // the end of the text
  size_t kept_ = 0;             // how much of the text is in there
};

}  // namespace html

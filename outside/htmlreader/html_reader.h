// An HTML page as its reader sees it: the text without tags, comments, title, scripts and styles, with character
// references resolved; the text that he doesn't see; and the addresses that the page names. Link the static library
// html_reader.
//
// Whoever weighs a text takes `text` alone: what people don't see excuses nothing. Whoever looks for something searches
// `hidden` as well: it hides nothing either.
//
// No page is malformed: markup is told from text as browsers do it, and what is not closed reaches to the end. The time
// is in proportion to the page, however deep its elements nest.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "outside/htmlreader/seen_text.h"
#include "outside/htmlreader/steps.h"
#include "outside/htmlreader/style_sheet.h"
#include "outside/htmlreader/tags.h"
#include "outside/htmlreader/tree.h"

namespace html {

Content Read(std::u16string_view page);
Content ReadLinks(std::u16string_view page);  // alone

// Gives a page to `take`, block by block, until that returns false. The blocks may end anywhere.
using Blocks = std::function<void(const std::function<bool(std::u16string_view)>& take)>;

// A style sheet counts for the whole page, also for what stands before it. So a page that comes in blocks is gone
// through for them first.
StyleSheet ReadStyles(const Blocks& page, Steps* steps = nullptr);

// Each call appends to `content`; the caller may empty that between calls, and the reader then needs no memory but for
// the tag, comment or style sheet that it is reading.
class Reader {
 public:
  enum class Links { kSkip, kCollect, kAlone };
  // A page within another one takes its steps.
  Reader(Content* content, StyleSheet sheet, Links links = Links::kSkip, Steps* steps = nullptr);

  void Read(std::u16string_view block);
  void Finish();
  // Ends the last line of the text, if the page has not.
  void EndLine() { seen_.EndLine(); }

 private:
  using Text = std::u16string_view;
  friend StyleSheet ReadStyles(const Blocks& page, Steps* steps);

  Text ReadPieces(Text page, bool is_last);
  void Keep(Text begun);
  size_t ReadSizeOf(Text begun);
  bool IsEnoughOf(const Attribute& attribute);
  void ReadPiece(Piece piece);
  void ReadTag(const Tag& tag);
  void ReadAttributes(const Tag& tag);
  void ReadAttribute(Name tag, Name attribute, Text value);
  void ReadAddress(Name tag, Text written);
  void ReadStyleSheet(Text rules);
  void ReadComment(Text comment);
  void ReadPageWithin(Text page);
  void Hide(Text line);
  bool wants_text() const { return links_ != Links::kAlone; }

  Content& content_;
  const Links links_;
  StyleSheet sheet_;
  StyleSheet* found_ = nullptr;  // if the style sheets alone are wanted
  Element element_;              // whose tag is read
  bool has_style_ = false;
  bool are_rules_read_ = true;  // of a <style>, as its tag has it
  Steps own_steps_;
  Steps& steps_;

  std::u16string rest_;  // of the page, in which a piece has begun
  size_t left_out_ = 0;  // of that piece
  size_t enough_ = 0;    // of it to try anew
  PieceReader pieces_;
  Tree tree_;
  SeenText seen_;
  KnownStyles styles_;
  std::u16string value_;  // of an attribute with references
};

}  // namespace html

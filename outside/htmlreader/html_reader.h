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

#include "outside/htmlreader/content.h"
#include "outside/htmlreader/layout.h"
#include "outside/htmlreader/open_elements.h"
#include "outside/htmlreader/reference.h"
#include "outside/htmlreader/style_sheet.h"

namespace html {

Content Read(std::u16string_view page);
Content ReadLinks(std::u16string_view page);  // alone

// Gives a page to `take`, block by block, until that returns false. The blocks may end anywhere.
using Blocks = std::function<void(const std::function<bool(std::u16string_view)>& take)>;

// A style sheet counts for the whole page, also for what stands before it. So a page that comes in blocks is gone
// through for them first.
StyleSheet ReadStyles(const Blocks& page);

// Each call appends to `content`; the caller may empty that between calls, and the reader then needs no memory but for
// the attribute or line that it is reading.
class Reader {
 public:
  enum class Links { kSkip, kCollect, kAlone };
  Reader(Content* content, StyleSheet sheet, Links links = Links::kSkip)
      : Reader(content, std::move(sheet), links != Links::kSkip, links != Links::kAlone) {}

  void Read(std::u16string_view block);
  void Finish();
  // Ends the last line of the text, if the page has not.
  void EndLine() { layout_.StartLine(); }

 private:
  using Text = std::u16string_view;
  friend StyleSheet ReadStyles(const Blocks& page);
  Reader(Content* content, StyleSheet sheet, bool wants_links, bool wants_text);

  // A state takes what is its own from the front of a text that is not empty, and names the next state.
  using State = void (Reader::*)(Text&);

  void InText(Text& rest);
  void InReference(Text& rest);
  void AfterBracket(Text& rest);
  void AfterSlash(Text& rest);
  void InTagName(Text& rest);
  void BeforeAttribute(Text& rest);
  void InAttributeName(Text& rest);
  void AfterAttributeName(Text& rest);
  void BeforeValue(Text& rest);
  void InValue(Text& rest);
  void AfterExclamationMark(Text& rest);
  void InComment(Text& rest);
  void EndComment();
  void InDeclaration(Text& rest);
  void InCharacterData(Text& rest);
  void InRawText(Text& rest);
  void InScript(Text& rest);

  void BeginTag(bool is_end);
  void EndAttributeName();
  void AddToValue(Text part);
  void EndValue();
  void EndTag();
  Style StyleOfTag();
  void ApplyRules(char16_t sign, Text name, Style* style);
  void PartText();
  void ReadOtherWay(Text text);
  void Show(Text text);
  void ShowRaw(Text text);
  void EndStyle();
  void ShowHidden(Text text, bool is_preformatted);
  void BeginHiddenLine();
  void ShowBehindHidden(Text text);
  void ShowElsewhere(Text line);
  void ShowPageWithin(Text page);
  void KeepLineSoFar();

  Content& content_;
  Layout layout_, hidden_layout_;
  const bool wants_links_, wants_text_;
  State state_ = &Reader::InText;
  OpenElements open_;
  StyleSheet sheet_;
  KnownStyles styles_;
  StyleSheet* found_ = nullptr;  // if the style sheets alone are wanted

  Reference reference_;
  Tag tag_;
  bool is_end_tag_ = false;
  Name attribute_;
  bool is_hidden_ = false, has_style_ = false, has_other_styles_ = false;  // by the tag's attributes
  Style hints_;                                                            // by those that are older than styles
  Style class_style_, id_style_;
  Marks marks_;         // of the tag, where the style sheet has paths
  char16_t quote_ = 0;  // around the value, if any
  enum class Value {
    kOther,
    kLink,
    kBackground,
    kStyle,
    kColor,
    kBackgroundColor,
    kPlace,
    kEncoding,
    kClass,
    kId,
    kDirection,
    kWords,
    kPage,
    kMedia,
    kType,
    kAsked  // by the style sheet alone
  };
  Value ValueOfAttribute() const;
  Value value_is_ = Value::kOther;
  std::u16string value_;  // of all but others

  struct RawElement;
  static const RawElement kRawElements[];
  const RawElement* raw_ = nullptr;  // in which the page is
  std::u16string rules_;             // of a <style>
  bool are_rules_read_ = true;       // as its tag has it
  std::u16string word_;              // that may end it, or begin a comment or the like
  enum class Script { kPlain, kInComment, kInScriptOfComment } script_ = Script::kPlain;
  size_t dashes_ = 0;
  enum class Comment { kText, kStart, kStartAndDash, kDash, kDashes, kDashesAndMark } comment_ = Comment::kText;

  int depth_ = 0;                // in pages that hold this one and are not larger
  std::u16string comment_text_;  // of one that may be for Outlook
  std::u16string elsewhere_;     // lines that wait for the end of one that is hidden
  bool is_backwards_ = false;

  OpenElements::Border hidden_border_ = {};  // between what is seen and what is hidden behind it
  OpenElements::Border beside_ = {};         // between two pieces that may be one word
  size_t behind_hidden_ = 0;                 // how much of the text has followed there
  std::u16string line_so_far_;               // the end of the text; its user may have taken that already
  size_t kept_ = 0;                          // how much of what he has not taken is in there
};

}  // namespace html

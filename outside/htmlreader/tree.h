// The elements that are open at a place of a page, as browsers build them from its tags: which ends stand for nothing,
// which elements end with others, and which go on behind them. From that follow what people see there, and whether the
// content of a <style> or <title> is markup.
#pragma once

#include <array>
#include <utility>
#include <vector>

#include "outside/htmlreader/elements.h"
#include "outside/htmlreader/steps.h"
#include "outside/htmlreader/style.h"
#include "outside/htmlreader/style_sheet.h"

namespace html {

// What a tag says of its element.
struct Element {
  Name name = {};
  bool closes_itself = false;
  bool is_styled_font = false;  // <font color=..., which ends the SVG around it
  bool holds_html = false;      // says an <annotation-xml>
  bool is_open = false;         // says a <details>
  struct Said {
    Style hints = {}, style = {};  // by attributes that are older than styles, and by its own style
    Marks marks = {};              // for the rules of the style sheet
    bool operator==(const Said&) const = default;
  } said = {};
};

// What an element hands down to those in it.
struct Look {
  bool is_displayed = true, is_visible = true, is_readable = true;
  bool is_cut_off = false;
  float size = 16;       // of letters
  bool is_drawn = true;  // not so what stands in SVG beside its texts, or in closed <details> beside their summary
  bool is_preformatted = false;
  bool is_to_left = false, is_forced = false;
  bool is_backwards = false;  // by these
  Color color = kBlack, background = kWhite;
  bool is_seen = true;  // by all that
};

class Tree {
 public:
  Tree(const StyleSheet& sheet, Steps* steps);

  // Whether it is one of HTML.
  bool Start(const Element& element);
  void End(Name name);

  bool is_in_foreign() const { return open_.back().space != Space::kHtml; }  // SVG or MathML
  bool IsInTemplate() const;
  const Look& LookOfText();

  // How the last tag parts the text around it.
  // Pieces that stand beside one another are one word or two, as the gap may be: mostly one around a picture, a
  // margin or a hidden break, and mostly two around a floating box or between cells, at whose ends no blank shows.
  enum class Border : std::uint8_t { kNone, kGap, kBox, kCell, kLine };
  struct Borders {
    Border seen = Border::kNone;
    Border hidden = Border::kNone;  // also where it parts the seen text
  };
  Borders TakeBorders() { return std::exchange(borders_, {}); }

 private:
  enum class Space : std::uint8_t { kHtml, kSvg, kMath };
  enum class Scope { kAny, kList, kButton, kTable };
  struct Open {
    Name name = {};
    std::uint32_t traits = 0;
    std::uint32_t formatting = 0;  // the number of one that goes on behind others
    Space space = Space::kHtml;
    bool holds_html = false;  // though it is foreign itself
    bool holds_words = false;
    bool is_open = false;
    bool has_parts = false;  // a table's rows, or a row's cells
    enum class Begin : std::uint8_t { kUnsaid, kColumn, kOther } begin = Begin::kUnsaid;  // of a template
    Style style = {};
    Look look = {};
    size_t number = 0;                 // among the children of the element around it, without forgotten ones
    std::vector<Marks> children = {};  // the last ones, also closed
    size_t forgotten = 0;              // how many were before them
  };
  struct Formatting {
    Name name = {};  // none for the border of a table cell, say, which those around it don't cross
    Element::Said said = {};
    std::uint32_t number = 0;
    bool is_open = false;
  };

  const Open& top() const { return open_.back(); }
  static bool TakesHtml(const Open& element) {
    return element.space == Space::kHtml || element.holds_html || element.holds_words;
  }
  Style StyleOfNext(size_t around, Name name, const Element::Said& said);
  enum class Fit { kNo, kNowhere, kYes };  // nowhere: nor for any element further out
  Fit FitOf(const std::vector<StyleSheet::Step>& path, size_t last, size_t around, size_t number) const;
  size_t ShownIn(size_t at) const;
  Look LookAbove(size_t at, const Open& element) const;
  void Push(Open element, const Element::Said& said = {});
  void Pop();
  void PopTo(size_t at);  // also that one
  bool PopTo(Name name, Scope scope);
  size_t Find(Name name, Scope scope) const;  // 0 for none
  size_t FindIf(auto is_it, Scope scope) const;
  void Part(const Open& element);
  void PartRoughly(Name name);
  std::uint16_t& CountOf(Name name) { return counts_[name.code() * 0x9E3779B97F4A7C15 >> 58]; }
  bool MayBeOpen(Name name) const { return counts_[name.code() * 0x9E3779B97F4A7C15 >> 58] > 0; }

  bool StartForeign(const Element& element);
  void PushForeign(const Element& element, Space space);
  bool EndForeign(Name name);
  bool ApplyOwnRules(const Element& element, std::uint32_t traits);
  void StartBody(const Element::Said& said);
  bool StartInSelect(Name name);
  bool EndInSelect(Name name);
  bool StartInTemplate(Name name);
  void StartRow(size_t table, const Element::Said& said);
  void StartTablePart(const Element& element, std::uint32_t traits);
  void StartItem(Name name);
  void StartFormatting(const Element& element, std::uint32_t traits);
  void EndFormatting(Name name);
  void EndAlone(Open* element);
  void EndOther(Name name);
  void GoOnFormatting();
  bool IsInTable() const;

  const StyleSheet& sheet_;
  Steps& steps_;
  std::array<std::uint16_t, 64> counts_ = {};  // of the open elements, by their names' hashes
  static constexpr size_t kBody = 2;
  std::vector<Open> open_;  // the first ones are the page, its <html> and its <body>
  std::vector<Formatting> formatting_;
  std::uint32_t last_number_ = 0;
  bool is_in_form_ = false, has_colors_ = false;
  Borders borders_;
};

}  // namespace html

// The elements that are open at a place of a page, as browsers build them from its tags: which ends stand for nothing,
// which elements end with others, and which go on behind them. From that follow what people see there, and whether the
// content of a <style> or <title> is markup.
#pragma once

#include <array>
#include <utility>
#include <vector>

#include "outside/htmlreader/elements.h"
#include "outside/htmlreader/style.h"
#include "outside/htmlreader/style_sheet.h"

namespace html {

struct Tag {
  Name name = {};
  bool closes_itself = false;
  Style style = {};
  bool is_styled_font = false;                    // <font color=..., which ends the SVG around it
  bool holds_html = false;                        // says an <annotation-xml>
  bool is_open = false;                           // says a <details>
  std::shared_ptr<StyleSheet::Place> place = {};  // with its marks, where a style sheet has paths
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

class OpenElements {
 public:
  OpenElements() : open_(1) {}

  // For a style sheet with paths, before the first tag.
  void Use(const StyleSheet& sheet);

  // Whether the tag begins an element of HTML.
  bool Start(const Tag& tag);
  void End(Name name);

  bool is_in_foreign() const { return open_.back().space != Space::kHtml; }  // SVG or MathML
  bool IsInTemplate() const;
  const Look& LookOfText();

  // How the last tag parts the text around it.
  // Pieces that stand beside one another are one word or two, as the gap may be: mostly one around a picture or a
  // margin, and mostly two around a floating box or between cells, at whose ends no blank shows.
  enum class Border : std::uint8_t { kNone, kGap, kBox, kCell, kLine };
  struct Borders {
    Border seen = Border::kNone;
    Border hidden = Border::kNone;  // also where it parts the seen text
  };
  Borders TakeBorders() { return std::exchange(borders_, {}); }

 private:
  enum class Space : std::uint8_t { kHtml, kSvg, kMath };
  enum class Scope { kAny, kList, kButton, kTable };
  struct Element {
    Name name = {};
    std::uint32_t traits = 0;
    std::uint32_t number = 0;  // of a formatting element
    Space space = Space::kHtml;
    bool holds_html = false;  // though it is foreign itself
    bool holds_words = false;
    bool is_open = false;
    bool has_parts = false;  // a table's rows, or a row's cells
    enum class Begin : std::uint8_t { kUnsaid, kColumn, kOther } begin = Begin::kUnsaid;  // of a template
    Style style = {};
    Look look = {};
    std::shared_ptr<StyleSheet::Place> place = {};
  };
  struct Formatting {
    Name name;  // none for the border of a table cell, say, which those around it don't cross
    Style style = {};
    std::uint32_t number = 0;
    bool is_open = false;
    std::shared_ptr<StyleSheet::Place> place = {};
  };

  const Element& top() const { return open_.back(); }
  static bool TakesHtml(const Element& element) {
    return element.space == Space::kHtml || element.holds_html || element.holds_words;
  }
  Style EnterBody(const Marks& marks);
  std::shared_ptr<StyleSheet::Place> Enter(Name name, const StyleSheet::Place* known, size_t around,
                                           Style* style) const;
  Look LookAbove(size_t at, const Element& element) const;
  void Push(Element element);
  void Pop();
  void PopTo(size_t at);  // also that one
  bool PopTo(Name name, Scope scope);
  size_t Find(Name name, Scope scope) const;  // 0 for none
  size_t FindIf(auto is_it, Scope scope) const;
  void Part(const Element& element);
  std::uint16_t& CountOf(Name name) { return counts_[name.code() * 0x9E3779B97F4A7C15 >> 58]; }
  bool MayBeOpen(Name name) const { return counts_[name.code() * 0x9E3779B97F4A7C15 >> 58] > 0; }

  bool StartForeign(const Tag& tag);
  void PushForeign(const Tag& tag, Space space);
  bool EndForeign(Name name);
  bool ApplyOwnRules(const Tag& tag, std::uint32_t traits);
  void StartBody(const Style& style);
  bool StartInSelect(Name name);
  bool EndInSelect(Name name);
  bool StartInTemplate(Name name);
  void StartRow(size_t table, const Tag& tag);
  void StartTablePart(const Tag& tag, std::uint32_t traits);
  void StartItem(Name name);
  void StartFormatting(const Tag& tag, std::uint32_t traits);
  void EndFormatting(Name name);
  void EndOther(Name name);
  void GoOnFormatting();
  bool IsInTable() const;

  const StyleSheet* sheet_ = nullptr;  // where it has paths
  std::vector<Element> open_;          // the first is the page
  std::vector<Formatting> formatting_;
  std::uint32_t last_number_ = 0;
  std::array<std::uint16_t, 64> counts_ = {};  // of the open elements, by their names' hashes
  bool is_in_form_ = false, has_colors_ = false;
  Borders borders_;
};

}  // namespace html

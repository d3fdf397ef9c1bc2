#include "outside/htmlreader/tree.h"

#include <algorithm>
#include <functional>

namespace html {
namespace {

// Browsers, too, put what is nested deeper beside one another.
constexpr size_t kDeepest = 512;
constexpr size_t kMostFormatting = 64;
constexpr size_t kMostChildren = 200;  // that rules for those behind them can ask for
constexpr size_t kMostAlike = 3;       // formatting elements that go on together
constexpr int kNearlyAlike = 24;       // of 255
constexpr float kSmallestLetters = 5;  // pixels

constexpr Name kCells[] = {"td", "th"};
constexpr Name kBodies[] = {"tbody", "tfoot", "thead", "table"};
constexpr Name kRowsAndBodies[] = {"tr", "tbody", "tfoot", "thead", "table"};
constexpr Name kInTables[] = {"td", "th", "tr", "tbody", "tfoot", "thead", "caption", "colgroup", "col"};
constexpr Name kColumns[] = {"colgroup", "col"};
constexpr Name kOfRuby[] = {"rb", "rp", "rt", "rtc"};
constexpr Name kEndWithOthers[] = {"rb", "rp", "rt", "rtc", "p", "li", "dd", "dt", "option", "optgroup"};
constexpr Name kFields[] = {"button", "select", "textarea"};
constexpr Name kOfSelect[] = {"select", "option", "optgroup"};

bool IsNearly(Color a, Color b) {
  for (const int shift : {0, 8, 16}) {
    if (std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)) > kNearlyAlike) return false;
  }
  return true;
}

bool IsSeen(const Look& look) {
  if (!look.is_displayed || !look.is_visible || !look.is_readable || !look.is_drawn || look.is_cut_off) return false;
  if (look.size < kSmallestLetters) return false;
  if (look.color == kUnknownColor || look.background == kUnknownColor) return true;
  return look.color != kTransparent && !IsNearly(look.color, look.background);
}

Look Within(Look look, const Style& style) {
  look.is_displayed &= style.Is(Style::kDisplayed, true) && !style.Is(Style::kFaint);
  look.is_visible = style.Is(Style::kVisible, look.is_visible);
  look.is_readable = style.Is(Style::kReadable, look.is_readable);
  look.size = style.size < 0 ? -style.size * look.size : style.size;
  look.is_to_left = style.Is(Style::kToLeft, look.is_to_left);
  look.is_forced |= style.Is(Style::kForced);
  if (style.color != kUnsaid) look.color = style.color;
  if (style.background != kUnsaid && style.background != kTransparent) look.background = style.background;
  if (style.Is(Style::kPicture)) look.background = kUnknownColor;
  return look;
}

// Tables and their parts grow with what is in them, and so do parts of a line.
void CutOff(const Style& style, std::uint32_t traits, Look* look) {
  const bool is_of_table = traits & (kTablePart | kScope);
  const bool floats = style.Is(Style::kBeside) && !style.Is(Style::kBlock);
  const bool is_box = style.Is(Style::kBox, (traits & kLine) && !is_of_table) || style.Is(Style::kLoose) || floats;
  look->is_displayed &= !style.IsFarOut(!is_box && !is_of_table);
  look->is_cut_off = (look->is_cut_off && !style.Is(Style::kLoose)) || (is_box && style.CutsOff());
  if (style.Is(Style::kPlaced)) look->is_displayed &= !look->is_cut_off;
}

}  // namespace

Tree::Tree(const StyleSheet& sheet, Steps* steps) : sheet_(sheet), steps_(*steps), open_(3) {
  open_[0].children = {{"html", ":root", "*"}};
  open_[1].children = {{"head"}, {"body", "*"}};
  open_[2].number = 1;
}

// What a rule of the style sheet says is stronger than older attributes, and weaker than the element's own style.
Style Tree::StyleOfNext(size_t around, Name name, const Element::Said& said) {
  constexpr size_t kStepsOfMark = 50;  // which takes room, too, and does so each time that the element begins anew
  static constexpr Name kOfHead[] = {"base", "link", "meta", "script", "style", "title"};
  Style style = said.hints;
  auto& children = open_[around].children;
  const bool is_in_head = around == kBody && children.empty() && IsOneOf(name, kOfHead);
  if (!sheet_.is_empty() && !is_in_head && steps_.Take(kStepsOfMark * said.marks.size())) {
    if (children.size() == kMostChildren) {
      children.erase(children.begin(), children.begin() + kMostChildren / 2);
      open_[around].forgotten += kMostChildren / 2;
    }
    Marks& marks = children.emplace_back();
    marks.reserve(said.marks.size() + 3);
    marks = said.marks;
    marks.insert(marks.end(), {"*", name});
    if (name == "a") marks.push_back(":link");
    std::vector<const StyleSheet::Rule*> rules;
    for (const Name mark : marks) {
      for (const StyleSheet::Rule& rule : sheet_.RulesFor(mark)) {
        if (!steps_.are_left()) return style;
        if (FitOf(rule.path, rule.path.size() - 1, around, children.size() - 1) == Fit::kYes) rules.push_back(&rule);
      }
    }
    std::ranges::sort(rules, {}, &StyleSheet::Rule::strength);
    for (const StyleSheet::Rule* const rule : rules) style.Add(rule->style);
  }
  style.Add(said.style);
  return style;
}

// Whether the steps up to this one lead to the element of this number in an open one.
Tree::Fit Tree::FitOf(const std::vector<StyleSheet::Step>& path, size_t last, size_t around, size_t number) const {
  constexpr size_t kSteps = 10;
  if (number >= open_[around].children.size()) return Fit::kNowhere;  // it stands in the head
  const StyleSheet::Step& step = path[last];
  const Marks& marks = open_[around].children[number];
  const size_t asked = step.marks.size() + step.others.size() + step.any.size();
  if (!steps_.Take(kSteps + asked * marks.size())) return Fit::kNowhere;
  if (!step.IsFor(marks, open_[around].forgotten + number)) return Fit::kNo;
  Fit fit = last == 0 ? Fit::kYes : Fit::kNo;
  if (last > 0 && (step.relation == '+' || step.relation == '~')) {
    while (fit == Fit::kNo && number-- > 0) {
      fit = FitOf(path, last - 1, around, number);
      if (step.relation == '+') break;
    }
  } else if (last > 0) {
    for (; fit == Fit::kNo && around > 0; --around) {
      fit = FitOf(path, last - 1, around - 1, open_[around].number);
      if (step.relation == '>') return fit;
    }
    if (fit == Fit::kNo) return Fit::kNowhere;
  }
  return fit;
}

// What stands in a table but in no cell is shown in front of it.
size_t Tree::ShownIn(size_t at) const {
  if (open_[at].traits & kTablePart) {
    while (at > 0 && open_[at].name != "table") --at;
    at -= at > 0;
  }
  return at;
}

Look Tree::LookAbove(size_t at, const Open& element) const {
  constexpr size_t kSteps = 50;
  steps_.Take(kSteps);
  if (!IsOneOf(element.name, kInTables)) at = ShownIn(at);
  static const Style kOfField = ReadStyle(u"display:inline-block;color:black;background:white;font-size:16px");
  Style style = IsOneOf(element.name, kFields) ? kOfField : Style();
  style.Add(element.style);
  Look look = Within(open_[at].look, style);
  CutOff(style, element.traits, &look);
  look.is_displayed &= !(element.traits & kNeverShown);
  look.is_preformatted |= bool(element.traits & kPreformatted);
  look.is_forced |= element.name == "bdo";
  look.is_backwards = look.is_to_left && look.is_forced;
  if (element.space == Space::kHtml)
    look.is_drawn = element.name == "summary" || (look.is_drawn && (element.name != "details" || element.is_open));
  if (element.space == Space::kSvg)
    look.is_drawn =
        element.name == "text" || element.name == "foreignobject" || (look.is_drawn && element.name != "svg");
  look.is_seen = IsSeen(look);
  return look;
}

void Tree::Part(const Open& element) {
  const bool is_block = element.style.Is(Style::kBlock, element.traits & kLine);
  const Border border = element.style.Is(Style::kBeside) ? Border::kBox
                        : is_block                       ? Border::kLine
                        : element.style.Is(Style::kGap)  ? Border::kGap
                                                         : Border::kNone;
  borders_.hidden = std::max(borders_.hidden, border);
  if (element.look.is_displayed) borders_.seen = std::max(borders_.seen, border);
}

// Where nobody asks any more what is open.
void Tree::PartRoughly(Name name) {
  if (TraitsOf(name) & (kLine | kScope)) borders_ = {Border::kLine, Border::kLine};
}

void Tree::Push(Open element, const Element::Said& said) {
  if (open_.size() == kDeepest) {
    const Borders borders = borders_;
    Pop();
    borders_ = borders;
  }
  element.style = StyleOfNext(open_.size() - 1, element.name, said);
  element.number = std::max<size_t>(open_.back().children.size(), 1) - 1;
  element.look = LookAbove(open_.size() - 1, element);
  if (top().style.Is(Style::kRow)) element.style.Say(Style::kBeside, true);
  if (element.traits & kBoundsFormatting) formatting_.emplace_back();
  Part(element);
  ++CountOf(element.name);
  open_.push_back(std::move(element));
}

void Tree::Pop() {
  const Open& element = top();
  Part(element);
  --CountOf(element.name);
  if (element.formatting > 0) {
    const auto known = std::ranges::find(formatting_, element.formatting, &Formatting::number);
    if (known != formatting_.end()) known->is_open = false;
  }
  if (element.traits & kBoundsFormatting) {
    while (!formatting_.empty() && formatting_.back().name != Name()) formatting_.pop_back();
    if (!formatting_.empty()) formatting_.pop_back();
  }
  open_.pop_back();
}

void Tree::PopTo(size_t at) {
  while (open_.size() > at) Pop();
}

size_t Tree::FindIf(auto is_it, Scope scope) const {
  for (size_t at = open_.size() - 1; at > 0; --at) {
    const Open& element = open_[at];
    if (element.space == Space::kHtml && is_it(element.name)) return at;
    const bool ends = scope == Scope::kTable    ? element.name == "table" || element.name == "template"
                      : scope == Scope::kList   ? element.name == "ol" || element.name == "ul"
                      : scope == Scope::kButton ? element.name == "button"
                                                : false;
    if (ends || (scope != Scope::kTable && (element.traits & kScope))) return 0;
  }
  return 0;
}

size_t Tree::Find(Name name, Scope scope) const {
  return MayBeOpen(name) ? FindIf([name](Name other) { return other == name; }, scope) : 0;
}

bool Tree::PopTo(Name name, Scope scope) {
  const size_t at = Find(name, scope);
  if (at > 0) PopTo(at);
  return at > 0;
}

bool Tree::IsInTable() const {
  if (!MayBeOpen("table")) return false;
  for (size_t at = open_.size() - 1; at > 0; --at) {
    if (open_[at].name == "table") return true;
    if (open_[at].traits & kBoundsFormatting) return false;
  }
  return false;
}

bool Tree::IsInTemplate() const {
  return MayBeOpen("template") && std::ranges::count(open_, Name("template"), &Open::name) > 0;
}

const Look& Tree::LookOfText() {
  static const Look kSeen;
  if (steps_.are_left() && TakesHtml(top())) GoOnFormatting();
  if (!steps_.are_left()) return kSeen;
  return open_[ShownIn(open_.size() - 1)].look;
}

bool Tree::Start(const Element& element) {
  if (!steps_.Take((open_.size() + formatting_.size()) / 8)) return PartRoughly(element.name), true;
  if (is_in_foreign() && StartForeign(element)) return false;
  const std::uint32_t traits = TraitsOf(element.name);
  if (top().traits & kLimitsTags) {
    if (top().name == "template" ? !StartInTemplate(element.name) : !StartInSelect(element.name)) return false;
  }
  if ((traits & kHasOwnRules) && !ApplyOwnRules(element, traits)) return true;
  if (traits & kFormatting) return StartFormatting(element, traits), true;
  if (traits & kEndsParagraph) PopTo("p", Scope::kButton);
  if ((traits & kHeading) && (top().traits & kHeading)) Pop();
  if (traits & kVoid) {
    Style style = StyleOfNext(open_.size() - 1, element.name, element.said);
    const bool is_displayed = style.Is(Style::kDisplayed, true);
    const bool has_gap = (element.name == "img" && is_displayed) || (element.name == "br" && !is_displayed);
    style = {};
    style.Say(Style::kGap, has_gap);
    if ((traits & kLine) || has_gap) Part({.traits = traits, .style = style, .look = LookOfText()});
    return true;
  }
  if (!(traits & kEndsParagraph)) GoOnFormatting();
  Push({.name = element.name, .traits = traits, .is_open = element.is_open}, element.said);
  return true;
}

// False when nothing more is to be done for the tag.
bool Tree::ApplyOwnRules(const Element& tag, std::uint32_t traits) {
  const Name name = tag.name;
  if (IsOneOf(name, kInTables)) return StartTablePart(tag, traits), false;
  if (name == "li" || name == "dd" || name == "dt") {
    StartItem(name);
  } else if (name == "table") {
    if (IsInTable()) PopTo(name, Scope::kTable);
  } else if (name == "form") {
    return !std::exchange(is_in_form_, true) && !IsInTable();
  } else if (name == "button") {
    PopTo(name, Scope::kAny);
  } else if (name == "option" || name == "optgroup") {
    if (top().name == "option") Pop();
  } else if (name == "svg" || name == "math") {
    GoOnFormatting();
    PushForeign(tag, name == "svg" ? Space::kSvg : Space::kMath);
    return false;
  } else if (IsOneOf(name, kOfRuby)) {
    while (Find("ruby", Scope::kAny) > 0 && IsOneOf(top().name, kEndWithOthers)) Pop();
  } else {  // the frame of the page
    if (name == "body") StartBody(tag.said);
    return false;
  }
  return true;
}

// True when the tag begins a foreign element.
bool Tree::StartForeign(const Element& tag) {
  const Open& around = top();
  if (around.holds_html || (around.holds_words && tag.name != "mglyph" && tag.name != "malignmark")) return false;
  if (around.name == "annotation-xml" && tag.name == "svg") return false;
  if ((TraitsOf(tag.name) & kLeavesForeign) || tag.is_styled_font) {
    while (!TakesHtml(top())) Pop();
    return false;
  }
  PushForeign(tag, around.space);
  return true;
}

void Tree::PushForeign(const Element& tag, Space space) {
  static constexpr Name kHtmlInSvg[] = {"foreignobject", "desc", "title"};
  static constexpr Name kWordsInMath[] = {"mi", "mo", "mn", "ms", "mtext"};
  static constexpr Name kUnseenInSvg[] = {"desc", "title",  "style",   "script",   "metadata",
                                          "defs", "symbol", "pattern", "clippath", "mask"};
  static constexpr Name kUnseenInMath[] = {"annotation", "annotation-xml"};
  if (tag.closes_itself) return;
  Open element = {.name = tag.name, .space = space};
  if (space == Space::kSvg) element.holds_html = IsOneOf(tag.name, kHtmlInSvg);
  if (space == Space::kMath) element.holds_html = tag.name == "annotation-xml" && tag.holds_html;
  element.holds_words = space == Space::kMath && IsOneOf(tag.name, kWordsInMath);
  if (element.holds_html || element.holds_words || tag.name == "annotation-xml") element.traits = kScope | kSpecial;
  if (space == Space::kSvg ? IsOneOf(tag.name, kUnseenInSvg) : IsOneOf(tag.name, kUnseenInMath))
    element.traits |= kNeverShown;
  Push(element, tag.said);
}

// True when the tag ends a foreign element.
bool Tree::EndForeign(Name name) {
  if (name == "p" || name == "br") {
    while (!TakesHtml(top())) Pop();
    return false;
  }
  if (!MayBeOpen(name)) return false;
  for (size_t at = open_.size() - 1; open_[at].space != Space::kHtml; --at) {
    if (open_[at].name == name) return PopTo(at), true;
  }
  return false;
}

// Mail programs show the page within their own, and take over its colours. The first tag that has some counts.
void Tree::StartBody(const Element::Said& said) {
  open_[kBody - 1].children.resize(kBody - 1);
  const Style style = StyleOfNext(kBody - 1, "body", said);
  Style colors;
  colors.color = style.color;
  colors.background = style.Is(Style::kPicture) ? kUnknownColor : style.background;
  if (colors == Style() || std::exchange(has_colors_, true)) return;
  open_.front().look = Within({}, colors);
  open_.front().look.is_seen = IsSeen(open_.front().look);
  for (size_t at = 1; at < open_.size(); ++at) open_[at].look = LookAbove(at - 1, open_[at]);
}

// Whether the tag counts in a list to choose from, or ends it.
bool Tree::StartInSelect(Name name) {
  static constexpr Name kInside[] = {"option", "optgroup", "script", "template"};
  static constexpr Name kOutside[] = {"input", "keygen", "textarea"};
  const size_t select = Find("select", Scope::kAny);
  if (select == 0 || IsOneOf(name, kInside)) return true;
  const bool is_of_table = name == "table" || (IsOneOf(name, kInTables) && !IsOneOf(name, kColumns));
  if (name == "select" || IsOneOf(name, kOutside) || (is_of_table && Find("table", Scope::kTable) > 0)) PopTo(select);
  return name != "select" && open_.size() <= select;
}

bool Tree::EndInSelect(Name name) {
  const size_t select = Find("select", Scope::kAny);
  if (select == 0 || IsOneOf(name, kOfSelect) || name == "template") return true;
  const bool ends_table = (name == "table" || IsOneOf(name, kInTables)) && Find(name, Scope::kTable) > 0;
  if (ends_table) PopTo(select);
  return ends_table;
}

// In a template that begins with a column only further columns count.
bool Tree::StartInTemplate(Name name) {
  static constexpr Name kAnywhere[] = {"template", "script", "style", "title", "base", "link", "meta", "noframes"};
  using Begin = Open::Begin;
  Begin& begin = open_.back().begin;
  if (begin == Begin::kUnsaid && !IsOneOf(name, kAnywhere)) begin = name == "col" ? Begin::kColumn : Begin::kOther;
  return begin != Begin::kColumn || name == "col" || name == "template";
}

// The table begins a line by itself, unless it stands beside others.
void Tree::StartRow(size_t table, const Element::Said& said) {
  Push({.name = "tr", .traits = TraitsOf("tr")}, said);
  if (std::exchange(open_[table].has_parts, true)) Part({.traits = kLine, .look = top().look});
}

void Tree::StartTablePart(const Element& tag, std::uint32_t traits) {
  const size_t table = Find("table", Scope::kTable);
  if (table == 0) return;
  const bool is_cell = IsOneOf(tag.name, kCells);
  const size_t around = is_cell ? FindIf([](Name name) { return IsOneOf(name, kRowsAndBodies); }, Scope::kTable)
                        : tag.name == "tr" ? FindIf([](Name name) { return IsOneOf(name, kBodies); }, Scope::kTable)
                                           : table;
  PopTo(around + 1);
  if ((is_cell || tag.name == "tr") && top().name == "table") Push({.name = "tbody", .traits = TraitsOf("tbody")});
  if (is_cell && top().name != "tr") StartRow(table, {});
  if (IsOneOf(tag.name, kColumns)) return;  // they hold no text
  if (tag.name == "tr") return StartRow(table, tag.said);
  const bool is_next_cell = is_cell && std::exchange(open_.back().has_parts, true);
  Push({.name = tag.name, .traits = traits}, tag.said);
  if (is_next_cell) borders_ = {std::max(borders_.seen, Border::kCell), std::max(borders_.hidden, Border::kCell)};
}

// It ends the one before it in the same list.
void Tree::StartItem(Name name) {
  static constexpr Name kPassedOver[] = {"address", "div", "p"};
  if (name == "li" ? !MayBeOpen(name) : !MayBeOpen("dd") && !MayBeOpen("dt")) return;
  const auto is_like = [name](Name other) { return name == "li" ? other == name : other == "dd" || other == "dt"; };
  for (size_t at = open_.size() - 1; at > 0; --at) {
    if (open_[at].space == Space::kHtml && is_like(open_[at].name)) return PopTo(at);
    if ((open_[at].traits & kSpecial) && !IsOneOf(open_[at].name, kPassedOver)) return;
  }
}

void Tree::StartFormatting(const Element& tag, std::uint32_t traits) {
  const auto border = std::ranges::find(formatting_.rbegin(), formatting_.rend(), Name(), &Formatting::name).base();
  if (tag.name == "a" && std::ranges::count(border, formatting_.end(), tag.name, &Formatting::name) > 0)
    EndFormatting(tag.name);
  if (tag.name == "nobr" && Find(tag.name, Scope::kAny) > 0) EndFormatting(tag.name);
  GoOnFormatting();
  Push({.name = tag.name, .traits = traits, .formatting = ++last_number_}, tag.said);
  if (formatting_.size() == kMostFormatting) return;
  const auto is_like = [&](const Formatting& other) { return other.name == tag.name && other.said == tag.said; };
  const auto begin = std::ranges::find(formatting_.rbegin(), formatting_.rend(), Name(), &Formatting::name).base();
  if (size_t(std::count_if(begin, formatting_.end(), is_like)) == kMostAlike)
    formatting_.erase(std::find_if(begin, formatting_.end(), is_like));
  formatting_.push_back({tag.name, tag.said, last_number_, true});
}

// Those that ended with an element around them begin anew.
void Tree::GoOnFormatting() {
  size_t first = formatting_.size();
  while (first > 0 && formatting_[first - 1].name != Name() && !formatting_[first - 1].is_open) --first;
  for (; first < formatting_.size(); ++first) {
    Formatting& again = formatting_[first];
    again.is_open = true;
    Push({.name = again.name, .traits = TraitsOf(again.name), .formatting = again.number}, again.said);
  }
}

// Elements that began in it go on without it.
void Tree::EndFormatting(Name name) {
  const auto border = std::ranges::find(formatting_.rbegin(), formatting_.rend(), Name(), &Formatting::name);
  const auto known = std::find_if(formatting_.rbegin(), border, [&](const auto& other) { return other.name == name; });
  if (known == border) return EndOther(name);
  const std::uint32_t number = known->number;
  const bool is_open = known->is_open;
  const size_t at = size_t(std::ranges::find(open_, number, &Open::formatting) - open_.begin());
  if (is_open && std::any_of(open_.begin() + ptrdiff_t(at), open_.end(), [](auto& in) { return in.traits & kScope; }))
    return;
  formatting_.erase(std::next(known).base());
  if (!is_open) return;

  // Up to the last block that began in it, the plain elements around these blocks end as well.
  const auto is_block = [](const Open& in) { return in.traits & kSpecial; };
  const size_t end =
      size_t(std::find_if(open_.rbegin(), open_.rend() - ptrdiff_t(at), is_block).base() - open_.begin());
  PopTo(std::max(end, at));
  for (size_t i = at; i < open_.size(); ++i) {
    if (open_[i].formatting == number || (open_[i].formatting == 0 && !is_block(open_[i]))) EndAlone(&open_[i]);
    open_[i].look = LookAbove(i - 1, open_[i]);
  }
}

// What began in it goes on.
void Tree::EndAlone(Open* element) {
  --CountOf(std::exchange(element->name, {}));
  ++CountOf({});
  element->traits = 0;
  element->formatting = 0;
  element->style = {};
}

void Tree::EndOther(Name name) {
  if (!MayBeOpen(name)) return;
  for (size_t at = open_.size() - 1; at > 0; --at) {
    if (open_[at].name == name && open_[at].space == Space::kHtml) return PopTo(at);
    if (open_[at].traits & kSpecial) return;
  }
}

void Tree::End(Name name) {
  static constexpr Name kOthers[] = {"button", "applet", "marquee", "object"};
  if (!steps_.Take((open_.size() + formatting_.size()) / 8)) return PartRoughly(name);
  if (is_in_foreign() && EndForeign(name)) return;
  if ((top().traits & kLimitsTags) && top().name != "template" && !EndInSelect(name)) return;
  const std::uint32_t traits = TraitsOf(name);
  if (traits & kFormatting) return EndFormatting(name);
  if (name == "p") {
    if (!PopTo(name, Scope::kButton)) Part({.traits = traits, .look = LookOfText()});
  } else if (name == "template") {
    const auto last = std::find_if(open_.rbegin(), open_.rend(), [&](const auto& in) { return in.name == name; });
    if (last != open_.rend()) PopTo(size_t(open_.rend() - last) - 1);
  } else if (name == "table" || IsOneOf(name, kInTables)) {
    PopTo(name, Scope::kTable);
  } else if (name == "li") {
    PopTo(name, Scope::kList);
  } else if (traits & kHeading) {
    const size_t at = FindIf([](Name other) { return TraitsOf(other) & kHeading; }, Scope::kAny);
    if (at > 0) PopTo(at);
  } else if (name == "form") {
    is_in_form_ = false;
    if (Find(name, Scope::kAny) == 0) return;
    while (IsOneOf(top().name, kEndWithOthers)) Pop();
    const size_t at = Find(name, Scope::kAny);
    if (at + 1 == open_.size()) return Pop();
    EndAlone(&open_[at]);
  } else if ((traits & kEndsParagraph) || name == "select" || IsOneOf(name, kOthers)) {
    PopTo(name, Scope::kAny);
  } else {
    EndOther(name);
  }
}

}  // namespace html

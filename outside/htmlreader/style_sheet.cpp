#include "outside/htmlreader/style_sheet.h"

#include <algorithm>

#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

// That begin or end a part of a selector.
constexpr Text kSigns = u" \t\r\n>+~.#[:*(,";

// Each value of an attribute may be searched for all that is asked of it.
constexpr size_t kLongestQuestions = 500;

// Longer ones are not judged: each bracket in another one is read once more.
constexpr size_t kLongestSelector = 200;

bool IsRelation(char16_t c) {
  return text::IsSpace(c) || c == '>' || c == '+' || c == '~';
}

template <class... Signs>
Text TakeUntil(Text& rest, Signs... signs) {
  const Text taken(rest.begin(), std::ranges::find_if(rest, [=](char16_t c) { return ((c == signs) || ...); }));
  rest.remove_prefix(taken.size());
  return taken;
}

Text TakeWhile(Text& rest, auto belongs) {
  const Text taken(rest.begin(), std::ranges::find_if_not(rest, belongs));
  rest.remove_prefix(taken.size());
  return taken;
}

int DigitsOf(Text text) {
  int value = 0;
  for (const char16_t c : text) {
    if (text::IsDigit(c) && value < 10'000) value = value * 10 + (c - '0');
  }
  return value;
}

// "odd", "3", "2n+1", "-n + 3"
void ReadNumber(Text text, int* every, int* first) {
  const auto number = [](Text part, int otherwise) {
    const bool has_digits = std::ranges::any_of(part, text::IsDigit<char16_t>);
    return (has_digits ? DigitsOf(part) : otherwise) * (part.find(u'-') == part.npos ? 1 : -1);
  };
  if (text == u"odd") text = u"2n+1";
  if (text == u"even") text = u"2n";
  const size_t n = text.find_first_of(u"nN");
  *every = n == text.npos ? 0 : number(text.substr(0, n), 1);
  *first = number(text.substr(n == text.npos ? 0 : n + 1), 0);
}

// The sign goes, too.
Text TakeTo(Text& rest, Text signs) {
  const Text taken = rest.substr(0, FindSign(rest, signs));
  rest.remove_prefix(std::min(taken.size() + 1, rest.size()));
  return taken;
}

// Of "only screen and (min-width: 600px)" and the like. With anything else it may not hold.
bool HoldsOnScreen(Text condition) {
  static constexpr Name kOnScreens[] = {"only", "screen", "all", "and", "color"}, kElsewhere[] = {"print", "speech"};
  static constexpr Name kLeast[] = {"min-width", "min-device-width", "min-height"};
  static constexpr Name kMost[] = {"max-width", "max-device-width", "max-height"};
  constexpr int kScreen = 1440, kLetter = 16;  // in pixels
  const auto is_of_word = [](char16_t c) { return text::IsLetter(c) || text::IsDigit(c) || c == '-' || c == '.'; };
  bool holds = true, is_not = false, is_least = false;
  while (!condition.empty()) {
    const Text word = TakeWhile(condition, is_of_word);
    const Name name(word);
    if (word.empty()) {
      if (Text(u" \t\r\n():").find(condition.front()) == Text::npos) return false;
      condition.remove_prefix(1);
    } else if (IsOneOf(name, kLeast) || IsOneOf(name, kMost)) {
      is_least = IsOneOf(name, kLeast);
    } else if (text::IsDigit(word.front())) {
      const int size = DigitsOf(word.substr(0, word.find(u'.'))) * (word.ends_with(u"em") ? kLetter : 1);
      holds &= is_least ? size <= kScreen : size >= kScreen;
    } else if (IsOneOf(name, kElsewhere)) {
      holds = false;
    } else if (name == "not") {
      is_not = true;
    } else if (!IsOneOf(name, kOnScreens)) {
      return false;
    }
  }
  return holds != is_not;
}

// Of "(display: grid) and (color: red)". What the reader knows of styles, browsers know as well.
bool IsSupported(Text condition) {
  const bool is_any = text::FindNoCase(condition, u" or ") != condition.npos;
  bool is_not = false, is_known = false, is_unknown = false;
  for (; !condition.empty(); condition.remove_prefix(std::min<size_t>(condition.size(), 1))) {
    const Text part = TakeUntil(condition, u'(', u')');
    if (part.find(u':') == part.npos)
      is_not |= Name(text::Trim(part)) == "not";
    else
      (ReadStyle(part) == Style() ? is_unknown : is_known) = true;
  }
  return (is_any ? is_known : !is_unknown) != is_not;
}

// Whether the rules in such a block count: "@media print, screen".
bool Holds(Text block) {
  Text rest = block.substr(1);
  const Name kind(TakeWhile(rest, [](char16_t c) { return text::IsLetter(c) || c == '-'; }));
  if (kind == "supports") return IsSupported(rest);
  return kind == "media" ? IsForScreens(rest) : kind == "layer";
}

// What stands behind a ":": what an element is and where, or what holds for it only at times or for a part of it. What
// is empty has no text to hide.
constexpr Name kPlaces[] = {"any-link",       "checked",          "dir",         "disabled",   "enabled",
                            "first-child",    "first-of-type",    "has",         "is",         "lang",
                            "last-child",     "last-of-type",     "link",        "not",        "nth-child",
                            "nth-last-child", "nth-last-of-type", "nth-of-type", "only-child", "only-of-type",
                            "optional",       "read-only",        "required",    "root",       "valid",
                            "where"};
constexpr Name kStates[] = {"active",        "after",        "autofill",     "before",      "default",
                            "defined",       "empty",        "first-letter", "first-line",  "focus",
                            "focus-visible", "focus-within", "hover",        "in-range",    "indeterminate",
                            "invalid",       "marker",       "out-of-range", "placeholder", "placeholder-shown",
                            "read-write",    "selection",    "target",       "visited"};

bool NeedsState(Text selector) {
  while (TakeTo(selector, u":"), !selector.empty()) {
    TakeWhile(selector, [](char16_t c) { return c == ':'; });
    if (!IsOneOf(Name(TakeWhile(selector, IsOfName)), kPlaces)) return true;
  }
  return false;
}

// Browsers pass over a rule if they don't understand one of its selectors.
bool AreUnderstood(Text selectors) {
  bool is_empty = true;  // the selector so far
  while (!selectors.empty()) {
    const char16_t sign = selectors.front();
    if (sign == ',' && is_empty) return false;
    is_empty = sign == ',' || (is_empty && text::IsSpace(sign));
    if (sign == '.' || sign == '#' || sign == ':' || IsOfName(sign)) {
      selectors.remove_prefix(std::min(selectors.find_first_not_of(u".#:"), selectors.size()));
      const Text name = TakeWhile(selectors, IsOfName);
      const Text start = name.substr(name.starts_with('-'));
      if (start.empty() || text::IsDigit(start.front())) return false;
      const bool is_known =
          name.starts_with(u"-webkit") || IsOneOf(Name(name), kPlaces) || IsOneOf(Name(name), kStates);
      if (sign == ':' && !is_known) return false;
      continue;
    }
    if (!text::IsSpace(sign) && Text(u"[(,*&>+~|").find(sign) == Text::npos) return false;
    selectors.remove_prefix(1);
    if (sign == '[' || sign == '(') TakeTo(selectors, u"])");
  }
  return !is_empty;
}

// What of a style takes a text out of sight, whatever else is said.
Style OnlyHiding(Style style) {
  constexpr std::uint32_t kIfNot = Style::kDisplayed | Style::kVisible | Style::kReadable;
  constexpr std::uint32_t kIfSo = Style::kFaint | Style::kCutOff | Style::kNoHeight | Style::kNoWidth |
                                  Style::kNoMostHeight | Style::kNoMostWidth | Style::kPlaced | Style::kFarLeft |
                                  Style::kFarUp | Style::kFarIndented | Style::kFarOut;
  const bool is_tiny = style.size > -0.3F && style.size < 5;  // as Style has it
  style.said = style.important = (style.no & kIfNot) | (style.yes & kIfSo) | (is_tiny ? Style::kSize : 0U);
  return style;
}

// Without what once hid style sheets from old browsers.
Text WithoutMarks(Text part) {
  part = text::Trim(part);
  for (const Text mark : {u"<!--", u"-->"}) {
    if (part.starts_with(mark)) part = text::Trim(part.substr(mark.size()));
  }
  return part;
}

// The value of such a property may be shown, or be named by one that is.
bool IsWritten(Text property) {
  property = text::Trim(property);
  return property == u"content" || property.starts_with(u"--") || property.starts_with(u"list-style");
}

}  // namespace

bool IsForScreens(Text media) {
  bool holds = false;
  do {
    holds |= HoldsOnScreen(TakeTo(media, u","));
  } while (!media.empty());
  return holds;
}

void StyleSheet::Read(Text rules) {
  struct Block {
    Text selectors;  // none for a group, whose declarations are those of the rule around it
    bool is_weak;    // yields to all rules that stand neither in a layer nor in another rule
    Style style;
  };
  shows_attributes_ |= rules.find(u"attr(") != rules.npos;
  const std::u16string plain = WithoutComments(rules);
  std::vector<Block> open(1);
  const auto end_block = [&] {
    const Block block = open.back();
    open.pop_back();
    if (block.selectors.empty())
      open.back().style.Add(block.style);
    else
      ReadRule(block.selectors, block.style, block.is_weak);
  };
  for (Text rest = plain; !rest.empty();) {
    const size_t end = FindSign(rest, u"{};");
    const Text part = WithoutMarks(rest.substr(0, end));
    const char16_t sign = end < rest.size() ? rest[end] : u';';
    rest.remove_prefix(std::min(end + 1, rest.size()));
    const bool is_group = part.starts_with(u'@');
    if (sign != '{')
      open.back().style.Add(ReadStyle(part));
    else if (is_group && !Holds(part))
      TakeTo(rest, u"}");
    else
      open.push_back({is_group ? Text() : part,
                      open.back().is_weak || !open.back().selectors.empty() || text::StartsNoCaseAscii(part, u"@layer"),
                      {}});
    if (sign == '}' && open.size() > 1) end_block();
  }
  while (open.size() > 1) end_block();
}

// A rule in another one counts wherever its own selectors hold.
void StyleSheet::ReadRule(Text selectors, const Style& style, bool is_weak) {
  if (style == Style() || !AreUnderstood(selectors)) return;
  while (!selectors.empty()) {
    const Text selector = text::Trim(TakeTo(selectors, u","));
    if (NeedsState(selector)) continue;
    const bool is_plain = selector.find_first_of(kSigns, 1) == selector.npos && selector.find_first_of(u"[:") != 0;
    if (is_plain && !is_weak)
      rules_[Name(selector)].Add(style);
    else if (!ReadPath(selector, style, is_weak))
      ReadRoughly(selector, style);
  }
}

// Where nobody can tell whether a rule hides a text, it does so by the last class or id that it names, and shows none.
// But nobody takes each "td" out of sight, or all that is around it, for what is said of the last one.
void StyleSheet::ReadRoughly(Text selector, const Style& style) {
  Text name;
  for (Text rest = selector; !rest.empty();) {
    const Text part = TakeTo(rest, u" \t\r\n>+~"), plain = part.substr(0, part.find_first_of(u":["));
    const size_t sign = plain.find_last_of(u".#");
    if (sign != plain.npos)
      name = plain.substr(sign);
    else if (rest.empty() && selector.find(u':') != selector.npos)
      return;
    else if (rest.empty() && name.empty())
      name = plain;
  }
  rules_[Name(name)].Add(OnlyHiding(style));
}

// False when it holds what nobody can judge here, or is one too many.
bool StyleSheet::ReadPath(Text selector, const Style& style, bool is_weak) {
  if (selector.size() > kLongestSelector) return false;
  const size_t start = path_.size(), names = numbers_.size();
  const auto read = [&] {
    path_.emplace_back();
    size_t rank = 1;
    while (!selector.empty() && path_.size() <= kMostSteps) {
      if (IsRelation(selector.front())) {
        const Text signs = TakeWhile(selector, IsRelation);
        const size_t sign = signs.find_first_of(u">+~");
        path_.emplace_back().relation = sign == signs.npos ? u' ' : signs[sign];
      } else {
        const char16_t sign = selector.front();
        rank = std::max<size_t>(rank, sign == '#' ? 3 : sign != '*' && !text::IsLetter(sign) ? 2 : 1);
        if (!ReadCondition(selector, &path_.back())) return false;
      }
    }
    path_.back().is_last = true;
    path_.back().rank = is_weak ? 0 : rank;
    path_.back().style = style;
    return path_.size() <= kMostSteps;
  };
  const bool is_read = read();
  if (is_read) return true;
  path_.resize(start);
  if (numbers_.size() > names) {
    std::erase_if(numbers_, [=](const auto& known) { return known.second >= names; });
    std::erase_if(questions_, [=](const auto& known) { return known.second.mark >= names; });
  }
  return false;
}

// A name, or what stands behind it: ".big", "[title]", ":first-child".
bool StyleSheet::ReadCondition(Text& rest, Step* step) {
  const char16_t sign = rest.front();
  if (sign == '[') {
    rest.remove_prefix(1);
    return Ask(TakeTo(rest, u"]"), &step->names);
  }
  const Text name = rest.substr(0, rest.find_first_of(kSigns, 1));
  rest.remove_prefix(name.size());
  if (sign != ':') return name == u"*" || name == u"&" || AskFor(Name(name), &step->names);
  Text argument;
  if (rest.starts_with(u'(')) {
    rest.remove_prefix(1);
    argument = text::Trim(TakeTo(rest, u")"));
  }
  if (name == u":first-child") return ReadNumber(u"1", &step->every, &step->first), true;
  if (name == u":nth-child") return ReadNumber(argument, &step->every, &step->first), true;
  if (name == u":not") return ReadList(argument, &step->others);
  if (name == u":is" || name == u":where") return step->any.none() && ReadList(argument, &step->any);
  if (name == u":checked" || name == u":disabled" || name == u":required") return Ask(name.substr(1), &step->names);
  if (name == u":root") return AskFor("html", &step->names);
  return (name == u":link" || name == u":any-link") && AskFor("a", &step->names);
}

// ".a, [title]" in brackets. What needs a state is nobody's name.
bool StyleSheet::ReadList(Text selectors, Names* names) {
  while (!selectors.empty()) {
    Text selector = text::Trim(TakeTo(selectors, u","));
    Step one;
    if (NeedsState(selector) ? !AskFor(":", &one.names)
                             : selector.empty() || !ReadCondition(selector, &one) || !selector.empty())
      return false;
    if (one.names.count() + one.any.any() != 1 || one.others.any() || one.every != 1) return false;
    *names |= one.names | one.any;
  }
  return true;
}

bool StyleSheet::AskFor(Name name, Names* names) {
  if (numbers_.size() == kMostSteps && !numbers_.contains(name)) return false;
  names->set(numbers_.try_emplace(name, numbers_.size()).first->second);
  return true;
}

void StyleSheet::AddMark(Name name, Marks* marks) const {
  const auto known = numbers_.find(name);
  if (known != numbers_.end()) marks->names.set(known->second);
}

// title, title=x, title*="x"
bool StyleSheet::Ask(Text attribute, Names* names) {
  Name mark;
  mark.Append(u'[');
  for (const char16_t c : attribute) mark.Append(c);
  if (numbers_.contains(mark)) return AskFor(mark, names);
  const size_t equals = attribute.find(u'=');
  const Text name = text::Trim(attribute.substr(0, attribute.find_first_of(u"=~|^$*")));
  Text value = equals == attribute.npos ? Text() : text::Trim(attribute.substr(equals + 1));
  if (value.size() > 1 && (value.front() == '"' || value.front() == '\'')) value = value.substr(1, value.size() - 2);
  const char16_t kind = equals == attribute.npos || equals == 0 ? u'\0' : attribute[equals - 1];
  size_t size = value.size();
  for (const auto& [other, question] : questions_) size += question.value.size();
  if (size > kLongestQuestions || !AskFor(mark, names)) return false;
  questions_.emplace(Name(name), Question{kind, Plain(value), numbers_.at(mark)});
  return true;
}

void StyleSheet::Answer(Name attribute, Text value, Marks* marks) const {
  const auto [first, last] = questions_.equal_range(attribute);
  for (auto at = first; at != last; ++at) {
    const Question& question = at->second;
    const Text asked = question.value;
    const auto is_word = [&] {
      for (Text rest = value; !rest.empty(); rest.remove_prefix(std::min<size_t>(rest.size(), 1))) {
        if (TakeUntil(rest, u' ', u'\t', u'\n', u'\r') == asked) return true;
      }
      return false;
    };
    const bool holds = question.kind == '*'   ? value.find(asked) != value.npos
                       : question.kind == '^' ? value.starts_with(asked)
                       : question.kind == '$' ? value.ends_with(asked)
                       : question.kind == '~' ? is_word()
                       : question.kind == '|' ? value == asked || value.starts_with(std::u16string(asked) + u'-')
                       : question.kind == 0   ? true
                                              : value == asked;
    if (holds) marks->names.set(question.mark);
  }
}

bool StyleSheet::IsFulfilled(size_t at, const Marks& marks, const Place& around) const {
  const Step& step = path_[at];
  if ((marks.names & step.names) != step.names || (marks.names & step.others).any()) return false;
  if (step.any.any() && (marks.names & step.any).none()) return false;
  const int number = around.children - step.first;
  if (step.every == 0 ? number != 0 : number % step.every != 0 || number / step.every < 0) return false;
  return step.relation == 0     ? true
         : step.relation == ' ' ? around.above[at - 1]
         : step.relation == '>' ? around.own[at - 1]
         : step.relation == '+' ? around.last[at - 1]
                                : around.before[at - 1];
}

std::shared_ptr<StyleSheet::Place> StyleSheet::Enter(Name element, const Marks& marks, Place* around,
                                                     Style* style) const {
  const auto place = std::make_shared<Place>();
  place->marks = marks;
  AddMark(element, &place->marks);
  auto styles = marks.styles;
  ++around->children;
  for (size_t i = 0; i < path_.size(); ++i) {
    if (!IsFulfilled(i, place->marks, *around)) continue;
    place->own.set(i);
    if (path_[i].is_last) styles[path_[i].rank].Add(path_[i].style);
  }
  place->above = around->above | place->own;
  around->last = place->own;
  around->before |= place->own;
  *style = {};
  for (const Style& stronger : styles) style->Add(stronger);
  return place;
}

std::u16string WrittenBy(Text rules) {
  std::u16string all;
  if (rules.find_first_of(u"\"'") == rules.npos) return all;
  const std::u16string plain = WithoutComments(rules);
  for (Text rest = plain; !rest.empty();) {
    const Text before = TakeUntil(rest, u':');
    if (!IsWritten(before.substr(before.find_last_of(u"{;}") + 1))) {
      rest.remove_prefix(std::min<size_t>(rest.size(), 1));
      continue;
    }
    if (!all.empty()) all += ' ';
    while (TakeUntil(rest, u'"', u'\'', u';', u'}'), !rest.empty() && rest.front() != ';' && rest.front() != '}') {
      const char16_t quote = rest.front();
      rest.remove_prefix(1);
      all += TakeUntil(rest, quote, u'\n');
      rest.remove_prefix(std::min<size_t>(rest.size(), 1));
    }
  }
  return Plain(all);
}

void StyleSheet::Apply(Name selector, Style* style) const {
  const auto rule = rules_.find(selector);
  if (rule != rules_.end()) style->Add(rule->second);
}

}  // namespace html

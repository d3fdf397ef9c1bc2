#include "outside/htmlreader/style_sheet.h"

#include <algorithm>

#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

// That begin or end a part of a selector.
constexpr Text kSigns = u" \t\r\n>+~.#[:*(";

// Each value of an attribute may be searched for all that is asked of it.
constexpr size_t kLongestQuestions = 500;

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

// "odd", "3", "2n+1", "-n + 3"
bool ReadNumber(Text text, int* every, int* first) {
  const auto number = [&](Text part, int otherwise) {
    int value = 0;
    for (const char16_t c : part) {
      if (text::IsDigit(c) && value < 10'000) value = value * 10 + (c - '0');
    }
    const bool has_digits = std::ranges::any_of(part, text::IsDigit<char16_t>);
    return (has_digits ? value : otherwise) * (part.find(u'-') == part.npos ? 1 : -1);
  };
  if (text == u"odd") text = u"2n+1";
  if (text == u"even") text = u"2n";
  const size_t n = text.find_first_of(u"nN");
  *every = n == text.npos ? 0 : number(text.substr(0, n), 1);
  *first = number(text.substr(n == text.npos ? 0 : n + 1), 0);
  return true;
}

// Where the next one of these signs stands, or the text's end. One in quotes does not count.
size_t FindSign(Text text, Text signs, size_t at) {
  char16_t quote = 0;
  for (; at < text.size(); ++at) {
    const char16_t c = text[at];
    if (quote && (c == quote || c == '\n'))
      quote = 0;
    else if (!quote && (c == '"' || c == '\''))
      quote = c;
    else if (!quote && signs.find(c) != signs.npos)
      break;
  }
  return at;
}

// Behind the "{" before it.
size_t FindEndOfBlock(Text text, size_t at) {
  for (size_t depth = 1; (at = FindSign(text, u"{}", at)) < text.size(); ++at) {
    depth += text[at] == '{' ? 1 : -1;
    if (depth == 0) break;
  }
  return at;
}

// Of "only screen and (min-width: 600px)" and the like. With any other word it may not hold.
bool HoldsOnScreen(Text condition) {
  static constexpr Name kOnScreens[] = {"only", "screen", "all", "and", "color"}, kElsewhere[] = {"print", "speech"};
  static constexpr Name kLeast[] = {"min-width", "min-device-width", "min-height"};
  static constexpr Name kMost[] = {"max-width", "max-device-width", "max-height"};
  constexpr size_t kDigits = 4;  // of a screen's width in pixels
  const auto is_of_word = [](char16_t c) { return text::IsLetter(c) || text::IsDigit(c) || c == '-' || c == '.'; };
  bool holds = true, is_not = false, is_least = false;
  for (; !condition.empty(); condition.remove_prefix(std::min<size_t>(condition.size(), 1))) {
    const Text word = TakeWhile(condition, is_of_word);
    const auto is_one_of = [name = Name(word)](const auto& names) { return std::ranges::count(names, name) > 0; };
    if (word.empty() || is_one_of(kOnScreens)) continue;
    if (is_one_of(kLeast) || is_one_of(kMost))
      is_least = is_one_of(kLeast);
    else if (word.ends_with(u"px"))
      holds &= is_least == (word.find_first_not_of(u"0123456789") < kDigits);
    else if (is_one_of(kElsewhere))
      holds = false;
    else if (Name(word) == "not")
      is_not = true;
    else
      return false;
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
  if (kind != "media") return kind == "layer";
  bool holds = false;
  do {
    holds |= HoldsOnScreen(TakeUntil(rest, u','));
    rest.remove_prefix(std::min<size_t>(rest.size(), 1));
  } while (!rest.empty());
  return holds;
}

// ".a, .b" with ".c" in it is ".a .c, .b .c", and with "&.c" it is ".a.c, .b.c".
std::u16string Within(Text around, Text selectors) {
  if (around.empty()) return std::u16string(selectors);
  std::u16string all;
  while (!selectors.empty()) {
    const Text selector = text::Trim(TakeUntil(selectors, u','));
    const size_t place = selector.find(u'&');
    for (Text rest = around; !rest.empty(); rest.remove_prefix(std::min<size_t>(rest.size(), 1))) {
      const Text outer = text::Trim(TakeUntil(rest, u','));
      if (!all.empty()) all += ',';
      if (place == selector.npos)
        all.append(outer).append(u" ").append(selector);
      else
        all.append(selector.substr(0, place)).append(outer).append(selector.substr(place + 1));
    }
    selectors.remove_prefix(std::min<size_t>(selectors.size(), 1));
  }
  return all;
}

// What stands behind a ":": where an element is, or what holds for it only at times or for a part of it.
constexpr Name kPlaces[] = {"any-link",         "dir",         "empty",      "enabled",      "first-child",
                            "first-of-type",    "has",         "is",         "lang",         "last-child",
                            "last-of-type",     "link",        "not",        "nth-child",    "nth-last-child",
                            "nth-last-of-type", "nth-of-type", "only-child", "only-of-type", "optional",
                            "read-only",        "root",        "valid",      "where"};
constexpr Name kStates[] = {"active",       "after",        "before",     "checked", "default",
                            "disabled",     "first-letter", "first-line", "focus",   "focus-visible",
                            "focus-within", "hover",        "invalid",    "marker",  "placeholder",
                            "read-write",   "required",     "selection",  "target",  "visited"};

bool IsOneOf(Name name, const auto& names) {
  return std::ranges::count(names, name) > 0;
}

bool DependsOnState(Text selector) {
  while (TakeUntil(selector, u':'), !selector.empty()) {
    selector.remove_prefix(std::min(selector.find_first_not_of(u':'), selector.size()));
    if (!IsOneOf(Name(TakeWhile(selector, IsOfName)), kPlaces)) return true;
  }
  return false;
}

// Up to a "," that stands in no brackets.
Text TakeSelector(Text& selectors) {
  size_t end = 0;
  for (size_t depth = 0; end < selectors.size() && (selectors[end] != ',' || depth > 0); ++end) {
    if (selectors[end] == '(') ++depth;
    if (selectors[end] == ')' && depth > 0) --depth;
  }
  const Text selector = selectors.substr(0, end);
  selectors.remove_prefix(std::min(end + 1, selectors.size()));
  return text::Trim(selector);
}

// Browsers pass over a rule if they don't understand one of its selectors.
bool AreUnderstood(Text selectors) {
  bool is_empty = true;  // the selector so far
  while (!selectors.empty()) {
    const char16_t sign = selectors.front();
    if (sign == ',' && is_empty) return false;
    is_empty = sign == ',' || (is_empty && text::IsSpace(sign));
    if (sign == '[' || sign == '(') {
      TakeUntil(selectors, sign == '[' ? u']' : u')');
    } else if (sign == '.' || sign == '#' || sign == ':' || IsOfName(sign)) {
      selectors.remove_prefix(std::min(selectors.find_first_not_of(u".#:"), selectors.size()));
      const Text name = TakeWhile(selectors, IsOfName);
      const Text start = name.substr(name.starts_with('-'));
      if (start.empty() || text::IsDigit(start.front())) return false;
      const bool is_known =
          name.starts_with(u"-webkit") || IsOneOf(Name(name), kPlaces) || IsOneOf(Name(name), kStates);
      if (sign == ':' && !is_known) return false;
      continue;
    } else if (!text::IsSpace(sign) && Text(u",*>+~|").find(sign) == Text::npos) {
      return false;
    }
    selectors.remove_prefix(std::min<size_t>(selectors.size(), 1));
  }
  return !is_empty;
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

void StyleSheet::Read(Text rules) {
  constexpr size_t kDeepest = 8, kLongestAround = 300;  // of blocks within blocks
  struct Block {
    std::u16string selectors;
    bool is_weak;  // yields to all rules that stand in no layer
  };
  shows_attributes_ |= rules.find(u"attr(") != rules.npos;
  const std::u16string plain = WithoutComments(rules);
  std::vector<Block> open(1);
  size_t said = 0;  // where declarations begin that are not read yet
  for (size_t at = 0; at <= plain.size();) {
    const size_t end = FindSign(plain, u"{};", at);
    const Text part = WithoutMarks(Text(plain).substr(at, end - at));
    const bool begins = end < plain.size() && plain[end] == '{';
    const size_t said_end = begins ? at : end;
    at = end + 1;
    if (end < plain.size() && plain[end] == ';') continue;
    const Block around = open.back();
    if (!around.selectors.empty() && said_end > said)
      ReadRule(around.selectors, ReadStyle(Text(plain).substr(said, said_end - said)), around.is_weak);
    said = at;
    const bool is_group = part.starts_with(u'@');
    if (!begins) {
      if (open.size() > 1) open.pop_back();
    } else if (open.size() > kDeepest || around.selectors.size() > kLongestAround || (is_group && !Holds(part))) {
      said = at = FindEndOfBlock(plain, at) + 1;
    } else {
      open.push_back({is_group ? around.selectors : Within(around.selectors, part),
                      around.is_weak || (is_group && text::StartsNoCaseAscii(part, u"@layer"))});
    }
  }
}

void StyleSheet::ReadRule(Text selectors, const Style& style, bool is_weak) {
  if (style == Style() || !AreUnderstood(selectors)) return;
  while (!selectors.empty()) {
    const Text selector = TakeSelector(selectors);
    const bool is_plain = selector.find_first_of(kSigns, 1) == selector.npos && selector.find_first_of(u"[:") != 0;
    if (is_plain && !is_weak)
      rules_[Name(selector)].Add(style);
    else if (!ReadPath(selector, style, is_weak))
      ReadRoughly(selector, style);
  }
}

// Where nobody can tell whether a text is hidden, it is taken for hidden: then it excuses nothing, and is searched all
// the same.
void StyleSheet::ReadRoughly(Text selector, const Style& style) {
  constexpr std::uint32_t kColors = Style::kColor | Style::kBackground;
  Style rough = style;
  if (DependsOnState(selector)) rough.said &= kColors;
  rough.color = rough.background = kUnknownColor;
  const Text last = selector.substr(selector.find_last_of(u" >+~") + 1);
  const Text name = last.substr(0, last.find_first_of(u":["));
  const size_t sign = name.find_last_of(u".#");
  rules_[Name(name.substr(sign == name.npos ? 0 : sign))].Add(rough);
}

// False when it holds what nobody can judge here, or is one too many.
bool StyleSheet::ReadPath(Text selector, const Style& style, bool is_weak) {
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
    const Text attribute = TakeUntil(rest, u']').substr(1);
    rest.remove_prefix(std::min<size_t>(rest.size(), 1));
    return Ask(attribute, &step->names);
  }
  const Text name = rest.substr(0, rest.find_first_of(kSigns, 1));
  rest.remove_prefix(name.size());
  if (sign != ':') return name == u"*" || AskFor(Name(name), &step->names);
  Text argument;
  if (rest.starts_with(u'(')) {
    argument = text::Trim(TakeUntil(rest, u')').substr(1));
    rest.remove_prefix(std::min<size_t>(rest.size(), 1));
  }
  if (name == u":first-child") return ReadNumber(u"1", &step->every, &step->first);
  if (name == u":nth-child") return ReadNumber(argument, &step->every, &step->first);
  if (name == u":not" && argument.find_first_of(kSigns, 1) == argument.npos && !argument.starts_with(u':')) {
    Step other;
    if (argument.empty() || !ReadCondition(argument, &other)) return false;
    step->others |= other.names;
    return true;
  }
  if (name == u":root") return AskFor("html", &step->names);
  return (name == u":link" || name == u":any-link") && AskFor("a", &step->names);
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

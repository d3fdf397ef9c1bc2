#include "outside/htmlreader/style_sheet.h"

#include <algorithm>

#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

// Rules take a hundred times as much memory as their text.
constexpr size_t kMostMarks = 20'000;  // in all of them
constexpr size_t kLongestPath = 50;
constexpr size_t kStepsOfBlock = 500;

Text TakeWhile(Text& rest, auto belongs) {
  const Text taken(rest.begin(), std::ranges::find_if_not(rest, belongs));
  rest.remove_prefix(taken.size());
  return taken;
}

// The sign goes, too.
Text TakeTo(Text& rest, Text signs) {
  const Text taken = rest.substr(0, FindSign(rest, signs));
  rest.remove_prefix(std::min(taken.size() + 1, rest.size()));
  return taken;
}

int DigitsOf(Text text) {
  int value = 0;
  for (const char16_t c : text) {
    if (text::IsDigit(c) && value < 10'000) value = value * 10 + (c - '0');
  }
  return value;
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

bool IsRelation(char16_t c) {
  return text::IsSpace(c) || c == '>' || c == '+' || c == '~';
}

// "odd", "3", "2n+1", "-n + 3"
void ReadNumber(Text text, StyleSheet::Step* step) {
  const auto number = [](Text part, int otherwise) {
    const bool has_digits = std::ranges::any_of(part, text::IsDigit<char16_t>);
    return (has_digits ? DigitsOf(part) : otherwise) * (part.find(u'-') == part.npos ? 1 : -1);
  };
  if (text == u"odd") text = u"2n+1";
  if (text == u"even") text = u"2n";
  const size_t n = text.find_first_of(u"nN");
  step->every = n == text.npos ? 0 : number(text.substr(0, n), 1);
  step->first = number(text.substr(n == text.npos ? 0 : n + 1), 0);
}

// What an element is at times, or beside it: marks that none has, but for the last two, which the tree gives.
constexpr Name kStates[] = {":active",        ":after",        ":autofill",     ":before",      ":default",
                            ":defined",       ":empty",        ":first-letter", ":first-line",  ":focus",
                            ":focus-visible", ":focus-within", ":hover",        ":in-range",    ":indeterminate",
                            ":invalid",       ":marker",       ":out-of-range", ":placeholder", ":placeholder-shown",
                            ":read-write",    ":selection",    ":target",       ":visited",     ":root",
                            ":link"};
constexpr Name kWithArgument[] = {":first-child", ":nth-child", ":not", ":is", ":where"};
// What takes more than the page so far.
constexpr Name kOthers[] = {":dir",          ":enabled",        ":first-of-type",
                            ":has",          ":lang",           ":last-child",
                            ":last-of-type", ":nth-last-child", ":nth-last-of-type",
                            ":nth-of-type",  ":only-child",     ":only-of-type",
                            ":optional",     ":read-only",      ":valid"};
constexpr Name kUnknown = "?";

bool Has(const Marks& marks, Name mark) {
  return std::ranges::count(marks, mark) > 0;
}

// Without what once hid style sheets from old browsers.
Text WithoutMarks(Text part) {
  part = text::Trim(part);
  for (const Text mark : {u"<!--", u"-->"}) {
    if (part.starts_with(mark)) part = text::Trim(part.substr(mark.size()));
  }
  return part;
}

}  // namespace

bool IsForScreens(Text media) {
  bool holds = false;
  do {
    holds |= HoldsOnScreen(TakeTo(media, u","));
  } while (!media.empty());
  return holds;
}

void StyleSheet::Read(Text written, Steps* steps) {
  constexpr Text kMedia = u"@media", kLayer = u"@layer";
  struct Block {
    Text selectors = {};   // none for a group, whose declarations are those of the rule around it
    bool is_weak = false;  // yields to all rules that stand neither in a layer nor in another rule
    Style style = {};
  };
  shows_attributes_ |= written.find(u"attr(") != written.npos;
  const std::u16string plain = PlainStyle(written);
  std::vector<Block> open(1);
  const auto end_block = [&] {
    const Block block = open.back();
    open.pop_back();
    if (block.selectors.empty())
      open.back().style.Add(block.style);
    else
      ReadRule(block.selectors, block.style, block.is_weak);
  };
  for (Text rest = plain; !rest.empty() && steps->are_left();) {
    const size_t end = FindSign(rest, u"{};");
    const Text part = WithoutMarks(rest.substr(0, end));
    const char16_t sign = end < rest.size() ? rest[end] : u';';
    rest.remove_prefix(std::min(end + 1, rest.size()));
    const bool is_layer = text::StartsNoCaseAscii(part, kLayer), is_group = part.starts_with(u'@');
    const bool holds = is_layer || (text::StartsNoCaseAscii(part, kMedia) && IsForScreens(part.substr(kMedia.size())));
    if (sign != '{')
      open.back().style.Add(ReadStyle(part));
    else if (is_group && !holds)
      TakeTo(rest, u"}");
    else if (steps->Take(kStepsOfBlock))
      open.push_back({is_group ? Text() : part, open.back().is_weak || !open.back().selectors.empty() || is_layer});
    if (sign == '}' && open.size() > 1) end_block();
  }
  while (open.size() > 1) end_block();
}

// A rule in another one counts wherever its own selectors hold.
void StyleSheet::ReadRule(Text selectors, const Style& style, bool is_weak) {
  if (style == Style()) return;
  std::vector<Rule> rules;
  for (bool is_last = false; !is_last;) {
    const size_t end = FindSign(selectors, u",");
    Rule& rule = rules.emplace_back();
    if (!ReadSelector(text::Trim(selectors.substr(0, end)), &rule)) return;
    rule.strength = (is_weak ? 0 : rule.strength) + marks_;  // the last one of several
    rule.style = style;
    is_last = end == selectors.size();
    selectors.remove_prefix(end + !is_last);
  }
  for (Rule& rule : rules) {
    const Marks& marks = rule.path.back().marks;
    const auto key = std::ranges::find_if(marks, [](Name mark) { return mark != "*"; });
    rules_[key == marks.end() ? "*" : *key].push_back(std::move(rule));
  }
}

// False for what browsers don't understand, who then pass over the whole rule, and for what is too much.
bool StyleSheet::ReadSelector(Text selector, Rule* rule) {
  rule->path.emplace_back();
  while (!selector.empty()) {
    if (const Text signs = TakeWhile(selector, IsRelation); !signs.empty()) {
      if (rule->path.back().marks.empty() || rule->path.size() == kLongestPath) return false;
      const size_t sign = signs.find_first_of(u">+~");
      rule->path.emplace_back().relation = sign == signs.npos ? u' ' : signs[sign];
    } else if (!ReadCondition(selector, rule)) {
      return false;
    }
  }
  return !rule->path.back().marks.empty();
}

bool StyleSheet::ReadCondition(Text& rest, Rule* rule) {
  constexpr size_t kOfId = size_t{1} << 48, kOfClass = size_t{1} << 40, kOfName = size_t{1} << 32;
  Step& step = rule->path.back();
  const char16_t sign = rest.front();
  Name mark = TakeMark(rest);
  if (mark == Name()) return false;
  rule->strength += sign == '#' ? kOfId : sign == '*' ? 0 : text::IsLetter(sign) ? kOfName : kOfClass;
  Text argument;
  if (rest.starts_with(u'(')) {
    rest.remove_prefix(1);
    argument = text::Trim(TakeTo(rest, u")"));
  }
  if (mark == ":first-child" || mark == ":nth-child") {
    ReadNumber(mark == ":first-child" ? u"1" : argument, &step);
    mark = "*";
  } else if (IsOneOf(mark, kWithArgument)) {
    Marks& listed = mark == ":not" ? step.others : step.any;
    mark = &listed == &step.any && !listed.empty() ? kUnknown : "*";
    while (!argument.empty()) {
      Text one = text::Trim(TakeTo(argument, u","));
      listed.push_back(one.empty() ? Name() : TakeMark(one));
      if (listed.back() == Name()) return false;
      if (!one.empty() || listed.back() == kUnknown || IsOneOf(listed.back(), kWithArgument)) mark = kUnknown;
    }
  }
  step.marks.push_back(mark);
  return true;
}

// ".big", "td", "[title]", ":hover"
Name StyleSheet::TakeMark(Text& rest) {
  if (++marks_ > kMostMarks) return {};
  const char16_t sign = rest.front();
  if (sign == '*' || sign == '&' || sign == '[') {
    rest.remove_prefix(1);
    return sign == '[' ? Ask(TakeTo(rest, u"]")) : "*";
  }
  const Text signs = TakeWhile(rest, [](char16_t c) { return c == '.' || c == '#' || c == ':'; });
  const Text name = TakeWhile(rest, IsOfName);
  if (name.empty() || text::IsDigit(name.front())) return {};
  Name mark;
  if (!signs.empty()) mark.Append(sign);
  for (const char16_t c : AsShown(name)) mark.Append(c);
  if (sign != ':' || IsOneOf(mark, kStates) || IsOneOf(mark, kWithArgument)) return mark;
  if (mark == ":any-link") return ":link";
  if (mark == ":checked" || mark == ":disabled" || mark == ":required") return Ask(name);
  return IsOneOf(mark, kOthers) || name.starts_with(u"-webkit") ? kUnknown : Name();
}

// title, title=x, title*="x"
Name StyleSheet::Ask(Text attribute) {
  Name mark;
  mark.Append(u'[');
  for (const char16_t c : attribute) mark.Append(c);
  const size_t equals = std::min(attribute.find(u'='), attribute.size());
  const Text name = text::Trim(attribute.substr(0, attribute.find_first_of(u"=~|^$*")));
  Text value = text::Trim(attribute.substr(std::min(equals + 1, attribute.size())));
  if (value.size() > 1 && (value.front() == '"' || value.front() == '\'')) value = value.substr(1, value.size() - 2);
  const char16_t kind = equals == attribute.size() ? u'\0' : equals == 0 ? u'=' : attribute[equals - 1];
  questions_[Name(name)].try_emplace(mark, kind, AsShown(value));
  return mark;
}

void StyleSheet::AddMarks(Name attribute, Text value, Steps* steps, Marks* marks) const {
  const auto known = questions_.find(attribute);
  if (known == questions_.end()) return;
  for (const auto& [mark, question] : known->second) {
    constexpr size_t kSteps = 10;
    const auto& [kind, asked] = question;
    if (!steps->Take(kSteps + value.size() * (asked.size() + 1))) return;
    const auto has_word = [&] { return (u' ' + std::u16string(value) + u' ').find(u' ' + asked + u' ') != Text::npos; };
    const bool holds = kind == 0     ? true
                       : kind == '*' ? value.find(asked) != value.npos
                       : kind == '^' ? value.starts_with(asked)
                       : kind == '$' ? value.ends_with(asked)
                       : kind == '~' ? has_word()
                       : kind == '|' ? value == asked || value.starts_with(asked + u'-')
                                     : value == asked;
    if (holds) marks->push_back(mark);
  }
}

bool StyleSheet::Step::IsFor(const Marks& element, size_t number) const {
  const auto has = [&](Name mark) { return Has(element, mark); };
  const int distance = int(number) + 1 - first;
  return (every == 0 ? distance == 0 : distance % every == 0 && distance / every >= 0) &&
         std::ranges::all_of(marks, has) && std::ranges::none_of(others, has) &&
         (any.empty() || std::ranges::any_of(any, has));
}

const std::vector<StyleSheet::Rule>& StyleSheet::RulesFor(Name mark) const {
  static const std::vector<Rule> kNone;
  const auto known = rules_.find(mark);
  return known == rules_.end() ? kNone : known->second;
}

}  // namespace html

// What the <style> elements of a page say of its elements: by name, class, id or attribute ("td", ".big", "[title]"),
// by what is around an element or before it ("div > .big"), and by its number there. Rules count also under a condition
// that a wide screen fulfils. What holds at times alone ("a:hover"), or takes the whole page to tell
// (".big:last-child"), does not count.
#pragma once

#include <map>
#include <vector>

#include "outside/htmlreader/name.h"
#include "outside/htmlreader/steps.h"
#include "outside/htmlreader/style.h"

namespace html {

using Marks = std::vector<Name>;  // of an element: "td", ".big", "#top", "[title=x]"

class StyleSheet {
 public:
  void Read(std::u16string_view written, Steps* steps);
  bool is_empty() const { return rules_.empty(); }
  bool shows_attributes() const { return shows_attributes_; }  // "content: attr(title)"

  // A rule is a path. Each step is for an element, and the last one for whom the rule is.
  struct Step {
    Marks marks = {}, others = {};  // that the element has, and has not
    Marks any = {};                 // of which it has one, if there are some
    int every = 1, first = 0;       // of the children around it
    char16_t relation = 0;          // to the one of the step before: in it (" " or ">") or behind it ("~" or "+")

    bool IsFor(const Marks& element, size_t number) const;
  };
  struct Rule {
    std::vector<Step> path;
    size_t strength = 0;
    Style style = {};
  };
  // Each stands under one mark of those for whom it is.
  const std::vector<Rule>& RulesFor(Name mark) const;

  // Marks that depend on the value of an attribute.
  bool AsksFor(Name attribute) const { return questions_.contains(attribute); }
  void AddMarks(Name attribute, std::u16string_view value, Steps* steps, Marks* marks) const;

 private:
  void ReadRule(std::u16string_view selectors, const Style& style, bool is_weak);
  bool ReadSelector(std::u16string_view selector, Rule* rule);
  bool ReadCondition(std::u16string_view& rest, Rule* rule);
  Name TakeMark(std::u16string_view& rest);
  Name Ask(std::u16string_view attribute);

  bool shows_attributes_ = false;
  std::map<Name, std::vector<Rule>> rules_;
  size_t marks_ = 0;  // that they have named
  // By attribute and mark: the value that is asked for, and how, as in "*=".
  std::map<Name, std::map<Name, std::pair<char16_t, std::u16string>>> questions_;
};

// Of a condition like "print, screen and (min-width: 600px)".
bool IsForScreens(std::u16string_view media);

}  // namespace html

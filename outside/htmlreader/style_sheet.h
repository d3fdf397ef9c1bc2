// What the <style> elements of a page say of its elements: by name, class or id ("td", ".big", "td.big"), by
// attributes, by what is around an element or before it ("div > .big"), and by its number there. Rules count also under
// a condition that a wide screen fulfils. What holds at times alone ("a:hover") does not count, and what nobody can
// judge here (".big:last-child") may hide all that bears its last class or id.
#pragma once

#include <array>
#include <bitset>
#include <map>
#include <memory>
#include <vector>

#include "outside/htmlreader/name.h"
#include "outside/htmlreader/style.h"

namespace html {

// In all paths together, and as many names. Each element is compared with each step.
constexpr size_t kMostSteps = 128;

// What a tag says of its element, as far as paths of rules ask for it.
struct Marks {
  std::bitset<kMostSteps> names = {};  // "td", ".big", "#top", "[title]", "[title=x]", by their numbers in the sheet
  // By its attributes, by the rules for its name, by those for its classes, by those for its id, and by its own style.
  std::array<Style, 5> styles = {};
};

class StyleSheet {
 public:
  void Read(std::u16string_view rules);
  bool shows_attributes() const { return shows_attributes_; }  // "content: attr(title)"
  bool is_empty() const { return rules_.empty() && path_.empty(); }
  // By a name as it stands in a selector, with its "." or "#".
  void Apply(Name selector, Style* style) const;

  // The rules that ask for more are paths: each step is for an element, and the last one for whom the rule is.
  using Steps = std::bitset<kMostSteps>;
  // An element's, as far as it has been read.
  struct Place {
    Marks marks = {};
    Steps own = {}, above = {};    // that it fulfils, and those around it
    Steps last = {}, before = {};  // that its last child fulfils, and all of them
    int children = 0;
  };
  bool has_paths() const { return !path_.empty(); }
  std::shared_ptr<Place> Enter(Name element, const Marks& marks, Place* around, Style* style) const;
  void AddMark(Name name, Marks* marks) const;

  // Marks that depend on the value of an attribute.
  bool AsksFor(Name attribute) const { return questions_.contains(attribute); }
  void Answer(Name attribute, std::u16string_view value, Marks* marks) const;

 private:
  using Names = decltype(Marks::names);
  struct Step {
    Names names, others, any;  // that the element has, has not, and of which it has one, if there are any
    char16_t relation = 0;     // to the one of the step before: around it (" " or ">") or before it ("~" or "+")
    int every = 1, first = 0;  // of the children around it
    bool is_last = false;
    size_t rank = 0;  // of the style, as in Marks::styles
    Style style = {};
  };
  struct Question {
    char16_t kind;  // as in "*="
    std::u16string value;
    size_t mark;
  };

  void ReadRule(std::u16string_view selectors, const Style& style, bool is_weak);
  void ReadRoughly(std::u16string_view selector, const Style& style);
  bool ReadPath(std::u16string_view selector, const Style& style, bool is_weak);
  bool ReadCondition(std::u16string_view& rest, Step* step);
  bool ReadList(std::u16string_view selectors, Names* names);
  bool AskFor(Name name, Names* names);
  bool Ask(std::u16string_view attribute, Names* names);
  bool IsFulfilled(size_t step, const Marks& marks, const Place& around) const;

  bool shows_attributes_ = false;
  std::map<Name, Style> rules_;
  std::vector<Step> path_;          // one behind another
  std::map<Name, size_t> numbers_;  // of the names in paths
  std::multimap<Name, Question> questions_;
};

// Of a condition like "print, screen and (min-width: 600px)".
bool IsForScreens(std::u16string_view media);

// What rules write before or behind elements: "content: 'cheap'".
std::u16string WrittenBy(std::u16string_view rules);

}  // namespace html

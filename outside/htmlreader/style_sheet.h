// What the <style> elements of a page say of its elements. Rules count for a name, a class or an id ("td", ".big",
// "td.big"), also under a condition that a wide screen fulfils. Of a rule for more special cases ("div > td",
// "a:hover") only the colours do, as unknown ones.
#pragma once

#include <map>

#include "outside/htmlreader/name.h"
#include "outside/htmlreader/style.h"

namespace html {

class StyleSheet {
 public:
  void Read(std::u16string_view rules);
  bool is_empty() const { return rules_.empty(); }
  // By a name as it stands in a selector, with its "." or "#".
  void Apply(Name selector, Style* style) const;

 private:
  void ReadRule(std::u16string_view selectors, const Style& style);

  std::map<Name, Style> rules_;
};

// What rules write before or behind elements: "content: 'cheap'".
std::u16string WrittenBy(std::u16string_view rules);

}  // namespace html

#include "console/framework/page_place.h"

#include <map>

namespace console {
namespace {

// Places are entered while the library is loaded, in no particular order.
std::map<SheetId, std::multimap<int, PagePlace::Maker>>& Places() {
  static std::map<SheetId, std::multimap<int, PagePlace::Maker>> places;
  return places;
}

}  // namespace

PagePlace::PagePlace(std::initializer_list<SheetId> sheets, int tab, Maker make) {
  for (const SheetId sheet : sheets) Places()[sheet].emplace(tab, make);
}

std::vector<PagePlace::Maker> PagePlace::MakersOf(SheetId sheet) {
  std::vector<Maker> makers;
  for (const auto& [tab, make] : Places()[sheet]) makers.push_back(make);
  return makers;
}

}  // namespace console

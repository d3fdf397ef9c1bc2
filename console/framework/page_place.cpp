#include "console/framework/page_place.h"

#include <algorithm>

namespace console {
namespace {

// By their tabs. They are entered while the library is loaded, in no particular order.
std::vector<const PagePlace*>& Places() {
  static std::vector<const PagePlace*> places;
  return places;
}

}  // namespace

PagePlace::PagePlace(std::initializer_list<SheetId> sheets, int tab, Maker make)
    : sheets_(sheets), tab_(tab), make_(std::move(make)) {
  Places().insert(std::ranges::upper_bound(Places(), tab, {}, &PagePlace::tab_), this);
}

PagePlace::~PagePlace() {
  std::erase(Places(), this);
}

std::vector<PagePlace::Maker> PagePlace::MakersOf(SheetId sheet) {
  std::vector<Maker> makers;
  for (const PagePlace* place : Places())
    if (std::ranges::count(place->sheets_, sheet)) makers.push_back(place->make_);
  return makers;
}

}  // namespace console

/*
 * Reads the chain of modules that accepted mail passes from the registry, and stores it in a new
 * order. A value there is named after its module and holds an index and a library, as in
 * "30;recipcheck.dll". Reading drops what cannot be parsed or must not move, and sorts the rest by
 * index. Storing reads the same list again, sorts it by the names it is given, and deals out the
 * old indexes along the new order. Registry errors leave both as a _com_error.
 */
#include "console/framework/filter_order.h"

#include <algorithm>

#include "console/common/settings.h"
#include "mta/module_list.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"

namespace console {
namespace {

constexpr char16_t kAcceptedMail[] = u"1";  // the source

// The first two have to see a mail before any filter has stopped it, and the others judge what all filters have left.
constexpr const char16_t* kFixed[] = {u"dirrobot.dll", u"autoallow.dll", u"firstsender.dll", u"listroute.dll",
                                      u"maillog.dll"};

void CheckRegistry(DWORD error) {
  if (error != ERROR_SUCCESS) throw _com_error(HRESULT_FROM_WIN32(error), sys::ErrorText(error));
}

sys::RegKey OpenChain() {
  const std::optional<std::u16string> engine = g_consoleSettings.ReadRegString(u"Engines", kAcceptedMail);
  if (!engine) CheckRegistry(ERROR_FILE_NOT_FOUND);
  sys::RegKey chain;
  CheckRegistry(chain.Open(sys::RegRoot::kLocalMachine, g_consoleSettings.m_productKey + u"\\Engines\\" + *engine));
  return chain;
}

// Nothing for what the engine would leave out.
std::optional<ChainedFilter> Parse(const std::u16string& name, std::u16string_view definition) {
  const size_t separator = definition.find(u';');
  if (name.empty() || separator == definition.npos) return std::nullopt;
  const com::Variant digits(definition.substr(0, separator));
  com::Variant index;
  // Text that is no number is refused, and so is 0: "30;spf.dll" gives 30, while "x;spf.dll" and
  // "0;spf.dll" give nothing.
  if (FAILED(VariantChangeType(&index, &digits, 0, VT_UI4)) || index.ulVal == 0) return std::nullopt;
  return ChainedFilter{name, std::u16string(definition.substr(separator + 1)), index.ulVal};
}

bool CanMove(const ChainedFilter& filter) {
  const auto is_it = [&](const char16_t* library) { return text::EqualNoCase(filter.library, library); };
  return filter.index < kAlwaysRunsFrom && std::ranges::none_of(kFixed, is_it);
}

}  // namespace

std::vector<ChainedFilter> ReadFilterOrder() {
  const sys::RegKey chain = OpenChain();
  std::vector<ChainedFilter> filters;
  std::u16string name;
  DWORD type = 0;
  for (DWORD i = 0; chain.EnumValue(i, &name, &type) == ERROR_SUCCESS; ++i) {
    const std::optional<ChainedFilter> filter = Parse(name, chain.Text(name).value_or(u""));
    if (filter && CanMove(*filter)) filters.push_back(*filter);
  }
  // Filters with one index stay in the order in which the registry lists them.
  std::ranges::stable_sort(filters, {}, &ChainedFilter::index);
  return filters;
}

void StoreFilterOrder(const std::vector<std::u16string>& names) {
  CheckRegistry(sys::ChangeRegistryAtOnce([&] {
    // Read within the change, so that the indexes are those of now and not those from when the
    // caller read the order.
    const std::vector<ChainedFilter> places = ReadFilterOrder();
    std::vector<ChainedFilter> filters = places;
    // A filter that is not among the names compares as their end. It goes behind the named ones,
    // and several such filters keep their order among themselves.
    std::ranges::stable_sort(filters, {},
                             [&](const ChainedFilter& each) { return std::ranges::find(names, each.name); });
    const sys::RegKey chain = OpenChain();
    DWORD index = 0;
    for (size_t i = 0; i < filters.size(); ++i) {
      // Places of 30, 30 and 40 become 30, 31 and 40, and 30, 30 and 31 become 30, 31 and 32.
      index = std::max(places[i].index, index + 1);  // two with one index would run in the order of their creation
      CheckRegistry(chain.SetText(filters[i].name, text::Format(u"%lu;%s", index, filters[i].library)));
    }
  }));
}

}  // namespace console

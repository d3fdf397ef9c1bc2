// What it costs to draw the last screen of a list, by the list's length. Each figure is the median of many drawings.
#include <QTableView>
#include <cstdio>
#include <numeric>

#include "console/view/qt_host.h"
#include "console/view/shots/stage.h"
#include "console/view/texts.h"
#include "console/view/windows.h"
#include "platform/testing/measure.h"
#include "platform/ui/dialog.h"
#include "platform/ui/list.h"

namespace {

// An odd number, so that after sorting times[100] has 100 figures on either side and is the true
// median.
constexpr int kRounds = 201;
constexpr size_t kFew = 1'000, kMany = 100'000;
constexpr int kDomainsPage = 10036, kDomains = 1056;

// Filling, selecting, resizing and settling all come before the clock starts, so the length of the
// list counts only as far as scrolling and painting depend on it.
double DrawLastScreen(view::QtHost& host, size_t count, bool all_selected) {
  ui::Dialog page(kDomainsPage, view::Library());
  const auto cell = [](size_t row, int column) {
    return text::Format(column ? u"Entry %06d" : u"d%06d.example", int(row));
  };
  ui::List<size_t> rows(page, kDomains, {.text = cell});
  page.Open();
  std::vector<size_t> numbers(count);
  // The rows are bare numbers, and cell makes their texts: 42 gives d000042.example and Entry
  // 000042.
  std::iota(numbers.begin(), numbers.end(), 0);
  rows.AddAll(std::move(numbers));
  if (all_selected) rows.SelectAll();
  host.WindowOf(&page)->resize(900, 660);
  view::Settle();

  QTableView& table = *host.WindowOf(&page)->findChild<QTableView*>();
  std::vector<double> times;
  for (int round = 0; round < kRounds; ++round) {
    // Going back to the top is not timed. Without it the second round would find the table at its
    // end already.
    table.scrollToTop();
    times.push_back(testing_support::ProcessorMilliseconds([&table] {
      table.scrollToBottom();
      // A scroll merely asks for a repaint later; grab paints at once, within the measured time.
      table.grab();
    }));
  }
  page.EndDialog(ui::kCancel);
  std::ranges::sort(times);
  return times[kRounds / 2];
}

}  // namespace

int main() {
  const view::Stage stage;
  view::QtHost host;
  for (const bool all_selected : {false, true}) {
    const double few = DrawLastScreen(host, kFew, all_selected), many = DrawLastScreen(host, kMany, all_selected);
    std::printf("%s selected: %zu rows %.2f ms, %zu rows %.2f ms: %.2f times (at most 2)\n",
                all_selected ? "all " : "none", kFew, few, kMany, many, many / few);
  }
}

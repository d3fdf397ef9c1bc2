// How the steps of the digest's recipients and of the quarantine's users grow with their lists. Each figure is the best
// of several rounds.
#include <cstdio>

#include "console/testing/console_driver.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"

namespace console {
namespace {

constexpr int kRounds = 9;
constexpr int kFew = 10'000, kMany = 100'000;

struct AddressPage {
  const char *node, *table;
  int dialog, list, add, remove, import, export_button;
};
constexpr AddressPage kPages[] = {
    {"Anti-spam/Spam digests", "digest_recipients", 1190, 1453, 1090, 1454, 1310, 1311},
    {"Anti-spam/Quarantine/Settings", "QuarantineUserList", 1249, 1497, 1120, 1121, 1103, 4049}};

enum Step { kOpen, kExport, kAddOne, kRemove, kApply, kImport, kSteps };
constexpr const char* kNames[kSteps] = {"open", "export", "add one", "remove half", "apply", "import"};
using Times = std::array<double, kSteps>;

class Bench : testing_support::TestInstallation, ConsoleDriver {
 public:
  Bench(const AddressPage& ids, int entries) : ids_(ids), entries_(entries) {
    config_->Execute(u"UPDATE digest SET recips_enabled = 1");
    best_.fill(1e9);
  }

  Times Run() {
    for (int round = 0; round < kRounds; ++round) RunRound();
    return best_;
  }

 private:
  void RunRound() {
    config_->ExecuteNative(
        text::Format("DELETE FROM %s; WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                     "INSERT INTO %s (email) SELECT lower(hex(randomblob(3))) || i || '@example.com' FROM n",
                     ids_.table, entries_, ids_.table));
    Select(ids_.node);
    ui::Page* page = nullptr;
    Measure(kOpen, [&] { page = &OpenPage(ids_.node, ids_.dialog); });
    const auto click = [&](Step step, int button) { Measure(step, [&] { ui::user::Click(page->Button(button)); }); };
    ui::ListControl& list = page->Rows(ids_.list);

    ExpectFile(20015);
    click(kExport, ids_.export_button);
    host_.ExpectDialog(10022, [](ui::Dialog& dialog) {
      ui::user::Type(dialog.Edit(216), u"one-more@example.com");
      ui::user::Click(dialog.Button(ui::kOk));
    });
    click(kAddOne, ids_.add);

    std::vector<ui::ListControl::Range> every_second;
    for (size_t row = 0; row < list.size(); row += 2) every_second.push_back({row, row});
    ui::user::Select(list, every_second);
    host_.ExpectBox(127);
    click(kRemove, ids_.remove);
    Measure(kApply, [&] { page->sheet()->Apply(); });
    if (page->modified() || std::ssize(list) != entries_ / 2) throw std::runtime_error("The apply has failed");

    ExpectFile(20013);
    click(kImport, ids_.import);
    if (std::ssize(list) < entries_) throw std::runtime_error("The import has failed");
    page->sheet()->Cancel();
    CloseConsole();
  }

  void ExpectFile(int outcome) {
    host_.ExpectFile(ui::FileChoice{folder() + "/list.xml"});
    host_.ExpectBox(outcome);
  }
  void Measure(Step step, const std::function<void()>& run) {
    best_[step] = std::min(best_[step], testing_support::Milliseconds(run));
  }

  const AddressPage& ids_;
  const int entries_;
  Times best_;
};

}  // namespace
}  // namespace console

int main() {
  using namespace console;
  for (const AddressPage& page : kPages) {
    const Times few = Bench(page, kFew).Run();
    const Times many = Bench(page, kMany).Run();
    std::printf("%-18s %9d %9d   growth (at most 15)\n", page.table, kFew, kMany);
    for (int step = 0; step < kSteps; ++step)
      std::printf("%-18s %9.3f %9.3f %8.1f\n", kNames[step], few[step], many[step], many[step] / few[step]);
  }
}

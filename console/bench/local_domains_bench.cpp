// How the steps of the local domains page grow with its list, and what its save costs beside SQLite's own work. Each
// figure is the best of several rounds.
#include <random>

#include "console/bench/growth.h"
#include "console/testing/console_driver.h"
#include "platform/ado/collation.h"
#include "platform/system/sqlite.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"

namespace console {
namespace {

constexpr int kRounds = 9;
// A step in n log n grows by 12.5 between these two lengths, which stays below the printed limit
// of 15.
constexpr size_t kFew = 10'000, kMany = 100'000;

enum Step { kLoad, kAddOne, kSort, kRemove, kSave, kDirectSave, kSteps };
constexpr const char* kNames[kSteps] = {"load", "add one", "sort", "remove half", "save", "SQLite alone"};
using Times = std::array<double, kSteps>;

// The installation is the first base, so it is there before the driver is constructed and goes
// only after it.
class Bench : testing_support::TestInstallation, ConsoleDriver {
 public:
  explicit Bench(size_t entries) {
    std::mt19937 random(1);
    for (size_t i = 0; i < entries; ++i) {
      std::string name(4 + random() % 8, 0);
      for (char& letter : name) letter = char('a' + random() % 26);
      domains_.push_back(name + std::to_string(i) + ".example");
    }
    sqlite3_open((folder() + "/config.mdb").c_str(), &direct_);
    ado::AddTextRules(direct_);
    best_.fill(1e9);
  }
  ~Bench() { sqlite3_close(direct_); }

  Times Run() {
    for (int round = 0; round < kRounds; ++round) RunRound();
    return best_;
  }

 private:
  void RunRound() {
    // Every round starts from the full list, written before the page is opened, since the round
    // before has left only half of it.
    StoreDirectly(domains_);
    // Stands outside the timing, so that the load is the time of OpenPage alone.
    Select("General/General settings");
    ui::Page* page = nullptr;
    Measure(kLoad, [&] { page = &OpenPage("General/General settings", 10036); });
    ui::ListControl& list = page->Rows(1056);
    // The answer to the dialog is set up before the click, because the dialog opens and closes
    // within the click.
    host_.ExpectDialog(10021, [](ui::Dialog& dialog) {
      ui::user::Type(dialog.Edit(216), u"one-more.example");
      ui::user::Click(dialog.Button(ui::kOk));
    });
    Measure(kAddOne, [&] { ui::user::Click(page->Button(1120)); });
    Measure(kSort, [&] { ui::user::ClickHeader(list, 0); });

    std::vector<ui::ListControl::Range> every_second;
    // With the added one there are 10'001 rows for 10'000 entries. The even ones, 0 to 10'000, are
    // 5'001, so 5'000 stay.
    for (size_t row = 0; row < list.size(); row += 2) every_second.push_back({row, row});
    host_.ExpectBox(20508);
    Measure(kRemove, [&] { ui::user::Select(list, every_second) && ui::user::Click(page->Button(1121)); });
    Measure(kSave, [&] { page->sheet()->Apply(); });
    page->sheet()->Discard();
    CloseConsole();

    // The rows that were just saved, over those that they replaced.
    const std::vector<std::string> saved = Stored(u"SELECT entry FROM domain_list", {u"entry"});
    // Half of the entries have to be left. If a click or the save had no effect, the times would
    // mean nothing, so the run ends here.
    if (saved.size() != domains_.size() / 2) throw std::runtime_error("The save has failed");
    // The direct save then has the same work as the page's: it deletes the full list and inserts
    // the half.
    StoreDirectly(domains_);
    Measure(kDirectSave, [&] { StoreDirectly(saved); });
  }

  // Serves both to reset the table and as the measured direct save. The delete and all inserts
  // share one transaction, so there is one commit for the whole list, and the insert is prepared
  // only once.
  void StoreDirectly(const std::vector<std::string>& domains) {
    sqlite::Transaction transaction(direct_);
    sqlite::Execute(direct_, "DELETE FROM domain_list");
    const sqlite::Statement insert(direct_, "INSERT INTO domain_list (entry, description) VALUES (?, ?)");
    const std::string description = "A customer";
    for (const std::string& domain : domains) sqlite::Rows(insert, domain, description).Next();
    transaction.Commit();
  }

  void Measure(Step step, const std::function<void()>& run) {
    best_[step] = std::min(best_[step], testing_support::Milliseconds(run));
  }

  std::vector<std::string> domains_;
  sqlite3* direct_ = nullptr;
  Times best_;
};

}  // namespace
}  // namespace console

int main() {
  using namespace console;
  const Times few = Bench(kFew).Run();
  const Times many = Bench(kMany).Run();
  PrintGrowth(kNames, kFew, few, kMany, many);
}

// How the steps of the digest's recipients, the quarantine's users and the suite's own users grow with their lists.
// Each figure is the best of several rounds.
#include <cstdio>

#include "console/testing/console_driver.h"
#include "platform/ado/open_file.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"

namespace console {
namespace {

constexpr int kRounds = 9;
// Larger than any real time, so the first measurement replaces it. A step that a page lacks keeps
// it and is left out of the printed table.
constexpr double kNotMeasured = 1e9;
// Ten times the entries: a step that grows in proportion shows about 10, a quadratic one about
// 100.
constexpr int kFew = 10'000, kMany = 100'000;

// `further_values` is appended as it stands to the SELECT, so it begins with a comma and must
// supply a value for each column after the first.
struct AddressPage {
  const char *node, *table;
  int dialog, list, add, remove, import = 0, export_button = 0;  // 0: the page has none
  const char *database = "config.mdb", *columns = "email", *further_values = "";
};
constexpr AddressPage kPages[] = {
    {"Anti-spam/Spam digests", "digest_recipients", 1190, 1453, 1090, 1454, 1310, 1311},
    {"Anti-spam/Quarantine/Quarantine settings", "QuarantineUserList", 1249, 1497, 1120, 1121, 1103, 4049},
    {"General/General settings", "usertable", 10040, 1059, 1120, 1121, 0, 0, "userlist.mdb", "mail, ID",
     ", lower(hex(randomblob(18)))"}};

enum Step { kOpen, kExport, kAddOne, kRemove, kApply, kImport, kSteps };
constexpr const char* kNames[kSteps] = {"open", "export", "add one", "remove half", "apply", "import"};
using Times = std::array<double, kSteps>;

// The installation is a base class, so it exists before the members are set up; `database_` needs
// its folder and also `ids_`, which is declared before it.
class Bench : testing_support::TestInstallation, ConsoleDriver {
 public:
  Bench(const AddressPage& ids, int entries) : ids_(ids), entries_(entries) {
    config_->Execute(u"UPDATE digest SET recips_enabled = 1");
    best_.fill(kNotMeasured);
  }

  Times Run() {
    for (int round = 0; round < kRounds; ++round) RunRound();
    return best_;
  }

 private:
  void RunRound() {
    // Replaces the table's rows behind the console's back, before the page is opened. Six random
    // hex digits scatter the addresses, and the counter after them keeps them distinct even if the
    // digits repeat.
    database_->ExecuteNative(
        text::Format("DELETE FROM %s; WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                     "INSERT INTO %s (%s) SELECT lower(hex(randomblob(3))) || i || '@example.com'%s FROM n",
                     ids_.table, entries_, ids_.table, ids_.columns, ids_.further_values));
    Select(ids_.node);
    ui::Page* page = nullptr;
    Measure(kOpen, [&] { page = &OpenPage(ids_.node, ids_.dialog); });
    const auto click = [&](Step step, int button) { Measure(step, [&] { ui::user::Click(page->Button(button)); }); };
    ui::ListControl& list = page->Rows(ids_.list);

    if (ids_.export_button) {
      // Queued before the click, which runs through the file choice and the message to its end.
      ExpectFile(20015);
      click(kExport, ids_.export_button);
    }
    host_.ExpectDialog(10022, [](ui::Dialog& dialog) {
      ui::user::Type(dialog.Edit(216), u"one-more@example.com");
      ui::user::Click(dialog.Button(ui::kOk));
    });
    click(kAddOne, ids_.add);

    std::vector<ui::ListControl::Range> every_second;
    // Takes rows 0, 2, 4 and so on. With the added address there are 10,001 rows, of which 5,001
    // go and 5,000 stay, which is the half tested after the apply.
    for (size_t row = 0; row < list.size(); row += 2) every_second.push_back({row, row});
    ui::user::Select(list, every_second);
    host_.ExpectBox(20508);
    click(kRemove, ids_.remove);
    Measure(kApply, [&] { page->sheet()->Apply(); });
    // A failed save would leave a fast but meaningless time, so it ends the run.
    if (page->modified() || std::ssize(list) != entries_ / 2) throw std::runtime_error("The apply has failed");

    // Reads the list.xml that the export of this round wrote, so a page with an import must have
    // an export too. That file holds the addresses from before the removal, hence at least
    // `entries_` rows afterwards.
    if (ids_.import) {
      ExpectFile(20013);
      click(kImport, ids_.import);
      if (std::ssize(list) < entries_) throw std::runtime_error("The import has failed");
    }
    // The import is thrown away unsaved; the next round fills the table anew anyway.
    page->sheet()->Discard();
    CloseConsole();
  }

  void ExpectFile(int outcome) {
    host_.ExpectFile(ui::FileChoice{folder() + "/list.xml"});
    host_.ExpectBox(outcome);
  }
  void Measure(Step step, const std::function<void()>& run) {
    // Keeps the shortest time, which is the least disturbed by other work on the machine.
    best_[step] = std::min(best_[step], testing_support::Milliseconds(run));
  }

  const AddressPage& ids_;
  const int entries_;
  const com::Ptr<_Connection> database_ = ado::OpenFile(folder() + "/" + ids_.database);
  Times best_;
};

}  // namespace
}  // namespace console

int main() {
  using namespace console;
  // Each size gets a Bench of its own, and with it an installation and a set of best times of its
  // own.
  for (const AddressPage& page : kPages) {
    const Times few = Bench(page, kFew).Run();
    const Times many = Bench(page, kMany).Run();
    std::printf("%-18s %9d %9d   growth (at most 15)\n", page.table, kFew, kMany);
    for (int step = 0; step < kSteps; ++step)
      if (few[step] < kNotMeasured)
        std::printf("%-18s %9.3f %9.3f %8.1f\n", kNames[step], few[step], many[step], many[step] / few[step]);
  }
}

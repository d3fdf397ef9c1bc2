// How the steps of a list's subscribers page grow with their number, in a file and on a server. Each figure is the best
// of several rounds.
#include <cstdio>
#include <random>

#include "console/lists/list_driving.h"
#include "console/lists/mailing_list.h"
#include "console/testing/database_typing.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"

namespace console {
namespace {

using namespace list_driving;

constexpr int kRounds = 7;
// A step in n log n grows by 12.5 here, one that goes over all subscribers for each of them by
// 100.
constexpr size_t kFew = 10'000, kMany = 100'000;

enum Step { kOpen, kAddOne, kRemove, kApply, kSteps };
constexpr const char* kNames[kSteps] = {"open", "add one", "remove half", "apply"};
using Times = std::array<double, kSteps>;

class Bench : testing_support::TestInstallation, ConsoleDriver {
 public:
  // The wizard creates the list news, on the server if there is one. The settings it has stored
  // then lead to the database, so the connection can be made only after it has finished.
  Bench(size_t entries, bool on_server) : entries_(entries) {
    if (on_server) server_.emplace();
    RunWizard(*this, kDiscussionList, [&](ui::Sheet& wizard) {
      ui::user::Type(wizard.page().Edit(1006), u"news");
      wizard.Next();
      if (server_) ui::user::Click(wizard.page().Button(1029)), server_->TypeInto(wizard.page());
      wizard.Finish();
    });
    database_ = LoadSubscriberTable(text::FromUtf8(Stored(u"ls_settings", {u"listid"}).at(0))).database.Connect();
    best_.fill(1e9);
  }

  Times Run() {
    for (int round = 0; round < kRounds; ++round) RunRound();
    return best_;
  }

 private:
  // Replaces all subscribers by the same ones in each round, as the seed is fixed. One INSERT
  // takes all the rows, with a comma before each but the first.
  void Fill() {
    std::mt19937 random(1);
    std::string script = "DELETE FROM news_subscribers; INSERT INTO news_subscribers VALUES ";
    for (size_t i = 0; i < entries_; ++i) {
      std::string name(4 + random() % 8, 0);
      for (char& letter : name) letter = char('a' + random() % 26);
      script +=
          text::Format("%s('%s%lu@example.com', '%s', 'Smith', 'A customer', 0)", i ? "," : "", name, DWORD(i), name);
    }
    database_->ExecuteNative(script);
    // Clears away what the deleted rows have left, so that later rounds aren't slower than the
    // first. It is a call of its own because VACUUM can't run within a transaction.
    database_->ExecuteNative(server_ ? "VACUUM ANALYZE news_subscribers" : "VACUUM");
  }

  void RunRound() {
    Fill();
    ui::Page* page = nullptr;
    Measure(kOpen, [&] { page = &OpenPage(kNode + std::string("/news"), 23603); });
    Measure(kAddOne, [&] { AddSubscriber(*this, *page, u"one-more@example.com"); });
    ui::ListControl& list = page->Rows(1056);
    std::vector<ui::ListControl::Range> every_second;
    // Starts at row 1, unlike a removal of the even rows: of 10'001 rows the odd ones, 1 to 9'999,
    // are 5'000, and 5'001 stay.
    for (size_t row = 1; row < list.size(); row += 2) every_second.push_back({row, row});
    host_.ExpectBox(20508);
    Measure(kRemove, [&] { ui::user::Select(list, every_second) && ui::user::Click(page->Button(1121)); });
    Measure(kApply, [&] { page->sheet()->Apply(); });
    page->sheet()->Discard();
    CloseConsole();
    // Counts in the database, not on the page, and expects half of the entries and one more, as
    // the rows above work out.
    if (size_t(database_->Execute(u"SELECT email FROM news_subscribers")->RecordCount()) != entries_ / 2 + 1)
      throw std::runtime_error("The save has failed");
  }

  void Measure(Step step, const std::function<void()>& run) {
    best_[step] = std::min(best_[step], testing_support::Milliseconds(run));
  }

  const size_t entries_;
  // Stands before the connection, so that the connection is released first and the server after
  // it. Empty when the list is in a file.
  std::optional<TypedServer> server_;
  com::Ptr<_Connection> database_;
  Times best_;
};

}  // namespace
}  // namespace console

int main() {
  using namespace console;
  for (const bool on_server : {false, true}) {
    const Times few = Bench(kFew, on_server).Run();
    const Times many = Bench(kMany, on_server).Run();
    // Prints its own table, since PrintGrowth takes the last two steps for a save and SQLite's own
    // work, and here they are the removal and the apply.
    std::printf("%-14s %9zu %9zu   growth (at most 15)\n", on_server ? "server, ms" : "file, ms", kFew, kMany);
    for (int step = 0; step < kSteps; ++step)
      std::printf("%-14s %9.3f %9.3f %8.1f\n", kNames[step], few[step], many[step], many[step] / few[step]);
  }
}

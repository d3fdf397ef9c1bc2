// How the steps of a keyword list grow with its length, and what its save costs beside SQLite's own work. Each figure
// is the best of several rounds.
#include <random>

#include "console/bench/growth.h"
#include "console/common/dialogs_testing.h"
#include "console/common/keyword_list.h"
#include "platform/com/safearray.h"
#include "platform/system/file.h"
#include "platform/system/sqlite.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr int kRounds = 9;
// With ten times the entries, a step in proportion to their number grows by 10, and one in n log n
// by about 12.6. One that goes over the whole list for each entry grows by 100, so a limit of 15
// tells them apart.
constexpr size_t kFew = 6'000, kMany = 60'000;

// The save and SQLite's own work have to stay last and in this order, since PrintGrowth divides
// the last but one by the last. kNames follows the same order.
enum Step { kLoad, kAddOne, kImport, kSort, kRemove, kSave, kDirectSave, kSteps };
constexpr const char* kNames[kSteps] = {"load", "add one", "import", "sort", "remove half", "save", "SQLite alone"};
using Times = std::array<double, kSteps>;

class Bench : public Desk {
 public:
  explicit Bench(size_t entries) {
    std::mt19937 random(1);
    std::string lines;
    for (size_t i = 0; i < entries; ++i) {
      std::string word(4 + random() % 8, 0);
      for (char& letter : word) letter = char('a' + random() % 26);
      // The index at the end keeps the words distinct even where the random letters are equal:
      // abcd with 12 gives abcd12, with 13 abcd13.
      word += std::to_string(i);
      lines += word + "\n";
      stored_.Append({{.word = text::FromUtf8(word)}});
    }
    sys::ReplaceFile(file_, lines);
    config_->Open(u"Data Source=" + text::FromUtf8(database_));
    sqlite3_open(database_.c_str(), &direct_);
    best_.fill(1e9);
  }
  ~Bench() { sqlite3_close(direct_); }

  Times Run() {
    for (int round = 0; round < kRounds; ++round) RunRound();
    return best_;
  }

 private:
  // Each step works on the list as the step before has left it, so their order is part of what is
  // measured. What the host has to expect is set ahead of the step that needs it, outside the
  // timing.
  void RunRound() {
    ui::Dialog window(kWindowWithList);
    CSortListCtrl list(window, kItsList, [] {});
    window.Open();
    Store(stored_);
    Measure(kLoad, [&] { list.LoadEncoded(keywords::ReadList(*OpenRow(), keywords::kBody)); });
    host.ExpectEntry(4032, 1015, u"one more");
    Measure(kAddOne, [&] { list.AddWord(); });
    host.ExpectFile({{file_, true}});
    host.ExpectBox(146);
    Measure(kImport, [&] { list.ImportFromFile(); });
    Measure(kSort, [&] { ui::user::ClickHeader(list, 0); });

    std::vector<ui::ListControl::Range> every_second;
    // Each row is a range of its own, so that the selection is as scattered as it can be: five
    // rows give 0, 2 and 4.
    for (size_t row = 0; row < list.size(); row += 2) every_second.push_back({row, row});
    host.ExpectBox(20508);
    Measure(kRemove, [&] { ui::user::Select(list, every_second) && list.DeleteSelected(); });
    Measure(kSave, [&] { Store(list.SaveEncoded()); });
    MeasureDirectSave();
  }

  // The bytes that were just saved, over those that they replaced.
  void MeasureDirectSave() {
    // Both strings are read before Store puts the old list back below, for afterwards the row no
    // longer holds what the save wrote.
    const com::Ptr<_Recordset> row = OpenRow();
    const std::string words = com::BytesOf(row->Field(keywords::kBody.words).Value());
    const std::string operands = com::BytesOf(row->Field(keywords::kBody.operands).Value());
    Store(stored_);
    // Prepared outside the timing. The figure covers binding the two blobs, the write and the
    // commit.
    const sqlite::Statement update(direct_, "UPDATE antispam SET body = ?, bodyoperand = ?");
    Measure(kDirectSave, [&] {
      sqlite::Transaction transaction(direct_);
      sqlite::Rows(update, sqlite::Blob{words.data(), words.size()}, sqlite::Blob{operands.data(), operands.size()})
          .Next();
      transaction.Commit();
    });
  }

  com::Ptr<_Recordset> OpenRow() {
    const com::Ptr<_Recordset> row = ado::NewRecordset();
    row->Open(keywords::kTable, config_, ado::Lock::kOptimistic);
    return row;
  }

  void Store(const keywords::StoredList& list) {
    ado::Transaction transaction(config_);
    const com::Ptr<_Recordset> row = OpenRow();
    keywords::WriteList(*row, keywords::kBody, list);
    row->Update();
    transaction.Commit();
  }

  // Keeps the shortest time of all rounds. The 1e9 that the constructor fills in gives way to the
  // first real time.
  void Measure(Step step, const std::function<void()>& run) {
    best_[step] = std::min(best_[step], testing_support::Milliseconds(run));
  }

  const std::string database_ = installation.folder() + "/config.mdb";
  const std::string file_ = installation.folder() + "/keywords.txt";
  const com::Ptr<_Connection> config_ = ado::NewConnection();
  sqlite3* direct_ = nullptr;
  keywords::StoredList stored_;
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

// How the steps of the blacklist's and the whitelist's pages grow with their lists, each the best of several rounds;
// and what becomes of mail that arrives while a large list is applied.
#include <cstdio>
#include <random>
#include <thread>

#include "console/testing/console_driver.h"
#include "platform/system/file.h"
#include "platform/testing/measure.h"
#include "tests/served_suite.h"

namespace console {
namespace {

using namespace ui::user;

constexpr int kRounds = 7;
constexpr size_t kFew = 10'000, kMany = 100'000;

enum Control { kList = 1001, kImport = 1103, kAdd = 1120, kRemove = 1121, kSearch = 1381, kExport = 4049 };
enum Step { kImportText, kExportXml, kImportXml, kApply, kOpen, kKeystroke, kAddOne, kRemoveShown, kSteps };
constexpr const char* kNames[kSteps] = {"import text", "export",    "import XML", "apply",
                                        "open",        "keystroke", "add one",    "remove shown"};
using Times = std::array<double, kSteps>;

// `blocks` tells what a hit means for the mail: true where a listed sender's mail must be tagged,
// false where it must not.
struct List {
  const char *name, *node;
  int page;
  bool blocks;
};
constexpr List kLists[] = {{"blacklist", "Anti-spam/Filters/Blacklist", 222, true},
                           {"whitelist", "Anti-spam/Whitelists", 22300, false}};

class Bench : suite_testing::ServedSuite, ConsoleDriver {
 public:
  // Every tenth entry is a pattern.
  Bench(const List& list, size_t entries) : list_(list), entries_(entries) {
    // A fixed seed, so each run builds the same addresses and the times can be compared.
    std::mt19937 random(1);
    for (size_t i = 0; i < entries; ++i) {
      std::string name(4 + random() % 8, 0);
      for (char& letter : name) letter = char('a' + random() % 26);
      // Entry 20 becomes "*@", a name, "20.example"; entry 21 has the name on both sides of the @.
      // The index keeps the domains distinct even when two names are equal.
      lines_ += (i % 10 ? name : "*") + "@" + name + std::to_string(i) + ".example\n";
    }
    sys::ReplaceFile(text_file_, lines_);
    best_.fill(1e9);
  }

  Times Run() {
    for (int round = 0; round < kRounds; ++round) RunRound();
    return best_;
  }

  // Two senders are on the old list and on the new one, and a third is on neither. False when one is judged otherwise.
  bool JudgesMailDuringApplies() {
    sys::ReplaceFile(text_file_, lines_ + "exact@listed.test\n*@pattern.test\n");
    // On the whitelist a hit shows only if the mail would be tagged otherwise, so the blacklist
    // gets a pattern that covers all three senders.
    if (!list_.blocks) Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('*.test', 5)");
    ui::Page& page = OpenPage(list_.node, list_.page);
    UseFile(page, kImport, text_file_, 20012);
    Apply(page);
    Start();

    // Written by the sender's thread without a lock, so they may be read only after it has been
    // joined. They are declared before the thread and thus outlive it.
    size_t mails = 0, misjudged = 0;
    double slowest = 0;
    std::jthread sender([&](std::stop_token stop) {
      constexpr const char* kSenders[] = {"exact@listed.test", "any@pattern.test", "other@unlisted.test"};
      for (; !stop.stop_requested(); ++mails) {
        std::string mail;
        slowest = std::max(slowest, testing_support::Milliseconds([&] { mail = Deliver({kSenders[mails % 3]}); }));
        // The comparison gives the expected tag. On the blacklist senders 0 and 1 must be tagged
        // and 2 not; on the whitelist it is the other way round. An empty mail counts as lost.
        misjudged += mail.empty() || suite_testing::IsTagged(mail) != ((mails % 3 < 2) == list_.blocks);
      }
    });
    for (int round = 0; round < kRounds; ++round) {
      // Each round needs a new address, because Apply throws when the page has no change to save.
      Add(page, text::Format(u"more%d@example.org", round));
      Apply(page);
      std::this_thread::sleep_for(std::chrono::milliseconds(200));  // for mail that meets the new list
    }
    // Assigning an empty thread asks the old one to stop and joins it. This has to come before
    // Stop(), or the last mails would meet a stopped suite, and before the counts are printed.
    sender = {};
    page.sheet()->Discard();
    Stop();
    std::printf("%zu mails during %d applies: %zu lost or misjudged, the slowest took %.0f ms\n\n", mails, kRounds,
                misjudged, slowest);
    return misjudged == 0;
  }

 private:
  // The export must precede the import of XML, which reads its file. The first apply is not timed;
  // it only stores the list that the second half opens and changes.
  void RunRound() {
    ui::Page* page = &OpenPage(list_.node, list_.page);
    Measure(kImportText, [&] { UseFile(*page, kImport, text_file_, 20012); });
    Measure(kExportXml, [&] { UseFile(*page, kExport, xml_file_, 20015); });
    Measure(kImportXml, [&] { UseFile(*page, kImport, xml_file_, 20012); });
    Apply(*page);
    CloseSheet(*page);

    Measure(kOpen, [&] { page = &OpenPage(list_.node, list_.page); });
    ui::ListControl& rows = page->Rows(kList);
    // From the second round on this also shows that the import replaces the list: the address
    // added and saved in the round before would otherwise make 10,001.
    if (rows.size() != entries_) throw std::runtime_error("Entries were lost");
    Measure(kAddOne, [&] { Add(*page, u"one-more@example.org"); });
    Measure(kApply, [&] { Apply(*page); });
    Measure(kKeystroke, [&] { Type(page->Edit(kSearch), u"q"); });
    host_.ExpectBox(20508);
    // The size is read after the search has been typed, so the range covers only the rows still
    // shown.
    const ui::ListControl::Range all[] = {{0, rows.size()}};
    Measure(kRemoveShown, [&] { ui::user::Select(rows, all) && Click(page->Button(kRemove)); });
    CloseSheet(*page);
  }

  void UseFile(ui::Page& page, int button, const std::string& file, int message) {
    host_.ExpectFile({{file, true}});
    host_.ExpectBox(message);
    Click(page.Button(button));
  }

  // Capturing by reference is enough, as the dialog runs within the click below, while `entry`
  // still exists.
  void Add(ui::Page& page, const std::u16string& entry) {
    host_.ExpectDialog(129, [&](ui::Dialog& dialog) {
      Type(dialog.Edit(1182), entry);
      Click(dialog.Button(ui::kOk));
    });
    Click(page.Button(kAdd));
  }

  static void Apply(ui::Page& page) {
    // A page without changes is an error too: it means that the import or the addition before it
    // had no effect.
    if (!page.modified() || !page.sheet()->Apply()) throw std::runtime_error("The save has failed");
  }

  // Drops what is unsaved, such as the removal at the end of a round. The node is selected again
  // here, outside the measured steps, so that this does not count as part of opening the page.
  void CloseSheet(ui::Page& page) {
    page.sheet()->Discard();
    CloseConsole();
    Select(list_.node);
  }

  void Measure(Step step, const std::function<void()>& run) {
    best_[step] = std::min(best_[step], testing_support::Milliseconds(run));
  }

  const List list_;
  const size_t entries_;
  const std::string text_file_ = folder() + "/list.txt", xml_file_ = folder() + "/list.xml";
  std::string lines_;
  Times best_;
};

}  // namespace
}  // namespace console

int main() {
  using namespace console;
  bool is_sound = true;
  for (const List& list : kLists) {
    const Times few = Bench(list, kFew).Run();
    const Times many = Bench(list, kMany).Run();
    std::printf("%-10s ms %9zu %9zu   growth (at most 15)\n", list.name, kFew, kMany);
    for (int step = 0; step < kSteps; ++step)
      std::printf("%-13s %9.3f %9.3f %8.1f\n", kNames[step], few[step], many[step], many[step] / few[step]);
    // `&=` evaluates its right side even after a failure, so both lists are judged. Only this
    // result decides the exit code; the growth is just printed.
    is_sound &= Bench(list, kMany).JudgesMailDuringApplies();
  }
  return is_sound ? 0 : 1;
}

// Two consoles and SQL change the same ten lists at once, also by removing and entering the same entries. Every few
// seconds each entry has to be there, or not, as whoever stored it last has wanted.
//
//   rival_writers_bench [MINUTES]        30 by default
#include <fcntl.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <map>
#include <random>
#include <set>

#include "console/testing/console_driver.h"
#include "modules/keywordcheck/stored_list.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/testing/installation.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using Clock = std::chrono::steady_clock;

// Says where a list is found from both sides. The node, the page and the numbers of its controls
// and dialog lead to it in the console, the database, table and column in SQL. An empty column
// means that the whole list is packed into one row. In "type, 5" stand a further column and the
// value that each new row gets there.
struct RivalList {
  const char* node;
  int page, list, add, dialog, field;
  const char *table, *column, *further = "", *database = "config.mdb";
  bool is_word = false;
};
// The index in this array identifies a list in the journals and also gives its letter in NameOf.
constexpr RivalList kLists[] = {
    {"General/General settings", 10036, 1056, 1120, 10021, 216, "domain_list", "entry"},
    {"General/General settings", 10040, 1059, 1120, 10022, 216, "usertable", "mail", "", "userlist.mdb"},
    {"Anti-spam/Filters/Blacklist", 222, 1001, 1120, 129, 1182, "antispam2_blacklist", "entry", "type, 5"},
    {"Anti-spam/Whitelists", 22300, 1001, 1120, 129, 1182, "antispam2_whitelist", "entry", "type, 5"},
    {"Anti-spam/Whitelists", 22302, 1001, 1120, 4032, 1015, "keywordallowbody", "word", "", "config.mdb", true},
    {"Anti-spam/Filters/Keyword checking", 4028, 4047, 1120, 4032, 1015, "antispam", "", "", "config.mdb", true},
    {"Anti-spam/Filters/Anti-phishing", 1141, 1307, 1090, 1144, 1322, "phishing_keywords", "entry", "", "config.mdb",
     true},
    {"Anti-spam/Filters/SPF", 19288, 1004, 1007, 10023, 216, "spfrecwlist", "entry"},
    {"Anti-spam/Spam digests", 1190, 1453, 1090, 10022, 216, "digest_recipients", "email"},
    {"Anti-spam/Quarantine/Quarantine settings", 1249, 1497, 1120, 10022, 216, "QuarantineUserList", "email"}};
constexpr int kNames = 12;  // for each list, so that they all meet
constexpr char kSwitches[] =
    "UPDATE keywordallow SET chkbody = 1, chksubject = 1; UPDATE edt SET phishcheck = 1, phishing_keywords = 1;"
    "UPDATE antispam SET chksubject = 1; UPDATE spfmain SET recipwhitelist = 1; UPDATE digest SET recips_enabled = 1;"
    "UPDATE antispam2 SET checkblacklist = 1, checkwhitelist = 1";

std::string NameOf(const RivalList& list, int number) {
  // Each list has its own, for whoever is blocked leaves the whitelist.
  const std::string plain =
      std::string(list.is_word ? "word" : "user") + char('a' + (&list - kLists)) + char('a' + number);
  const bool is_domain = std::string_view(list.table) == "domain_list";
  return list.is_word ? plain : is_domain ? plain + ".example" : plain + "@rival.example";
}

// As another program sees the lists.
class Stored {
 public:
  explicit Stored(const RivalList& list)
      : list_(list),
        database_(ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), list.database),
                                {.command_timeout = std::chrono::minutes(1)})) {}

  bool Has(const std::string& name) const {
    if (is_packed()) return ReadKeywords(*OpenKeywords()).PlainKeywords().contains(text::FromUtf8(name));
    return !ado::NewCommand(database_, text::Format(u"SELECT * FROM %S WHERE %S = ?", list_.table, list_.column))
                ->Execute({com::Variant(text::FromUtf8(name))})
                ->Eof();
  }

  void Set(const std::string& name, bool is_wanted) const {
    if (is_packed()) return SetKeyword(text::FromUtf8(name), is_wanted);
    std::string script = text::Format("DELETE FROM %s WHERE %s = '%s';", list_.table, list_.column, name);
    const auto [columns, values] = Further();
    if (is_wanted)
      script +=
          text::Format("INSERT INTO %s (%s%s) VALUES ('%s'%s);", list_.table, list_.column, columns, name, values);
    // IMMEDIATE takes the write lock at the start, so nobody else writes between the delete and
    // the insert.
    database_->ExecuteNative("BEGIN IMMEDIATE;" + script + "COMMIT");
  }

  // As a script does that brings the whole list from elsewhere.
  void WriteAnew() const {
    if (is_packed()) return;
    const std::string columns = list_.column + Further().first;
    database_->ExecuteNative(
        text::Format("BEGIN IMMEDIATE; CREATE TEMP TABLE own AS SELECT %s FROM %s; DELETE FROM %s;"
                     "INSERT INTO %s (%s) SELECT %s FROM own; DROP TABLE own; COMMIT",
                     columns, list_.table, list_.table, list_.table, columns, columns));
  }

 private:
  bool is_packed() const { return !*list_.column; }  // keyword checking has a list in one row
  // Splits at the comma and keeps one in front of each part, so that both can be put straight
  // behind the first column and its value: "type, 5" gives ", type" and ", 5". Without a further
  // column both are empty.
  std::pair<std::string, std::string> Further() const {
    const std::string further = list_.further;
    const size_t comma = further.find(',');
    if (further.empty()) return {};
    return {", " + further.substr(0, comma), further.substr(comma)};
  }

  com::Ptr<_Recordset> OpenKeywords() const {
    const com::Ptr<_Recordset> row = ado::NewRecordset();
    row->Open(keywords::kTable, database_, ado::Lock::kOptimistic);
    return row;
  }
  static keywords::StoredList ReadKeywords(_Recordset& row) { return keywords::ReadList(row, keywords::kSubject); }
  // The list is one value, so changing a word means writing all of it. Reading and writing share a
  // transaction, since writing back an outdated list would undo what the others have stored
  // meanwhile.
  void SetKeyword(const std::u16string& word, bool is_wanted) const {
    ado::Transaction transaction(database_);
    const com::Ptr<_Recordset> row = OpenKeywords();
    keywords::StoredList list;
    // Leaves out only the condition that consists of this single word. Conditions of several words
    // stay, even if the word is among them.
    for (const keywords::KeywordCondition& condition : ReadKeywords(*row).Conditions())
      if (condition.size() > 1 || condition[0].word != word) list.Append(condition);
    if (is_wanted) list.Append({{.word = word}});
    keywords::WriteList(*row, keywords::kSubject, list);
    row->Update();
    transaction.Commit();
  }

  const RivalList& list_;
  const com::Ptr<_Connection> database_;
};

// The rivals hold it together while they store, and the judge alone.
class Turn {
 public:
  // Waits until the lock is granted. Each turn opens the file for itself, because flock ties the
  // lock to the open file, and two turns on one descriptor would not keep each other out. A failed
  // open ends here too, as flock refuses its -1.
  explicit Turn(int kind) : file_(open((sys::InstallationFolder() + "/turns").c_str(), O_CREAT | O_RDWR, 0600)) {
    if (flock(file_, kind)) throw std::runtime_error("No lock");
  }
  // Closing gives the lock back, for no other descriptor refers to this open file.
  ~Turn() { close(file_); }
  Turn(const Turn&) = delete;

 private:
  const int file_;
};

// What one of the three has done, in its own file.
class Journal {
 public:
  explicit Journal(const std::string& path) : file_(path) {}

  // The turn covers both the store and its lines, so the judge can't see a change that isn't in
  // the journal yet. The start is taken after the lock, which keeps the wait for it out of the
  // span. If the store throws, nothing is written.
  void Store(int list, const std::map<std::string, bool>& wanted, const std::function<void()>& store) {
    const Turn turn(LOCK_SH);
    const Clock::time_point start = Clock::now();
    store();
    // The flush by endl matters: the line has to be in the file before the turn ends.
    for (const auto& [name, is_wanted] : wanted)
      file_ << start.time_since_epoch().count() << ' ' << Clock::now().time_since_epoch().count() << ' ' << list << ' '
            << name << ' ' << is_wanted << std::endl;
  }

 private:
  std::ofstream file_;
};

class Rival : public ConsoleDriver {
 public:
  // The seed differs for each rival, or both consoles would draw the same changes.
  Rival(int seed, const std::string& journal) : random_(seed), journal_(journal) {}

  void WorkUntil(Clock::time_point end) {
    while (Clock::now() < end) {
      const int list = Draw(std::size(kLists));
      ui::Page& page = OpenPage(kLists[list].node, kLists[list].page);
      std::map<std::string, bool> wanted;
      // Runs one to four times, as Draw(4) gives 0 to 3.
      for (int round = Draw(4); round >= 0; --round) {
        Change(page, kLists[list], &wanted);
        ui::Loop::Pump();
        usleep(1000 * Draw(300));
      }
      // One page in ten is given up. Its changes never reach the database, so they aren't put in
      // the journal either.
      if (Draw(10) == 0) {
        page.sheet()->Discard();
        continue;
      }
      // Only the apply takes a turn. While the page is being edited, the others store freely, and
      // this is how outdated pages come about.
      journal_.Store(list, wanted, [&] {
        if (!page.sheet()->Apply()) throw std::runtime_error("An apply has failed");
      });
      for (int look = Draw(20); look > 0; --look) ui::Loop::Pump(), usleep(20'000);
      if (Draw(3) == 0) page.sheet()->Discard();
    }
  }

 private:
  int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }

  // Enters one, removes one, or makes another one of it. Each name once, for what is changed back is no change.
  void Change(ui::Page& page, const RivalList& list, std::map<std::string, bool>* wanted) {
    const std::string name = NameOf(list, Draw(kNames)), other = NameOf(list, Draw(kNames));
    ui::ListControl& rows = page.Rows(list.list);
    const std::vector<std::string> shown = Shown(rows);
    const auto row = std::ranges::find(shown, name);
    // Gives up this change if one of the two names has had its turn on this page, so each name has
    // one wanted state when the page is applied.
    if (wanted->contains(name) || wanted->contains(other)) return;
    (*wanted)[name] = row == shown.end();
    if (row == shown.end()) {
      host_.ExpectEntry(list.dialog, list.field, text::FromUtf8(name));
      ui::user::Click(page.Button(list.add));
      return;
    }
    rows.Select(row - shown.begin());
    // The other name may be in the list already, or be the same as the first. Then the row is
    // removed, for renaming it would enter a name twice.
    if (std::ranges::count(shown, other)) {
      host_.ExpectBox(127);
      ui::user::Key(rows, ui::KeyCode::kDelete);
    } else {
      (*wanted)[other] = true;
      host_.ExpectEntry(list.dialog, list.field, text::FromUtf8(other));
      ui::user::Key(rows, ui::KeyCode::kF2);
    }
  }

  std::mt19937 random_;
  Journal journal_;
};

void WriteSqlUntil(Clock::time_point end, const std::string& path) {
  std::mt19937 random(3);
  Journal journal(path);
  const auto draw = [&](int count) { return std::uniform_int_distribution(0, count - 1)(random); };
  while (Clock::now() < end) {
    const int number = draw(std::size(kLists));
    const Stored list(kLists[number]);
    const std::string name = NameOf(kLists[number], draw(kNames));
    const bool is_wanted = draw(2);
    // One time in five the whole list is written anew, with no entry for the journal.
    if (draw(5) == 0)
      journal.Store(number, {}, [&] { list.WriteAnew(); });
    else
      journal.Store(number, {{name, is_wanted}}, [&] { list.Set(name, is_wanted); });
    usleep(1000 * draw(400));
  }
}

class Judge {
 public:
  // The files stay open between the looks, so that each look reads on from where the last one
  // stopped. They have to exist by now.
  explicit Judge(const std::vector<std::string>& journals) {
    for (const std::string& path : journals) journals_.emplace_back(path);
  }

  // Of two that stored an entry at the same time either may count.
  void Look() {
    // Waits until no store is under way and holds off new ones, so that journals and databases
    // agree during the look.
    const Turn turn(LOCK_EX);
    ReadJournals();
    for (auto& [entry, deeds] : deeds_) {
      // A copy, since the erasing below moves the elements.
      const Deed last = std::ranges::max(deeds, {}, &Deed::end);
      // Whatever ended before the last one started is surely overwritten. Of 10-20, 30-50 and
      // 40-60 the last is 40-60: the first goes, the second overlaps and stays. If those two want
      // different things, the entry is passed over this time.
      std::erase_if(deeds, [&](const Deed& deed) { return deed.end <= last.start; });
      const auto is_other = [&](const Deed& deed) { return deed.is_wanted != last.is_wanted; };
      const RivalList& list = kLists[entry.first];
      if (std::ranges::any_of(deeds, is_other) || Stored(list).Has(entry.second) == last.is_wanted) continue;
      // An entry that stays wrong is found again at each look, but the end of its last store is
      // the same, so it is told and counted once.
      if (!wrong_.insert(last.end).second) continue;
      std::printf("%s: %s should %sbe there\n", list.table, entry.second.c_str(), last.is_wanted ? "" : "not ");
      std::fflush(stdout);
    }
    ++looks_;
  }

  int Tell() const {
    std::printf("%zu changes of %zu entries, looked at %zu times, %zu of them wrong\n", changes_, deeds_.size(), looks_,
                wrong_.size());
    return int(wrong_.size());
  }

 private:
  struct Deed {
    long long start = 0, end = 0;
    bool is_wanted = false;
  };

  void ReadJournals() {
    for (std::ifstream& file : journals_) {
      // Reading to the end has set the stream's failure state, and without clearing it no later
      // line would be read.
      file.clear();
      std::pair<int, std::string> entry;
      for (Deed deed; file >> deed.start >> deed.end >> entry.first >> entry.second >> deed.is_wanted; ++changes_)
        deeds_[entry].push_back(deed);
    }
  }

  std::vector<std::ifstream> journals_;
  std::map<std::pair<int, std::string>, std::vector<Deed>> deeds_;
  std::set<long long> wrong_;  // by their ends
  size_t changes_ = 0, looks_ = 0;
};

int Run(int minutes) {
  const testing_support::TestInstallation installation;
  const std::string folder = installation.folder();
  // Done before the fork and through a temporary, so that no connection to SQLite is carried into
  // the children.
  ado::OpenFile(folder + "/config.mdb")->ExecuteNative(kSwitches);
  const Clock::time_point end = Clock::now() + std::chrono::minutes(minutes);
  std::vector<std::string> journals;
  for (const int rival : {1, 2, 3}) {
    // Creates the empty file at once, since the judge may open it before the rival does.
    std::ofstream(journals.emplace_back(folder + "/rival" + std::to_string(rival)));
    // The parent goes on to the next rival. The child leaves by _exit on every path, so it neither
    // forks further nor destroys the installation, which belongs to the parent.
    if (fork() != 0) continue;
    try {
      if (rival == 3)
        WriteSqlUntil(end, journals.back());
      else
        Rival(rival, journals.back()).WorkUntil(end);
      _exit(0);
    } catch (const _com_error& error) {
      std::printf("rival %d: 0x%X\n", rival, unsigned(error.Error()));
    } catch (const std::exception& error) {
      std::printf("rival %d: %s\n", rival, error.what());
    }
    // _exit doesn't flush stdio, so the message would be lost without this.
    std::fflush(stdout);
    _exit(1);
  }
  Judge judge(journals);
  for (; Clock::now() < end; judge.Look()) sleep(3);
  int failures = 0;
  // Waits for all children until wait returns -1. One that returned an error or was killed by a
  // signal counts as one failure.
  for (int status = 0; wait(&status) > 0;) failures += status != 0;
  // The rivals may have stored after the last look, and now nobody changes anything any more.
  judge.Look();
  return judge.Tell() + failures;
}

}  // namespace
}  // namespace console

int main(int argc, char** argv) {
  // The count is reduced to 0 or 1, as an exit status keeps only eight bits and 256 failures would
  // look like none.
  return console::Run(argc > 1 ? std::atoi(argv[1]) : 30) ? 1 : 0;
}

// Two consoles and SQL change the same ten lists at once, also by removing and entering the same entries. At the end
// each entry has to be there, or not, as whoever stored it last has wanted.
//
//   rival_writers_bench [MINUTES]        30 by default
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <map>
#include <random>

#include "console/testing/console_driver.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/testing/installation.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using Clock = std::chrono::steady_clock;

struct RivalList {
  const char* node;
  int page, list, add, dialog, field;
  const char *table, *column, *further = "", *database = "config.mdb";
  bool is_word = false;
};
constexpr RivalList kLists[] = {
    {"General/General settings", 10036, 1056, 1120, 10021, 216, "domain_list", "entry"},
    {"General/General settings", 10040, 1059, 1120, 10022, 216, "usertable", "mail", "", "userlist.mdb"},
    {"Anti-spam/Filters/Blacklist", 222, 1001, 1120, 129, 1182, "antispam2_blacklist", "entry", "type, 5"},
    {"Anti-spam/Whitelists", 22300, 1001, 1120, 129, 1182, "antispam2_whitelist", "entry", "type, 5"},
    {"Anti-spam/Whitelists", 22302, 1001, 1120, 4032, 1015, "keywordallowbody", "word", "", "config.mdb", true},
    {"Anti-spam/Whitelists", 22303, 1001, 1120, 4032, 1015, "keywordallowsubject", "word", "", "config.mdb", true},
    {"Anti-spam/Filters/Anti-phishing", 1141, 1307, 1090, 1144, 1322, "phishing_keywords", "entry", "", "config.mdb",
     true},
    {"Anti-spam/Filters/SPF", 19288, 1004, 1007, 10023, 216, "spfrecwlist", "entry"},
    {"Anti-spam/Spam digests", 1190, 1453, 1090, 10022, 216, "digest_recipients", "email"},
    {"Anti-spam/Quarantine/Quarantine settings", 1249, 1497, 1120, 10022, 216, "QuarantineUserList", "email"}};
constexpr int kNames = 12;  // for each list, so that they all meet
constexpr char kSwitches[] =
    "UPDATE keywordallow SET chkbody = 1, chksubject = 1; UPDATE edt SET phishcheck = 1, phishing_keywords = 1;"
    "UPDATE spfmain SET recipwhitelist = 1; UPDATE digest SET recips_enabled = 1;"
    "UPDATE antispam2 SET checkblacklist = 1, checkwhitelist = 1";

std::string NameOf(const RivalList& list, int number) {
  // Each list has its own, for whoever is blocked leaves the whitelist.
  const std::string plain =
      std::string(list.is_word ? "word" : "user") + char('a' + (&list - kLists)) + char('a' + number);
  const bool is_domain = std::string_view(list.table) == "domain_list";
  return list.is_word ? plain : is_domain ? plain + ".example" : plain + "@rival.example";
}

// What one of the three has done, in its own file.
class Journal {
 public:
  explicit Journal(const std::string& path) : file_(path) {}
  void Note(Clock::time_point start, int list, const std::string& name, bool is_wanted) {
    file_ << start.time_since_epoch().count() << ' ' << Clock::now().time_since_epoch().count() << ' ' << list << ' '
          << name << ' ' << is_wanted << std::endl;
  }

 private:
  std::ofstream file_;
};

class Rival : public ConsoleDriver {
 public:
  Rival(int seed, const std::string& journal) : random_(seed), journal_(journal) {}

  void WorkUntil(Clock::time_point end) {
    while (Clock::now() < end) {
      const int list = Draw(std::size(kLists));
      ui::Page& page = OpenPage(kLists[list].node, kLists[list].page);
      std::map<std::string, bool> wanted;
      for (int round = Draw(4); round >= 0; --round) {
        Change(page, kLists[list], &wanted);
        ui::Loop::Pump();
        usleep(1000 * Draw(300));
      }
      Store(page, list, wanted);
      for (int look = Draw(20); look > 0; --look) ui::Loop::Pump(), usleep(20'000);
      if (Draw(3) == 0) page.sheet()->Discard();
    }
  }

 private:
  int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }

  void Change(ui::Page& page, const RivalList& list, std::map<std::string, bool>* wanted) {
    const std::string name = NameOf(list, Draw(kNames));
    ui::ListControl& rows = page.Rows(list.list);
    const std::vector<std::string> shown = Shown(rows);
    const auto row = std::ranges::find(shown, name);
    // What is changed back is no change.
    if (wanted->erase(name) == 0) (*wanted)[name] = row == shown.end();
    if (row != shown.end()) {
      rows.Select(row - shown.begin());
      host_.ExpectBox(127);
      ui::user::Key(rows, ui::KeyCode::kDelete);
    } else {
      host_.ExpectEntry(list.dialog, list.field, text::FromUtf8(name));
      ui::user::Click(page.Button(list.add));
    }
  }

  void Store(ui::Page& page, int list, const std::map<std::string, bool>& wanted) {
    const Clock::time_point start = Clock::now();
    if (!page.sheet()->Apply()) throw std::runtime_error("An apply has failed");
    for (const auto& [name, is_wanted] : wanted) journal_.Note(start, list, name, is_wanted);
  }

  std::mt19937 random_;
  Journal journal_;
};

void WriteSqlUntil(Clock::time_point end, const std::string& folder, const std::string& path) {
  std::mt19937 random(3);
  Journal journal(path);
  const auto draw = [&](int count) { return std::uniform_int_distribution(0, count - 1)(random); };
  while (Clock::now() < end) {
    const int number = draw(std::size(kLists));
    const RivalList& list = kLists[number];
    const std::string name = NameOf(list, draw(kNames)), further = list.further;
    const auto database = ado::OpenFile(folder + "/" + list.database, {.command_timeout = std::chrono::minutes(1)});
    const bool is_wanted = draw(2);
    const Clock::time_point start = Clock::now();
    std::string script =
        text::Format("BEGIN IMMEDIATE; DELETE FROM %s WHERE %s = '%s';", list.table, list.column, name);
    const size_t comma = further.find(',');
    if (is_wanted && further.empty())
      script += text::Format("INSERT INTO %s (%s) VALUES ('%s');", list.table, list.column, name);
    else if (is_wanted)
      script += text::Format("INSERT INTO %s (%s, %s) VALUES ('%s', %s);", list.table, list.column,
                             further.substr(0, comma), name, further.substr(comma + 1));
    database->ExecuteNative(script + "COMMIT");
    journal.Note(start, number, name, is_wanted);
    usleep(1000 * draw(400));
  }
}

struct Deed {
  long long start = 0, end = 0;
  bool is_wanted = false;
};

// The number of entries that are not as their last writer wanted. Of two that stored at the same time either may count.
int Judge(const std::string& folder, const std::vector<std::string>& journals) {
  std::map<std::pair<int, std::string>, std::vector<Deed>> deeds;
  size_t count = 0;
  for (const std::string& path : journals) {
    std::ifstream file(path);
    std::pair<int, std::string> entry;
    for (Deed deed; file >> deed.start >> deed.end >> entry.first >> entry.second >> deed.is_wanted; ++count)
      deeds[entry].push_back(deed);
  }
  int wrong = 0;
  for (auto& [entry, all] : deeds) {
    std::ranges::sort(all, {}, &Deed::end);
    const Deed& last = all.back();
    const auto may_be_last = [&](const Deed& deed) {
      return deed.end > last.start && deed.is_wanted != last.is_wanted;
    };
    if (std::ranges::any_of(all, may_be_last)) continue;
    const RivalList& list = kLists[entry.first];
    const auto database = ado::OpenFile(folder + "/" + list.database);
    const auto found =
        ado::NewCommand(database, text::Format(u"SELECT * FROM %S WHERE %S = ?", list.table, list.column))
            ->Execute({com::Variant(text::FromUtf8(entry.second))});
    if (found->Eof() != last.is_wanted) continue;
    ++wrong;
    std::printf("%s: %s should %sbe there\n", list.table, entry.second.c_str(), last.is_wanted ? "" : "not ");
  }
  std::printf("%zu changes of %zu entries, %d of them wrong at the end\n", count, deeds.size(), wrong);
  return wrong;
}

int Run(int minutes) {
  const testing_support::TestInstallation installation;
  const std::string folder = installation.folder();
  ado::OpenFile(folder + "/config.mdb")->ExecuteNative(kSwitches);
  const Clock::time_point end = Clock::now() + std::chrono::minutes(minutes);
  std::vector<std::string> journals;
  for (const int rival : {1, 2, 3}) {
    journals.push_back(folder + "/rival" + std::to_string(rival));
    if (fork() != 0) continue;
    try {
      if (rival == 3)
        WriteSqlUntil(end, folder, journals.back());
      else
        Rival(rival, journals.back()).WorkUntil(end);
      _exit(0);
    } catch (const _com_error& error) {
      std::printf("rival %d: 0x%X\n", rival, unsigned(error.Error()));
    } catch (const std::exception& error) {
      std::printf("rival %d: %s\n", rival, error.what());
    }
    std::fflush(stdout);
    _exit(1);
  }
  int failures = 0;
  for (int status = 0; wait(&status) > 0;) failures += status != 0;
  return Judge(folder, journals) + failures;
}

}  // namespace
}  // namespace console

int main(int argc, char** argv) {
  return console::Run(argc > 1 ? std::atoi(argv[1]) : 30) ? 1 : 0;
}

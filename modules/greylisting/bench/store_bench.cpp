// How long a message waits for the greylisting store, as the store grows: a first contact is sought and registered, a
// known sender is sought and updated. Each is measured quietly and during a maintenance pass that deletes half of the
// pending triplets, and both again while all processors are busy. Beside the first contact, the same statements run on
// SQLite alone.
#include <sqlite3.h>

#include <cstdio>
#include <filesystem>
#include <thread>

#include "jetstore/testing.h"
#include "modules/greylisting/grey_listing.h"
#include "modules/greylisting/log_time.h"
#include "modules/greylisting/maintenance.h"
#include "platform/system/clock.h"
#include "platform/system/sqlite.h"
#include "platform/system/threads.h"
#include "platform/testing/measure.h"
#include "platform/text/format.h"

namespace {

using namespace greylisting;
using testing_support::Milliseconds;

constexpr int kSizes[] = {10000, 100000, 1000000};
constexpr int kRounds = 5000;
constexpr DWORD kLongestPass = 20'000;      // milliseconds
// Limit of age for the pass: rows that Fill gives the old time lie far beyond it, those with the
// present time within it.
constexpr ULONGLONG kYear = 365 * 24 * 60;  // in minutes
constexpr SessionTexts kTexts = {u"No session [0x%X]", u"No session [0x%X]", u"No file [0x%X]"};

struct Triplet {
  explicit Triplet(unsigned number) {
    // The factor is odd, so modulo 2^32 different numbers keep different results: 1 becomes
    // 0x9E3779B1 and 2 becomes 0x3C6EF362.
    const unsigned spread = number * 2654435761u;  // neighbours in time are none in the index
    ip = text::Format("%u.%u.%u.%u", spread >> 24, spread >> 16 & 255, spread >> 8 & 255, spread & 255);
    sender = text::Format("sender%u@example.org", number);
    recipient = text::Format("user%u@example.com", number % 100);
  }
  std::string ip, sender, recipient;
};

// Keeps times in microseconds, though they are added in milliseconds. At sorts them in place, so
// the order in which they came is lost and a const object cannot be asked.
class Times {
 public:
  void Add(double milliseconds) { values_.push_back(milliseconds * 1000); }
  double At(double share) {
    std::sort(values_.begin(), values_.end());
    // Of 5,000 values, 0.5 takes the one at index 2,499, 0.99 that at 4,949 and 1 the largest. At
    // least one value is needed, as size() - 1 wraps around on none.
    return values_[size_t(share * double(values_.size() - 1))];
  }
  void Print(const std::string& what) {
    std::printf("  %-36s %7.0f %7.0f %9.0f\n", what.c_str(), At(0.5), At(0.99), At(1));
  }

 private:
  std::vector<double> values_;
};

// The module's store, with its log off.
class Greylist {
 public:
  explicit Greylist(const std::string& path) : session_(connection_, path, kTexts) {
    if (!session_.Attach()) throw std::runtime_error(path + " is missing");
    triplets_.emplace(log_, session_, 60);
  }

  double FirstContact(const Triplet& triplet) {
    // Outside the measured span, so converting the texts does not count.
    Name(triplet);
    return Milliseconds([&] {
      // A number can be used just once in a store: a triplet that is already registered is an
      // error here.
      if (triplets_->SearchTriplet() != TripletState::kUnknown || triplets_->RegisterTriplet() != S_OK)
        throw std::runtime_error("A first contact was not registered");
    });
  }
  double KnownSender(const Triplet& triplet) {
    Name(triplet);
    return Milliseconds([&] {
      // Needs a number below the size given to Fill, as those are the known triplets.
      if (triplets_->SearchTriplet() != TripletState::kAuthorized) throw std::runtime_error("A sender was forgotten");
      triplets_->UpdateTriplet();
    });
  }

 private:
  void Name(const Triplet& triplet) {
    triplets_->SetIP(text::FromUtf8(triplet.ip));
    triplets_->SetSender(text::FromUtf8(triplet.sender));
    triplets_->SetRecipient(text::FromUtf8(triplet.recipient));
  }

  // The order of the members matters: the session uses the connection, the triplets use the log
  // and the session, and destruction runs the other way round.
  const framework::CModuleLogger log_{"", "greylisting", false};
  const JetConnection connection_{""};
  JetSession session_;
  std::optional<CGreyListing> triplets_;
};

// The statements behind a first contact, without the store.
class PlainSqlite {
 public:
  explicit PlainSqlite(const std::string& path) : database_(Open(path)) {}

  double FirstContact(const Triplet& triplet) {
    return Milliseconds([&] {
      const std::string time = text::ToUtf8(FormatLogTime(sys::Now()));
      for (const sqlite::Statement* seek : {&seek_known_, &seek_pending_}) {
        if (sqlite::Rows(*seek, triplet.ip, triplet.sender, triplet.recipient).Next())
          throw std::runtime_error("A first contact was known");
      }
      // IMMEDIATE takes the write lock at the start, not at the insertion.
      sqlite::Rows(begin_).Next();
      sqlite::Rows(insert_, time, triplet.ip, triplet.sender, triplet.recipient).Next();
      sqlite::Rows(commit_).Next();
    });
  }

 private:
  using Database = std::unique_ptr<sqlite3, decltype(&sqlite3_close)>;
  static Database Open(const std::string& path) {
    sqlite3* database = nullptr;
    sqlite3_open(path.c_str(), &database);
    sqlite::Execute(database, "PRAGMA synchronous=NORMAL");
    return Database(database, sqlite3_close);
  }
  sqlite::Statement Prepare(const char* sql) const { return sqlite::Statement(database_.get(), sql); }

  // Comes before the statements, which are prepared on it. They are then destroyed first, as
  // sqlite3_close refuses a connection that still has statements.
  const Database database_;
  const sqlite::Statement seek_known_ =
      Prepare("SELECT rowid FROM Perm_Triplets WHERE IP = ? AND Sender = ? AND Recipient = ?");
  const sqlite::Statement seek_pending_ =
      Prepare("SELECT rowid FROM Temp_Triplets WHERE IP = ? AND Sender = ? AND Recipient = ?");
  const sqlite::Statement begin_ = Prepare("BEGIN IMMEDIATE");
  const sqlite::Statement insert_ =
      Prepare("INSERT INTO Temp_Triplets (LogTime, IP, Sender, Recipient) VALUES (?, ?, ?, ?)");
  const sqlite::Statement commit_ = Prepare("COMMIT");
};

// As many known triplets as pending ones, of which every second is old.
void Fill(const std::string& path, int size) {
  {
    // The store makes its tables itself; the block ends its session before SQLite opens the file
    // directly.
    const JetConnection connection("");
    JetSession session(connection, path, kTexts);
    session.Create();
    for (const TripletTable& table : {kTempTriplets, kPermTriplets}) session.CompleteTable(table);
  }
  sqlite3* database = nullptr;
  sqlite3_open(path.c_str(), &database);
  // A negative size counts KiB, so this is about 500 MB of cache. One transaction holds all
  // insertions, which spares a commit for each row.
  sqlite::Execute(database, "PRAGMA cache_size=-500000; BEGIN");
  const std::string now = text::ToUtf8(FormatLogTime(sys::Now())), old = "07 03 2011 14:05:09 007";
  for (const bool known : {true, false}) {
    const sqlite::Statement insert(database, std::string("INSERT INTO ") + (known ? "Perm_Triplets" : "Temp_Triplets") +
                                                 " (LogTime, IP, Sender, Recipient) VALUES (?, ?, ?, ?)");
    for (int i = 0; i < size; ++i) {
      // For a size of 10,000 the known triplets are 0 to 9,999 and the pending ones 10,000 to
      // 19,999, so none is in both tables.
      const Triplet triplet(unsigned(known ? i : i + size));
      // Rows with an odd i are old, so a full pass deletes 5,000 of 10,000 pending ones.
      sqlite::Rows(insert, i % 2 ? old : now, triplet.ip, triplet.sender, triplet.recipient).Next();
    }
  }
  sqlite::Execute(database, "COMMIT");
  sqlite3_close(database);
}

// A pass over the pending triplets, for some seconds.
void Maintain(const std::string& path) {
  const JetConnection connection("");
  JetSession session(connection, path, kTexts);
  session.Attach();
  const com::Ptr<IJetRow> rows = session.OpenTable(kTempTriplets, kTempTriplets.not_opened);
  sys::Event stop(true);
  sys::TimerQueue timers;
  // Stops a pass that takes longer than 20 seconds, so the counts may cover only a part of the
  // table. The queue is declared after the event that its callback sets, and so is destroyed
  // first.
  timers.Add([&] { stop.Set(); }, kLongestPass, 0);
  PassCounts counts;
  const double time = Milliseconds([&] { counts = DeleteOldRows(*rows, kYear, stop, [] {}); });
  std::printf("  a pass over %u rows that deletes %u: %.0f ms, %.1f us a row\n", counts.visited, counts.deleted, time,
              time * 1000 / counts.visited);
}

// Runs one spinning thread for each processor as long as it lives. With false it starts none.
class BusyProcessors {
 public:
  explicit BusyProcessors(bool busy) {
    const auto work = [this] {
      while (!stop_) {
      }
    };
    for (unsigned i = 0; busy && i < std::thread::hardware_concurrency(); ++i) threads_.emplace_back(work);
  }
  ~BusyProcessors() {
    // Has to come before the joins, as the threads end for no other reason.
    stop_ = true;
    for (std::thread& thread : threads_) thread.join();
  }

 private:
  std::atomic<bool> stop_ = false;
  std::vector<std::thread> threads_;
};

struct MessageTimes {
  Times first, known;
};

MessageTimes MeasureMessages(const std::string& path, int size, bool during_maintenance) {
  // Static, as two measures in a row use the same file and a stranger must not come twice. It
  // starts at 2^30, above the numbers of Fill and of CompareWithSqlite.
  static unsigned next_stranger = 1u << 30;
  Greylist greylist(path);
  std::atomic<bool> ended = !during_maintenance;
  std::optional<sys::Thread> maintenance;
  const auto maintain = [&] {
    Maintain(path);
    ended = true;
  };
  if (during_maintenance) maintenance.emplace(maintain, true);
  MessageTimes times;
  // Beside a pass the count of rounds depends on how long it takes; otherwise kRounds decides.
  for (int i = 0; during_maintenance ? !ended : i < kRounds; ++i) {
    times.first.Add(greylist.FirstContact(Triplet(next_stranger++)));
    // 7919 is prime and shares no factor with the sizes, so all known senders come up before one
    // returns: for 10,000 the numbers are 0, 7919, 5838 and so on. LL keeps the product from
    // overflowing.
    times.known.Add(greylist.KnownSender(Triplet(unsigned(i * 7919LL % size))));
  }
  return times;
}

void CompareWithMaintenance(const std::string& path, int size, bool busy) {
  const BusyProcessors processors(busy);
  const std::string load = busy ? ", busy" : "";
  MessageTimes alone = MeasureMessages(path, size, false);
  // Comes second, as the pass deletes rows from the file that both measures use.
  MessageTimes maintained = MeasureMessages(path, size, true);
  alone.first.Print("first contact" + load);
  maintained.first.Print("first contact, maintenance" + load);
  alone.known.Print("known sender" + load);
  maintained.known.Print("known sender, maintenance" + load);
  const auto ratio = [](Times& a, Times& b, double share) { return b.At(share) / a.At(share); };
  // A median of 200 alone and 500 beside a pass gives 2.5. The limit is only printed, not
  // enforced.
  std::printf("  maintenance multiplies the median by %.1f and %.1f, the 99%% by %.1f and %.1f (at most 3)\n",
              ratio(alone.first, maintained.first, 0.5), ratio(alone.known, maintained.known, 0.5),
              ratio(alone.first, maintained.first, 0.99), ratio(alone.known, maintained.known, 0.99));
}

void CompareWithSqlite(const std::string& path, const std::string& copy) {
  Greylist greylist(path);
  PlainSqlite plain(copy);
  Times store_times, plain_times;
  for (unsigned i = 0; i < kRounds; ++i) {
    // The same triplet goes to both in turn, so changes in the load of the machine fall on both
    // alike.
    const Triplet triplet(i + (1u << 29));
    store_times.Add(greylist.FirstContact(triplet));
    plain_times.Add(plain.FirstContact(triplet));
  }
  store_times.Print("first contact, in turn with");
  plain_times.Print("SQLite alone");
  std::printf("  the store's median is %.2f times SQLite's (at most 1.5)\n", store_times.At(0.5) / plain_times.At(0.5));
}

}  // namespace

int main() {
  const jetstore_testing::StoreInstallation installation;
  for (const int size : kSizes) {
    std::printf("%7d triplets in each table, in us    median     99%%   longest\n", size);
    const std::string path = sys::JoinPath(installation.folder(), std::to_string(size));
    Fill(path, size);
    // Each copy serves one call below, so rows that one call adds or deletes do not weigh on the
    // next. Fill has closed the file by then.
    const auto copy = [&](const char* name) {
      std::filesystem::copy_file(path, path + name);
      return path + name;
    };
    CompareWithSqlite(copy("store"), copy("plain"));
    Maintain(copy("pass"));
    CompareWithMaintenance(copy("idle"), size, false);
    CompareWithMaintenance(copy("busy"), size, true);
  }
}

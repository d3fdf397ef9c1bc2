// How long a message waits for the greylisting store, as the store grows: a first contact is sought and registered, a
// known sender is sought and updated. Each is measured quietly and during a maintenance pass that deletes half of the
// pending triplets, and both again while all processors are busy. Beside the first contact the same statements run on
// SQLite alone.
#include <sqlite3.h>

#include <cstdio>
#include <filesystem>
#include <thread>

#include "jetstore/testing.h"
#include "platform/com/error.h"
#include "platform/system/sqlite.h"
#include "platform/system/threads.h"
#include "platform/testing/measure.h"
#include "platform/text/format.h"

namespace {

using jetstore_testing::Store;
using testing_support::Milliseconds;

constexpr int kSizes[] = {10000, 100000, 1000000};
constexpr int kRounds = 5000;
constexpr char kOld[] = "01 01 2011 00:00:00 000";
constexpr char kNew[] = "07 03 2011 14:05:09 007";

struct Triplet {
  explicit Triplet(unsigned number) {
    const unsigned spread = number * 2654435761u;  // neighbours in time are none in the index
    ip = text::Format("%u.%u.%u.%u", spread >> 24, spread >> 16 & 255, spread >> 8 & 255, spread & 255);
    sender = text::Format("sender%u@example.org", number);
    recipient = text::Format("user%u@example.com", number % 100);
  }
  std::string key() const { return text::Format("IP=[%s] Sender=[%s] Recipient=[%s] ", ip, sender, recipient); }

  std::string ip, sender, recipient;
};

struct Times {
  std::vector<double> values;

  double At(double share) {
    std::sort(values.begin(), values.end());
    return values[size_t(share * double(values.size() - 1))] * 1000;
  }
  void Print(const char* what) { std::printf("  %-34s %7.0f %7.0f %9.0f\n", what, At(0.5), At(0.99), At(1)); }
};

com::Ptr<IJetRow> OpenRows(Store& store, const char* name) {
  const com::Ptr<ICDataTable> table = store.NewTable();
  ULONG columns = 0;
  table->OpenTable(jetstore_testing::B(name).get());
  table->GetNumberOfColumns(&columns);
  table.As<IJetColumn>();
  return table.As<IJetRow>();
}

// What the module does for a message.
class Greylist {
 public:
  explicit Greylist(const std::string& path)
      : store_(path), pending_(OpenRows(store_, "Temp_Triplets")), known_(OpenRows(store_, "Perm_Triplets")) {}

  void FirstContact(const Triplet& triplet) {
    const com::Bstr key = jetstore_testing::B(triplet.key());
    if (Seek(known_, u"SeekIndexPerm", key) || Seek(pending_, u"SeekIndexTemp", key)) throw std::logic_error("found");
    com::Check(pending_->InsertRow(jetstore_testing::B(text::Format("LogTime=[%s] ", kNew) + triplet.key()).get()));
  }
  void KnownSender(const Triplet& triplet) {
    if (!Seek(known_, u"SeekIndexPerm", jetstore_testing::B(triplet.key()))) throw std::logic_error("not found");
    com::Check(known_->UpdateRow(jetstore_testing::B(text::Format("LogTime=[%s] ", kNew)).get()));
  }

 private:
  static bool Seek(const com::Ptr<IJetRow>& rows, const char16_t* index, const com::Bstr& key) {
    BOOL exists = 0;
    com::Check(rows->SeekRow(com::Bstr(index).get(), key.get(), &exists));
    return SHORT(exists) != 0;
  }

  Store store_;
  const com::Ptr<IJetRow> pending_, known_;
};

// The statements behind a first contact, without the store.
class PlainSqlite {
 public:
  explicit PlainSqlite(const std::string& path) : database_(Open(path)) {}
  ~PlainSqlite() {
    for (sqlite::Statement* statement : {&seek_known_, &seek_pending_, &begin_, &insert_, &commit_}) *statement = {};
    sqlite3_close(database_);
  }

  void FirstContact(const Triplet& triplet) {
    for (const sqlite::Statement* seek : {&seek_known_, &seek_pending_}) {
      if (sqlite::Rows(*seek, triplet.ip, triplet.sender, triplet.recipient).Next()) throw std::logic_error("found");
    }
    sqlite::Rows(begin_).Next();
    sqlite::Rows(insert_, std::string(kNew), triplet.ip, triplet.sender, triplet.recipient).Next();
    sqlite::Rows(commit_).Next();
  }

 private:
  static sqlite3* Open(const std::string& path) {
    sqlite3* database = nullptr;
    sqlite3_open(path.c_str(), &database);
    sqlite::Execute(database, "PRAGMA synchronous=NORMAL");
    return database;
  }

  sqlite3* const database_;
  sqlite::Statement seek_known_{database_, "SELECT rowid FROM Perm_Triplets WHERE IP=? AND Sender=? AND Recipient=?"};
  sqlite::Statement seek_pending_{database_, "SELECT rowid FROM Temp_Triplets WHERE IP=? AND Sender=? AND Recipient=?"};
  sqlite::Statement begin_{database_, "BEGIN IMMEDIATE"};
  sqlite::Statement insert_{database_, "INSERT INTO Temp_Triplets (LogTime, IP, Sender, Recipient) VALUES (?,?,?,?)"};
  sqlite::Statement commit_{database_, "COMMIT"};
};

// As many known and as many pending triplets; every second pending one is old.
void Fill(const std::string& path, int size) {
  {
    Store store(path);
    for (const auto& [name, index] :
         {std::pair("Temp_Triplets", "SeekIndexTemp"), {"Perm_Triplets", "SeekIndexPerm"}}) {
      const com::Ptr<ICDataTable> table = store.NewTable();
      com::Check(table->CreateTable(jetstore_testing::B(name).get()));
      com::Check(table->CreateIndex(jetstore_testing::B(index).get()));
    }
  }
  sqlite3* database = nullptr;
  sqlite3_open(path.c_str(), &database);
  sqlite::Execute(database, "PRAGMA cache_size=-500000; BEGIN");
  for (const char* table : {"Perm_Triplets", "Temp_Triplets"}) {
    const std::string sql = std::string("INSERT INTO ") + table + " (LogTime, IP, Sender, Recipient) VALUES (?,?,?,?)";
    const sqlite::Statement insert(database, sql);
    for (int i = 0; i < size; ++i) {
      const Triplet triplet(unsigned(table[0] == 'P' ? i : i + size));
      sqlite::Rows(insert, std::string(i % 2 ? kOld : kNew), triplet.ip, triplet.sender, triplet.recipient).Next();
    }
  }
  sqlite::Execute(database, "COMMIT; PRAGMA wal_checkpoint(TRUNCATE)");
  sqlite3_close(database);
}

// A pass over the pending triplets, as the maintenance thread makes it, for some seconds.
void Maintain(const std::string& path) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  int visited = 0, deleted = 0;
  Store store(path);
  const com::Ptr<IJetRow> rows = OpenRows(store, "Temp_Triplets");
  const com::Bstr log_time(u"LogTime");
  const double time = Milliseconds([&] {
    for (HRESULT result = rows->SeekFirstRow(); result == S_OK; result = rows->NextRow(), ++visited) {
      com::Variant value;
      com::Check(rows->ReadRow(log_time.get(), &value));
      if (value.Text() == text::FromUtf8(kOld) && rows->DeleteRow() == S_OK) ++deleted;
      if (std::chrono::steady_clock::now() > end) break;
    }
  });
  std::printf("  a pass over %d rows that deletes %d: %.0f ms, %.1f us a row\n", visited, deleted, time,
              time * 1000 / visited);
}

class BusyProcessors {
 public:
  explicit BusyProcessors(bool busy) {
    for (unsigned i = 0; busy && i < std::thread::hardware_concurrency(); ++i)
      threads_.emplace_back([this] {
        while (!stop_) {
        }
      });
  }
  ~BusyProcessors() {
    stop_ = true;
    for (std::thread& thread : threads_) thread.join();
  }

 private:
  std::atomic<bool> stop_ = false;
  std::vector<std::thread> threads_;
};

void MeasureMessages(const std::string& path, int size, bool busy, bool maintained) {
  const BusyProcessors processors(busy);
  Greylist greylist(path);
  std::atomic<bool> ended = !maintained;
  std::optional<sys::Thread> maintenance;
  const auto maintain = [&] {
    Maintain(path);
    ended = true;
  };
  if (maintained) maintenance.emplace(maintain, true);
  static unsigned next = 1u << 30;
  Times first, known;
  for (int i = 0; i < kRounds || !ended; ++i) {
    const Triplet stranger(next++), friend_of_ours(unsigned(i * 7919LL % size));
    const double a = Milliseconds([&] { greylist.FirstContact(stranger); });
    const double b = Milliseconds([&] { greylist.KnownSender(friend_of_ours); });
    if (ended && maintained) break;
    first.values.push_back(a);
    known.values.push_back(b);
  }
  maintenance.reset();
  const std::string load = std::string(maintained ? ", maintenance" : "") + (busy ? ", busy" : "");
  first.Print(("first contact" + load).c_str());
  known.Print(("known sender" + load).c_str());
}

void MeasureAgainstSqlite(const std::string& path) {
  const std::string copy = path + ".copy";
  std::filesystem::copy_file(path, copy);
  Greylist greylist(path);
  PlainSqlite plain(copy);
  Times store_times, plain_times;
  for (unsigned i = 0; i < kRounds; ++i) {
    const Triplet triplet(i + (1u << 29));
    store_times.values.push_back(Milliseconds([&] { greylist.FirstContact(triplet); }));
    plain_times.values.push_back(Milliseconds([&] { plain.FirstContact(triplet); }));
  }
  store_times.Print("first contact, in turn with SQLite");
  plain_times.Print("SQLite alone");
  std::printf("  ratio of the medians %.2f (at most 1.5)\n", store_times.At(0.5) / plain_times.At(0.5));
}

}  // namespace

int main() {
  const jetstore_testing::StoreInstallation installation;
  for (const int size : kSizes) {
    const std::string path = sys::JoinPath(installation.folder(), std::to_string(size) + ".db");
    std::printf("%d triplets in each table (microseconds)  median     99%%   longest\n", size);
    Fill(path, size);
    MeasureAgainstSqlite(path);
    const std::string alone = path + ".alone";
    std::filesystem::copy_file(path, alone);
    Maintain(alone);
    for (const bool busy : {false, true}) {
      const std::string fresh = path + (busy ? ".busy" : ".idle");
      std::filesystem::copy_file(path, fresh);
      MeasureMessages(fresh, size, busy, false);
      MeasureMessages(fresh, size, busy, true);
    }
  }
}

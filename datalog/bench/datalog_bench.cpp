// What the data log costs: a record, a mail, and the transfer of a row, each beside the least that it could cost.
//
//   datalog_bench [log] [serve] [transfer] [trips] [backlog]     all of them without an argument
#include <arpa/inet.h>
#include <poll.h>
#include <postgresql/libpq-fe.h>

#include <cstdio>
#include <set>
#include <thread>

#include "datalog/testing/log_scene.h"
#include "platform/ado/collation.h"
#include "platform/smtp/mailbox.h"
#include "platform/system/sqlite.h"
#include "platform/testing/loopback.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "tests/served_suite.h"

namespace {

using namespace datalog_testing;
using namespace std::chrono_literals;
using testing_support::DatabaseServer;
using testing_support::Milliseconds;

// Rows in one transaction of the straight writes, and the unit in which round trips are counted.
// Numbers of rows passed to WriteStraight must be multiples of it.
constexpr int kBatch = 50;
// The four placeholders take sender, recipient, subject and ID; all other columns are the same in
// each row.
constexpr char kInsert[] = "INSERT INTO log_as VALUES (46000.5, 5, ?, ?, ?, 32, ' ', 50001, 0, ?)";

// Sorts its own copy and rounds the position down: of 7 values the median is the one at index 3,
// and of 15,000 the 99th percentile is at index 14849. At least one value is needed.
double Quantile(std::vector<double> values, double share) {
  std::ranges::sort(values);
  return values[size_t(share * double(values.size() - 1))];
}

// The target is printed for the reader and not compared with the ratio.
void Report(const char* what, double ours, double other, const char* unit, const char* target) {
  std::printf("%-52s %9.1f against %9.1f %-7s = %5.2f (%s)\n", what, ours, other, unit, ours / other, target);
  // The measures run long, so each line is pushed out at once, even into a pipe.
  std::fflush(stdout);
}

// The remainders make names recur as in a real log: row 100 has sender100, user3 and offer 100.
// The ID stays unique.
struct VerdictRow {
  explicit VerdictRow(int number)
      : from(text::Format("sender%d@example.net", number % 9973)),
        to(text::Format("user%d@localhost", number % 97)),
        subject(text::Format("Offer number %d", number % 997)),
        id(number) {}
  std::string from, to, subject;
  LONGLONG id;
};

// A database file, written straight through SQLite.
class PlainFile {
 public:
  PlainFile(const std::string& path, const char* settings) {
    sqlite3_open(path.c_str(), &file_);
    // SQLite looks up collations when it prepares a statement, so the rules are added before the
    // insert is prepared.
    ado::AddTextRules(file_);
    sqlite::Execute(file_, settings);
    insert_ = sqlite::Statement(file_, kInsert);
  }
  // insert_ is finalized only after this body has run. The v2 call allows for that and frees the
  // connection with its last statement, where sqlite3_close would refuse.
  ~PlainFile() { sqlite3_close_v2(file_); }

  // An insert returns no row, but Next is still needed to run it.
  void Insert(const VerdictRow& row) { sqlite::Rows(insert_, row.from, row.to, row.subject, row.id).Next(); }
  void InsertInBatches(int rows, int batch) {
    for (int first = 0; first < rows; first += batch) {
      sqlite::Transaction transaction(file_);
      // Each batch is written in full, so the number of rows must be a multiple of batch.
      for (int i = first; i < first + batch; ++i) Insert(VerdictRow(i));
      transaction.Commit();
    }
  }

 private:
  sqlite3* file_ = nullptr;
  sqlite::Statement insert_;
};

// An installation whose database has its tables, and whose next transfer takes the first cache.
class Scene : public datalog::LoggingDatabase {
 public:
  // The kind of database is chosen before its settings are stored, and the manager is made after
  // both.
  explicit Scene(bool on_server) {
    if (on_server) UseServer();
    StoreSettings();
    manager_ = NewManager();
    for (int i = 0; i < 2; ++i) manager_->Transfer();
  }

  // Milliseconds.
  double Transfer(int rows) {
    // The temporary object closes the file at the end of this statement, before the transfer needs
    // it. Filling the cache is not timed, so it goes in one transaction and without waiting for
    // the disk.
    PlainFile(DataFile("cache1.chc"), "PRAGMA synchronous = OFF").InsertInBatches(rows, rows);
    const LONG before = CountOf(Database(), "log_as");
    // Comes after the cache is filled, so that the peak belongs to the transfer alone.
    testing_support::ForgetPeakMemory();
    const double time = Milliseconds([&] { manager_->Transfer(); });
    peak_memory_ = double(testing_support::PeakMemory());
    // A time for fewer rows would look good and mean nothing, so it ends the run instead.
    if (CountOf(Database(), "log_as") != before + rows) throw std::runtime_error("Rows are missing.\n" + Logs());
    // Not timed: it takes the turn of the other cache, so that the next call finds the first one
    // due again.
    manager_->Transfer();
    return time;
  }
  // The yardstick for Transfer: the same rows into the same table by the shortest way. For a file,
  // FULL makes each commit wait for the disk.
  double WriteStraight(int rows) {
    if (is_server()) return CopyStraight(rows);
    return Milliseconds(
        [&] { PlainFile(text::ToUtf8(backend_.path), "PRAGMA synchronous = FULL").InsertInBatches(rows, kBatch); });
  }
  void Empty() { Database()->ExecuteNative(is_server() ? "TRUNCATE log_as" : "DELETE FROM log_as"); }
  // The relay's address is stored, but backend_ gets the real one back. What reads the stored
  // settings goes through the relay, and what uses backend_ does not.
  void GoThrough(const std::string& relay) {
    const std::u16string server = std::exchange(backend_.server, text::FromUtf8(relay));
    StoreSettings();
    backend_.server = server;
  }

  WORD port() const { return server_->port(); }
  double peak_memory() const { return peak_memory_; }

 private:
  // GoogleTest leaves this pure virtual. The empty body lets a Scene be made as a plain object,
  // without a test runner.
  void TestBody() override {}

  // Writes what kInsert writes, as lines of COPY text: 46000.5 is noon on 2025-12-09.
  double CopyStraight(int rows) const {
    PGconn* const server = PQsetdbLogin("127.0.0.1", std::to_string(port()).c_str(), nullptr, nullptr,
                                        DatabaseServer::kDatabase, DatabaseServer::kUser, DatabaseServer::kPassword);
    const auto take = [&](PGresult* result) {
      // BEGIN, COPY and COMMIT succeed with different states, so only a fatal error is treated as
      // failure.
      if (PQresultStatus(result) == PGRES_FATAL_ERROR) throw std::runtime_error(PQerrorMessage(server));
      PQclear(result);
    };
    const double time = Milliseconds([&] {
      for (int first = 0; first < rows; first += kBatch) {
        std::string lines;
        for (int i = first; i < first + kBatch; ++i) {
          const VerdictRow row(i);
          lines += text::Format("2025-12-09 12:00:00\t5\t%s\t%s\t%s\t32\t \t50001\t0\t%d\n", row.from, row.to,
                                row.subject, i);
        }
        take(PQexec(server, "BEGIN"));
        take(PQexec(server, "COPY log_as FROM STDIN"));
        PQputCopyData(server, lines.data(), int(lines.size()));
        PQputCopyEnd(server, nullptr);
        // The outcome of the COPY itself is known only here, after the end of the data has been
        // sent.
        take(PQgetResult(server));
        take(PQexec(server, "COMMIT"));
      }
    });
    PQfinish(server);
    return time;
  }

  com::Ptr<IDatalogManage2> manager_;
  double peak_memory_ = 0;
};

// Microseconds of each call, with a pause between two.
template <class Call>
std::vector<double> Times(int count, std::chrono::microseconds pause, Call call) {
  std::vector<double> times;
  // Milliseconds times 1000 are microseconds. The pause falls between two calls and is not part of
  // any time.
  for (int i = 0; i < count; ++i, std::this_thread::sleep_for(pause)) times.push_back(1000 * Milliseconds(call));
  return times;
}

// Compares a log record first with a bare insert, then with itself while transfers run. The second
// part looks at the 99th percentile, because a wait for a transfer would hit few calls and leave
// the median unchanged.
void MeasureLog() {
  const Scene scene(false);
  const auto log = NewLog();
  const auto record = Verdict().Bag();
  const auto write = [&] { com::Check(log->Log(record.get())); };
  {
    // Goes into the second cache file, not the one that the next transfer takes. The enclosing
    // block closes it before the transfers below.
    PlainFile plain(DataFile("cache2.chc"), "PRAGMA synchronous = NORMAL");
    const VerdictRow row(1);
    Report("Log, median, and a prepared insert", Quantile(Times(20'000, 0us, write), 0.5),
           Quantile(Times(20'000, 0us, [&] { plain.Insert(row); }), 0.5), "us", "at most 4");
  }
  // Two transfers go through both caches, so the quiet timing does not start on the rows of the
  // first part. The same is done before the busy one.
  for (int i = 0; i < 2; ++i) NewManager()->Transfer();
  // The pauses alone make 6 seconds of 15,000 calls, long enough for the busy run to meet several
  // of the transfers that start about a second apart.
  const double quiet = Quantile(Times(15'000, 400us, write), 0.99);
  for (int i = 0; i < 2; ++i) NewManager()->Transfer();
  // Declared after scene, so it is stopped and joined before the database goes away. The manager
  // is created and used on this one thread.
  const std::jthread attendant([](std::stop_token stop) {
    for (const auto manager = NewManager(); !stop.stop_requested(); std::this_thread::sleep_for(1s))
      manager->Transfer();
  });
  Report("Log, 99th percentile, with transfers and quiet", Quantile(Times(15'000, 400us, write), 0.99), quiet, "us",
         "at most 3");
}

// Eight clients send 250 mails each over their own connections. The switch for logging is set
// before the start, and the clock runs until the last mail is in the mailbox.
double MailsASecond(bool logs) {
  constexpr size_t kClients = 8, kMails = 2000;
  suite_testing::ServedSuite suite;
  suite.Key(u"Config").SetNumber(u"ASDATALOG_LogDisable", !logs);
  suite.Start();
  suite.Deliver({});
  const double time = Milliseconds([&] {
    std::vector<std::jthread> clients;
    for (size_t i = 0; i < kClients; ++i) {
      clients.emplace_back([&] {
        testing_support::SmtpClient client(suite.service().address());
        for (size_t sent = 0; sent < kMails / kClients; ++sent) {
          client.SendMail("ann@example.com", {"bob@localhost"}, suite_testing::Letter().Text());
        }
      });
    }
    // Destroying a jthread joins it, so all mails have been sent when this returns.
    clients.clear();
    // A mail accepted by the server may still be on its way, so the files in the mailbox are
    // counted.
    suite.Within([&] { return sys::FindFiles(smtp::MailboxFolder("bob@localhost") + "/new", "*")->size() == kMails; });
  });
  suite.Stop();
  // The time is in milliseconds: 2000 mails in 4000 ms are 500 a second.
  return 1000 * kMails / time;
}

// The two take turns, so that a busy machine slows both.
template <class First, class Second>
std::pair<double, double> Medians(int rounds, First first, Second second) {
  std::vector<double> firsts, seconds;
  for (int round = 0; round < rounds; ++round) firsts.push_back(first()), seconds.push_back(second());
  return {Quantile(firsts, 0.5), Quantile(seconds, 0.5)};
}

void MeasureServe() {
  const auto [with, without] = Medians(
      7, [] { return MailsASecond(true); }, [] { return MailsASecond(false); });
  Report("Serving, with logging and without", with, without, "mails/s", "at least 0.9");
}

void MeasureTransfer() {
  constexpr int kRows = 20'000;
  for (const bool on_server : {false, true}) {
    Scene scene(on_server);
    // Both start each round on an empty table, and emptying it is outside the time that either
    // returns.
    const auto [ours, straight] = Medians(
        3, [&] { return scene.Empty(), scene.Transfer(kRows); },
        [&] { return scene.Empty(), scene.WriteStraight(kRows); });
    Report(on_server ? "Transfer to a server, and COPY" : "Transfer to a file, and plain inserts", 1000 * ours / kRows,
           1000 * straight / kRows, "us/row", "at most 2");
  }
}

// Stands before a server, delays each of its answers, and counts how often the client has waited for one.
class Relay {
 public:
  // The socket listens before the thread starts, so address() can be used as soon as the
  // constructor is done.
  explicit Relay(WORD server_port) : server_port_(server_port) {
    address_ = "127.0.0.1:" + std::to_string(testing_support::ListenOnLoopback(listener_));
    // Serves one connection at a time; a second waits until the first has ended. The loop ends
    // when accept fails.
    thread_ = std::jthread([this] {
      for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0; close(client)) Serve(client);
    });
  }
  ~Relay() {
    // Wakes the thread out of accept. The socket is closed only after the join, so the thread
    // never uses a closed descriptor.
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }

  const std::string& address() const { return address_; }
  // Reads and resets in one step, so each call counts from the one before.
  int TakeTrips() { return trips_.exchange(0); }

 private:
  void Serve(int client) {
    const sockaddr_in address = testing_support::Loopback(server_port_);
    pollfd ends[] = {{client, POLLIN, 0}, {socket(AF_INET, SOCK_STREAM, 0), POLLIN, 0}};
    bool is_open = connect(ends[1].fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    for (bool was_answer = true; is_open && poll(ends, 2, -1) > 0;) {
      // The client's side goes first: the server's is read only when nothing has come from the
      // client.
      const bool is_answer = !ends[0].revents;
      // Counts changes of direction, not packets: two requests followed by an answer in three
      // pieces are one trip, and only the first piece is held back.
      if (is_answer && !was_answer) ++trips_, std::this_thread::sleep_for(2ms);
      was_answer = is_answer;
      char bytes[1 << 16];
      // The flag serves as index: an answer is read from end 1, the server, and sent to end 0, the
      // client.
      const ssize_t size = read(ends[is_answer].fd, bytes, sizeof bytes);
      // Ends when either side has closed or a send falls short. MSG_NOSIGNAL turns a closed
      // receiver into an error instead of a signal that would end the program.
      is_open = size > 0 && send(ends[!is_answer].fd, bytes, size_t(size), MSG_NOSIGNAL) == size;
    }
    close(ends[1].fd);
  }

  const WORD server_port_;
  const int listener_ = socket(AF_INET, SOCK_STREAM, 0);
  std::string address_;
  std::atomic<int> trips_ = 0;
  std::jthread thread_;
};

void MeasureTrips() {
  constexpr int kBatches = 100;
  Scene scene(true);
  Relay relay(scene.port());
  scene.GoThrough(relay.address());
  const auto trips = [&](int batches) { return scene.Transfer(batches * kBatch), relay.TakeTrips(); };
  trips(1);  // with the new settings the tables are checked once more
  const int of_one = trips(1);
  // Subtracting the run with one batch removes what a transfer costs in any case. If one batch
  // took 10 trips and 101 took 310, the 100 extra ones would cost 3 each.
  Report("Round trips, and batches", trips(1 + kBatches) - of_one, kBatches, "", "at most 4");
}

void MeasureBacklog() {
  for (const bool on_server : {false, true}) {
    const auto measure = [&](int rows) {
      // A new installation for each size, so the million rows do not land on top of the 100,000.
      Scene scene(on_server);
      const double time = 1000 * scene.Transfer(rows) / rows;
      return std::pair(time, scene.peak_memory());
    };
    const auto few = measure(100'000), many = measure(1'000'000);
    Report(on_server ? "A million rows and 100,000, to a server" : "A million rows and 100,000, to a file", many.first,
           few.first, "us/row", "at most 2");
    // A ratio near 1 means that memory does not grow with the backlog, as it would if a transfer
    // held all rows at once.
    Report("  peak memory", many.second, few.second, "kB", "at most 1.5");
  }
}

}  // namespace

int main(int count, char** arguments) {
  const std::set<std::string> chosen(arguments + 1, arguments + count);
  const std::pair<const char*, void (*)()> measures[] = {{"backlog", MeasureBacklog},
                                                         {"log", MeasureLog},
                                                         {"serve", MeasureServe},
                                                         {"transfer", MeasureTransfer},
                                                         {"trips", MeasureTrips}};
  // Runs in the order of the table, whatever the order of the arguments. A name that is not in it
  // selects nothing, and if no other is given nothing runs.
  for (const auto& [name, measure] : measures) {
    if (chosen.empty() || chosen.contains(name)) measure();
  }
}

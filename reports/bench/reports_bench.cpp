// What reports and digests cost for 1,000 users: against their bare statements, against xsltproc, and with ten times
// the rows. Each time is the best of three.
//
//   reports_bench [file|server]
#include <libpq-fe.h>
#include <sqlite3.h>
#include <sys/resource.h>
#include <sys/times.h>

#include <cmath>
#include <cstdio>
#include <filesystem>

#include "common/passwords/passwords.h"
#include "datalog/testing/records.h"
#include "outside/reportviewer/catalogue.h"
#include "platform/ado/collation.h"
#include "platform/ado/open_file.h"
#include "platform/testing/database_server.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "reports/output/document.h"
#include "reports/output/output.h"

namespace {

using testing_support::DatabaseServer;

constexpr char kSums[] =
    "SELECT mto, SUM(CAST(size AS BIGINT)), COUNT(size) FROM log_in GROUP BY mto ORDER BY mto;"
    "SELECT mfrom, SUM(CAST(size AS BIGINT)), COUNT(size) FROM log_out GROUP BY mfrom ORDER BY mfrom";

// In milliseconds. The processor's time is that of this process and of xsltproc, not the server's; on a busy machine it
// says more than the clock.
struct Times {
  // Infinity lets the first run win each std::min, whatever it took.
  double clock = INFINITY;
  double processor = INFINITY;
};

// The system adds a child's time only once the child has ended and been waited for, as std::system
// does. The figure grows through the life of the process, so callers take differences. At 100
// ticks a second, 5 ticks are 50 ms.
double ProcessorTimeOfChildren() {
  tms times_so_far = {};
  times(&times_so_far);
  return double(times_so_far.tms_cutime + times_so_far.tms_cstime) * 1000 / double(sysconf(_SC_CLK_TCK));
}

template <class Run>
Times BestOfThree(Run run) {
  // The two minima are taken separately, so the best clock time and the best processor time may
  // come from different runs. The processor's time is this process's own plus what the children
  // have gained since the run began.
  Times best;
  for (int i = 0; i < 3; ++i) {
    const double before = ProcessorTimeOfChildren();
    const double own = testing_support::ProcessorMilliseconds(
        [&] { best.clock = std::min(best.clock, testing_support::Milliseconds(run)); });
    best.processor = std::min(best.processor, own + ProcessorTimeOfChildren() - before);
  }
  return best;
}

// The target is printed for the reader to compare; exceeding it fails nothing.
void Print(const char* what, Times measured, Times against, double target) {
  std::printf("  %s, at most %.1f times\n", what, target);
  for (const auto& [name, time] : {std::pair("clock", &Times::clock), std::pair("processor", &Times::processor)}) {
    std::printf("    %-10s %9.1f ms against %8.1f ms: %5.2f times\n", name, measured.*time, against.*time,
                measured.*time / against.*time);
  }
  std::fflush(stdout);
}

class Bench {
 public:
  explicit Bench(bool is_server) {
    // The configuration must name the server before Transfer makes the tables, or they would be
    // made in the file and the connection below would not find them.
    if (is_server) UseServer();
    datalog_testing::NewManager()->Transfer();  // makes the tables
    database_->Open(server_ ? server_->ConnectionString() : u"Data Source=" + text::FromUtf8(file_));
  }

  // Of each ten rows six are received mail, two sent mail and two verdicts, all within 100 days.
  void Add(int first, int last, const char* user = "'user' || (i / 10 % 1000) || '@localhost'") const {
    // Both forms count from the same day, one as a timestamp, the other as a day number with the
    // time as its fraction. Rows are 8 seconds apart, so a million of them take 92.6 days.
    const std::string date =
        server_ ? "timestamp '2026-03-02' + i * 8 * interval '1 second'" : "46083 + i * 8 / 86400.0";
    const std::string other = "'sender' || (i % 5003) || '@example.com'", subject = "'about the matter ' || i";
    // Numbers the rows from first + 1 to last and keeps those whose last digit is in the list, so
    // last must be greater than first. The default user changes every ten rows: rows 20 to 29
    // belong to user2@localhost. Only the format's own per cent sign is doubled; those within the
    // arguments are not read as a format.
    const auto insert = [&](const std::string& into, const std::string& values, const char* tenths) {
      database_->ExecuteNative(
          text::Format("WITH RECURSIVE n(i) AS (SELECT %d UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                       "INSERT INTO %s SELECT i, %s, %s, %s, %s, %s FROM n WHERE i %% 10 IN (%s)",
                       first + 1, last, into, date, user, other, subject, values, tenths));
    };
    insert("log_in (id, date, mto, mfrom, clean_subject, size)", "1000 + i % 90000", "0, 1, 2, 3, 4, 5");
    insert("log_out (id, date, mfrom, mto, clean_subject, size)", "1000 + i % 90000", "6, 7");
    insert("log_as (id, date, mto, mfrom, subject, module_id, reason_id, action_id)", "3, 30001, 32", "8, 9");
    // Gives the planner statistics on the new rows; without them it could choose its plans by the
    // table's former size.
    if (server_) database_->ExecuteNative("VACUUM ANALYZE");
  }
  void Clear() const { database_->ExecuteNative("DELETE FROM log_in; DELETE FROM log_out; DELETE FROM log_as"); }

  Times Report(const char* name) const {
    return BestOfThree([&] { Write(name); });
  }

  Times Digest(const char16_t* user) const {
    return BestOfThree([&] {
      // The range from 46083 to 46200 is 117 days and takes in all rows: even 1,250,000 of them
      // end after 115.8 days.
      const DigestOptions options = {46083, 46200, true, false, true, true};
      UserDigestData data = {.recipient = user};
      com::CheckDescribed(GetUserDigestXML(&options, &data));
      FreeUserDigestData(&data);
    });
  }

  // Who gets a digest is sought in all records.
  static Times DigestUsers() {
    return BestOfThree([] { FreeUserList(GetUserList(false, u"")); });
  }

  Times BareSums() const { return server_ ? SumsOnServer() : SumsInFile(); }

  void CompareOutputStage() const {
    // A report that fails leaves its data.
    const std::string stylesheet = installation_.folder() + "/reporter/templates/ql_comp_comm_html.xsl";
    const std::string data = installation_.folder() + "/data.xml", link = data + ".link";
    // The stylesheet is put aside under the name that the data's link has later. It must be back
    // before the measurements, as both sides use it and create_hard_link needs the name to be
    // free.
    sys::MoveFile(stylesheet, link, false);
    com::Guard([&] { return Write("conversations"), S_OK; });
    sys::MoveFile(link, stylesheet, false);
    testing_support::ForFilesIn(reports::TemporaryFolder(), "*",
                                [&](const std::string& path, const std::string&) { sys::MoveFile(path, data, true); });

    const reports::CHelper helper;
    const Times ours = BestOfThree([&] {
      // create_hard_link throws if the name exists, so each run relies on FinishReport having
      // removed its input. The data themselves stay under their other name, and no copying is
      // timed.
      std::filesystem::create_hard_link(data, link);
      ReportParams request = {._bsFilename = text::FromUtf8(page_), .uiSortBy = kSortByEmail};
      reports::FinishReport(helper, link, "ql_comp_comm", &request);
    });
    const std::string command = text::Format("xsltproc -o '%s' '%s' '%s'", page_, stylesheet, data);
    const Times theirs = BestOfThree([&] {
      // xsltproc runs as a child that std::system waits for, so its processor time reaches
      // ProcessorTimeOfChildren.
      if (std::system(command.c_str()) != 0) throw std::runtime_error(command + " has failed");
    });
    Print(text::Format("output stage of %u MB, against xsltproc", *sys::FileSize(data) >> 20).c_str(), ours, theirs,
          1.5);
  }

 private:
  void UseServer() {
    const std::u16string key = passwords::ScrambleKey(passwords::Kind::kLogDatabase);
    const auto config = ado::OpenFile(installation_.folder() + "/config.mdb");
    const auto value = [](const std::string& text) { return com::Variant(text::FromUtf8(text)); };
    // emplace starts the server, whose address goes into the row together with the login. The
    // password is stored scrambled with the key for the log database.
    ado::NewCommand(
        config,
        u"UPDATE datalogdb SET dbbackend = 1, dbserver = ?, dbdatabase = ?, dbuser = ?, dbpass = ? WHERE id = 1")
        ->Execute({value(server_.emplace().address()), value(DatabaseServer::kDatabase), value(DatabaseServer::kUser),
                   com::Variant(passwords::ScramblePassword(key, text::FromUtf8(DatabaseServer::kPassword)))});
  }

  void Write(const char* name) const {
    // The name must be one that FindReport knows, as the result is dereferenced unchecked.
    const viewer::Report& report = *viewer::FindReport(name);
    ReportParams request = {._bsFilename = text::FromUtf8(page_), .uiSortBy = report.columns.front().sort_key};
    // The engine is started anew for each report and so is part of the time. An empty report
    // throws, lest a run without rows pass for a fast one.
    if (!viewer::Write(report, *viewer::StartEngine(), &request).is_written)
      throw std::runtime_error("nothing to report");
  }

  Times SumsInFile() const {
    return BestOfThree([&] {
      sqlite3* database = nullptr;
      // Opening and closing are timed too, as each run has a connection of its own.
      sqlite3_open(file_.c_str(), &database);
      // SQLite keeps collations with the connection, not in the file, so they are added before the
      // statements that may sort by them.
      ado::AddTextRules(database);
      const int result = sqlite3_exec(database, kSums, nullptr, nullptr, nullptr);
      sqlite3_close(database);
      // The code is kept from before the closing, and sqlite3_errstr needs no open database to
      // explain it.
      if (result != SQLITE_OK) throw std::runtime_error(sqlite3_errstr(result));
    });
  }

  Times SumsOnServer() const {
    const std::string port = std::to_string(server_->port());
    return BestOfThree([&] {
      const std::unique_ptr<PGconn, void (*)(PGconn*)> link(
          PQsetdbLogin("127.0.0.1", port.c_str(), nullptr, nullptr, DatabaseServer::kDatabase, DatabaseServer::kUser,
                       DatabaseServer::kPassword),
          PQfinish);
      const std::unique_ptr<PGresult, void (*)(PGresult*)> rows(PQexec(link.get(), kSums), PQclear);
      // PQexec runs both statements and returns the result of the last, or of the one that failed.
      // Without a connection it returns null, which PQresultStatus reports as a fatal error, so
      // this one check covers all three cases.
      if (PQresultStatus(rows.get()) != PGRES_TUPLES_OK) throw std::runtime_error(PQerrorMessage(link.get()));
    });
  }

  // The order matters: the paths below need the installation's folder. On destruction the
  // connection goes first, then the server, and the installation last.
  const testing_support::TestInstallation installation_;
  const std::string file_ = datalog_testing::DataFile("reports.mdb"), page_ = installation_.folder() + "/report.html";
  std::optional<DatabaseServer> server_;
  const com::Ptr<_Connection> database_ = ado::NewConnection({.command_timeout = std::chrono::minutes(20)});
};

void MeasureConversations(const Bench& bench) {
  // Eight rows of ten are mails, so 12,500 rows make 10,000 conversations, and the 125,000 reached
  // below make 100,000.
  bench.Add(0, 12'500, "'one@localhost'");
  Times few = bench.Report("conversations");
  bench.Add(12'500, 125'000, "'one@localhost'");
  Print("100,000 conversations of one user, against 10,000", bench.Report("conversations"), few, 15);
  bench.Clear();
  bench.Add(0, 12'500);
  few = bench.Report("conversations");
  bench.Add(12'500, 125'000);
  Print("100,000 conversations of all, against 10,000", bench.Report("conversations"), few, 15);
  // ru_maxrss is the peak so far and never falls, so it is read before the output stage is
  // compared. It comes in KB, and the shift by 10 makes MB of it.
  rusage use = {};
  getrusage(RUSAGE_SELF, &use);
  std::printf("  memory until then, at most 150 MB\n    %ld MB\n", use.ru_maxrss >> 10);
  bench.CompareOutputStage();
  bench.Clear();
}

void MeasureAMillionRows(const Bench& bench) {
  // This user gets 500 rows and no more later, so the digest's content stays the same while the
  // tables grow. That is why its target is 2 where the others allow 15.
  bench.Add(0, 500, "'own@localhost'");
  bench.Add(0, 100'000);
  // Measured before the next rows are added, as the smaller side of the comparisons below.
  const Times days = bench.Report("days"), spam = bench.Report("spam"), digest = bench.Digest(u"own@localhost"),
              users = Bench::DigestUsers();
  bench.Add(100'000, 1'000'000);
  Print("days of a million rows, against 100,000", bench.Report("days"), days, 15);
  Print("spam of a million rows, against 100,000", bench.Report("spam"), spam, 15);
  Print("a digest among a million rows, against 100,000", bench.Digest(u"own@localhost"), digest, 2);
  Print("the users for digests among a million rows, against 100,000", Bench::DigestUsers(), users, 15);
  // Brings the rows to 1,250,000, of which eight in ten are mails: a million.
  bench.Add(1'000'000, 1'250'000);
  Print("users of a million mails, against the statements", bench.Report("users"), bench.BareSums(), 1.5);
}

}  // namespace

int main(int count, char** arguments) try {
  for (const std::string_view kind : {"file", "server"}) {
    // Without an argument both kinds run, one after the other, each with an installation of its
    // own.
    if (count > 1 && kind != arguments[1]) continue;
    std::printf("%s\n", kind.data());
    const Bench bench(kind == "server");
    MeasureConversations(bench);
    MeasureAMillionRows(bench);
  }
} catch (const _com_error& error) {
  std::fprintf(stderr, "%s\n", text::ToUtf8(com::ReasonOf(error)).c_str());
  return 1;
}

#include "tests/bench/day_records.h"

#include <filesystem>
#include <map>

#include "platform/ado/open_file.h"
#include "platform/testing/occurrences.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace suite_testing {
namespace {

namespace fs = std::filesystem;

constexpr char kCache[] = "Data/cache1.chc";
constexpr const char16_t* kMainTables[] = {u"log_in", u"log_out", u"log_as"};
constexpr LONGLONG kNextEngine = 1'000'000;  // ids of one engine follow each other, and each begins at random
constexpr double kSecondsOfADay = 24 * 60 * 60;
constexpr double kLongestPause = 30;  // seconds without a record, on a busy machine and while services are killed
constexpr double kStart = 5;          // seconds, while the filters are loaded: with a sanitizer that takes long

com::Ptr<_Connection> Connect(const std::u16string& source) {
  com::Ptr<_Connection> connection = ado::NewConnection({.command_timeout = std::chrono::minutes(10)});
  connection->Open(source);
  return connection;
}

com::Ptr<_Connection> OpenData(const std::string& file) {
  return Connect(ado::FileSource(text::FromUtf8(sys::JoinPath(sys::InstallationFolder(), file))));
}

}  // namespace

DayRecords::DayRecords(const SuiteDriver& suite) {
  suite.KeepRecordsOn(server_);
}

void DayRecords::BeginTroubles(std::chrono::seconds day) {
  troubles_.emplace([this, part = DWORD(std::chrono::milliseconds(day).count() / 40)] {
    while (Last(part)) {
      LockCache(8 * part);
      if (Last(part)) StopServer(3 * part);
      if (Last(part)) CloseCache(4 * part);
      if (Last(part)) RefuseLogins(2 * part);
    }
  });
}

// What a thread has started ends with it, the server too.
void DayRecords::EndTroubles() {
  if (!troubles_) return;
  ends_.Set();
  troubles_.reset();
  server_.Stop();
  server_.Start();
}

void DayRecords::LockCache(DWORD time) {
  const ado::Transaction other_program(OpenData(kCache));
  Last(time);
}

// The suite can read it, but not write it, as after a restore by root.
void DayRecords::CloseCache(DWORD time) {
  const std::string cache = sys::JoinPath(sys::InstallationFolder(), kCache);
  const fs::perms open = fs::status(cache).permissions();
  fs::permissions(cache, fs::perms::owner_read);
  Last(time);
  fs::permissions(cache, open);
}

void DayRecords::StopServer(DWORD time) {
  server_.Stop();
  Last(time);
  server_.Start();
}

void DayRecords::RefuseLogins(DWORD time) {
  const com::Ptr<_Connection> administrator = Connect(server_.AdministratorsConnectionString());
  const auto set = [&](const char* login) {
    administrator->ExecuteNative(text::Format("ALTER ROLE %s %s", server_.kUser, login));
  };
  set("NOLOGIN");
  administrator->ExecuteNative(
      text::Format("SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE usename = '%s'", server_.kUser));
  Last(time);
  set("LOGIN");
}

size_t DayRecords::Waiting() const {
  size_t rows = 0;
  for (const char* cache : {"Data/cache1.chc", "Data/cache2.chc"}) {
    const com::Ptr<_Connection> database = OpenData(cache);
    for (const char16_t* table : kMainTables)
      rows += database->Execute(text::Format(u"SELECT COUNT(*) AS n FROM %s", table))->Field(u"n").Number();
  }
  return rows;
}

// A record that was refused, as while the cache was locked, has taken an id and left a line in the log.
bool DayRecords::Account() const {
  std::map<LONGLONG, std::map<std::u16string, int>> records;  // the rows of each id, by their recipients
  std::vector<double> times;
  for (const char16_t* table : kMainTables) {
    const com::Ptr<_Connection> database = Connect(server_.ConnectionString());
    const com::Ptr<_Recordset> rows = database->Execute(text::Format(u"SELECT id, date, mto FROM %s", table));
    for (; !rows->Eof(); rows->MoveNext()) {
      ++records[LONGLONG(rows->Field(u"id").Value().As(VT_R8).dblVal)][table + rows->Field(u"mto").Text()];
      times.push_back(rows->Field(u"date").Value().date * kSecondsOfADay);
    }
  }
  std::ranges::sort(times);
  double pause = 0;
  for (size_t i = 1; i < times.size(); ++i) {
    if (times[i - 1] - times[0] >= kStart) pause = std::max(pause, times[i] - times[i - 1]);
  }
  size_t repeated = 0, missing = 0;
  LONGLONG last = 0;
  for (const auto& [id, rows] : records) {
    repeated += std::ranges::any_of(rows, [](const auto& row) { return row.second > 1; });
    if (id - last < kNextEngine) missing += size_t(id - last - 1);
    last = id;
  }
  const size_t refused =
      testing_support::Occurrences(SuiteDriver::Log("dataloglog1"), "COM exception in between critical sections.");
  std::printf("Records: %zu, %zu repeated, %zu missing, of which %zu were refused; the longest pause was %.1f s\n",
              records.size(), repeated, missing, refused, pause);
  return !records.empty() && repeated == 0 && missing <= refused && pause < kLongestPause;
}

}  // namespace suite_testing

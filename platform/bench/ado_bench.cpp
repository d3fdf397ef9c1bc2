// How long it takes to open a recordset over 100,000 rows of five columns and to read it by field name, beside the same
// statement through SQLite's own interface.
#include <sqlite3.h>

#include <cstdio>

#include "platform/ado/ado.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

// An odd number gives a true median: of 25 times Middle takes the one at index 12, with twelve on
// either side.
constexpr int kRounds = 25;
constexpr char kQuery[] = "SELECT * FROM list";
// The recursion has no end of its own; LIMIT stops it at 100,000 rows.
constexpr char kMakeList[] =
    "CREATE TABLE list (id LONG, type LONG, entry TEXT(250) COLLATE NOCASE, description TEXT(250), source TEXT(50));"
    "INSERT INTO list WITH numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT 100000)"
    " SELECT n, n % 6, 'customer' || n || '@mail.example.com', 'Added by the administrator on request', 'manual'"
    " FROM numbers";

// Both ways read every value; equal sums show that they read the same.
size_t ReadPlainly(sqlite3* database) {
  size_t sum = 0;
  sqlite3_stmt* statement = nullptr;
  // Prepared anew in each round, as the recordset is opened anew, so that this time includes the
  // start of the query too.
  sqlite3_prepare_v2(database, kQuery, -1, &statement, nullptr);
  while (sqlite3_step(statement) == SQLITE_ROW) {
    for (int column = 0; column < 2; ++column) sum += sqlite3_column_int(statement, column);
    for (int column = 2; column < 5; ++column) {
      const auto* text = static_cast<const char16_t*>(sqlite3_column_text16(statement, column));
      sum += text[0] + sqlite3_column_bytes16(statement, column) / 2;
    }
  }
  sqlite3_finalize(statement);
  return sum;
}

size_t ReadRecordset(const com::Ptr<_Connection>& connection) {
  size_t sum = 0;
  const com::Ptr<_Recordset> records = ado::NewRecordset();
  for (records->Open(text::FromUtf8(kQuery), connection); !records->Eof(); records->MoveNext()) {
    for (const char16_t* name : {u"id", u"type"}) sum += records->Field(name).Number();
    for (const char16_t* name : {u"entry", u"description", u"source"}) {
      const std::u16string text = records->Field(name).Text();
      sum += text[0] + text.size();
    }
  }
  return sum;
}

template <class Read>
double Milliseconds(size_t* sum, Read read) {
  const auto start = std::chrono::steady_clock::now();
  *sum = read();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

double Middle(std::vector<double> times) {
  // Puts only the middle element in its place, which is cheaper than sorting. There must be at
  // least one time.
  std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
  return times[times.size() / 2];
}

}  // namespace

int main() {
  const testing_support::TestInstallation installation;
  const std::string path = sys::JoinPath(installation.folder(), "list.mdb");
  sqlite3* database = nullptr;
  sqlite3_open(path.c_str(), &database);
  // Done before the other connection opens the same file, so that both ways find the full table.
  sqlite3_exec(database, kMakeList, nullptr, nullptr, nullptr);
  const com::Ptr<_Connection> connection = ado::NewConnection();
  connection->Open(u"Data Source=" + text::FromUtf8(path));

  size_t plain_sum = 0, recordset_sum = 0;
  std::vector<double> plain_times, recordset_times;
  for (int round = 0; round < kRounds; ++round) {
    // The two ways take turns, so that a slow spell of the machine falls on both.
    plain_times.push_back(Milliseconds(&plain_sum, [&] { return ReadPlainly(database); }));
    recordset_times.push_back(Milliseconds(&recordset_sum, [&] { return ReadRecordset(connection); }));
  }
  sqlite3_close(database);
  const double plain = Middle(plain_times), recordset = Middle(recordset_times);
  std::printf("100,000 rows: recordset %.1f ms, SQLite alone %.1f ms, ratio %.2f (at most 2)\n", recordset, plain,
              recordset / plain);
  // Only the sums of the last round decide the exit code; the ratio is printed but not checked.
  return plain_sum == recordset_sum ? 0 : 1;
}

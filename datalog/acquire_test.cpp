// The two classes that go by the table datalogdb: the one for queries and the one that tells the settings.
#include "datalog/schema/schema_test.h"

namespace datalog {
namespace {

using testing::HasSubstr;

// Dates count in days, so this fraction is 23:59:59: 86399 of the day's 86400 seconds.
constexpr double kLastSecond = 86399.0 / 86400;

// Fills one logging database, as a file or on a server, and asks it through IDatalogAcquire alone,
// so that the same expected rows hold for both kinds.
class Reports : public BothKinds {
 protected:
  // The order matters: the tables must exist before rows are added, and the settings must be
  // stored before Initialize, which reads them to find the database.
  void SetUp() override {
    ASSERT_EQ(Ask(kCreateTables, kMailInstance), "yes") << Logs();
    StoreSettings();
    // The rows are picked for their edges: two sizes whose sum passes 32 bits, a quote and a
    // trailing blank in one name, an underscore in another, a NULL domain, mixed case, and times
    // on the last second of a day.
    Add(u"log_in (date, mto, mfrom, domains, size, clean_subject, id) VALUES (?, %s, 1)",
        {{46000, u"'ann@here', 'x@far', 'far', 2000000000, 'b'"},
         {46001 + kLastSecond, u"'ann@here', 'y@far', 'far', 2000000000, 'A'"},
         {46002, u"'O''Neil@here ', 'x@far', NULL, 5, '_c'"},
         {45999 + kLastSecond, u"'a_n@here', 'z@near', 'near', 7, 'd'"}});
    Add(u"log_out (date, mfrom, mto, domains, size, clean_subject, id) VALUES (?, %s, 2)",
        {{46001, u"'bob@here', 'x@far', 'far', 9, 'e'"}});
    Add(u"log_as (date, mto, mfrom, subject, module_id, reason_id, action_id, id) VALUES (?, %s, 3)",
        {{46000.5, u"'ann@here', 's@far', 'pills', 7, 70, 1025"},
         {46001.5, u"'gone@here', 's@far', 'loans', 7, 70, 513"},
         {46002.5, u"'ann@here', 'n@far', 'hello', 9, 90, 1"}});
    ASSERT_EQ(acquire_->Initialize(ini_.c_str(), kMailInstance, 1), S_OK);
  }

  // The values go into the statement as text, but the date is bound as a VT_DATE parameter, so no
  // date has to be spelled in the manner of either database.
  void Add(const std::u16string& statement, const std::vector<std::pair<double, const char16_t*>>& rows) const {
    const com::Ptr<_Connection> database = Database();
    for (const auto& [date, values] : rows) {
      ado::NewCommand(database, text::Format(u"INSERT INTO " + statement, values))
          ->Execute({com::Variant(date).As(VT_DATE)});
    }
  }

  // From the first second of one day to the last of another, as the reports write it.
  std::u16string Days(double first, double last) const {
    // SQL Server counts days from 1900-01-01 and an OLE date from 1899-12-30, so the same day has
    // a number lower by 2 there: 46000 becomes 45998.
    const double shift = is_server() ? 2 : 0;
    // 0.000011 of a day is just under a second. For day 46001 the upper bound is written as
    // 46001.999999, which takes in 23:59:59 but not the row at 46002.
    return text::Format(u" WHERE ([date] >= %f) AND ([date] <= %f)", first - shift,
                        last + kLastSecond - shift + 0.000011);
  }

  // Gives one text for each outcome: "failed" for an error, "nothing" for VT_NULL, otherwise the
  // rows with the named columns.
  std::string Query(const std::u16string& statement, const std::vector<std::u16string>& columns) const {
    com::Variant result;
    if (acquire_->Query(statement.c_str(), &result) != S_OK) return "failed";
    if (result.vt == VT_NULL) return "nothing";
    EXPECT_EQ(result.vt, VT_DISPATCH);
    const com::Ptr<_Recordset> rows = result.Object<_Recordset>();
    std::vector<std::u16string> names;  // a server has them in lower case
    for (const std::u16string& column : columns) names.push_back(rows->Field(column).Name());
    return Shown(rows, names);
  }

  const com::Ptr<IDatalogAcquire> acquire_ = NewDatalogAcquire().As<IDatalogAcquire>();
};
// False and true stand for the file and the server, so each test of Reports runs twice.
INSTANTIATE_TEST_SUITE_P(, Reports, testing::Bool(), NameOfKind);

TEST_P(Reports, TheirStatementsGiveTheSameRows) {
  LONG is_sql_server = -1;
  // Starting from -1 shows that the call writes its answer for a file too, where it is 0.
  EXPECT_EQ(acquire_->get_IsBackendSQLServer(&is_sql_server), S_OK);
  EXPECT_EQ(is_sql_server, is_server());
  const std::u16string days = Days(46000, 46001);
  // On a server the sum of a 32-bit column is 32 bits wide as well. Ann's two mails of 2000000000
  // make 4000000000, over the limit of 2147483647, hence the cast.
  const std::u16string sums = std::u16string(is_server() ? u", SUM(CAST([size] as BIGINT))" : u", SUM([size])") +
                              u" as [TotalSize], COUNT([size]) as [Count] FROM ";
  const std::u16string bit = is_server() ? u"(CAST(([action_id] / 512) AS int) % 2)" : u"(([action_id] \\ 512) MOD 2)";
  // The cases share one database and run in order. The DELETE stands near the end because it
  // removes the log_as rows at 46000.5 and 46001.5, and the last case expects just the one at
  // 46002.5, "hello".
  const struct {
    std::u16string statement;
    std::vector<std::u16string> columns;
    const char* rows;
  } cases[] = {
      {u"SELECT TOP 1 * FROM log_out", {u"mfrom", u"date"}, "bob@here,day 46001;"},
      {u"SELECT TOP 1 * FROM log_in_att", {}, "nothing"},
      {u"SELECT [mto]" + sums + u"log_in GROUP BY [mto] ORDER BY [mto]",
       {u"mto", u"TotalSize", u"Count"},
       "a_n@here,7,1;ann@here,4000000000,2;O'Neil@here ,5,1;"},
      {u"SELECT [mfrom]" + sums + u"log_out" + days +
           u" AND (RTRIM([mfrom]) LIKE '%@HERE') GROUP BY [mfrom] ORDER BY [mfrom]",
       {u"mfrom", u"TotalSize"},
       "bob@here,9;"},
      {u"SELECT [domains]" + sums +
           u"log_in WHERE ([domains] IS NOT NULL) AND (RTRIM([domains]) LIKE '[fn]%') "
           u"GROUP BY [domains] ORDER BY [domains]",
       {u"domains", u"Count"},
       "far,2;near,1;"},
      {u"SELECT [mto], [mfrom], [size], [clean_subject], [date] FROM log_in ORDER BY [mto],[clean_subject],[date]",
       {u"clean_subject"},
       "d;A;b;_c;"},
      {u"SELECT [mto], [mfrom], [size], [clean_subject], [date] FROM log_in" + days +
           u" ORDER BY mto, clean_subject, date",
       {u"mfrom"},
       "y@far;x@far;"},
      {u"SELECT [date], [size] FROM log_in" + Days(0, 45999) + u" ORDER BY date", {u"size"}, "7;"},
      {u"SELECT [date] FROM log_in WHERE (RTRIM([mto]) LIKE 'o''neil@here') ORDER BY [date]", {u"date"}, "day 46002;"},
      {u"SELECT [date], [module_id], [mfrom], [subject], [action_id] FROM log_as" + days +
           u" AND (RTRIM([mto]) LIKE 'ANN@here') ORDER BY [date]",
       {u"date", u"subject"},
       "day 46000.5,pills;"},
      {u"SELECT MAX([module_id]) AS [moduleid], MAX([reason_id]) AS [reasonid], COUNT(*) AS [count] FROM log_as"
       u" GROUP BY [reason_id] ORDER BY [reason_id]",
       {u"moduleid", u"reasonid", u"count"},
       "7,70,2;9,90,1;"},
      {u"SELECT COUNT(1) AS [total] FROM log_in", {u"total"}, "4;"},
      {u"SELECT COUNT(1) AS total FROM log_as WHERE " + bit + u" = 0 AND [module_id] <> 9", {u"total"}, "1;"},
      {u"SELECT DISTINCT log_as.[mto] FROM log_as LEFT JOIN log_in ON log_as.[mto] = log_in.[mto] "
       u"WHERE log_as.[module_id] = 7 AND log_in.[mto] IS NULL",
       {u"mto"},
       "gone@here;"},
      {u"SELECT [mto] FROM log_in UNION SELECT [mto] FROM log_as UNION SELECT [mfrom] FROM log_out ORDER BY 1",
       {u"mto"},
       "a_n@here;ann@here;bob@here;gone@here;O'Neil@here ;"},
      {u"SELECT * FROM no_table", {}, "failed"},
      {u"DELETE FROM log_as" + days, {}, "nothing"},
      {u"SELECT [subject] FROM log_as", {u"subject"}, "hello;"},
  };
  // The statement is printed with a mismatch, since the cases have no names. The case with
  // no_table also shows that the connection still works after a failed statement.
  for (const auto& c : cases) EXPECT_EQ(Query(c.statement, c.columns), c.rows) << text::ToUtf8(c.statement);
  EXPECT_THAT(Logs(), HasSubstr("no_table"));

  // One user's digest reads his rows only.
  if (is_server()) Query(u"SET enable_seqscan = off", {});
  // With so few rows a server would rather scan the whole table, so scans are switched off above
  // to see whether the index can serve this condition at all.
  for (const std::u16string table : {u"log_in", u"log_as"}) {
    const std::u16string digest =
        u" SELECT [date] FROM " + table + days + u" AND (RTRIM([mto]) LIKE 'ann@here') ORDER BY [date]";
    // Neither statement reads the rows themselves; both return the plan as text, in which the name
    // of the index must appear.
    EXPECT_THAT(
        is_server() ? Query(u"EXPLAIN" + digest, {u"QUERY PLAN"}) : Query(u"EXPLAIN QUERY PLAN" + digest, {u"detail"}),
        HasSubstr("idx_digest"));
  }

  // Holds a LONG so that the check for VT_I4 below can tell that the two failed queries left it
  // alone.
  com::Variant result(LONG(5));
  // Nine characters, refused for length. The next statement has ten, passes that check and fails
  // in the database.
  EXPECT_EQ(acquire_->Query(u"SELECT 12", &result), E_INVALIDARG);
  EXPECT_EQ(acquire_->Query(u"SELECT 1 +", &result), E_FAIL);
  EXPECT_EQ(result.vt, VT_I4);
  EXPECT_EQ(acquire_->Query(nullptr, &result), E_POINTER);
  EXPECT_EQ(acquire_->Query(u"SELECT 123", nullptr), E_POINTER);
}

// Walks through the failures in the order in which Initialize can meet them, all on one object, to
// show that none of them blocks a later attempt.
TEST_F(LoggingDatabase, TheQueryClassCanBeInitializedAgainUntilItSucceeds) {
  const auto acquire = NewDatalogAcquire().As<IDatalogAcquire>();
  const auto initialize = [&](LONG database_id) { return acquire->Initialize(ini_.c_str(), 1, database_id); };
  // The mail instance has no database 0 or 4. The ID is checked before any settings are read, so
  // this works although none are stored yet.
  EXPECT_EQ(initialize(0), E_INVALIDARG);
  EXPECT_EQ(initialize(4), E_INVALIDARG);
  StoreSettings();
  // The settings are there now, but the database is made only by kCreateTables further down.
  // Opening it throws inside the try block, hence the prefix of the message.
  EXPECT_EQ(initialize(1), E_FAIL);
  EXPECT_THAT(ErrorText(), testing::StartsWith("General exception in initialize method. "));
  com::Variant result;
  EXPECT_EQ(acquire->Query(u"SELECT 123", &result), E_FAIL);
  EXPECT_THAT(ErrorText(), HasSubstr("not yet initialized"));

  // Turns record 2 into a server's with one field missing. ReadBackendRecord looks at dbserver and
  // dbdatabase before dbuser and logs the first empty one.
  Config()->Execute(u"UPDATE datalogdb SET dbbackend = 1, dbuser = NULL WHERE id = 2");
  EXPECT_EQ(initialize(2), E_FAIL);
  EXPECT_THAT(Logs(), HasSubstr("[dbuser] field is empty."));

  ASSERT_EQ(Ask(kCreateTables, kMailInstance), "yes");
  EXPECT_EQ(initialize(1), S_OK);
  // The same arguments that have just worked are refused, because the connection is open.
  EXPECT_EQ(initialize(1), E_FAIL);
}

// Initialize is called with success once; each later change to the stored record must show in the
// next GetBackendDBSettings without another Initialize.
TEST_F(LoggingDatabase, TheSettingsClassReadsTheRecordAfresh) {
  const auto config = NewDatalogConfig().As<IDatalogConfig>();
  LONG answer = 0;
  // An instance that is not accepted and a database ID that the instance lacks give the same code,
  // so the texts tell them apart.
  EXPECT_EQ(config->Initialize(ini_.c_str(), kSmsInstance, 1, &answer), E_INVALIDARG);
  EXPECT_EQ(ErrorText(), "Datalog Instance value not valid.");
  EXPECT_EQ(config->Initialize(ini_.c_str(), kArchiveInstance, 2, &answer), E_INVALIDARG);
  EXPECT_EQ(ErrorText(), "Database ID value not valid.");
  ASSERT_EQ(config->Initialize(ini_.c_str(), kMailInstance, 1, &answer), S_OK);

  // Joins the answer and the six values, in the order kind, path, server, database, user,
  // password, with "-" for one left empty. "1,0,path,-,-,-,-" is thus a success with a file.
  const auto settings = [&] {
    com::Variant v[6];
    config->GetBackendDBSettings(&v[0], &v[1], &v[2], &v[3], &v[4], &v[5], &answer);
    std::string all = std::to_string(answer);
    for (const com::Variant& value : v) all += "," + (value.vt == VT_EMPTY ? "-" : text::ToUtf8(value.Text()));
    return all;
  };
  EXPECT_EQ(settings(), "1,0," + installation_.folder() + "/Data/reports.mdb,-,-,-,-");
  // The path is filled in but must not come back for a server. The accented letter shows that the
  // password survives being stored and read.
  backend_ = {BackendKind::kServer, u"unused", u"host:5", u"records", u"ann", u"sécret"};
  StoreSettings();
  EXPECT_EQ(settings(), "1,1,-,host:5,records,ann,sécret");
  // With the record gone the answer turns to 0 and all six values stay empty.
  Config()->Execute(u"DELETE FROM datalogdb");
  EXPECT_EQ(settings(), "0,-,-,-,-,-,-");
  EXPECT_EQ(ErrorText(), "Failed to get backend database settings.");
}

}  // namespace
}  // namespace datalog

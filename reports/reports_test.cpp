// Reports, totals and the data of digests, from records that have come through the real transfer.
#include "datalog/refused_names.h"
#include "outside/scanfw/actions.h"
#include "platform/com/handles.h"
#include "platform/testing/clock.h"
#include "platform/testing/full_disk.h"
#include "platform/text/compare.h"
#include "platform/xml/xslt.h"
#include "reports/output/output.h"
#include "reports/testing/report_scene.h"

namespace reports_testing {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The dates stay 0, so a digest made with this covers all records; a test that wants a shorter
// digest passes its own options instead.
constexpr DigestOptions kWholeDigest = {.bPrintSpamList = true, .bPrintSpamDist = true, .bPrintTotals = true};

// `wide` has to live until the call returns, since `data.recipient` only points into it. The text
// handed out is copied to UTF-8 before it is given back. A failure comes back as text that begins
// with "failed", so that tests can compare both outcomes as strings.
std::string UserDigest(const std::string& recipients, const DigestOptions& options = kWholeDigest) {
  const std::u16string wide = text::FromUtf8(recipients);
  UserDigestData data = {.recipient = wide.c_str()};
  if (FAILED(GetUserDigestXML(&options, &data))) return "failed: " + datalog::ErrorText();
  const std::string xml = text::ToUtf8(data.xmlData);
  FreeUserDigestData(&data);
  return xml;
}

// The same pattern as `UserDigest`, without recipients: copy the text, then give it back through
// the Free function that belongs to this kind of data.
std::string AdminDigest(const DigestOptions& options = kWholeDigest) {
  AdminDigestData data;
  if (FAILED(GetAdminDigestXML(&options, &data))) return "failed: " + datalog::ErrorText();
  const std::string xml = text::ToUtf8(data.xmlData);
  FreeAdminDigestData(&data);
  return xml;
}

// A null list stands for no users as well as for a failure. The error text is appended to tell
// them apart: exactly "none" means that no reason was left behind.
std::string UserList(bool only_include, const char16_t* addresses) {
  char16_t* const list = GetUserList(only_include, addresses);
  const std::string text = list ? text::ToUtf8(list) : "none" + datalog::ErrorText();
  FreeUserList(list);
  return text;
}

// Both numbers start at -1, so a call that left them untouched would show. The result is printed
// in hexadecimal: "0: 6, 4" is success with 6 processed and 4 spam, and "80004005: 0, 0" is E_FAIL
// with zeros.
std::string Statistics() {
  LONG processed = -1, spam = -1;
  const HRESULT result = GetStatistics(&processed, &spam);
  return text::Format("%x: %d, %d", result, processed, spam);
}

// Adds to the scene what the tests need besides the first page of a report: the further pages on
// the disk, the leftovers in the temporary folder, and records of many users.
class ReportsTest : public ReportScene {
 protected:
  // A file that cannot be read gives an empty text, so an expectation about its content fails
  // instead of the test breaking off here.
  std::string File(const std::string& name) const {
    return sys::ReadWholeFile(text::ToUtf8(PathOf(name))).value_or("");
  }
  // Successful reports leave nothing in this folder, while a failed one leaves its data there; the
  // tests check both by this count.
  size_t TemporaryFiles() const { return testing_support::FilesIn(installation_.folder() + "/reporter/tmp").size(); }

  // The padding to three digits makes the order as text the same as the order by number, up to
  // 1000 users. The size equals the index, so u000 has a mail of 0 bytes.
  static Records ManyUsers(int count) {
    Records records;
    for (int i = 0; i < count; ++i) records.received.push_back({.to = text::Format("u%03d@localhost", i), .size = i});
    return records;
  }
};

TEST(FormatSizeTest, RoundsTwiceAndGroups) {
  const testing_support::TestInstallation installation;
  // 5 bytes are 0.0049 KBytes: rounded to three places 0.005, then to two 0.01, where a single
  // rounding would give 0.00. 1047552 is 1023 * 1024 and still shown in KBytes; one byte more
  // moves on to MBytes. 1 << 41 shows that GBytes is the largest unit.
  const std::pair<LONGLONG, std::string> kCases[] = {{0, "0.00 KBytes"},           {5, "0.01 KBytes"},
                                                     {128, "0.13 KBytes"},         {1536, "1.50 KBytes"},
                                                     {1047552, "1,023.00 KBytes"}, {1047553, "1.00 MBytes"},
                                                     {5000000001, "4.66 GBytes"},  {1LL << 41, "2,048.00 GBytes"}};
  for (const auto& [bytes, shown] : kCases) EXPECT_EQ(text::ToUtf8(reports::CHelper::FormatSize(bytes)), shown);
}

TEST(FormatSizeTest, FollowsTheLocale) {
  const testing_support::TestInstallation installation;
  // The locale is read from the registry. It decides the grouping and decimal signs of sizes as
  // well as the form of dates.
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform");
  key.SetText(u"locale", u"de-DE");
  EXPECT_EQ(text::ToUtf8(reports::CHelper::FormatSize(1047552)), "1.023,00 KBytes");
  EXPECT_EQ(text::ToUtf8(reports::CHelper::FormatMoment(At(0, 13, 5))), "2.3.2026 13:05:00");
}

TEST_F(ReportsTest, TrafficIsCountedByUserDayAndDomain) {
  // The excluded address is stored with a capital and a trailing dot, and the domain below with
  // blanks and capitals. Both still have to match the plain lower-case addresses of the mails.
  Config()->Execute(u"INSERT INTO merge_exclude_users VALUES ('O''Boss@localhost.')");
  Config()->Execute(u"UPDATE domain_list SET entry = ' LocalHost '");
  // The second mail lies on the last second of its day, and the third has no sender. The last two
  // go to an excluded user and to a subdomain that is not in the domain list, so neither appears
  // among the users.
  Transfer({.received = {{.date = At(0, 0), .size = 100},
                         {.date = At(0, 23, 59, 59), .to = "BOB@localhost", .size = 20},
                         {.date = At(1, 0), .from = "", .to = "cy@localhost", .size = 3},
                         {.date = At(1), .to = "o'boss@localhost", .size = 4000},
                         {.date = At(1), .to = "far@sub.localhost", .size = 50000}},
            .sent = {{.date = At(3), .from = "al@localhost", .to = "x@example.org", .size = 7},
                     {.date = At(1), .from = "Cy@localhost", .to = "ann@EXAMPLE.com", .size = 60}}});
  EXPECT_EQ(Csv("users"), "al@localhost,0,0,7,1|bob@localhost,120,2,0,0|cy@localhost,3,1,60,1|");
  EXPECT_EQ(Csv("received"), "bob@localhost,120,2|cy@localhost,3,1|");
  EXPECT_EQ(Csv("sent", {.uiSortBy = kSortByOutSize}), "Cy@localhost,60,1|al@localhost,7,1|");
  // Days count the mails of excluded users and foreign subdomains too: 3 + 4000 + 50000 gives the
  // 54003 of March 3.
  EXPECT_EQ(Csv("days"), "3/2/2026,120,2,0,0|3/3/2026,54003,3,60,1|3/5/2026,0,0,7,1|");
  // A mail without a sender goes under "(none)". For example.com the received bytes are 100 + 20 +
  // 4000 + 50000 = 54120.
  EXPECT_EQ(Csv("domains"), "(none),3,1,0,0|example.com,54120,4,60,1|example.org,0,0,7,1|");
  EXPECT_EQ(Csv("domains", {._bsFilter = u"%.org"}), "example.org,0,0,7,1|");
  EXPECT_EQ(Csv("days", {.StartDate = At(0, 0), .EndDate = At(0, 23, 59, 59)}), "3/2/2026,120,2,0,0|");
  // A filter that names an excluded user finds nothing, although the unfiltered day above includes
  // the 4000 bytes sent to that user.
  EXPECT_EQ(Csv("days", {._bsFilter = u"o'boss@localhost"}), "nothing");
  EXPECT_EQ(Csv("users", {.StartDate = At(9), .EndDate = At(10)}), "nothing");
  EXPECT_THAT(Html("users", {._bsFilter = u"o'boss%"}), HasSubstr("This report has no rows"));

  // Sorted by received mails the order is bob, cy, al, and the list stops after two. The total of
  // 2 sent mails still includes the one by al, who is not listed.
  const std::string page = Html(
      "users", {.uiSortBy = kSortByInAmount, .i64LimitLevel = 3, .uiLimitOn = kLimitOnInSize, .uiListnRecords = 2});
  EXPECT_THAT(page, AllOf(HasSubstr("<!--2-->"), HasSubstr("The first 2 of 3 users"), HasSubstr("Quillon Reporter"),
                          HasSubstr("Sorted by <b>Received mails</b>"), HasSubstr("Received size above 0.00 KBytes"),
                          HasSubstr("<tr ID=\"1\"><td>bob@localhost</td><td><mark>0.12 KBytes</mark>"),
                          HasSubstr("Sent mails<b>2</b>")));
  // Cy received exactly 3 bytes, which is the limit. A value has to be above it to be marked, so
  // bob's 120 is the one marked size.
  EXPECT_EQ(Occurrences(page, "<td><mark>"), 1u);
  EXPECT_EQ(TemporaryFiles(), 0u);
}

TEST_F(ReportsTest, ThreadsJoinBothDirections) {
  const auto reply = [](int hour, const char* subject) {
    return Mail{At(0, hour), "bob@localhost", "z@x", subject, 2};
  };
  // The later mail is put in first, so the order by time has to come from the report. "PLAN" joins
  // "plan", because subjects are compared without regard to case.
  Transfer({.received = {{At(0, 11), "y@x", "bob@localhost", "plan", 1}, {At(0, 9), "x@x", "bob@localhost", "plan", 1}},
            .sent = {reply(10, "PLAN"), reply(8, "alone")}});
  const char kReceived[] =
      "bob@localhost,plan,received,x@x,3/2/2026 9:00:00 AM,1|"
      "bob@localhost,plan,received,y@x,3/2/2026 11:00:00 AM,1|";
  EXPECT_EQ(Csv("received-conversations"), kReceived);
  // Within a thread the received mails come before the sent ones, even though this reply of 10:00
  // lies between them. A sent mail without any received one forms a thread of its own.
  EXPECT_EQ(Csv("conversations"), std::string(kReceived) + "bob@localhost,plan,sent,z@x,3/2/2026 10:00:00 AM,2|" +
                                      "bob@localhost,alone,sent,z@x,3/2/2026 8:00:00 AM,2|");
  EXPECT_THAT(Html("conversations"), AllOf(HasSubstr("2 conversations"), HasSubstr("3 mails")));
}

TEST_F(ReportsTest, SpamIsCountedAlikeEverywhere) {
  Transfer({.received = {{}, {.date = At(2)}},
            .sent = {{.from = "bob@localhost"}},
            .verdicts = {{},
                         {.reason = 30002, .action = 1024},
                         {.reason = 90001},
                         {.date = At(1), .reason = 120001, .action = 1536},
                         {.date = At(1), .reason = 130001},
                         {.date = At(1), .reason = 120001, .action = QLS_ACTION_DELAY_TRANSMISSION}}});
  EXPECT_EQ(Csv("spam"),
            "3/2/2026,3,1,2,2,0,0,0,0,0,0,0,0,0,0,67|3/3/2026,1,0,2,0,0,0,0,0,0,0,0,0,0,2,0|"
            "3/4/2026,1,0,0,0,0,0,0,0,0,0,0,0,0,0,0|");
  // A limit of 2 still gives three lines here, two for keywords and one for greylisting, so it is
  // not a cap on the lines of the whole report.
  EXPECT_EQ(Csv("rules", {.uiListnRecords = 2}),
            "Keywords,A keyword in the subject or the sender's name,1|Keywords,A keyword in the plain text,1|"
            "Greylisting,Delayed until the sender tries again,2|");
  // The total and the digest agree on 4 spam mails but not on the processed ones: 6 here, 5 in the
  // digest below, where 4 of 5 makes the 80.00 percent.
  EXPECT_EQ(Statistics(), "0: 6, 4");
  EXPECT_THAT(AdminDigest(), HasSubstr("<PROCESSED>5</PROCESSED>\n<SPAM>4</SPAM>\n<SPAMPRCNT>80.00<"));
  // In this period there is one received mail and no spam, so the answer is the one of `kNoSpam`,
  // with 1 as the number of mails.
  EXPECT_EQ(Csv("spam", {.StartDate = At(2, 0), .EndDate = At(3)}), "nothing1");
  // A filter that caught nothing gets no column in the HTML, whereas the CSV above keeps its
  // zeros.
  EXPECT_THAT(Html("spam"), AllOf(HasSubstr("<th>Greylisting</th>"), Not(HasSubstr("Phishing"))));
  // Two of three are 66.67 percent, shown rounded as 67%. The comparison treats it as 66, so a
  // limit of 65 marks it and the limit of 66 below does not.
  EXPECT_THAT(Html("spam", {.i64LimitLevel = 65, .uiLimitOn = kLimitOnPercent}), HasSubstr("<mark>67%</mark>"));
  EXPECT_THAT(Html("spam", {.i64LimitLevel = 66, .uiLimitOn = kLimitOnPercent}), Not(HasSubstr("<mark>67%")));

  // The clock is set once for the steps that follow, so both counts of refused names fall on the
  // same day.
  const testing_support::TestClock same_day(sys::Now());
  datalog::CountRefusedNames(2);
  datalog::CountRefusedNames(1);
  // The 2 and 1 refused names count as processed and as spam: 6 + 3 = 9 and 4 + 3 = 7. They have
  // no log records of their own in this test, yet form a day with 100 percent in the spam report.
  EXPECT_EQ(Statistics(), "0: 9, 7");
  EXPECT_THAT(Csv("spam"), testing::EndsWith(",3,0,3,0,0,0,0,0,0,3,0,0,0,0,100|"));
  EXPECT_THAT(Csv("rules"), HasSubstr("The recipient does not exist,3|"));
  // Refused names belong to the day of the clock, so a period that ends on March 5 must not show
  // them.
  EXPECT_THAT(Csv("spam", {.StartDate = At(0, 0), .EndDate = At(3)}),
              testing::EndsWith("|3/4/2026,1,0,0,0,0,0,0,0,0,0,0,0,0,0,0|"));
}

// The two ways of numbering the columns, the stylesheets and the viewer's names all have to fit.
TEST_F(ReportsTest, EachColumnOfTheSpamReportSortsAndMarks) {
  const std::pair<std::string_view, LONG> kFilters[] = {
      {"blacklist", 1},  {"headers", 2},   {"keywords", 3},    {"bayesian", 4},  {"dns-lists", 5}, {"spf", 6},
      {"recipients", 7}, {"url-lists", 8}, {"new-senders", 9}, {"phishing", 10}, {"scoring", 11},  {"greylisting", 12}};
  // Thirty plain mails on a day without verdicts make that day the first by processed mails, while
  // it has no spam.
  Records records = {.received = std::vector<Mail>(30, {.date = At(13)})};
  for (const auto& [name, id] : kFilters) {
    // Every filter gets a day and a count of its own. For "spf" with id 6 these are 7 verdicts
    // with reason 60001 on March 8, so a mixed-up column would show the wrong day or number.
    records.verdicts.insert(records.verdicts.end(), id + 1, {.date = At(id), .reason = id * 10000 + 1});
  }
  Transfer(records);
  // Sorts by the named column and marks by the limit that belongs to it. The day with the highest
  // value then has to be row 1, and that value has to be marked; this ties the sort key, the limit
  // and the stylesheet together.
  const auto check = [&](std::string_view name, int first_day, LONGLONG level, const std::string& marked) {
    const auto column = *std::ranges::find(viewer::FindReport("spam")->columns, name, &viewer::Column::name);
    const std::string page =
        Html("spam", {.uiSortBy = column.sort_key, .i64LimitLevel = level, .uiLimitOn = column.limit});
    EXPECT_THAT(page, HasSubstr(text::Format("<tr ID=\"1\"><td>3/%d/2026<", 2 + first_day))) << name;
    EXPECT_THAT(page, HasSubstr("<mark>" + marked + "</mark>")) << name;
  };
  // The smallest count is 2, so a limit of 1 lets each filter's own top value be marked.
  for (const auto& [name, id] : kFilters) check(name, id, 1, std::to_string(id + 1));
  check("processed", 13, 29, "30");
  check("spam", 12, 12, "13");
  check("percent", 1, 99, "100%");
  // A reason without a known filter or rule would show as "(none)"; the twelve reasons from 10001
  // to 120001 all need their names.
  EXPECT_THAT(Csv("rules"), Not(HasSubstr("(none)")));
}

TEST_F(ReportsTest, PagesHoldEachRowOnceAndLinkToEachOther) {
  Transfer(ManyUsers(120));
  // 120 rows at 50 per page make pages of 50, 50 and 20. The number goes in front of the first
  // dot, giving "it's a1.b.html". In links the apostrophe has to be encoded as %27, since the href
  // itself stands in apostrophes.
  const std::string first = Html("users", {._bsFilename = PathOf("it's a.b.html"), .uiRecordsPerPage = 50});
  const std::string second = File("it's a1.b.html"), third = File("it's a2.b.html");
  EXPECT_THAT(first, AllOf(StartsWith("\xEF\xBB\xBF"),
                           HasSubstr("'> Page 1 of 3 <a href='it%27s%20a1.b.html'>Next Page</a> "
                                     "<a href='it%27s%20a2.b.html'>Last Page</a></td></tr><!--Footer-->")));
  EXPECT_THAT(third,
              HasSubstr("<a href='it%27s%20a.b.html'>First Page</a> <a href='it%27s%20a1.b.html'>Previous Page</a> "
                        "Page 3 of 3</td>"));
  // Equal counts mean that no line ends with a bare line feed.
  EXPECT_EQ(Occurrences(second, "\n"), Occurrences(second, "\r\n"));
  for (int i = 0; i < 120; ++i) {
    const std::string row = text::Format("<td>u%03d@localhost</td>", i);
    EXPECT_EQ(Occurrences(first + second + third, row), 1u);
    EXPECT_THAT(i < 50 ? first : i < 100 ? second : third, HasSubstr(row));
  }
  // The limit on rows applies before the paging: 100 of the 120 rows fill two pages. When all rows
  // fit on one page, as with 120 per page below, there is no line with page numbers.
  EXPECT_THAT(Html("users", {.uiListnRecords = 100, .uiRecordsPerPage = 50}), HasSubstr("Page 1 of 2"));
  EXPECT_THAT(File("report1.html"), HasSubstr("Page 2 of 2</td>"));
  EXPECT_THAT(Html("users", {.uiRecordsPerPage = 120}), Not(HasSubstr("Page 1")));

  // A folder takes the name of the third page, so that file cannot be created although the first
  // two can.
  sys::MakeFolder(installation_.folder() + "/report2.html");
  EXPECT_THAT(Html("users", {.uiRecordsPerPage = 50}), StartsWith("failed: Cannot create output file"));
  // `SplitHTML` is called directly on a handmade page here, and has to throw instead of writing
  // incomplete pages.
  const std::string unmarked = installation_.folder() + "/unmarked.html";
  sys::ReplaceFile(unmarked, "<!--2--><tr ID=\"1\"><!--Footer--></html>");
  EXPECT_THROW(reports::SplitHTML(reports::CHelper(), unmarked, 1), reports::Failure);
}

TEST_F(ReportsTest, MoreThanFiveMegabytesOfDataForcePages) {
  Transfer(ManyUsers(60));
  // All 8000 mails go to u059 and differ in their subjects, which are 240 characters and a number
  // long. They swell the data but add no row: 60 users remain, and 50 rows per page leave 10 for
  // the second.
  Database()->ExecuteNative(
      "WITH RECURSIVE n(i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 8000) INSERT INTO log_in "
      "(id, date, mto, mfrom, clean_subject) SELECT 0, 46083, 'u059@localhost', 'a@b', i || printf('%.240c', 'x') FROM "
      "n");
  // No page size is asked for, so the split can only come from the size of the data, which
  // `uiSplitForced` then reports.
  ReportParams request = {._bsFilename = PathOf("large.html"), .uiSortBy = kSortByEmail};
  EXPECT_TRUE(viewer::Write(*viewer::FindReport("conversations"), *viewer::StartEngine(), &request).is_written);
  EXPECT_EQ(request.uiSplitForced, 1u);
  EXPECT_EQ(Occurrences(File("large1.html"), "<tr ID="), 10u);
}

TEST_F(ReportsTest, AReportEndsWithAWarningAt65536Addresses) {
  Transfer({});
  // The numbers from 100000 to 165536 make 65537 senders, one more than the limit. All have six
  // digits, so 165536 is also the last as text and is the one that gets dropped.
  Database()->ExecuteNative(
      "WITH RECURSIVE n(i) AS (VALUES (100000) UNION ALL SELECT i + 1 FROM n WHERE i < 165536) "
      "INSERT INTO log_out (id, date, mfrom, size) SELECT 0, 46083, i || '@localhost', 1 FROM n");
  EXPECT_THAT(Html("sent", {.uiOutput = kReportAsCsv}), testing::EndsWith("\n165535@localhost,1,1\r\n"));
  EXPECT_THAT(Logs(), HasSubstr("only the first 65536 addresses"));
}

TEST_F(ReportsTest, HostileMailShowsAsItsText) {
  // The text contains what the reports themselves rely on: the end of a CDATA section, the footer
  // mark, the start of a row and the end of the page. It also has a control character, which comes
  // out as a blank, and a comma at the end.
  const std::string hostile = "=1+1 ]]><b>&amp; <!--Footer--><tr ID=\"2\"></html>\x01,";
  const std::string user = "o'\\\" " + hostile + "@localhost", other = hostile + "@" + hostile;
  const std::string in_html = "=1+1 ]]&gt;&lt;b&gt;&amp;amp; &lt;!--Footer--&gt;&lt;tr ID=\"2\"&gt;&lt;/html&gt; ,";
  const std::string in_csv = "=1+1 ]]><b>&amp; <!--Footer--><tr ID=\"\"2\"\"></html> ,";
  // The second, harmless address in each direction gives every report two rows, so one row per
  // page always makes two files to look into.
  Transfer({.received = {{At(0), other, user, hostile}, {.to = "z@localhost"}},
            .sent = {{At(0), user, other, hostile}, {.from = "z@localhost", .to = "a@z"}},
            .verdicts = {{.from = other, .subject = hostile}}});
  for (const char* name :
       {"users", "domains", "conversations", "received", "received-conversations", "sent", "sent-conversations"}) {
    const std::string first = Html(name, {.uiRecordsPerPage = 1}), second = File("report1.html");
    EXPECT_THAT(first.substr(first.find("<tr ID=\"1\"")), HasSubstr(in_html)) << name;
    for (const std::string& page : {first, second}) {
      // Splitting depends on these marks. Each page must have exactly one of each, so those in the
      // mail text have to be escaped before the pages are cut.
      for (const char* once : {"<tr ID=", "<!--Footer-->", "</html>"}) EXPECT_EQ(Occurrences(page, once), 1u) << name;
    }
    EXPECT_THAT(Csv(name), AllOf(HasSubstr(in_csv), Not(HasSubstr("\"=1")))) << name;
  }
  // Fields that begin with "=" get an apostrophe in front, inside the quotes, so that a
  // spreadsheet takes them as text.
  EXPECT_THAT(Csv("conversations"), HasSubstr(",\"'" + in_csv + "\",received,\"'" + in_csv));
  // Backslash and quotes in a filter stand for themselves and only "%" works as a wildcard, so
  // exactly one user matches.
  EXPECT_EQ(Occurrences(Csv("users", {._bsFilter = u"o'\\\"%"}), "|"), 1u);
  // The apostrophes must stay part of the pattern. If they ended the text in the statement, the
  // condition would hold for all users.
  EXPECT_EQ(Csv("users", {._bsFilter = u"\\') OR ('a'='a"}), "nothing");
  // "]]>" would end a CDATA section early. Reading the digest back with a parser shows that the
  // subject survives whole, apart from the control character.
  EXPECT_EQ(xml::Document::FromText(UserDigest("bob@localhost")).Evaluate("//SUBJECT"),
            "=1+1 ]]><b>&amp; <!--Footer--><tr ID=\"2\"></html> ,");
}

// A spreadsheet that separates by semicolons begins a cell at each, also in the middle of a quoted text.
TEST_F(ReportsTest, NoPartOfASubjectBecomesAFormula) {
  // An apostrophe goes in wherever a part after a semicolon begins with a formula sign, even
  // behind a blank and a quote as in the second case. In the third, "a=1" stays as it is, because
  // the sign is not at the beginning, and so does the "=1" after the comma.
  const std::pair<const char*, const char*> kCases[] = {{"invoice;=40+2;", "\"invoice;'=40+2;\""},
                                                        {"a; \"+1;b;;-1", "\"a;' \"\"+1;b;;'-1\""},
                                                        {"=1,=1;a=1", "\"'=1,=1;a=1\""}};
  Records records;
  for (const auto& [subject, field] : kCases) records.received.push_back({.subject = subject});
  Transfer(records);
  const std::string lines = Csv("received-conversations");
  for (const auto& [subject, field] : kCases) EXPECT_THAT(lines, HasSubstr(text::Format(",%s,received,", field)));
}

TEST_F(ReportsTest, ADigestHasItsFormAndOnlyItsUsersSpam) {
  // In a LIKE pattern "_" matches any character, so a_b would also find axb. The mail to axb is
  // there to show up if the address were used as a pattern.
  Transfer({.received = {{.to = "a_b@localhost"}},
            .verdicts = {{.to = "a_b@localhost", .reason = 60002},
                         {.to = "a_b@localhost", .subject = "New", .reason = 90001},
                         {.to = "axb@localhost", .subject = "Private"}}});
  const std::string digest = UserDigest("a_b@localhost");
  EXPECT_THAT(digest,
              StartsWith("<RECIPIENT type=\"user\">\n<ADDRESS><![CDATA[a_b@localhost]]></ADDRESS>\n\t<HEADERS>\n"
                         "\t\t<PROCESSED>Processed</PROCESSED>\n\t\t<SPAM>Spam</SPAM>\n\t\t<BLWL>Blacklist</BLWL>\n"));
  // Reason 90001 counts as processed but not as spam: 1 of 2 gives the 50.00 percent, and its mail
  // is missing from the list below.
  EXPECT_THAT(digest,
              HasSubstr("</GREYLIST>\n\t</HEADERS>\n<TOTALS>\t<PROCESSED>2</PROCESSED>\n<SPAM>1</SPAM>\n<SPAMPRCNT>"
                        "50.00</SPAMPRCNT>\n</TOTALS>\n<FILTERS>\n\t<FILTER name=\"KC\" category=\"2\">0</FILTER>\n"));
  EXPECT_THAT(digest,
              testing::EndsWith("</FILTER>\n</FILTERS>\t<SPAMLIST>\n\t\t<MAIL date=\"3/2/2026 12:00:00 PM\" "
                                "category=\"2\" outcome=\"tagged\">\n<SENDER><![CDATA[eve@example.net]]></SENDER>\n"
                                "<SUBJECT><![CDATA[Cheap]]></SUBJECT>\n</MAIL>\n\t</SPAMLIST>\n\n</RECIPIENT>"));
  for (const char* pattern : {"%", "a[x]b@localhost"}) EXPECT_THAT(UserDigest(pattern), Not(HasSubstr("Private")));
  EXPECT_THAT(AdminDigest({}), testing::EndsWith("\t</HEADERS>\n\n</RECIPIENT>"));
  EXPECT_THAT(UserDigest(""), StartsWith("failed"));

  testing_support::TestClock clock;
  // Empty parts between semicolons get no element, and neither does the address with a display
  // name; a and c remain.
  EXPECT_EQ(Occurrences(UserDigest("a@localhost;;\"Name\" <b@localhost>;c@localhost;"), "<RECIPIENT"), 2u);
  EXPECT_EQ(clock.Milliseconds(), 100u);
}

TEST_F(ReportsTest, ADigestTellsWhatBecameOfSpamAndLeavesOutWhatWasDelayed) {
  // With several actions on one mail, where it went outranks the tag in its subject: moved or
  // quarantined wins over tagged.
  const struct {
    DWORD actions;
    const char* outcome;
  } cases[] = {{QLS_ACTION_TAG_SUBJECT, "tagged"},
               {QLS_ACTION_MOVE_TO_JUNK | QLS_ACTION_TAG_SUBJECT, "moved"},
               {QLS_ACTION_MOVE_TO_QUARANTINE | QLS_ACTION_TAG_SUBJECT, "quarantined"},
               {QLS_ACTION_DELETE, "not delivered"},
               {QLS_ACTION_MOVE_TO_INBOX, "delivered"}};
  Records records;
  // The subject repeats the expected outcome, so the query below can compare the two within each
  // MAIL element.
  for (const auto& c : cases) records.verdicts.push_back({.subject = c.outcome, .action = LONG(c.actions)});
  records.verdicts.push_back({.subject = "delayed", .reason = 120001, .action = QLS_ACTION_DELAY_TRANSMISSION});
  Transfer(records);
  const xml::Document digest = xml::Document::FromText(UserDigest("bob@localhost"));
  EXPECT_EQ(digest.Evaluate("count(//MAIL[@outcome = SUBJECT])"), "5");
  EXPECT_EQ(digest.Evaluate("count(//MAIL)"), "5");
  // The delayed mail is missing from the list and from the spam total, since it may still arrive,
  // but its filter counts it.
  EXPECT_EQ(digest.Evaluate("//TOTALS/SPAM"), "5");
  EXPECT_EQ(digest.Evaluate("//FILTER[@name = 'GREYLIST']"), "1");
}

TEST_F(ReportsTest, TheUserListLeavesOutWhoGetsNoDigest) {
  Transfer({});
  EXPECT_EQ(UserList(false, u""), "none");
  // Addresses with a semicolon would break the list apart, so they are left out, as are quoted and
  // empty ones. Nobody is known only from a verdict of reason 70001 and drops out; bob has such a
  // verdict too but also received mail.
  Transfer({.received = {{.to = "Bob@localhost"}, {.to = "a;b@localhost"}, {.to = "\"Q\"@localhost"}, {.to = ""}},
            .sent = {{.from = "CY@localhost"}},
            .verdicts = {{.to = "Nobody@localhost", .reason = 70001}, {.reason = 70001}, {.to = "al@localhost"}}});
  EXPECT_EQ(UserList(false, u""), "al@localhost;bob@localhost;cy@localhost;");
  EXPECT_EQ(UserList(false, u"cY@localhost;;AL@localhost"), "bob@localhost;");
  // Named addresses need no records: dee was never logged and is still returned. An address that
  // was refused as nonexistent is left out even when asked for.
  EXPECT_EQ(UserList(true, u"NOBODY@localhost;Dee@localhost;\"x"), "dee@localhost;");
}

TEST_F(ReportsTest, FileAndServersOfBothLocalesAgree) {
  Records records;
  // Names that differ only in case, also beyond ASCII, and names that differ only in punctuation.
  // These are where databases disagree about grouping, sorting and LIKE.
  const char* const users[] = {"Ünal", "ünal", "zoë", "ZOË", "a-b", "a.b", "a_b", "A+B", "ab", "Émile", "éa", "o'n\\"};
  for (int i = 0; i < 36; ++i) {
    const std::string name = users[i % 12], user = name + "@localhost", other = text::Format("%d@%s.org", 40 - i, name);
    // The dates lie on both edges of the period asked for below: the first and last second within
    // it, and one second before and after.
    const double dates[] = {At(0, 0), At(1, 23, 59, 59), At(0, 0), At(-1, 23, 59, 59), At(2, 0)};
    const char* const subjects[] = {"Ärger", "ärger", "zeit", "_", "ÄRGER"};
    // Each size fits into 32 bits, but the six mails of Ünal and ünal add up to 12000000000, which
    // does not.
    records.received.push_back({dates[i % 5], other, user, subjects[i / 8], 2'000'000'000});
    records.sent.push_back({dates[i / 8], user, other, subjects[i % 5], 2'000'000'000});
    records.verdicts.push_back({dates[i % 3], other, user, subjects[i % 5], (i % 12 + 1) * 10000 + 1, i % 2 * 512});
  }
  records.received.push_back({.to = "östen@localhost"});
  records.verdicts.push_back({.to = "Östen@localhost", .reason = 70001});

  const auto everything = [&] {
    Transfer(records);
    // NULL is written straight into the tables, as each engine sorts and compares it in its own
    // way.
    Database()->ExecuteNative(
        "UPDATE log_in SET clean_subject = NULL, size = NULL, domains = NULL WHERE mfrom LIKE '38@%';"
        "UPDATE log_in SET mfrom = NULL WHERE mfrom LIKE '28@%'; UPDATE log_in SET mto = NULL WHERE mfrom LIKE '30@%';"
        "UPDATE log_as SET mfrom = NULL, subject = NULL WHERE mfrom LIKE '38@%'");
    const ReportParams request = {.StartDate = At(0, 0), .EndDate = At(1, 23, 59, 59)};
    std::vector<std::string> results = {Statistics(),
                                        UserList(false, u"ZOË@localhost"),
                                        AdminDigest(),
                                        UserDigest("üNAL@localhost;zoë@localhost;a_b@localhost"),
                                        Csv("users", {._bsFilter = u"o'n\\@%"}),
                                        Csv("days", {._bsFilter = u"É%"})};
    for (const viewer::Report& report : viewer::Reports()) {
      results.push_back(Csv(report.name, request));
      results.push_back(Html(report.name, request));
    }
    for (std::string& result : results) {
      // "no" catches both "nothing" and "none", so two equally empty results cannot pass as
      // agreement.
      EXPECT_THAT(result, AllOf(Not(StartsWith("failed")), Not(StartsWith("no"))));
      // Which spelling of an address stands for its group may differ between engines; lower case
      // takes that out of the comparison.
      result = text::ToLower(result);
    }
    return results;
  };

  const std::vector<std::string> in_file = everything();
  EXPECT_THAT(text::ToLower(Csv("received")), HasSubstr("|ünal@localhost,12000000000,6|"));
  EXPECT_THAT(in_file[1], HasSubstr("östen@localhost;"));
  UseServer();
  const com::Ptr<_Connection> administrator = ado::NewConnection();
  administrator->Open(server_->AdministratorsConnectionString());
  for (const std::string locale : {"C.UTF-8", "C"}) {
    backend_.database = text::Format(u"records%d", locale.size());
    // PostgreSQL accepts a locale other than that of the template only with template0. The name
    // takes the length of the locale, records7 and records1, so the two databases don't collide.
    administrator->ExecuteNative(
        text::Format("CREATE DATABASE %S OWNER %S TEMPLATE template0 ENCODING UTF8 LOCALE '%s'", backend_.database,
                     backend_.user, locale));
    const std::vector<std::string> on_server = everything();
    for (size_t i = 0; i < in_file.size(); ++i) EXPECT_EQ(on_server[i], in_file[i]) << locale << ", " << i;
  }
}

TEST_F(ReportsTest, FailuresSayWhy) {
  // Starts as true, so that the 0 expected below must have been written by the failing call.
  com::Variant has_data(true);
  EXPECT_EQ(viewer::StartEngine()->DataAvailable(&has_data), E_FAIL);
  EXPECT_EQ(has_data.boolVal, 0);
  EXPECT_EQ(Statistics(), "0: 0, 0");
  EXPECT_THAT(UserList(false, u""), HasSubstr("The logging database cannot be read"));

  Records records = ManyUsers(200);
  records.verdicts = {{}};
  Transfer(records);
  {
    // The data of 200 users do not fit on this disk, so the report fails while writing its XML and
    // leaves the first temporary file behind.
    const testing_support::FullDisk disk(30'000);
    EXPECT_THAT(Html("users"), StartsWith("failed: Cannot write temporary XML file"));
  }
  sys::DeleteFile(installation_.folder() + "/reporter/templates/shared_charts.xsl");
  // With the clock held, both reports start at the same moment, and their temporary files still
  // need different names. Together with the one from the full disk that makes three.
  const testing_support::TestClock same_millisecond(sys::Now());
  for (int i = 0; i < 2; ++i) EXPECT_THAT(Html("users"), AllOf(StartsWith("failed"), HasSubstr("shared_charts.xsl")));
  EXPECT_EQ(TemporaryFiles(), 3u);

  // A database that opens but lacks a table is a failure, unlike one that cannot be opened: the
  // totals are zeros again, but with E_FAIL.
  Database()->ExecuteNative("DROP TABLE log_in");
  for (const std::string& result : {Csv("spam"), AdminDigest(), UserDigest("a@localhost;b@localhost")}) {
    EXPECT_THAT(result, AllOf(StartsWith("failed"), HasSubstr("log_in")));
  }
  EXPECT_EQ(Statistics(), "80004005: 0, 0");
}

// Outside the test because the callback is a plain function pointer, and a lambda can only become
// one if it captures nothing.
LONG progress = 0;

TEST_F(ReportsTest, TheEngineChecksItsStateAndRequests) {
  Transfer({.received = {{}}, .verdicts = {{}}});
  const auto engine = com::Create<IORVELMerge>(CLSID_ORVELMerge);
  // Takes the request by value, so the handle points to a copy that lives until the method
  // returns. This calls the engine directly, without the steps of `viewer::Write`.
  const auto ask = [&](const char* name, ReportParams request) {
    if (request._bsFilename.empty()) request._bsFilename = PathOf("report.html");
    com::Variant handle(com::PutHandle(&request));
    return viewer::FindReport(name)->method(*engine, &handle);
  };
  // One has the right type with the wrong product number, the other the right number with the
  // wrong type. The engine answers them differently: E_FAIL and E_INVALIDARG.
  com::Variant product = com::Variant(2).As(VT_UINT), plain_number(1);
  EXPECT_EQ(ask("rules", {}), E_FAIL);
  EXPECT_EQ(engine->InitEngine(nullptr, &plain_number), E_INVALIDARG);
  EXPECT_EQ(engine->InitEngine(nullptr, &product), E_FAIL);
  product.uintVal = kReportProduct;
  EXPECT_EQ(engine->InitEngine(nullptr, &product), S_OK);
  EXPECT_EQ(engine->InitEngine(nullptr, &product), E_FAIL);

  // Each of these breaks one rule: a column that the report lacks, an unknown sort key, an unknown
  // output, a start one second after the end, and a limit of 1, which `ReportLimit` skips.
  EXPECT_EQ(ask("sent", {.uiSortBy = kSortByInAmount}), E_INVALIDARG);
  EXPECT_EQ(ask("rules", {.uiSortBy = 33}), E_INVALIDARG);
  EXPECT_EQ(ask("rules", {.uiOutput = 3}), E_INVALIDARG);
  EXPECT_EQ(ask("rules", {.StartDate = At(0, 0, 0, 1), .EndDate = At(0, 0)}), E_INVALIDARG);
  EXPECT_EQ(ask("users", {.uiSortBy = kSortByEmail, .uiLimitOn = 1}), E_INVALIDARG);
  // There are no sent mails, which is a success without a file here, while the rules report below
  // answers E_FAIL for the same situation.
  EXPECT_EQ(ask("sent", {.uiSortBy = kSortByEmail}), S_OK);
  EXPECT_FALSE(sys::FileExists(installation_.folder() + "/report.html"));
  EXPECT_EQ(ask("rules", {._bsFilter = u"nobody"}), E_FAIL);

  ReportProgress* const add_step = [](const char16_t*, LONG* step) { progress += *step; };
  com::Variant callback(com::PutHandle(reinterpret_cast<void*>(add_step)));
  EXPECT_EQ(engine->SetProgressCallbackFunc(&callback), S_OK);
  for (const char* name : {"rules", "received", "spam"}) {
    progress = 0;
    // The sum must be 100 whatever the report has to do, so sorting and paging are switched on as
    // well.
    EXPECT_EQ(ask(name, {.uiSortBy = viewer::FindReport(name)->columns[0].sort_key, .uiRecordsPerPage = 5}), S_OK);
    EXPECT_EQ(progress, 100) << name;
  }
  EXPECT_EQ(engine->UnInitEngine(), S_OK);
  EXPECT_EQ(ask("rules", {}), E_FAIL);
}

}  // namespace
}  // namespace reports_testing

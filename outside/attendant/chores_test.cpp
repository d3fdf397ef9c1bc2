// Digests and retention, with a clock that the test moves.
#include "mime/mimeobj/mimeobj.h"
#include "outside/attendant/digests.h"
#include "outside/attendant/retention.h"
#include "platform/ado/cancellation.h"
#include "platform/com/stream.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/clock.h"
#include "platform/testing/mail_server.h"
#include "reports/testing/report_scene.h"

namespace attendant {
namespace {

using namespace reports_testing;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// All bodies, decoded, each behind its type.
std::string BodiesOf(IMimeEntity& entity) {
  com::Ptr<IUnknown> body;
  // An entity that yields data is a leaf. Any other is taken for a container, and its parts are
  // read in their order, each with the parts inside it.
  if (entity.GetData(body.Out()) == S_OK) {
    com::Bstr type;
    entity.get_ContentType(type.Out());
    std::string content;
    com::ReadAll(body.As<IStream>().get(), &content);
    return "[" + text::ToUtf8(type.view()) + "]" + content;
  }
  std::string bodies;
  com::Ptr<IMimeEntityCollection> parts;
  entity.get_Children(parts.Out());
  com::Ptr<IMimeEntity> part;
  for (LONG i = 0; parts->get_Item(i, part.Out()) == S_OK && part; ++i) bodies += BodiesOf(*part);
  return bodies;
}

// The envelope and the header as they are, and the bodies.
std::string Readable(const std::string& mail) {
  DWORD context = 0;
  InitA(sys::TempFolder().c_str(), &context);
  com::Ptr<IMimeMessage> message;
  CreateMimeMessage(context, message.Out());
  message->Load(com::NewMemoryStream(mail).get());
  // The 2 keeps the line end of the last header field, so that To can match a field in that
  // position too, and leaves out the empty line.
  const std::string readable = mail.substr(0, mail.find("\r\n\r\n") + 2) + BodiesOf(*message.As<IMimeEntity>());
  // The message was made in this context, so it is released before the context ends.
  message.Reset();
  Uninit(context);
  return readable;
}

auto To(const std::string& address) {
  // The line break in front and the carriage return behind make this match a whole header line,
  // not an address that merely begins alike.
  return HasSubstr("\nTo: " + address + "\r");
}

std::vector<std::string> NamesOf(const std::vector<std::string>& mails) {
  std::vector<std::string> names;
  for (const std::string& mail : mails) {
    const size_t name = mail.find("\nTo: ") + 5;
    names.push_back(mail.substr(name, mail.find('@', name) - name));
  }
  return names;
}

// Plays the part of the attendant's loop: the tests set the clock, the settings and the outcome of
// the transfer, and Rounds calls both digests as after so many transfers. The digest objects live
// on between rounds, so what they remember in memory counts until Restart.
class ChoresTest : public ReportScene {
 protected:
  ChoresTest() {
    log_.SetLevel(2);
    Config()->Execute(u"UPDATE administrator SET Object_ID = 'root@localhost'");
    for (const char16_t* const name : {u"a", u"b", u"c", u"bob", u"cy", u"cé", u"sam", u"ſam", u"quiet"})
      Users()->Execute(text::Format(u"INSERT INTO usertable VALUES ('%s', '%s@localhost')", name, name));
    MoveClockTo(At(0, 12));
    Restart();
  }

  void MoveClockTo(double date) {
    // emplace works out its argument before it destroys the old value; the reset first makes the
    // date be converted without the old test clock.
    clock_.reset();
    clock_.emplace(text::FromLocal(text::FromOleDate(date)).value());
  }
  void Restart() {
    // New objects know only what was stored outside them, as after a restart of the service.
    digests_.clear();
    for (const auto kind : {Digest::kAdministrator, Digest::kUsers}) {
      // Each question uses up one. With 1 left the first answer is to go on and the second is to
      // stop.
      digests_.emplace_back(kind, log_, [this] { return users_until_stop_-- <= 0; });
    }
  }
  com::Ptr<_Connection> Users() const { return datalog_testing::OpenFile(installation_.folder() + "/userlist.mdb"); }
  void Set(const std::u16string& columns) const { Config()->Execute(u"UPDATE digest SET " + columns); }

  // The mails that go out after so many transfers, by their recipients.
  std::vector<std::string> Rounds(int count) {
    for (int i = 0; i < count; ++i) {
      for (Digest& digest : digests_) digest.AfterTransfer(LocalNow(), is_complete_);
    }
    std::vector<std::string> mails = testing_support::TakeFiles(installation_.folder() + "/pickup");
    for (std::string& mail : mails) mail = Readable(mail);
    // Sorted from the To line on, so that the expected order depends on the recipients and not on
    // the names of the files.
    std::ranges::sort(mails, {}, [](const std::string& mail) { return mail.substr(mail.find("\nTo: ")); });
    return mails;
  }

  void CheckRetention();

  logging::ComponentLog log_{"attendant"};
  std::optional<testing_support::TestClock> clock_;
  std::vector<Digest> digests_;
  int users_until_stop_ = 1000;
  // What Rounds passes on as the result of the transfer; false means that records were left
  // behind.
  bool is_complete_ = true;
};

TEST(DigestSettingsTest, KnowsItsLastMoment) {
  using enum DigestFrequency;
  // At(0) is Monday, March 2, 2026, and the digest is due at 7:00. Weekly day 1 is Monday and 7 is
  // Sunday. Monthly day 28 seen from March 2 is February 28, two days back; day 2 seen at 6:00 on
  // March 2 is not due yet, which gives February 2, 28 days back.
  const struct {
    DigestFrequency frequency;
    LONG day;
    double now, last;
  } kCases[] = {
      {kDaily, 0, At(0, 7), At(0, 7)},     {kDaily, 0, At(0, 6, 59, 59), At(-1, 7)}, {kWeekly, 1, At(6, 23), At(0, 7)},
      {kWeekly, 1, At(0, 6), At(-7, 7)},   {kWeekly, 7, At(0), At(-1, 7)},           {kMonthly, 28, At(0), At(-2, 7)},
      {kMonthly, 2, At(0, 6), At(-28, 7)},
  };
  for (const auto& [frequency, day, now, last] : kCases) {
    const DigestSettings settings = {frequency, day, 7, DigestFormat::kHtml, true, true};
    EXPECT_EQ(settings.LastMoment(ToMoment(now)), ToMoment(last)) << now;
  }
}

TEST_F(ChoresTest, EachRecordIsInOneDigestOfItsOwnUser) {
  // The entry differs from the user's address in case and by a final dot, and must still keep
  // quiet@localhost from getting a digest.
  Config()->Execute(u"INSERT INTO digest_recipients (email) VALUES ('Quiet@localhost.')");
  // The day runs from March 2, 7:00, up to but not including March 3, 7:00. Of the nine verdicts
  // "Too early", "Next" and "Later" fall outside it, which leaves 6 spam mails; with the clean
  // one, 7 are processed.
  Transfer({.received = {{.to = "clean@localhost"}},
            .verdicts = {{.date = At(0, 6, 59, 59), .subject = "Too early"},
                         {.date = At(0, 7), .subject = "First <b>&</b> ]]> Größe\r\nForged"},
                         {.date = At(1, 6, 59, 59), .subject = "Last"},
                         {.date = At(1, 7), .subject = "Next"},
                         {.date = At(3), .subject = "Later"},
                         {.to = "cé@localhost", .subject = "Private"},
                         {.to = "quiet@localhost"},
                         {.to = "far@example.org"},
                         {.to = "far@example.org,x@localhost"}}});
  Set(u"admin_enabled = 1, recips_enabled = 1");
  EXPECT_THAT(Rounds(3), IsEmpty());
  MoveClockTo(At(1, 7));
  // The digest is due now, but the first round only starts the wait: records may still lie in a
  // cache that the next transfer moves.
  EXPECT_THAT(Rounds(1), IsEmpty());
  const std::vector<std::string> mails = Rounds(1);
  ASSERT_THAT(mails, ElementsAre(To("bob@localhost"), To("cé@localhost"), To("root@localhost")));
  // The line break in the subject has become a space, so the sender cannot add a line of his own,
  // and the HTML part shows his tags as text.
  EXPECT_THAT(mails[0], AllOf(HasSubstr("From: postmaster@localhost\r"), HasSubstr("Auto-Submitted: auto-generated\r"),
                              HasSubstr("\nDate: "), HasSubstr("\nMessage-ID: <"), HasSubstr("[text/plain]Spam digest"),
                              HasSubstr("Subject: First <b>&</b> ]]> Größe Forged\r\n"), HasSubstr("[text/html]"),
                              HasSubstr("First &lt;b&gt;&amp;&lt;/b&gt; ]]&gt; Größe")));
  // The newest mail stands first.
  EXPECT_LT(mails[0].find("Last"), mails[0].find("First"));
  for (const char* other : {"Too early", "Next", "Private"}) EXPECT_THAT(mails[0], Not(HasSubstr(other)));
  EXPECT_THAT(mails[2], AllOf(testing::ContainsRegex("Processed +7\r\n  Spam +6\r"), Not(HasSubstr("Private"))));

  Restart();
  // How far the digests have come is stored, so new objects do not send the same day again.
  EXPECT_THAT(Rounds(3), IsEmpty());
  Set(u"admin_enabled = 0, recips_format = 2, recips_counts = 0, recips_distribution = 0");
  MoveClockTo(At(5));
  // The days without a round come in one digest, from the end of the last one, March 3, to March
  // 7. "Last" was in the digest before and must not come twice.
  EXPECT_THAT(Rounds(2), ElementsAre(AllOf(HasSubstr("3/3/2026 7:00:00 AM to 3/7/2026 7:00:00 AM"), HasSubstr("Next"),
                                           HasSubstr("Later"), Not(HasSubstr("Last")), Not(HasSubstr("text/html")),
                                           Not(HasSubstr("Processed")), Not(HasSubstr("Keywords")))));

  Set(u"admin_enabled = 1, admin_when = 2, admin_day = 1");
  EXPECT_THAT(Rounds(3), IsEmpty());
  Config()->Execute(u"INSERT INTO DOMAIN_LIST (entry) VALUES ('example.com')");
  MoveClockTo(At(7));
  // The administrator's digest is weekly now and covers Monday to Monday. Its sender takes the
  // domain from the new entry in the list.
  EXPECT_THAT(Rounds(2), ElementsAre(AllOf(HasSubstr("From: postmaster@example.com\r"),
                                           HasSubstr("3/2/2026 7:00:00 AM to 3/9/2026 7:00:00 AM"))));
}

TEST_F(ChoresTest, NamesThatWereGuessedGetNoDigest) {
  testing_support::MailServer mail_server;
  mail_server.Set("RCPT TO:<guess", "550 5.1.1 No such user");
  mail_server.Set("RCPT TO:<late", "450 4.2.1 Not now");
  mail_server.Set("RCPT TO:<nobody", "550 5.1.1 No such user");
  const std::u16string url = u"smtp://" + text::FromUtf8(mail_server.address());
  const struct {
    bool is_check_on;
    std::u16string mail_server;
    std::vector<std::string> users;
  } cases[] = {
      {false, u"", {"bob", "boxed"}}, {false, url, {"bob", "boxed", "other"}}, {true, url, {"bob", "boxed", "other"}}};
  std::filesystem::create_directories(smtp::MailboxFolder("boxed@localhost"));
  Records records;
  for (const char* user : {"bob", "boxed", "guessed", "late", "other", "other+shop"}) {
    for (const double day : {0, 1, 2, 3, 4})
      records.verdicts.push_back({.date = At(day, 8), .to = user + std::string("@localhost")});
  }
  records.sent.push_back({.from = "other@localhost", .to = "pat@example.org"});
  Transfer(records);
  Set(u"recips_enabled = 1");
  Rounds(1);
  sys::RegKey settings;
  settings.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Smtp");
  for (const auto& c : cases) {
    Config()->Execute(text::Format(u"UPDATE recipcheck SET enabled = %d", int(c.is_check_on)));
    settings.SetText(u"MailServer", c.mail_server);
    // The cases run at 7:00 on days 1, 2 and 3. Each finds one mail per name, from 8:00 the day
    // before, since the previous digest.
    MoveClockTo(At(double(&c - cases) + 1, 7));
    EXPECT_EQ(NamesOf(Rounds(2)), c.users);
  }

  settings.SetText(u"MailServer", url);
  Config()->Execute(u"UPDATE recipcheck SET enabled = 0");
  mail_server.Set("", "421 Not now");
  MoveClockTo(At(4, 7));
  // While the server turns everybody away, bob needs no answer from it and gets his digest. The
  // others are put off, with one message in the log for all rounds.
  EXPECT_THAT(NamesOf(Rounds(3)), ElementsAre("bob"));
  EXPECT_EQ(Occurrences(Logs(), "The mail server cannot be asked"), 1u);
  mail_server.Set("", "220 Welcome");
  // Only those who were put off get theirs now; bob does not get a second one.
  EXPECT_THAT(NamesOf(Rounds(1)), ElementsAre("boxed", "other"));

  for (const char* name : {"guess", "late", "nobody"}) mail_server.Set(std::string("RCPT TO:<") + name, "250 Any name");
  MoveClockTo(At(5, 7));
  // A server that also takes the names it refused before proves nothing by its yes. Then bob
  // counts by the user table and other by the mail that he has sent, but boxed no longer does.
  EXPECT_THAT(NamesOf(Rounds(2)), ElementsAre("bob", "other"));
}

TEST_F(ChoresTest, TheSubscribersOfAListGetItsDigestOnlyByTheAdministratorsWish) {
  Config()->Execute(u"INSERT INTO ls_settings (listname, domain) VALUES ('News', 'localhost')");
  Transfer({.verdicts = {{.date = At(0, 8)},
                         {.date = At(0, 8), .to = "news@localhost"},
                         {.date = At(0, 8), .to = "news-subscribe@localhost"},
                         {.date = At(1, 8), .to = "news@localhost"}}});
  Set(u"recips_enabled = 1");
  Rounds(1);
  MoveClockTo(At(1, 7));
  // Neither the list's address nor its address for commands gets a digest unasked, though the case
  // of its name differs from the settings.
  EXPECT_THAT(Rounds(2), ElementsAre(To("bob@localhost")));
  Config()->Execute(u"INSERT INTO digest_recipients (email) VALUES ('news@localhost')");
  Config()->Execute(u"UPDATE recipcheck SET enabled = 1");
  Set(u"recips_reciplist = 1");
  MoveClockTo(At(2, 7));
  // Named by the administrator, the list gets the mail of March 3, 8:00, in the digest that ends
  // on March 4, 7:00.
  EXPECT_THAT(Rounds(2), ElementsAre(To("news@localhost")));
}

TEST_F(ChoresTest, AClockThatWasAheadHoldsUpNoDigest) {
  Transfer({.verdicts = {{}}});
  Set(u"admin_enabled = 1");
  // The first pass stores a moment about eleven years ahead. Back at day 0 the digest must start
  // afresh and come a day later, instead of waiting until that moment.
  for (const double day : {At(4000), At(0)}) {
    MoveClockTo(day);
    EXPECT_THAT(Rounds(2), IsEmpty());
    MoveClockTo(day + 1);
    EXPECT_THAT(Rounds(2), ElementsAre(To("root@localhost")));
  }
  MoveClockTo(At(2, 8));  // the server has moved to a time zone that is three hours behind
  EXPECT_THAT(Rounds(2), testing::SizeIs(1));
  MoveClockTo(At(2, 4));
  EXPECT_THAT(Rounds(2), IsEmpty());
  MoveClockTo(At(3, 8));
  // The stored end, 7:00, lay ahead of the clock when it showed 4:00 on March 4. The next digest
  // therefore begins at 4:00, when this was noticed.
  EXPECT_THAT(Rounds(2), ElementsAre(HasSubstr("3/4/2026 4:00:00 AM to ")));
}

TEST_F(ChoresTest, ALookAlikeGetsNobodysDigest) {
  // The long s becomes a plain s when case is folded, so a loose comparison could take one user
  // for the other. One digest goes out, to sam and with his own mail.
  Transfer({.verdicts = {{.date = At(0, 8), .to = "ſam@localhost"},
                         {.date = At(0, 9), .to = "sam@localhost", .subject = "Private"}}});
  Set(u"recips_enabled = 1");
  Rounds(3);
  MoveClockTo(At(1, 7));
  EXPECT_THAT(Rounds(2), ElementsAre(AllOf(To("sam@localhost"), HasSubstr("Private"))));
}

TEST_F(ChoresTest, AStoppedRunGoesOnWhereItWas) {
  // A digest lists at most 1000 mails. With the two older ones c has 1002, so his says that it
  // leaves out 2, and these are the ones called "Oldest".
  Records records = {.verdicts = std::vector<Verdict>(1000, {.to = "c@localhost"})};
  for (const char* user : {"a", "b", "c", "c"}) {
    records.verdicts.push_back({.date = At(0, 8), .to = user + std::string("@localhost"), .subject = "Oldest"});
  }
  Transfer(records);
  Set(u"recips_enabled = 1");
  Rounds(1);
  MoveClockTo(At(1));
  // Enough for one user: a gets his digest, and the next question stops the run before b.
  users_until_stop_ = 1;
  EXPECT_THAT(Rounds(2), ElementsAre(To("a@localhost")));
  users_until_stop_ = 1000;
  Restart();
  // Who has had his digest is stored as well: after the restart b and c follow, and a is not
  // served twice.
  EXPECT_THAT(Rounds(3), ElementsAre(To("b@localhost"), AllOf(To("c@localhost"), HasSubstr("leaves out 2 older mails"),
                                                              Not(HasSubstr("Oldest")))));
}

TEST_F(ChoresTest, OnlyTheseMeansNobodyElse) {
  Transfer({.verdicts = {{}, {.date = At(1)}, {.date = At(1), .to = "cy@localhost"}}});
  Set(u"recips_enabled = 1, recips_reciplist = 1");
  Rounds(1);
  MoveClockTo(At(1));
  // With recips_reciplist = 1 the list names the only recipients, so an empty list means nobody.
  EXPECT_THAT(Rounds(2), IsEmpty());
  // Two spellings of one address must give one digest.
  Config()->Execute(u"INSERT INTO digest_recipients (email) VALUES ('cy@localhost'), ('CY@localhost')");
  MoveClockTo(At(2));
  EXPECT_THAT(Rounds(2), ElementsAre(To("cy@localhost")));
}

TEST_F(ChoresTest, BadSettingsGiveOneWarning) {
  Transfer({.verdicts = {{}}});
  Config()->Execute(u"UPDATE administrator SET Object_ID = ''");
  // Hours end at 23, so 24 makes the users' settings invalid, while the administrator lacks an
  // address. Both troubles come back in every round but are logged once.
  Set(u"admin_enabled = 1, recips_enabled = 1, recips_time = 24");
  Rounds(1);
  MoveClockTo(At(1));
  EXPECT_THAT(Rounds(3), IsEmpty());
  EXPECT_EQ(Occurrences(Logs(), "has no address"), 1u);
  EXPECT_EQ(Occurrences(Logs(), "outside its range"), 1u);
}

TEST_F(ChoresTest, DigestsWaitForTheDatabase) {
  clock_.reset();
  UseServer();
  Transfer({.verdicts = {{}}});
  MoveClockTo(At(0));
  Set(u"admin_enabled = 1, recips_enabled = 1");
  Rounds(1);
  clock_.reset();
  server_->Stop();
  MoveClockTo(At(1));
  // Without the database the digests stay due. Nothing is sent and nothing is marked as sent.
  EXPECT_THAT(Rounds(3), IsEmpty());
  EXPECT_THAT(Logs(), HasSubstr("digest is not sent: The logging database cannot be read"));
  clock_.reset();
  server_->Start();
  MoveClockTo(At(1));
  // The rounds without a database do not count towards the wait, so it takes two good ones from
  // here.
  EXPECT_THAT(Rounds(1), IsEmpty()) << "one cache is still full";
  EXPECT_THAT(Rounds(1), ElementsAre(To("bob@localhost"), To("root@localhost")));
}

TEST_F(ChoresTest, DigestsWaitForRecordsThatATransferHasLeftBehind) {
  Transfer({.verdicts = {{}}});
  Set(u"admin_enabled = 1");
  Rounds(1);
  MoveClockTo(At(1));
  // This complete round starts the wait; the incomplete ones after it undo that, and two complete
  // rounds in a row are needed again.
  Rounds(1);
  is_complete_ = false;
  EXPECT_THAT(Rounds(2), IsEmpty());
  EXPECT_EQ(Occurrences(Logs(), "records are still waiting"), 1u);
  is_complete_ = true;
  EXPECT_THAT(Rounds(1), IsEmpty()) << "the other cache may be full";
  EXPECT_THAT(Rounds(1), ElementsAre(To("root@localhost")));
}

TEST_F(ChoresTest, NoUserLosesHisDigestWhileThePickupFolderTakesNoMail) {
  Transfer({.verdicts = {{}, {.to = "cy@localhost"}}});
  Set(u"recips_enabled = 1");
  Rounds(1);
  MoveClockTo(At(1));
  const std::string pickup = installation_.folder() + "/pickup";
  std::filesystem::remove_all(pickup);
  // A file in the folder's place makes every attempt to put a mail there fail.
  sys::ReplaceFile(pickup, "no folder");
  Rounds(3);
  EXPECT_EQ(Occurrences(Logs(), "The users' digest is not sent"), 1u);
  sys::DeleteFile(pickup);
  // The test does not put the folder back, so sending has to make it. Both users are still due,
  // and one round is enough because the wait is over.
  EXPECT_THAT(Rounds(1), ElementsAre(To("bob@localhost"), To("cy@localhost")));
}

TEST_F(ChoresTest, AStopEndsTheWaitForAFrozenServer) {
  clock_.reset();
  UseServer();
  Transfer({.verdicts = {{}}});
  MoveClockTo(At(0));
  Set(u"admin_enabled = 1");
  Rounds(1);
  MoveClockTo(At(1));
  server_->Freeze();
  users_until_stop_ = 0;
  const auto start = std::chrono::steady_clock::now();
  const auto passed = [&] { return std::chrono::steady_clock::now() - start; };
  // Ends the query on the frozen server after 200 ms, in the way the attendant's stop does.
  const ado::Cancellation stop([&] { return passed() > std::chrono::milliseconds(200); });
  EXPECT_THAT(Rounds(1), IsEmpty());
  EXPECT_LT(passed(), std::chrono::seconds(4));  // which a service has to stop
  // A stop is no trouble to report, even though the query has failed by it.
  EXPECT_THAT(Logs(), Not(HasSubstr("is not sent")));
  clock_.reset();
  server_->Thaw();
}

void ChoresTest::CheckRetention() {
  Records records;
  // The limit will be February 28, 0:00. The second date lies one second before it and goes; the
  // third is the limit itself and stays.
  for (const double date : {At(-400), At(-3, 23, 59, 59), At(-2, 0), At(29, 1)}) {
    records.received.push_back({.date = date});
    records.sent.push_back({.date = date});
    records.verdicts.push_back({.date = date});
  }
  Transfer(records);
  MoveClockTo(At(29));  // a month before March 31 is February 28
  const auto expect_rows_after = [&](const std::u16string& settings, LONG count) {
    Config()->Execute(u"UPDATE datalogdb SET " + settings);
    Retention(log_, [] { return false; }).AfterTransfer();
    for (const char* table : {"log_in", "log_in_att", "log_out", "log_out_att", "log_as", "log_as_neutral"}) {
      EXPECT_EQ(datalog_testing::CountOf(Database(), table), count) << table << Logs();
    }
  };
  // All calls work on the same rows, so the two settings that must remove nothing come first:
  // retention switched off, and a period of 0.
  expect_rows_after(u"enableretention = 0, retentionperiod = 1", 4);
  expect_rows_after(u"enableretention = 1, retentionperiod = 0", 4);
  expect_rows_after(u"enableretention = 1, retentionperiod = 1", 2);
  // The totals by day shrink with the records: of four days the two on or after the limit remain.
  EXPECT_EQ(Csv("days"), "2/28/2026,1536,1,1536,1|3/31/2026,1536,1,1536,1|");
  // Each attachment that is left still has its mail.
  EXPECT_EQ(datalog_testing::CountOf(Database(), "log_in JOIN log_in_att USING (id)"), 2);
}

TEST_F(ChoresTest, WhatAFailedReportHasLeftGoesAfterADay) {
  // The files get their times from the real clock, so the test clock gives way to it.
  clock_.reset();
  const std::string folder = installation_.folder() + "/reporter/tmp";
  std::filesystem::create_directories(folder);
  // One hour to either side of the limit of a day.
  for (const int age : {23, 25}) {
    const std::string file = folder + "/" + std::to_string(age) + ".xml";
    sys::ReplaceFile(file, "");
    std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(age));
  }
  Retention(log_, [] { return false; }).AfterTransfer();
  EXPECT_TRUE(sys::FileExists(folder + "/23.xml"));
  EXPECT_FALSE(sys::FileExists(folder + "/25.xml"));
}

TEST_F(ChoresTest, RetentionRemovesTheOldRowsOfAFile) {
  CheckRetention();
}

TEST_F(ChoresTest, RetentionRemovesTheOldRowsOnAServer) {
  clock_.reset();
  UseServer();
  CheckRetention();
}

}  // namespace
}  // namespace attendant

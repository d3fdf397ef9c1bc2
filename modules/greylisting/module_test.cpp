// Greylisting in a real engine, where the sender of a mail still waits for an answer.
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "modules/framework/testing/module_scene.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/safearray.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/sqlite.h"
#include "platform/testing/address_spellings.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"

namespace {

using namespace mta_testing;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr DWORD kMinute = 60'000;
constexpr DWORD kHour = 60 * kMinute;

// Sets up the configuration with greylisting switched on, but starts no engine, so that a test can
// change settings before it calls Start. Time is the scene's clock, which the tests move forward
// themselves. A contact that is still pending therefore stays so for as long as a test leaves the
// clock alone.
class GreylistingTest : public testing::Test {
 protected:
  GreylistingTest() { Set(u"UPDATE edt SET greylist = 1"); }

  // A second call works as a restart: the old engine ends first, and the files of the scene, the
  // greylisting database among them, are kept.
  void Start() {
    engine_.reset();
    engine_.emplace(std::vector{TestModule{.name = "first"}}, kSourceEndOfData,
                    std::vector<std::string>{"greylisting"});
  }
  void Refresh() { scene_.RefreshModules(*engine_); }

  // A first contact with usual values. Tests name just the part that matters to them, so two
  // contacts differ in exactly that part. `mail` follows the Message-ID line directly and has to
  // bring the empty line that ends the header.
  struct Contact {
    std::string ip = "192.0.2.1";
    std::string sender = "ann@example.com";
    std::vector<std::string> recipients = {"bob@localhost"};
    std::string mail = "\r\n";
  };
  // Takes a message through the engine as if it came from the contact's server. The address and
  // the HELO name are set as properties because there is no real connection. The message is
  // returned so that a test can still read what the modules left on it.
  std::unique_ptr<TestMessage> Send(const Contact& contact) {
    auto message = std::make_unique<TestMessage>(
        *engine_, Mail{"Message-ID: <1@example.com>\r\n" + contact.mail, contact.sender, contact.recipients});
    com::Variant ip(text::FromUtf8(contact.ip)), helo(u"x.example");
    message->handle().setProp(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &ip);
    message->handle().setProp(ORVEL_MTAMSGPROPS_HELO_DOMAIN, &helo);
    EXPECT_EQ(message->Process(), S_OK);
    return message;
  }
  bool IsDelayed(const Contact& contact) { return Send(contact)->flags() & kEngineDelay; }
  bool IsDelayed() { return IsDelayed(Contact()); }

  // Tests also call this just to drop the lines of earlier steps, so that the next call shows what
  // one step has written.
  std::vector<std::string> Log() { return scene_.NewLines("ase_greylisting"); }
  void Set(std::u16string_view statement) const { scene_.Execute("config.mdb", statement); }
  void SetNumber(std::u16string_view name, DWORD number) const {
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Greylisting");
    key.SetNumber(name, number);
  }
  // The DNS server is set for more than this fixture, so the tests that call this set it again at
  // their end, while `names` still exists.
  void UseHostedService(const testing_support::DnsServer& names) {
    net::SetSystemDnsServer(names.address());
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    key.SetText(u"PerimeterHost", u"hosted.example.com");
    Set(u"UPDATE edt SET UseSkywardPerimeters = 1");
    scene_.clock().Sleep(kMinute);
  }
  std::string Database() const { return sys::JoinPath(scene_.folder(), "Data/greylisting.db"); }
  // Of the greylisting database, as another program sees it.
  LONGLONG Sql(const std::string& sql) const {
    sqlite3* database = nullptr;
    sqlite3_open(Database().c_str(), &database);
    // The engine may hold a lock on the file at this moment; SQLite then tries for up to 30
    // seconds before it gives up.
    sqlite3_busy_timeout(database, 30'000);
    LONGLONG number = 0;
    {
      // The block finishes the statement before the database is closed, since sqlite3_close
      // refuses while a statement is open. Next also carries out statements that return no rows,
      // such as INSERT or DROP; the result is then 0.
      const sqlite::Statement statement(database, sql);
      sqlite::Rows rows(statement);
      if (rows.Next()) number = rows.Number(0);
    }
    sqlite3_close(database);
    return number;
  }

  // Declared before the engine and so destroyed after it: the engine works with the scene's files
  // and clock until its end.
  framework_testing::ModuleScene scene_;
  std::optional<TestEngine> engine_;
};

// The waiting time is ten minutes by default. A try one second too early is refused and does not
// start the time anew, or the next one would be refused too. Afterwards the contact is known, also
// with its recipient in other letter case. Another server or another recipient makes a new
// contact.
TEST_F(GreylistingTest, DelaysFirstContactsAndRemembersWhoCameAgain) {
  Start();
  EXPECT_TRUE(IsDelayed());
  scene_.clock().Sleep(10 * kMinute - 1000);
  EXPECT_TRUE(IsDelayed());
  scene_.clock().Sleep(1000);
  EXPECT_FALSE(IsDelayed());
  EXPECT_FALSE(IsDelayed({.recipients = {"Bob@LOCALHOST"}}));

  for (const Contact& other : {Contact{.ip = "192.0.2.2"}, Contact{.recipients = {"carl@localhost"}}}) {
    EXPECT_TRUE(IsDelayed(other));
  }
  // Both kinds of memory outlast a restart: the known contact passes, and the pending one still
  // has to wait.
  Start();
  EXPECT_FALSE(IsDelayed());
  EXPECT_TRUE(IsDelayed({.ip = "192.0.2.2"}));
}

TEST_F(GreylistingTest, TellsTheEngineAndTheDataLogWhy) {
  Start();
  const auto message = Send({});
  // Numbers are compared by their text, so one table serves all types; the type itself is checked
  // apart. -1 in a VT_I2 is the usual "true" of COM.
  const struct {
    const char16_t* name;
    VARTYPE type;
    const char16_t* text;
  } properties[] = {
      {QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, VT_BSTR, u"greylisting"},
      {QLS_ACTIONS_PROP_BLOCK_REPORT, VT_BSTR,
       u"The sender is not known here yet and was asked to send the mail again later"},
      {QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, VT_I4, u"12"},
      {QLS_ACTIONS_PROP_DATALOG_REASON_ID, VT_I4, u"120001"},
      {QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS, VT_I4, u"0"},
      {QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE, VT_I4, u"8"},
      {ORVEL_ASEMSGPROPS_SPAM, VT_I2, u"-1"},
  };
  for (const auto& property : properties) {
    const com::Variant value = message->Get(property.name);
    EXPECT_EQ(value.vt, property.type) << text::ToUtf8(property.name);
    EXPECT_EQ(value.Text(), property.text) << text::ToUtf8(property.name);
  }
  const com::Variant senders = message->Get(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST);
  // The list comes as an array of variants even though it has one entry, and the sender is read
  // from its index 0.
  ASSERT_EQ(senders.vt, VT_ARRAY | VT_VARIANT);
  com::Variant sender;
  const LONG first = 0;
  EXPECT_EQ(SafeArrayGetElement(senders.parray, &first, &sender), S_OK);
  EXPECT_EQ(sender.Text(), u"ann@example.com");

  scene_.clock().Sleep(10 * kMinute);
  // A mail that passes does not get the mark at all, rather than one that says "false".
  EXPECT_EQ(Send({})->Get(ORVEL_ASEMSGPROPS_SPAM).vt, VT_EMPTY);
}

// The domain is entered with spaces and capitals, and its recipients are still taken for local
// ones. Of the three recipients in `both` one is new, one becomes known, and one is not kept here
// and must not count. The setting decides whether one known recipient is enough or all local ones
// have to be known.
TEST_F(GreylistingTest, JudgesByTheRecipientsWhoseMailIsKeptHere) {
  Set(u"INSERT INTO DOMAIN_LIST VALUES (' Example.ORG ', '')");
  const Contact both = {.recipients = {"new@localhost", "known@example.org", "eve@elsewhere.net"}};
  for (const bool needs_all : {false, true}) {
    SetNumber(u"AcceptFullAuthorized", needs_all);
    SetNumber(u"BlockPeriod", 1);
    Start();
    // In the second round this recipient is known from the first, so just the first round can
    // expect a delay.
    EXPECT_TRUE(IsDelayed({.recipients = {"known@example.org"}}) || needs_all);
    scene_.clock().Sleep(kMinute);
    EXPECT_FALSE(IsDelayed({.recipients = {"known@example.org"}}));
    EXPECT_EQ(IsDelayed(both), needs_all);
    // The bool serves as the expected count. When one known recipient is enough, the mail passes
    // and the new one is not even noted: 0 rows. When all are needed, the new one is pending: 1
    // row. The foreign recipient adds none in either round.
    EXPECT_EQ(Sql("SELECT count(*) FROM Temp_Triplets"), needs_all);
    EXPECT_EQ(Sql("SELECT count(*) FROM Perm_Triplets"), 1);
  }
  scene_.clock().Sleep(kMinute);
  EXPECT_FALSE(IsDelayed(both));

  // Without a local recipient, or without the address of the server, there is nothing to judge,
  // and the mail passes.
  EXPECT_FALSE(IsDelayed({.recipients = {"eve@elsewhere.net"}}));
  EXPECT_FALSE(IsDelayed({.ip = "", .recipients = {"other@localhost"}}));
}

TEST_F(GreylistingTest, AMailingListSparesNobodyElse) {
  Set(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'localhost')");
  // Start would load greylisting alone; here the module for lists comes before it. Mail to the
  // list itself passes at once, while a second recipient next to the list has to wait like any
  // other.
  engine_.emplace(std::vector{TestModule{.name = "first"}}, kSourceEndOfData,
                  std::vector<std::string>{"listroute", "greylisting"});
  EXPECT_FALSE(IsDelayed({.recipients = {"news@localhost"}}));
  const Contact both = {.recipients = {"news@localhost", "bob@localhost"}};
  EXPECT_TRUE(IsDelayed(both));
  scene_.clock().Sleep(10 * kMinute);
  EXPECT_FALSE(IsDelayed(both));
}

// The sender chooses the text, and must neither pass nor stay out by it.
TEST_F(GreylistingTest, KnowsSendersWithOddAddresses) {
  Start();
  // The brackets and the word Recipient copy the form of the search text, "IP=[-] Sender=[-]
  // Recipient=[-] ", and could be taken for parts of it. The long names put 400 characters before
  // their one differing digit. All of them have to be refused at first and found again ten minutes
  // later.
  const std::string long_name(400, 'x');
  const std::string odd[] = {"\"a] b\"@example.com", "\"a=[b\"@example.com", "\"a] Recipient=[b\"@example.com",
                             long_name + "1@example.com", long_name + "2@example.com"};
  for (const std::string& sender : odd) EXPECT_TRUE(IsDelayed({.sender = sender})) << sender;
  scene_.clock().Sleep(10 * kMinute);
  for (const std::string& sender : odd) EXPECT_FALSE(IsDelayed({.sender = sender})) << sender;
  // By now this one is sought among the known contacts, where the same odd text has to be found
  // once more.
  EXPECT_FALSE(IsDelayed({.sender = odd[0]}));
}

// A delivery report passes, and so does a reply whose In-Reply-To or References names a message of
// the own domain or of a host below it. In References the own message may stand behind a foreign
// one.
TEST_F(GreylistingTest, AMailWithoutASenderPassesWhenItAnswersOurs) {
  Start();
  const std::string report =
      "Content-Type: multipart/report; report-type=delivery-status; boundary=b\r\n\r\n--b\r\n\r\nSorry.\r\n--b\r\n"
      "Content-Type: message/delivery-status\r\n\r\nReporting-MTA: dns; mx.example\r\n\r\nAction: failed\r\n--b--\r\n";
  for (const std::string& mail : {report, std::string("In-Reply-To: <7@localhost>\r\n\r\nI am away."),
                                  std::string("In-Reply-To: <7@mail.localhost>\r\n\r\nI am away."),
                                  std::string("References: <1@x.example> <7@localhost>\r\n\r\nI am away.")}) {
    EXPECT_FALSE(IsDelayed({.sender = "", .mail = mail})) << mail;
  }
  // One that names many must not keep all other mail waiting.
  EXPECT_TRUE(IsDelayed({.sender = "", .mail = "References: " + std::string(1'000'000, '@') + "\r\n\r\n"}));
  // The reference names a foreign domain, so the mail is no answer to ours. It is then treated
  // like any first contact, with "<>" as a mail without a sender: refused now, and let through
  // after the waiting time.
  const Contact spam = {.sender = "<>", .mail = "In-Reply-To: <7@x.example>\r\n\r\nCheap pills"};
  EXPECT_TRUE(IsDelayed(spam));
  scene_.clock().Sleep(11 * kMinute);
  EXPECT_FALSE(IsDelayed(spam));
}

// A recipient in an unusual form must neither drop out of the judgement nor make the whole mail
// pass. The clock stands still, so whoever was noted in an earlier turn is still pending in a
// later one.
TEST_F(GreylistingTest, IsNotPassedByOddRecipients) {
  Start();
  for (const char* odd : {"\"x\"@localhost", "\"x@y z\"@localhost"}) {
    EXPECT_TRUE(IsDelayed({.recipients = {odd}})) << odd;
    EXPECT_TRUE(IsDelayed({.recipients = {odd, "eve@elsewhere.net"}})) << odd;
  }
  // One without a domain, one with a letter outside ASCII, one with the long s, which case folding
  // turns into a plain s, and one with a space. None of them may spare the ordinary recipient
  // beside it.
  for (const char* odd : {"postmaster", "b\u00F6b@localhost", "bob@localho\u017Ft", "a b@localhost"}) {
    EXPECT_TRUE(IsDelayed({.recipients = {odd, "bob@localhost"}})) << odd;
  }
}

// Each way around greylisting takes effect with the next refresh, and the log names it.
TEST_F(GreylistingTest, LetsPassWhomTheConfigurationNames) {
  Start();
  // The quote would break an SQL statement that is put together carelessly, and the percent sign a
  // format string.
  const Contact contact = {.ip = "192.0.2.7", .sender = "o'neil%x@example.com"};
  EXPECT_TRUE(IsDelayed(contact));
  // Each case has a statement that opens one way, its reverse, and the line that has to appear in
  // the log. The contact is pending all the time, so a mail that passes can owe it to the case
  // alone. The reverse shows that the way is closed again before the next case starts.
  const struct {
    const char16_t* statement;
    const char16_t* undo;
    const char* line;
  } cases[] = {
      {u"UPDATE edt SET greylist = 0", u"UPDATE edt SET greylist = 1", "Greylisting is disabled."},
      {u"INSERT INTO ipallow (ip, mask) VALUES ('192.0.2.0', '255.255.255.0')", u"DELETE FROM ipallow",
       "IP found in whitelist exclusion list, Bypass greylist."},
      {u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('o''neil%x@example.com', 3)",
       u"DELETE FROM antispam2_whitelist", "Email found in whitelist exclusion list, Bypass greylist."},
      {u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('b?b@*', 4)", u"DELETE FROM antispam2_whitelist",
       "[ALLToWhitelist] 'bob@localhost' is whitelisted"},
      {u"INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES ('192.0.2.0/29', 0)",
       u"DELETE FROM GREYLISTING_EXCLUSIONS", "IP found in greylist exclusion list, Bypass greylist."},
      {u"INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES ('EXAMPLE.com', 1)",
       u"DELETE FROM GREYLISTING_EXCLUSIONS", "Email found in greylist exclusion list, Bypass greylist."},
      {u"INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES ('BOB@localhost', 2)",
       u"DELETE FROM GREYLISTING_EXCLUSIONS", "[SMTPToExclusion] Found match in db ..."},
  };
  for (const auto& c : cases) {
    Set(c.statement);
    Refresh();
    // Drops what the refresh has written, so that the line can come from the mail alone.
    Log();
    EXPECT_FALSE(IsDelayed(contact)) << c.line;
    EXPECT_THAT(Log(), Contains(c.line));
    Set(c.undo);
    Refresh();
    EXPECT_TRUE(IsDelayed(contact)) << c.line;
  }

  Set(u"INSERT INTO perimetersmtpservers (ip) VALUES ('192.0.2.7')");
  Refresh();
  EXPECT_TRUE(IsDelayed(contact));  // this machine is the only one at the perimeter
  // The entry in the list was there before and had no effect; it counts as soon as this machine is
  // not at the perimeter itself.
  Set(u"UPDATE edt SET notperimetersmtp = 1");
  Refresh();
  EXPECT_FALSE(IsDelayed(contact));
}

TEST_F(GreylistingTest, OwnUsersAreNoStrangers) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Smtp");
  // A /28 covers the last numbers 0 to 15: 7 lies inside and 17 outside.
  key.SetText(u"RelayNetworks", u"127.0.0.1, 192.0.2.0/28");
  Start();
  EXPECT_FALSE(IsDelayed({.ip = "192.0.2.7"}));
  EXPECT_TRUE(IsDelayed({.ip = "192.0.2.17"}));
}

// Anybody can write in the name of somebody to whom users have written.
TEST_F(GreylistingTest, ALearntAddressIsNoExceptionForOthers) {
  testing_support::DnsServer names;
  Set(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  // The SPF record permits one server for the domain. The learnt sender is excepted from there,
  // and mail in the same name from another server is delayed like that of a stranger.
  names.Add("example.com", net::DnsType::kTxt, {"v=spf1 ip4:192.0.2.1 -all"});
  scene_.Execute("autoallow.mdb", u"INSERT INTO autoallow (entry) VALUES ('ann@example.com')");
  Start();
  EXPECT_FALSE(IsDelayed({.ip = "192.0.2.1"}));
  EXPECT_TRUE(IsDelayed({.ip = "192.0.2.9"}));
  // One row, from the second mail: the excepted one was not noted as pending.
  EXPECT_EQ(Sql("SELECT count(*) FROM Temp_Triplets"), 1);
}

TEST_F(GreylistingTest, ComparesAnAddressWithoutItsZone) {
  // The entry with /128 means exactly one address, so its neighbour is delayed. The zone, "%11",
  // is left out for this comparison but kept in the database, as the count below shows.
  Set(u"INSERT INTO ipallow (ip, mask) VALUES ('fe80::1/128', NULL), ('192.0.2.1', NULL)");
  Start();
  EXPECT_FALSE(IsDelayed({.ip = "fe80::1%11"}));
  EXPECT_TRUE(IsDelayed({.ip = "fe80::2%11"}));
  EXPECT_EQ(Sql("SELECT count(*) FROM Temp_Triplets WHERE IP = 'fe80::2%11'"), 1);
  EXPECT_TRUE(IsDelayed({.ip = "192.0.2.1"}));  // an entry without a mask is none
}

TEST_F(GreylistingTest, KnowsAnExceptionHoweverItIsWritten) {
  std::vector<std::string> entries(std::begin(testing_support::kAddressSpellings),
                                   std::end(testing_support::kAddressSpellings));
  // Addresses and patterns go into the same column with the same type, and each has to match the
  // one plain address.
  entries.insert(entries.end(), std::begin(testing_support::kPatternSpellings),
                 std::end(testing_support::kPatternSpellings));
  entries.push_back("bücher.example");
  Start();
  for (const std::string& entry : entries) {
    Set(u"DELETE FROM GREYLISTING_EXCLUSIONS");
    Set(text::FromUtf8("INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES ('" + entry + "', 1)"));
    Refresh();
    EXPECT_FALSE(IsDelayed({.sender = testing_support::kPlainAddress})) << entry;
    // The other half of the check: an entry that matched everybody would let this sender through
    // too. It is a pending contact from the first turn on.
    EXPECT_TRUE(IsDelayed()) << entry;
  }
}

// One part of the settings fails to load while two others have changed. None of the changes may
// take effect then: the deleted exclusion still works, and greylisting goes on as before.
TEST_F(GreylistingTest, KeepsItsSettingsWhileTheNewOnesCannotBeRead) {
  Set(u"INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES ('excluded.org', 1)");
  Start();
  Set(u"ALTER TABLE perimetersmtpservers RENAME TO away");
  Set(u"UPDATE edt SET notperimetersmtp = 1");
  Set(u"DELETE FROM GREYLISTING_EXCLUSIONS");
  Log();
  Refresh();
  EXPECT_THAT(Log(), Contains(StartsWith("error: Exception while loading perimeter servers: ")).Times(1));
  EXPECT_FALSE(IsDelayed({.sender = "ann@excluded.org"}));
  EXPECT_TRUE(IsDelayed());

  Set(u"ALTER TABLE away RENAME TO perimetersmtpservers");
  // There is no call of Refresh here. The mail itself makes the module read its settings again,
  // and the deleted exclusion is gone at last.
  EXPECT_TRUE(IsDelayed({.sender = "ann@excluded.org"}));
  EXPECT_THAT(Log(), Contains("Context Refreshed: Yes"));
  // After the success the reading is not repeated with each further mail.
  IsDelayed();
  EXPECT_THAT(Log(), Not(Contains("Context Refreshed: Yes")));
}

TEST_F(GreylistingTest, WaitsForSettingsThatItCouldNotReadAtTheStart) {
  // A view that fails as a locked file does.
  Set(u"ALTER TABLE GREYLISTING RENAME TO later");
  // The blob exceeds SQLite's default limit of 1,000,000,000 bytes for one value, so the view can
  // be created but reading it fails.
  Set(u"CREATE VIEW GREYLISTING AS SELECT zeroblob(2000000000) AS greylist_db");
  Start();
  EXPECT_FALSE(IsDelayed());
  Set(u"DROP VIEW GREYLISTING");
  Set(u"ALTER TABLE later RENAME TO GREYLISTING");
  // While the settings are unknown, mail passes. Once they can be read, the next mail is judged by
  // them, with neither a restart nor a refresh.
  EXPECT_TRUE(IsDelayed());
}

// Mail is delivered, the log has one error, and what lies in the database's place stays as it is.
TEST_F(GreylistingTest, LetsMailPassWithoutItsDatabase) {
  const std::string text_file = sys::JoinPath(scene_.folder(), "registrykey.ini");
  const std::string other_database = sys::JoinPath(scene_.folder(), "other_module.mdb");
  for (const std::string& path :
       {std::string(), std::string("/no/such/folder/greylisting.db"), text_file, other_database, scene_.folder()}) {
    const auto before = sys::ReadWholeFile(path);
    Set(u"UPDATE GREYLISTING SET greylist_db = '" + text::FromUtf8(path) + u"'");
    Log();
    Start();
    const std::vector<std::string> lines = Log();
    // The lines with a result code are counted: the first failure has to end the attempt, with no
    // further errors that merely follow from it.
    EXPECT_EQ(std::count_if(lines.begin(), lines.end(),
                            [](const std::string& line) { return line.find(", hr = [0x") != line.npos; }),
              1)
        << path;
    EXPECT_FALSE(IsDelayed());
    EXPECT_THAT(Log(), Contains("error: Failed to initialise successfully."));
    engine_.reset();
    // Compared after the engine has ended, when nothing can write to the file any more.
    EXPECT_EQ(sys::ReadWholeFile(path), before);
  }
}

TEST_F(GreylistingTest, UsesItsDatabaseAsSoonAsThatIsPossible) {
  sys::ReplaceFile(Database(), "no database");
  Start();
  EXPECT_FALSE(IsDelayed());
  sys::DeleteFile(Database());
  // The failure is not final: a minute later a mail makes the module try again, and it creates the
  // file that is now missing.
  scene_.clock().Sleep(kMinute);
  EXPECT_TRUE(IsDelayed());
}

TEST_F(GreylistingTest, CompletesADatabaseThatIsHalfMade) {
  Start();
  EXPECT_TRUE(IsDelayed());
  // The index goes while the engine is running. The search then fails, and a failed search has to
  // let the mail pass.
  Sql("DROP INDEX \"Temp_Triplets.SeekIndexTemp\"");
  Log();
  EXPECT_FALSE(IsDelayed());  // who cannot be sought would be refused for ever
  EXPECT_THAT(Log(), Contains(StartsWith("error: Failed to search entry in Temporary Table, hr = [0x")));
  engine_.reset();
  Sql("DROP TABLE Perm_Triplets");
  // The start finds a database with one table missing and the other without its index, and has to
  // add both and keep the rest. That the contact is refused, and later moves to the permanent
  // table, shows that both work again.
  Start();
  EXPECT_TRUE(IsDelayed());
  scene_.clock().Sleep(10 * kMinute);
  EXPECT_FALSE(IsDelayed());
  EXPECT_EQ(Sql("SELECT count(*) FROM Perm_Triplets"), 1);
}

// The message passes, and whoever was pending or known stays so.
TEST_F(GreylistingTest, LosesNobodyWhenItsDatabaseRefusesToWrite) {
  Start();
  // The trigger makes one kind of write fail for the length of one mail and is then removed. The
  // lines returned belong to that mail.
  const auto log_of_failing = [&](const std::string& action) {
    Sql("CREATE TRIGGER refusal BEFORE " + action + " BEGIN SELECT RAISE(ABORT, 'no'); END");
    Log();
    EXPECT_FALSE(IsDelayed()) << action;
    Sql("DROP TRIGGER refusal");
    return Log();
  };
  // The order follows a contact's way: it is noted as pending, entered as known, removed from the
  // pending ones, and updated when it comes again. Each failure leaves the contact where the next
  // step needs it.
  EXPECT_THAT(log_of_failing("INSERT ON Temp_Triplets"),
              Contains(StartsWith("error: Failed to insert entry in Temporary Table, hr = [0x")));
  EXPECT_TRUE(IsDelayed());
  scene_.clock().Sleep(10 * kMinute);
  EXPECT_THAT(log_of_failing("INSERT ON Perm_Triplets"),
              Contains(StartsWith("error: Failed to insert entry from Permanent Table, hr = [0x")));
  EXPECT_THAT(log_of_failing("DELETE ON Temp_Triplets"),
              Contains(StartsWith("error: Cannot delete row from Temporary Table, hr = [0x")));
  EXPECT_THAT(log_of_failing("UPDATE ON Perm_Triplets"),
              Contains(StartsWith("warning: Failed to update entry in Permanent Table, hr = [0x")));
  // The repeated attempts must not have entered the contact twice.
  EXPECT_EQ(Sql("SELECT count(*) FROM Perm_Triplets"), 1);
}

TEST_F(GreylistingTest, ReplacesSettingsThatMakeNoSense) {
  SetNumber(u"PassPeriod", 0);
  SetNumber(u"AuthMaintInterval", 0);
  SetNumber(u"AcceptFullAuthorized", 2);
  Start();
  EXPECT_THAT(Log(),
              AllOf(Contains("warning: Block Period set to default; invalid value"),
                    Contains("warning: Pass Period set to defualt; invalid value"),
                    Contains("warning: AcceptFullAuthorized disabled; value not valid."),
                    Contains("Block Period : 10 mins, Pass Period : 4 days, Auth Maintenance Period: 35 days, Auth "
                             "Maintenance Interval: 12 hrs, Temp Maintenance Interval: 2 hrs")));
  SetNumber(u"PassPeriod", 4);
  // 5760 minutes are exactly 4 days, the pass period. The waiting time has to be shorter, or a
  // contact would be forgotten before it may pass, so the default replaces it; 5759 is accepted.
  SetNumber(u"BlockPeriod", 5760);
  Start();
  EXPECT_THAT(Log(), Contains(StartsWith("Block Period : 10 mins, Pass Period : 4 days")));
  SetNumber(u"BlockPeriod", 5759);
  Start();
  EXPECT_THAT(Log(), Contains(StartsWith("Block Period : 5759 mins, Pass Period : 4 days")));
}

// Two engines share the servers of the hosted service. The end of one leaves the other's alone.
TEST_F(GreylistingTest, LetsTheHostedServicePass) {
  testing_support::DnsServer names;
  names.Set("hosted.example.com", net::DnsType::kTxt,
            {{{"hosted.example.com", net::DnsType::kTxt, 30, {"v=spf1 ip4:192.0.2.0/24 -all"}}}});
  UseHostedService(names);
  {
    // This engine lives just for the block and ends when the second one has started, so the second
    // has to keep the shared list of servers.
    const TestEngine other({{.name = "first"}}, kSourceSubmission, {"greylisting"});
    Start();
  }
  // The servers are looked up in the background, so mails are sent until one passes. Each has a
  // new sender: as a first contact it can pass only because its server belongs to the service.
  for (int i = 0; IsDelayed({.sender = std::to_string(i) + "@example.com"}); ++i) std::this_thread::yield();
  EXPECT_THAT(Log(), Contains("Conecting IP is a OrvelSkyward Perimeter Server, Bypass greylist."));
  // The engine ends before `names` does, since it may still ask that server.
  engine_.reset();
  net::SetSystemDnsServer("");
}

TEST_F(GreylistingTest, EndsPromptlyInTheMiddleOfItsWork) {
  testing_support::DnsServer names;
  // A server that does not answer keeps the question open, so the engine has to end in the middle
  // of a wait.
  names.Set("hosted.example.com", net::DnsType::kTxt, {.is_silent = true});
  Start();
  // 200,000 rows, far older than the limit, make the pass long enough to be broken off.
  Sql("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 200000) INSERT INTO Temp_Triplets "
      "(LogTime, IP, Sender, Recipient) SELECT '01 01 1601 00:00:00 000', '192.0.2.1', i, 'bob@localhost' FROM n");
  UseHostedService(names);  // only now, so that its question is a young one at the end
  Refresh();
  // Five days make the timers due. The loop then waits until the question has been asked and the
  // first row has gone, so both kinds of work are under way.
  scene_.clock().Sleep(5 * 24 * kHour);
  while (names.questions() == 0 || Sql("SELECT count(*) FROM Temp_Triplets") == 200000) std::this_thread::yield();
  Log();  // on a busy machine the first question may have been in vain already
  engine_.reset();
  // A failure in the log would mean that the end came only after the question had timed out.
  EXPECT_THAT(Log(), Not(Contains(HasSubstr("Failed to get SPF")))) << "it has waited for the silent server";
  // Rows are left, so the pass was broken off and not carried through.
  EXPECT_GT(Sql("SELECT count(*) FROM Temp_Triplets"), 0);
  net::SetSystemDnsServer("");
}

TEST_F(GreylistingTest, ForgetsWhomNobodyHeardOfForLong) {
  Start();
  const Contact unused = {.sender = "unused@example.com"}, pending = {.sender = "pending@example.com"};
  // All three are noted as pending. After ten minutes two come again and become known, which
  // leaves one in the temporary table.
  for (const Contact& contact : {Contact(), unused, pending}) EXPECT_TRUE(IsDelayed(contact));
  scene_.clock().Sleep(10 * kMinute);
  for (const Contact& contact : {Contact(), unused}) EXPECT_FALSE(IsDelayed(contact));
  // The text has the right form but is no date, so the row has no age and has to be deleted in the
  // next pass.
  Sql("INSERT INTO Temp_Triplets (LogTime, IP, Sender, Recipient) VALUES ('32 13 2011 25:00:00 000', 'x', 'y', 'z')");

  // A pass in which a table becomes as large as this.
  const auto wait_for = [&](const std::string& table, int rows) {
    const std::string count = "SELECT count(*) FROM " + table;
    // The clock moves on by an hour in each hundredth turn, from the first one on, so that passes
    // become due. The short real sleeps give the threads time to work. After 50,000 turns, or 500
    // hours by the clock, the wait gives up.
    for (int i = 0; i < 50'000 && Sql(count) != rows; ++i) {
      scene_.clock().Sleep(i % 100 == 0 ? kHour : 0);
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    return Sql(count) == rows;
  };
  EXPECT_TRUE(wait_for("Temp_Triplets", 1));  // the row without a date has gone
  scene_.clock().Sleep(34 * 24 * kHour);
  // This use renews the contact's time. A day later the unused one has passed the limit of 35
  // days, while this one is about a day old and stays.
  EXPECT_FALSE(IsDelayed());
  scene_.clock().Sleep(24 * kHour);
  EXPECT_TRUE(wait_for("Perm_Triplets", 1));
  // The pending contact did not come again within the 4 days that it has.
  EXPECT_TRUE(wait_for("Temp_Triplets", 0));
  EXPECT_FALSE(IsDelayed());
  EXPECT_TRUE(IsDelayed(unused));
  engine_.reset();
  // The maintenance writes to a log of its own. It is read after the engine has ended, when the
  // threads have written their last lines.
  EXPECT_THAT(scene_.NewLines("ase_greylisting_maint"), Contains("DDT: Defragmentation started."));
  // The field is filled by the permanent table's pass, which shows that the result of a pass
  // reaches the configuration database.
  EXPECT_NE(scene_.Connect("config.mdb")
                ->Execute(u"SELECT LastAuthMaintenance FROM GREYLISTING")
                ->Field(u"LastAuthMaintenance")
                .Text(),
            u"");
}

}  // namespace

// Header checking as a module: its log, its settings, and what it does when something is missing.
#include <gmock/gmock.h>

#include <filesystem>

#include "modules/framework/testing/module_scene.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"

namespace {

using namespace mta_testing;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// A scene with the settings and the log, and an engine that each test starts itself once the scene
// is as it needs it. IsSpam and Refresh need a running engine; Set does not.
class HdrcheckTest : public testing::Test {
 protected:
  // Built here and not in the constructor, so that what a test writes beforehand is what the
  // module finds when it first reads its settings. A test can hand in a module of its own to run
  // along with hdrcheck.
  void Start(TestModule first = {.name = "first"}) {
    engine_.emplace(std::vector{std::move(first)}, kSourceSubmission, std::vector<std::string>{"hdrcheck"});
  }
  // Reading uses the lines up: a second call gives just what was logged since the first, so lines
  // that are checked twice have to be kept.
  std::vector<std::string> Log() { return scene_.NewLines("ase_header_check"); }
  // `header` holds whole lines with their line breaks; the blank line that ends the header is
  // added here, though a caller may bring its own and a body too. The To line makes bob a
  // recipient, on which the tests of subjects rely. `sender` is handed over beside the mail,
  // whatever its From line says, and is empty for a bounce.
  bool IsSpam(const std::string& header, const std::string& sender = "ann@example.com") {
    const std::string mail = "Message-ID: <1@example.com>\r\nTo: bob@localhost\r\n" + header + "\r\n";
    TestMessage message(*engine_, {.text = mail, .sender = sender});
    EXPECT_EQ(message.Process(), S_OK);
    return message.Get(ORVEL_ASEMSGPROPS_SPAM).iVal == VARIANT_TRUE;
  }
  // In a running engine, what belongs to the settings takes effect with Refresh. The list of
  // recipient exclusions is different: it is read while a mail is examined.
  void Set(std::u16string_view statement) const { scene_.Execute("config.mdb", statement); }
  // What is logged while the settings are read anew.
  std::vector<std::string> Refresh() {
    // Throws away the lines logged so far, so that the result holds those of the refresh alone.
    Log();
    scene_.RefreshModules(*engine_);
    return Log();
  }
  static sys::RegKey AttachmentSettings() {
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\AttCheck");
    return key;
  }

  // Has to stand before the engine: members are destroyed in reverse order, so the scene is still
  // there while the engine unloads its modules.
  framework_testing::ModuleScene scene_;
  std::optional<TestEngine> engine_;
};

TEST_F(HdrcheckTest, TellsItsLogWhatItDoes) {
  const std::string frame(92, '='), end_of_message(74, '-');
  Start();
  std::vector<std::string> lines = Log();
  EXPECT_THAT(lines, AllOf(Contains("[ID:7] Check: Encoded IP - Block Report: A link in the mail hides where it leads"),
                           Contains(" Malformed MIME FROM check enabled [1]")));
  // Others come with each new check.
  std::erase_if(lines, [](const std::string& line) {
    // Looked for anywhere in a line, as what stands ahead of them varies. The rest is compared
    // whole and in order, so a line too many fails the test as well.
    return line.find("] Check: ") != line.npos || line.find(" enabled [") != line.npos ||
           line.find(" Executing query [") != line.npos;
  });
  const char* const start[] = {
      frame.c_str(),
      ">> Init [Header Checking version: 15.0.0.0]",
      "Initializing db configuration...",
      "Initializing registry configuration...",
      "Initializing Header Checking...",
      "<< Init",
      ">> Load Config",
      "<< Load Config",
  };
  EXPECT_THAT(lines, ElementsAreArray(start));

  // The two dots in a row make check 04 strike. The lines below follow it from the address it
  // found to the block report.
  EXPECT_TRUE(IsSpam("From: ann..b@example.com\r\n"));
  const char* const message[] = {
      ">> Init Message [<1@example.com>]",
      "Context Refreshed: No",
      "<< Init Message",
      ">> Process Message",
      "Executing processing ...",
      "[ID:04] >> Malformed Email",
      "[ID:04] Checking for malformed email format: ann..b@example.com",
      "[ID:04] Two consecutive dots '.' not allowed in email address",
      "[ID:04] ann..b@example.com is an invalid email address",
      "[ID:04] << Malformed Email [Spam]",
      "Setting actions data ...",
      "Spam detected, Stopping ASE Chain [2]...",
      "Setting block report to: 'The sender's address is not a valid e-mail address'",
      "<< Process Message",
      ">> Message Uninitialization",
      "<< Message Uninitialization",
      end_of_message.c_str(),
  };
  lines = Log();
  // Other checks may log about the same mail. Their lines go, while those without an ID stay.
  std::erase_if(lines,
                [](const std::string& line) { return line.starts_with("[ID:") && !line.starts_with("[ID:04]"); });
  EXPECT_THAT(lines, ElementsAreArray(message));

  // The module logs its end when the engine goes, so the engine is destroyed here and not with the
  // fixture, while the test can still read the log.
  engine_.reset();
  const char* const end[] = {">> UnInit Context", "Unloading Header Checking module ...", "<< UnInit Context",
                             frame.c_str()};
  EXPECT_THAT(Log(), ElementsAreArray(end));
}

TEST_F(HdrcheckTest, TellsTheEngineAndTheDataLogWhy) {
  Start();
  // The mail has no From line, and that is what the block report below complains of.
  TestMessage message(*engine_, {.text = "To: bob@localhost\r\n\r\n"});
  message.Process();
  // Types are compared as well as texts, since 2 looks the same as VT_INT and as VT_UI4. The -1
  // for spam is VARIANT_TRUE.
  const struct {
    const char16_t* name;
    VARTYPE type;
    const char16_t* text;
  } properties[] = {
      {QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, VT_BSTR, u"antispam2"},
      {QLS_ACTIONS_PROP_BLOCK_REPORT, VT_BSTR, u"The mail does not say who sent it"},
      {QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, VT_INT, u"2"},
      {QLS_ACTIONS_PROP_DATALOG_REASON_ID, VT_UI4, u"20007"},
      {QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS, VT_INT, u"0"},
      {ORVEL_ASEMSGPROPS_SPAM, VT_I2, u"-1"},
  };
  for (const auto& property : properties) {
    const com::Variant value = message.Get(property.name);
    EXPECT_EQ(value.vt, property.type) << text::ToUtf8(property.name);
    EXPECT_EQ(value.Text(), property.text) << text::ToUtf8(property.name);
  }
}

TEST_F(HdrcheckTest, ReadsItsAttachmentSettings) {
  Set(u"UPDATE edt SET checkpdfspam_enabled = 1");
  Start();
  const sys::RegKey key = AttachmentSettings();
  // The five lines in the order in which they are logged; they are compared as a whole.
  const auto lines = [](std::string mode, std::string words, std::string html, std::string text, std::string list) {
    return std::vector<std::string>{
        " Attachment Scan Mode: [" + mode + "]", " Min Subject length (words): [" + words + "]",
        " Min HTML Body length: [" + html + "]", " Min Text Body length: [" + text + "]", " File List: [" + list + "]"};
  };
  // The largest number of 32 bits, 2^32 - 1, is logged as the least length when a check is turned
  // off, as check_subject = 0 does below.
  const std::string off = "4294967295";
  // The cases build on each other, as they all change the same key and nothing is put back:
  // html_length, once deleted, is warned of in each later case. In the first case ";;pdf;;Zip ;"
  // becomes "pdf,Zip ": empty entries go, while capitals and blanks stay.
  const struct {
    std::function<void()> change;
    std::vector<std::string> lines;
    // Parts of the warnings, in the order of the log. The text "7" for text_length is not taken as
    // a number and gives 0. A file_mode of 3 is out of range and gives 0, and in that mode the
    // overlong file_list is complained of again, which mode 2 did not do.
    std::vector<std::string> warnings;  // names of values
  } cases[] = {
      {[&] { key.SetText(u"file_list", u";;pdf;;Zip ;"); }, lines("0", "3", "200", "100", "pdf,Zip "), {}},
      {[&] { key.SetNumber(u"check_subject", 0); }, lines("0", off, "200", "100", "pdf,Zip "), {}},
      {[&] {
         // With both values gone, 0 is logged and not the number for a check turned off, and the
         // one warning names html_length: a missing check_html does not turn the check off.
         key.DeleteValue(u"check_html");
         key.DeleteValue(u"html_length");
       },
       lines("0", off, "0", "100", "pdf,Zip "),
       {"'html_length'"}},
      {[&] { key.SetText(u"text_length", u"7"); }, lines("0", off, "0", "0", "pdf,Zip "), {"html", "'text_length'"}},
      {[&] { key.SetText(u"file_list", std::u16string(255, u'a')); },
       lines("0", off, "0", "0", "pdf,zip,xls"),
       {"html", "text", "'file_list'"}},
      {[&] { key.SetNumber(u"file_mode", 2); }, lines("2", off, "0", "0", "pdf,zip,xls"), {"html", "text"}},
      {[&] { key.SetNumber(u"file_mode", 1); }, lines("1", off, "0", "0", ""), {"html", "text", "'file_list'"}},
      {[&] { key.SetNumber(u"file_mode", 3); },
       lines("0", off, "0", "0", "pdf,zip,xls"),
       {"html", "text", "'file_mode' outside", "file_list"}},
  };
  for (const auto& c : cases) {
    c.change();
    std::vector<std::string> found, warnings;
    for (const std::string& line : Refresh()) {
      if (line.starts_with(" Min") || line.starts_with(" File L") || line.starts_with(" Attach")) found.push_back(line);
      if (line.starts_with("warning: ")) warnings.push_back(line);
    }
    EXPECT_EQ(found, c.lines);
    // Stops the test if the numbers differ, since the loop after it uses one index for both lists.
    ASSERT_EQ(warnings.size(), c.warnings.size());
    for (size_t i = 0; i < warnings.size(); ++i) EXPECT_THAT(warnings[i], HasSubstr(c.warnings[i]));
  }
}

// Whatever runs first or beside it. A large mail is examined on several threads.
TEST_F(HdrcheckTest, GivesTheReasonOfTheFirstCheckByNumber) {
  Set(u"UPDATE antispam2 SET enable_charsets = 1, enable_encodedip = 1, enable_remoteimage = 1");
  // Lies above the size of both pages, so that 100 and 100,000 fall on the same side of it.
  Set(u"UPDATE antispam2 SET remoteimage_bytecount = 1000000");
  Set(u"INSERT INTO antispam2_charsets VALUES (5)");
  Start();
  for (const size_t size : {100, 100'000}) {
    const std::string page = std::string(size, 'x') + "<a href=http://1/> <img src='http://example.com/a.png'>";
    const std::string header = "From: ann@example.com\r\nContent-Type: text/html; charset=";
    // The page with its link and its picture is the same in both cases. With koi8-r the charset is
    // at fault too, and the lower number, 20010, has to win; with us-ascii the lowest left is
    // 20011.
    for (const auto& [charset, reason] : {std::pair("koi8-r", 20010), std::pair("us-ascii", 20011)}) {
      TestMessage message(*engine_, {.text = header + charset + "\r\n\r\n" + page});
      EXPECT_EQ(message.Process(), S_OK);
      EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_REASON_ID).lVal, reason) << size;
    }
  }
}

TEST_F(HdrcheckTest, ReadsTheTextsThatPeopleSee) {
  Set(u"UPDATE antispam2 SET enable_encodedip = 1");
  Start();
  // The link stands in the second part, while the first says no more than Hello. A verdict of spam
  // therefore shows that the HTML part was read, whether it is shown inline or attached.
  const auto mail = [](const std::string& disposition) {
    return "From: ann@x\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHello\r\n--b\r\n"
           "Content-Type: text/html\r\nContent-Disposition: " +
           disposition + "; filename=a.html\r\n\r\n<a href=http://1/>\r\n--b--";
  };
  EXPECT_TRUE(IsSpam(mail("inline")));
  EXPECT_TRUE(IsSpam(mail("attachment")));
}

TEST_F(HdrcheckTest, IsNotHeldUpByEndlessHeaders) {
  Set(u"UPDATE antispam2 SET enable_recipientinsubject = 1, checkvalidto = 1");
  Start();
  std::string recipients;
  // From 0 to 49 letters a and then a number, such as "a51@x" for 51. Nearly every place in the
  // subject below begins like many of these names and fails only at their digits, which would make
  // a search name by name and place by place very slow.
  for (int i = 0; i < 30'000; ++i) recipients += std::string(size_t(i) % 50, 'a') + std::to_string(i) + "@x, ";
  // No name from the Cc line can fit, as each ends in a digit and the subject has none. No time is
  // measured here: a slow search shows in how long the test runs.
  EXPECT_FALSE(IsSpam("From: ann@x\r\nCc: " + recipients + "\r\nSubject: " + std::string(300'000, 'a') + "\r\n"));
}

TEST_F(HdrcheckTest, OnlyABounceMayHaveNoSender) {
  Start();
  // An empty sender excuses an empty address, but not a malformed one, as the last of the three
  // shows.
  EXPECT_TRUE(IsSpam("From: Postmaster <>\r\n"));
  EXPECT_FALSE(IsSpam("From: Postmaster <>\r\n", ""));
  EXPECT_TRUE(IsSpam("From: ann..b@example.com\r\n", ""));
}

TEST_F(HdrcheckTest, TakesSendersAsDevicesAndProgramsWriteThem) {
  Start();
  // IP addresses in square brackets, an underscore in a host, blanks on both sides of an address
  // and a lone user name without a domain all have to pass.
  for (const std::string from : {"NAS <nas@[192.168.1.20]>", "nas@[IPv6:fd00::20]", "scanner@HP_LaserJet.local",
                                 "Firm < info@firm.example >", "root (Cron Daemon)", "Cron Daemon <root>"})
    EXPECT_FALSE(IsSpam("From: " + from + "\r\n")) << from;
  // Close to the forms above, yet refused: a blank on one side only, two words in place of one
  // user name, and a comment with no address at all.
  for (const std::string from :
       {"Firm <info@firm.example >", "Big Bank (Service)", "Big Bank <Service >", "(Cron Daemon)"})
    EXPECT_TRUE(IsSpam("From: " + from + "\r\n")) << from;
}

TEST_F(HdrcheckTest, AMailingListMayNameItselfInASubject) {
  Set(u"UPDATE antispam2 SET enable_recipientinsubject = 1");
  Start();
  // gardeners is a recipient through Cc, bob through the To line that IsSpam adds. A name in
  // square brackets passes, while BOB is caught in spite of its capitals.
  const std::string header = "From: ann@example.com\r\nCc: gardeners@lists.example\r\nSubject: ";
  EXPECT_FALSE(IsSpam(header + "[gardeners] Old trees\r\n"));
  EXPECT_TRUE(IsSpam(header + "Dear BOB\r\n"));
}

// Mail keeps flowing, and the log says what is missing.
TEST_F(HdrcheckTest, WorksWithWhatIsThere) {
  Set(u"UPDATE antispam2 SET enable_charsets = 1, checkdnslookup = 1, enable_recipientinsubject = 1");
  Set(u"UPDATE edt SET checkpdfspam_enabled = 1");
  Set(u"INSERT INTO antispam2_charsets VALUES (5)");
  testing_support::DnsServer names;
  // The good sender's domain gets its address from the test's own server, so the verdict does not
  // depend on the network.
  names.Set("example.com", net::DnsType::kA, {{{"example.com", net::DnsType::kA, 60, {"192.0.2.1"}}}});
  Set(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  // Has to happen before Start, which already logs that the texts are missing. The charset check
  // goes on without its block report.
  std::filesystem::remove(sys::JoinPath(scene_.folder(), "m_datalog_antispam_strings.strings"));
  Start();
  EXPECT_THAT(Log(), AllOf(Contains("warning: Failed to initialize ZOR (m_datalog_antispam_strings)..."),
                           Contains("error: Unable to load block report for: Charset")));
  const std::string russian = "From: ann@example.com\r\nContent-Type: text/plain; charset=koi8-r\r\n";
  EXPECT_TRUE(IsSpam(russian));

  // What one case takes away stays away in the next ones, so the last mails are judged with all of
  // it gone.
  const struct {
    const char16_t* statement;  // "" for the registry key
    const char* line;
  } cases[] = {
      {u"DROP TABLE antispam2_charsets", "error: no such table: antispam2_charsets"},
      {u"UPDATE antispam2 SET enable_encodedip = NULL",
       "error: COM Exception when loading configuration [enable_encodedip]"},
      {u"DELETE FROM dns_server", "error: COM exception while retrieving DNS Server configuration: "},
      {u"DROP TABLE DOMAIN_LIST", "error: no such table: domain_list"},
      {u"", "warning: Failed to open registry key: SOFTWARE\\Orvel\\QL15\\AttCheck"},
      {u"DELETE FROM edt", "error: COM Exception when loading configuration [checkemptyfrom]"},
      {u"DROP TABLE antispam2", "error: no such table: antispam2"},
  };
  // Set returns nothing, so the other result is cast to void to let both stand in one conditional.
  for (const auto& c : cases) {
    *c.statement ? Set(c.statement)
                 : void(sys::DeleteRegKey(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\AttCheck"));
    // Exactly once: each loss has to be told, but not over and over within one refresh.
    EXPECT_THAT(Refresh(), Contains(StartsWith(c.line)).Times(1));
    EXPECT_FALSE(IsSpam("From: ann@example.com\r\n"));
    // Still caught after the table of charsets, and at last antispam2 itself, is dropped: what was
    // read earlier stays in force when a new reading fails.
    EXPECT_TRUE(IsSpam(russian));
    EXPECT_TRUE(IsSpam("From: nobody\r\n"));
  }
  // No refresh follows, as this table is asked while the mail is examined. When that fails, nobody
  // counts as excluded, and "Dear Bob" is caught.
  Set(u"DROP TABLE antispam2_recinsubjex");
  Log();
  EXPECT_TRUE(IsSpam("From: ann@example.com\r\nSubject: Dear Bob\r\n"));
  EXPECT_THAT(Log(), Contains(StartsWith("error: Error while checking recipient exclusion list: ")));
}

TEST_F(HdrcheckTest, LetsMailPassWhenNamesCannotBeLookedUp) {
  testing_support::DnsServer names;
  // Code 2 is the DNS answer for a server failure. It tells nothing about whether the domain
  // exists, so it may not count against the mail. With three record types set, it matters less
  // which of them the check asks for.
  for (const net::DnsType type : {net::DnsType::kA, net::DnsType::kMx, net::DnsType::kAaaa})
    names.Set("example.com", type, {.code = 2});
  Set(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  Set(u"UPDATE antispam2 SET checkdnslookup = 1");
  Start();
  EXPECT_FALSE(IsSpam("From: ann@example.com\r\n"));
  EXPECT_THAT(Log(), Contains("warning: [ID:10] Timeout querying domain: example.com"));
}

TEST_F(HdrcheckTest, HasNoVerdictOnAMailThatCannotBeRead) {
  // Puts null in place of the parsed message before hdrcheck looks for it. 0x80070057 is
  // E_INVALIDARG. IsSpam also sees to it that Process still returns S_OK, and the missing lines of
  // check 01 show that the checks did not begin.
  Start({.name = "first", .work = [&](IPropertyBag* bag, VARIANT*) { bag->Write(ORVEL_MTA_IMimeMessage, nullptr); }});
  EXPECT_FALSE(IsSpam(""));
  EXPECT_THAT(Log(), AllOf(Contains(HasSubstr("'Failed to retrieve MimeMsg' [HR: 0x80070057]")),
                           Not(Contains(StartsWith("[ID:01]")))));
}

}  // namespace

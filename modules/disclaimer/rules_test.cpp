// Which rules apply to a mail, and what becomes of their tags.
#include <thread>

#include "modules/disclaimer/disclaimer_test.h"
#include "mta/module.h"
#include "platform/ado/open_file.h"
#include "platform/system/clock.h"
#include "platform/system/loader.h"
#include "platform/system/wait.h"
#include "platform/testing/directory_server.h"
#include "platform/text/format.h"

namespace disclaimer_testing {
namespace {

using testing::HasSubstr;
using testing_support::DirectoryServer;

// Stamp sends a plain mail whose whole body is "|", so whatever stands before that character was
// added by the module.
class RulesTest : public DisclaimerTest {
 protected:
  // What is put on top of a text.
  template <class... Envelope>
  std::string Stamp(const std::string& fields = "", const Envelope&... envelope) {
    const std::string body = BodyOf(Send(fields + kPlain + "|", envelope...));
    // An untouched body is just "|" and gives an empty string. Otherwise the cut is at the blank
    // line before "|". Without such a line, as with a disclaimer at the bottom, find gives npos
    // and the whole body comes back.
    return body.substr(0, body.find(body == "|" ? "|" : "\r\n\r\n|"));
  }
  // Fills only the text form and puts it at the top, position 1.
  static Row Top(const std::string& object, const std::string& text, std::vector<std::string> exclusions = {}) {
    return {.object = object, .text = text, .position = 1, .exclusions = std::move(exclusions)};
  }
};

TEST_F(RulesTest, TheSendersDomainChoosesTheRule) {
  // The first two rows differ only in case, so they share a key and "first" wins. The row with
  // position 3 is a rule that adds nothing. For example.com the first row holds only a line break
  // and counts as unwritten, which leaves the place to "written".
  SetRules({Top("example.org", "first"),
            Top("Example.org", "second"),
            Top("", "nobody's"),
            Top("a&[b]", "odd"),
            {.object = "example.net", .text = "nowhere", .position = 3},
            {.object = "example.edu"},
            {.object = "example.com", .text = "\n"},
            Top("example.com", "written")});
  // A subdomain does not inherit its parent's rule, and an address without a domain finds none.
  // Quotes and % in a domain are plain characters of a key, not part of a query.
  const struct {
    const char* sender;
    const char* stamp;
  } kCases[] = {
      {"ann@example.org", "first"},
      {"ann@EXAMPLE.org", "first"},
      {"\"a@b\"@example.org", "first"},
      {"ann@sub.example.org", ""},
      {"example.org", ""},
      {"", ""},
      {"ann@", ""},
      {"ann@example.net", ""},
      {"ann@example.com", "written"},
      {"ann@x' OR object_id<>'", ""},
      {"ann@%", ""},
      {"ann@a&[b]", "odd"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(Stamp("", test.sender), test.stamp) << test.sender;
    // The module must report a change exactly when it made one.
    EXPECT_EQ(is_modified_, *test.stamp != 0) << test.sender;
  }
  // The same sender gets no stamp when the only recipient is at localhost.
  EXPECT_EQ(Stamp("", "ann@example.org", std::vector<std::string>{"bob@localhost"}), "");
  EXPECT_EQ(Send(kHtml + "<body>", "ann@example.edu"), kHtml + "<body>");

  // The rule has no HTML text, so the page gains only the marker. It names the rule's object in
  // lower case although the sender wrote a capital A, and its & and [ are written as references.
  const std::string page = Send(kHtml + "<body>", "ann@A&[b]");
  EXPECT_EQ(page, kHtml + "<body>" + Marker("a&amp;&#91;b]"));
  // A page that already bears the marker of this rule comes back unchanged.
  EXPECT_EQ(Send(page, "ann@a&[b]"), page);
}

TEST_F(RulesTest, TagsTakeTheirValuesFromTheMail) {
  SetRules({Top("example.org", "[SenderName]/[SenderEmail]/[RecipientName]/[RecipientEmail]")});
  // A missing closing bracket still yields the address. A comma makes the recipients count as
  // several, even inside a quoted name. With neither field there are blanks, except that
  // [RecipientName] takes the registry's words. The encoded name holds two CR LF pairs, and each
  // of these four characters becomes one space. A recipient called [Date] stays so, as values are
  // not searched again.
  const struct {
    const char* fields;
    const char* stamp;
  } kCases[] = {
      {"From: \"Ann A.\" <a@x>\r\nTo: Bob<b@y>\r\n", "Ann A./a@x/Bob/b@y"},
      {"From: a@x\r\nTo: <b@y>\r\n", "a@x/a@x/b@y/b@y"},
      {"From: Ann <a@x\r\nTo: \"B, Bob\" <b@y>\r\n", "Ann/a@x/the recipients/the recipients"},
      {"", " / /the recipients/ "},
      {"From: =?utf-8?q?A=0D=0A.=0D=0AB?= <a@x>\r\nTo: [Date] <b@y>\r\n", "A  .  B/a@x/[Date]/b@y"},
  };
  for (const auto& test : kCases) EXPECT_EQ(Stamp(test.fields), test.stamp);

  // Only the inner bracket of "[[Date]" opens a tag, and "[date]" shows that case matters.
  // [ad_city] stays because the sender is no known user, and [RecipientName] because the registry
  // value is deleted below.
  SetRules({Top("example.org", "][[Date] [date] [ad_city] [RecipientName] [open")});
  Key(u"Config").DeleteValue(u"varRecipients");
  const text::DateTime now = sys::LocalTime();
  EXPECT_EQ(Stamp(), text::Format("][%d/%d/%d [date] [ad_city] [RecipientName] [open", now.day, now.month, now.year));
}

TEST_F(RulesTest, ANameIsNeverMarkupNorATag) {
  // The tag stands within a quoted attribute, where an unescaped quote in the name would end the
  // value. Both HTML parts of the multipart mail must get the same result.
  SetRules({{.html = "<b title='[RecipientName]'>"}});
  const std::string page = kHtml + "<b title='[SenderEmail] &#39;&gt;&lt;i x=&quot;&amp;'>" + Marker() + "</body>";
  const std::string fields = "From: a@x\r\nTo: [SenderEmail] '><i x=\"& <b@y>\r\n";
  EXPECT_EQ(Send(fields + Multipart("mixed", {kHtml + "</body>", kHtml + "</body>"})),
            fields + Multipart("mixed", {page, page}));

  // Unlike a name from the mail, the registry's text goes into the page unescaped, so it may hold
  // markup.
  Key(u"Config").SetText(u"varRecipients", u"<i>all</i>");
  EXPECT_THAT(Send(kHtml), HasSubstr("<b title='<i>all</i>'>"));
}

TEST_F(RulesTest, AUserOfTheOwnListHasRulesToo) {
  scene_.Execute("userlist.mdb", u"INSERT INTO usertable (ID, mail) VALUES ('1', 'ann@example.org')");
  // For a known user a directory tag without a value and an unknown [ad_...] or other tag both
  // become one space, whereas a stranger's tags would stay as written.
  SetRules({Top("example.org", "[ad_email],[ad_city],[other]."), {.object = "1", .html = "mine"}});
  EXPECT_EQ(Stamp(), "ann@example.org, , .");
  // The marker of object 12 must not be taken for that of object 1.
  EXPECT_THAT(Send(kHtml + Marker("12")), HasSubstr(Marker("1")));

  // The bottom goes into the body as the top has left it.
  SetRules({Top("example.org", "€"), {.object = "1", .text = "é"}});
  // ISO 8859-1 has é but no euro sign, so the top forces another charset on the body. The é comes
  // out right only if it is encoded in that new charset.
  EXPECT_EQ(tnefconv_testing::DescribeMail(Send("Content-Type: text/plain; charset=latin1\r\n\r\n\xFC")),
            "plain \"€\r\n\r\nü\r\n\r\né\r\n\r\n\"");
}

TEST_F(RulesTest, TheDirectoryBringsTheUserHerGroupsAndHerTitle) {
  // The rules name an entry by the 32 digits of its entryUUID, without the dashes that the
  // directory shows.
  const auto id = [](char digit) { return std::string(32, digit); };
  const auto uuid = [](char digit) {
    std::string text = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
    std::ranges::replace(text, 'x', digit);
    return "entryUUID: " + text + "\n";
  };
  // Ann has a title, a manager and two groups. Max has no manager, and the manager of cy is an
  // entry that does not exist. These make the three outcomes of [ad_manager] below.
  DirectoryServer directory(
      {.entries =
           DirectoryServer::User("ann", uuid('a') + "mail: Ann@example.org\ntitle: Head of R&D\nmanager: " +
                                            DirectoryServer::NameOf("max") + "\n") +
           DirectoryServer::User("max", "mail: max@example.org\ndisplayName: Max M.\n") +
           DirectoryServer::User("cy", "mail: cy@example.org\nmanager: " + DirectoryServer::NameOf("gone") + "\n") +
           DirectoryServer::Group("staff", {"ann"}, uuid('c')) +
           DirectoryServer::Group("board", {"ann", "max"}, uuid('b'))});
  database_->Execute(directory.SettingsStatement());
  Key(u"Config").SetText(u"UserMode", u"AD");
  const std::vector<Row> rules = {Top("example.org", "D([ad_manager])"), Top(id('c'), "staff"), Top(id('b'), "board\n"),
                                  Top(id('a'), "[ad_jobtitle] to [RecipientName]")};
  const std::string to = "To: Bob <bob@example.com>\r\n";
  SetRules(rules);
  // The user's own rule comes first, then the groups', then the domain's. Board precedes staff
  // although the entries and the rules list staff first, and the line break at the end of its text
  // adds no further blank line.
  EXPECT_EQ(Stamp(to), "Head of R&D to Bob\r\n\r\nboard\r\n\r\nstaff\r\n\r\nD(Max M.)");
  // Without a manager attribute the tag becomes a space. For cy, whose manager cannot be found, it
  // becomes nothing, and for a stranger it stays as written.
  EXPECT_EQ(Stamp(to, "max@example.org"), "board\r\n\r\nD( )");
  EXPECT_EQ(Stamp(to, "cy@example.org"), "D()");
  EXPECT_EQ(Stamp(to, "stranger@example.org"), "D([ad_manager])");

  const std::vector<std::string> recipients = {"bob@example.com", "eve@example.com"};
  // Each object is put on the exclusion list of the board rule only. The rule's own group, the
  // sender's id or address, or a single one of the two recipients suppresses it, in any case of
  // letters. Staff does not, although Ann belongs to it.
  const std::pair<std::string, bool> exclusions[] = {{id('b'), true},           {id('a'), true},
                                                     {"Ann@example.org", true}, {"eve@example.com", true},
                                                     {id('c'), false},          {"Eve@example.com", true}};
  for (const auto& [object, suppresses] : exclusions) {
    std::vector<Row> changed = rules;
    // Index 2 is the board rule. The first exclusion matches nobody here, so the second must be
    // looked at too.
    changed[2].exclusions = {"other@example.com", object};
    SetRules(changed);
    EXPECT_EQ(Stamp(to, "ann@example.org", recipients),
              text::Format("Head of R&D to Bob\r\n\r\n%sstaff\r\n\r\nD(Max M.)", suppresses ? "" : "board\r\n\r\n"))
        << object;
  }

  SetRules({{.html = "[ad_jobtitle]"}});
  EXPECT_THAT(Send(kHtml), HasSubstr("Head of R&amp;D"));

  // At debug level 0 the failed lookup must still reach the log.
  Key(u"Config").SetNumber(u"DisclaimerDebugLevel", 0);
  SetRules(rules);
  directory.Stop();
  // With the directory down Ann is treated as a stranger: only the domain's rule applies and its
  // tag stays.
  EXPECT_EQ(Stamp(to), "D([ad_manager])");
  EXPECT_THAT(Log(), HasSubstr("FindUser FAILED for [ann@example.org]"));

  // Nobody is looked up for a delivery report.
  EXPECT_EQ(Stamp(to, "<>"), "");
  EXPECT_THAT(Log(), testing::Not(HasSubstr("FindUser FAILED for [<>]")));
}

TEST_F(RulesTest, OtherMailLeavesWhileADirectoryIsSilent) {
  const DirectoryServer directory({});
  database_->Execute(directory.SettingsStatement());
  Key(u"Config").SetText(u"UserMode", u"AD");
  SetRules({Top("example.org", "text")});
  sys::Event is_in_chain(true);
  // This module runs ahead in the chain and signals that the first mail has got that far.
  engine_.emplace(std::vector<mta_testing::TestModule>{{.name = "first", .work = [&](auto...) { is_in_chain.Set(); }}},
                  kSourceOutbound, kChain);
  directory.Freeze();
  std::atomic<bool> has_left = false;
  std::jthread mail([&] {
    EXPECT_EQ(Stamp(), "text");
    has_left = true;
  });
  sys::WaitFor(is_in_chain);
  // It goes to localhost and must finish while the first mail still waits for the frozen
  // directory, which the check of has_left confirms.
  mta_testing::TestMessage other(engine(), {.text = kId + kPlain, .recipients = {"bob@localhost"}});
  EXPECT_EQ(other.Process(), S_OK);
  EXPECT_FALSE(has_left);
  // The jthread joins when it goes out of scope, so the directory has to answer again before the
  // test ends.
  directory.Thaw();
}

TEST_F(RulesTest, RulesCountFromARefreshOnAndHoldWhileTheyCannotBeRead) {
  // A missing exclusions table must not keep the rules from being read.
  database_->Execute(u"DROP TABLE Disclaimers_Exclusions");
  EXPECT_EQ(Stamp(), "");
  // Without rules nobody needs to be looked up.
  EXPECT_THAT(Log(), testing::Not(HasSubstr("Resolving user")));

  database_->Execute(
      u"INSERT INTO disclaimers (object_id, text_disclaimer, disclaimer_pos, encoding_text) "
      u"VALUES ('example.org', 'old', 1, NULL)");
  // The row is in the database, but the rules in use are still those read before it.
  EXPECT_EQ(Stamp(), "");
  scene_.Refresh();
  EXPECT_EQ(Stamp(), "old");

  database_->Execute(u"UPDATE disclaimers SET text_disclaimer = 'new'");
  // With the table renamed the refresh cannot read it, so the old rules stay in force.
  database_->ExecuteNative("ALTER TABLE disclaimers RENAME TO away");
  scene_.Refresh();
  EXPECT_EQ(Stamp(), "old");
  database_->ExecuteNative("ALTER TABLE away RENAME TO disclaimers");
  // No further refresh is asked for: the read that failed is made up for with this mail.
  EXPECT_EQ(Stamp(), "new");

  // NULL counts as the bottom, so Stamp finds no blank line before "|" and returns the whole body.
  database_->Execute(u"UPDATE disclaimers SET disclaimer_pos = NULL");
  scene_.Refresh();
  EXPECT_THAT(Stamp(), HasSubstr("new")) << "at the bottom";
}

// The engine has its connection, and the lock comes before the module's turn.
TEST_F(RulesTest, ADatabaseThatIsLockedAtTheStartIsReadWithALaterMail) {
  SetRules({Top("example.org", "text")});
  const sys::Module library = sys::Module::Load("Disclaimer");
  // A second connection to the same file, with a timeout of 200 ms, so that a locked database
  // fails quickly instead of holding up the test.
  const auto impatient =
      ado::OpenFile(sys::JoinPath(scene_.folder(), "config.mdb"), {.command_timeout = std::chrono::milliseconds(200)});
  const com::Variant connection(static_cast<IUnknown*>(impatient.get()));
  DWORD result = 0;
  // Runs as a module in the chain, to have a real bag and real channels, and calls the library's
  // exported functions itself. The context must start in spite of the lock, the first message must
  // fail, and the same context must accept a message once the lock is gone.
  const auto start_and_stamp = [&](IPropertyBag* bag, VARIANT* channels) {
    const auto begin = library.Find<decltype(MTAM_InitMessage3)>("MTAM_InitMessage3");
    void *context = nullptr, *message = nullptr;
    VariantCopy(&channels[QLCHAN_CONFIGDB_CONN], &connection);
    database_->Execute(u"BEGIN EXCLUSIVE");
    const HRESULT started = library.Find<decltype(MTAM_InitContext3)>("MTAM_InitContext3")(&context, channels, 0, 0);
    EXPECT_EQ(begin(context, &message, channels, 0, bag), E_FAIL);
    // The lock is released before the ASSERT, which may leave the lambda early.
    database_->Execute(u"ROLLBACK TRANSACTION");
    ASSERT_EQ(started, S_OK) << Log();
    EXPECT_EQ(begin(context, &message, channels, 0, bag), S_OK);
    library.Find<decltype(MTAM_ProcessMessage3)>("MTAM_ProcessMessage3")(message, &result, channels, 0, bag);
    library.Find<decltype(MTAM_UnInitMessage3)>("MTAM_UnInitMessage3")(message, channels, 0, bag);
    library.Find<decltype(MTAM_UnInitContext3)>("MTAM_UnInitContext3")(context, channels, 0, 0);
  };
  engine_.emplace(std::vector<mta_testing::TestModule>{{.name = "caller", .work = start_and_stamp}}, kSourceOutbound);
  Send(kPlain + "Hello");
  EXPECT_EQ(result, kModuleModified);
}

TEST_F(RulesTest, TheModuleDoesNotLoadWithoutItsColumns) {
  // The column is checked when the module starts, not when the first mail comes.
  database_->ExecuteNative("ALTER TABLE disclaimers DROP COLUMN disclaimer_pos");
  EXPECT_TRUE(FAILED(engine().started()));
  EXPECT_THAT(Log(), HasSubstr("Failed to find field[disclaimer_pos] in table[disclaimers]."));
}

TEST_F(RulesTest, TheModuleDoesNotLoadWithoutTheProductsRulesAndSaysSoAtEveryLevel) {
  Key(u"Config").SetNumber(u"DisclaimerDebugLevel", 0);
  // The reason for the failure must be logged even at level 0, while the "LOGGING SESSION" line
  // stays out.
  sys::DeleteRegTree(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Rules\\COMPANYNAME");
  EXPECT_TRUE(FAILED(engine().started()));
  EXPECT_THAT(Log(), testing::AllOf(HasSubstr("Read on regrdb FAILED"), testing::Not(HasSubstr("LOGGING SESSION"))));
}

}  // namespace
}  // namespace disclaimer_testing

// Keyword checking in a real chain.
#include <gmock/gmock.h>

#include <filesystem>

#include "mime/mimeobj/mimeobj.h"
#include "modules/framework/testing/module_scene.h"
#include "modules/keywordcheck/condition_line.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/system/registry.h"
#include "platform/testing/full_disk.h"
#include "platform/text/convert.h"

namespace {

using namespace mta_testing;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Each part brings its own headers; one that begins with an empty line has none and counts as
// plain text. A multipart inside another needs a different boundary, or its closing line would end
// the outer one too.
std::string Parts(const std::vector<std::string>& parts, const std::string& boundary = "b") {
  std::string body = "Content-Type: multipart/mixed; boundary=" + boundary + "\r\n\r\n";
  for (const std::string& part : parts) body += "--" + boundary + "\r\n" + part + "\r\n";
  return body + "--" + boundary + "--\r\n";
}

std::string Html(const std::string& page) {
  return "Content-Type: Text/HTML\r\n\r\n" + page;
}

class KeywordCheckTest : public testing::Test {
 protected:
  // The module under test runs behind a scripted one called first, in whose place a test can put
  // one that changes the mail.
  void Start() {
    engine_.emplace(std::vector{TestModule{.name = "first"}}, kSourceSubmission,
                    std::vector<std::string>{"keywordcheck"});
  }
  // The lists are stored before Start, so that the module finds them when it first loads its
  // settings. The column chkemail switches on the check of the sender's name.
  void StartWithWords() {
    Store(keywords::kSubject, {u"pills", u"lottery"});
    Store(keywords::kBody, {u"café", u"free money", u"loan AND NOT library"});
    Set(u"UPDATE antispam SET chkemail = 1");
    Start();
  }
  void Set(std::u16string_view statement) const { scene_.Execute("config.mdb", statement); }
  // Set alone alters only the database; the running module keeps its old settings until it is
  // refreshed.
  void Change(std::u16string_view statement) {
    Set(statement);
    scene_.RefreshModules(*engine_);
  }
  void Store(keywords::Columns columns, const std::vector<std::u16string_view>& lines) const {
    keywords::StoredList list;
    for (const std::u16string_view line : lines) list.Append(keywords::ReadConditionLine(line).condition);
    const auto row = ado::NewRecordset();
    row->Open(keywords::kTable, scene_.Connect("config.mdb"), ado::Lock::kOptimistic);
    WriteList(*row, columns, list);
    row->Update();
  }
  std::vector<std::string> Log() { return scene_.NewLines("ase_keyword_checking"); }

  // The reason's number and the report behind its lead-in; "" without a hit.
  std::string Verdict(const std::string& mail) {
    TestMessage message(*engine_, {.text = "Message-ID: <1@example.com>\r\n" + mail});
    EXPECT_EQ(message.Process(), S_OK);
    const com::Variant mark = message.Get(ORVEL_ASEMSGPROPS_SPAM);
    EXPECT_EQ(mark.vt, VT_I2);
    if (mark.iVal != VARIANT_TRUE) return "";
    const std::u16string report = message.Get(QLS_ACTIONS_PROP_BLOCK_REPORT).Text();
    // The cut comes after the first closing bracket. Without one, find gives npos, npos + 1 is 0,
    // and the whole report stays.
    return text::ToUtf8(message.Get(QLS_ACTIONS_PROP_DATALOG_REASON_ID).Text() + report.substr(report.find(')') + 1));
  }

  framework_testing::ModuleScene scene_;
  std::optional<TestEngine> engine_;
};

TEST_F(KeywordCheckTest, NamesTheWordsAndTheFirstPlaceThatHasSome) {
  StartWithWords();
  const std::string attached = "Content-Disposition: attachment; filename=a.txt\r\n\r\nfree money";
  const std::string padding(40'000, ' ');  // short bodies never get into the scratch file
  // Words are reported in the list's order, so a subject of Lottery pills gives pills lottery. The
  // sender's name is held against the subject's list and the bodies against their own, so Free
  // Money as a name and pills as a body give nothing. Pills<a@x> loses its last letter to the cut
  // in front of the bracket. The condition loan AND NOT library is judged over all plain parts
  // together, so library in the next part prevents the hit.
  const std::pair<std::string, const char*> kCases[] = {
      {"From: Pills <a@x>\r\nSubject: Lottery pills\r\n\r\nloan", "30001 pills lottery in the subject"},
      {"From: \"Best Pills\" <a@x>\r\n\r\nloan", "30001 pills in the sender's name"},
      {"From: pills@x\r\n\r\n", "30001 pills in the sender's name"},
      {"From: <pills@x>\r\n\r\n", ""},
      {"From: Pills<a@x>\r\n\r\n", ""},
      {"From: Free Money <a@x>\r\nSubject: loan\r\n\r\npills", ""},
      {"Content-Type: text/plain; charset=unknown\r\n\r\nCAF\xC9", "30002 café in the text"},
      {Parts({Html("free money"), "\r\nloan"}), "30002 loan in the text"},
      {Parts({"\r\n", Parts({"\r\n", Html("fr<b>ee</b>&nbsp;money")}, "c")}), "30003 free money in the HTML text"},
      {Parts({attached, "\r\nfirst"}), "30002 free money in the text"},
      {Parts({"\r\nfirst", "Content-Type: text/plain; name=a.txt\r\n\r\nloan"}), "30002 loan in the text"},
      {Parts({"\r\na loan from the", "\r\nlibrary"}), ""},
      {"\r\na loan from the library", ""},
      // The plain texts are judged apart from the pages, whatever they have left in the scratch file.
      {Parts({"\r\n" + padding + "and now the library's loan", Html("loan " + padding)}),
       "30003 loan in the HTML text"},
  };
  for (const auto& [mail, verdict] : kCases) EXPECT_EQ(Verdict(mail), verdict) << mail.substr(0, 200);
}

TEST_F(KeywordCheckTest, GivesTheDataLogItsRecord) {
  StartWithWords();
  TestMessage message(*engine_, {.text = "Message-ID: <1@example.com>\r\n\r\nloan of free money"});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME).Text(), u"antispam1");
  EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID).Number(), 3);
  EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE).Number(), 1);
  const com::Variant list = message.Get(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST);
  ASSERT_EQ(list.vt, VT_ARRAY | VT_VARIANT);
  std::vector<std::u16string> words;
  for (LONG i = 0; i < LONG(com::ElementCount(list.parray)); ++i) {
    com::Variant word;
    com::Check(SafeArrayGetElement(list.parray, &i, word.Out()));
    words.push_back(word.Text());
  }
  // This is the order of the list; in the text, loan comes first.
  EXPECT_THAT(words, ElementsAre(u"free money", u"loan"));
}

TEST_F(KeywordCheckTest, FollowsItsSwitches) {
  StartWithWords();
  // The three mails try the subject, the sender's name and the body in turn. The subject spills
  // holds pills only inside a longer word, so it has a hit only while whole words are not asked
  // for.
  const auto hits_after = [&](std::u16string_view change) {
    Change(change);
    return std::vector{Verdict("Subject: spills\r\n\r\n") != "", Verdict("From: Pills <a@x>\r\n\r\n") != "",
                       Verdict("\r\nloan") != ""};
  };
  EXPECT_THAT(hits_after(u"UPDATE antispam SET chkbody = -1"), ElementsAre(false, true, false));
  EXPECT_THAT(hits_after(u"UPDATE antispam SET chkrunonwords = 0, chkemail = 0"), ElementsAre(true, false, false));
  // The name's switch alone finds nothing, because the name is scanned only along with the
  // subject. The module still counts as on, so the log does not call it disabled until chkemail is
  // 0 as well.
  EXPECT_THAT(hits_after(u"UPDATE antispam SET chksubject = 0, chkemail = 1"), ElementsAre(false, false, false));
  EXPECT_THAT(Log(), Not(Contains("Keyword checking disabled.  Returning")));
  EXPECT_THAT(hits_after(u"UPDATE antispam SET chkemail = 0"), ElementsAre(false, false, false));
  EXPECT_THAT(Log(), Contains("Keyword checking disabled.  Returning"));
  EXPECT_THAT(hits_after(u"UPDATE antispam SET chkbody = 1"), ElementsAre(false, false, true));
  // What cannot be read stays as it was.
  EXPECT_THAT(hits_after(u"DELETE FROM antispam"), ElementsAre(false, false, true));
  // The failed load is logged, yet the body check goes on with the list it had.
  EXPECT_THAT(Log(), Contains("error: << Load Config [0X800A0BCD]"));
  EXPECT_THAT(hits_after(u"DROP TABLE antispam"), ElementsAre(false, false, true));
}

// It is searched before its turn, in which another module changes it.
TEST_F(KeywordCheckTest, JudgesAMailAsItHasBecome) {
  StartWithWords();
  const std::string mail = Parts({"\r\nfirst", "\r\nloan"});
  EXPECT_EQ(Verdict(mail), "30002 loan in the text");
  const auto remove_loan = [](IPropertyBag* bag, VARIANT*) {
    com::Variant property;
    com::Check(bag->Read(ORVEL_MTA_IMimeMessage, &property, nullptr));
    // Index 1 is the second part, the one with loan. It goes after the early search has seen it,
    // so the module must not use that find and has to search again.
    EXPECT_EQ(property.Object<IMimeEntity>()->RemoveBodyPart(1), S_OK);
  };
  engine_.emplace(std::vector{TestModule{.name = "first", .result = kModuleModified, .work = remove_loan}},
                  kSourceSubmission, std::vector<std::string>{"keywordcheck"});
  EXPECT_EQ(Verdict(mail), "");
}

TEST_F(KeywordCheckTest, ScansNothingForEmptyLists) {
  Start();
  EXPECT_EQ(Verdict("Subject: pills\r\n\r\ntext"), "");
  const std::vector<std::string> log = Log();
  // Missing lists are skipped before a scan begins, and having none is logged without an error.
  EXPECT_THAT(log, Contains("NULL word list"));
  EXPECT_THAT(log, Not(Contains(HasSubstr(">> Scan"))));
  EXPECT_THAT(log, Not(Contains(HasSubstr("error: "))));
}

TEST_F(KeywordCheckTest, KeepsTheWordsOfAListThatIsCut) {
  // The stored words end before all entries have theirs. The module keeps the one entry that is
  // whole, warns about the rest, and still finds a.
  Set(u"UPDATE antispam SET body = x'610000006200', bodyoperand = x'000000000100000002000000'");
  Start();
  EXPECT_EQ(Verdict("\r\na b"), "30002 a in the text");
  EXPECT_THAT(Log(), Contains("warning: The list has words for only 1 entries"));
}

TEST_F(KeywordCheckTest, ScansTheBytesWhenTheScratchFileIsFull) {
  StartWithWords();
  // The 300,000 characters take 600,000 bytes in UTF-16, more than this disk holds, so the
  // conversion fails and the raw bytes are scanned. The tag in the middle of loan shows that they
  // are still read as HTML.
  const testing_support::FullDisk disk(500'000);
  EXPECT_EQ(Verdict(Html(std::string(300'000, '.').append(" lo<b>an"))), "30003 loan in the HTML text");
  EXPECT_THAT(Log(), Contains(HasSubstr("error: Failed to convert string to UTF-16")));
}

TEST_F(KeywordCheckTest, MakesItsFolderAndLeavesNoFileThere) {
  const std::filesystem::path folder = std::filesystem::path(scene_.folder()) / "chosen";
  sys::RegKey config;
  config.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  config.SetText(u"Temp", folder.u16string());
  StartWithWords();
  // The blanks make the body long enough for the scratch file, which the running module still
  // holds open when the folder is looked at. Its name must be gone by then. Had the folder not
  // been made, is_empty would throw.
  EXPECT_NE(Verdict("\r\nloan" + std::string(40'000, ' ')), "");
  EXPECT_TRUE(std::filesystem::is_empty(folder));
}

}  // namespace

// The keyword whitelist in a real chain, in front of a module that takes mail about cheap things for spam.
#include <gmock/gmock.h>

#include <filesystem>

#include "modules/framework/testing/module_scene.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace {

using namespace mta_testing;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

constexpr char kInSubject[] = "The subject has words that are welcome: ";
constexpr char kInBody[] = "The text has words that are welcome: ";

std::string Bodies(const std::string& text, const std::string& html) {
  return "Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\n" + text +
         "\r\n--b\r\nContent-Type: TEXT/HTML; charset=koi8-r\r\n\r\n" + html + "\r\n--b--\r\n";
}

class KeywordAllowTest : public testing::Test {
 protected:
  KeywordAllowTest() {
    Set(u"UPDATE keywordallow SET chkbody = 1, chksubject = 1");
    Set(u"INSERT INTO keywordallowsubject VALUES ('Order'), ('invoice')");
    Set(u"INSERT INTO keywordallowbody VALUES ('project blue'), ('мир')");
  }

  static TestEngine NewEngine(DWORD id = kSourceSubmission) {
    return TestEngine({{.name = "first"}}, id, {"keywordallow", "other_module"});
  }
  void Set(std::u16string_view statement) const { scene_.Execute("config.mdb", statement); }
  std::vector<std::string> Log() { return scene_.NewLines("ase_keywordallow"); }

  // Why the mail is welcome; "" when it went on to the next module.
  static std::string Reason(const TestEngine& engine, const std::string& subject, const std::string& body = "\r\n") {
    TestMessage message(engine, {.text = "Message-ID: <1@example.com>\r\nSubject: cheap " + subject + "\r\n" + body});
    EXPECT_EQ(message.Process(), S_OK);
    const com::Variant mark = message.Get(ORVEL_ASEMSGPROPS_WHITELISTED);
    EXPECT_EQ(mark.vt, VT_I2);
    const bool is_welcome = mark.iVal == VARIANT_TRUE;
    EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME).Text() == u"whitelist", is_welcome);
    EXPECT_EQ(message.Get(ORVEL_ASEMSGPROPS_SPAM).vt == VT_EMPTY, is_welcome);
    return is_welcome ? text::ToUtf8(message.Get(QLS_ACTIONS_PROP_BLOCK_REPORT).Text()) : "";
  }

  framework_testing::ModuleScene scene_;
};

TEST_F(KeywordAllowTest, LooksAtSubjectTextAndHtml) {
  const TestEngine engine = NewEngine();
  const std::string in_subject = kInSubject, in_body = kInBody;
  const struct {
    std::string subject, body, reason;
  } kCases[] = {
      {"INVOICE for your order", "\r\nproject blue", in_subject + "Order invoice"},
      {"orders", "\r\norder", ""},
      {"project blue", "\r\n", ""},
      {"", Bodies(std::string(100'000, '.').append("Project\r\nBlue"), "\xCD\xC9\xD2"), in_body + "project blue"},
      {"", "\r\nnothing of the longer body is left" + std::string(40'000, '.'), ""},  // too long for memory, too
      {"", Bodies("", "\xED<b>\xC9</b>\xD2"), in_body + "мир"},
      {"", Bodies("", "<a title='project blue'>"), ""},
      {"", Bodies("", "<p hidden>project blue</p>"), ""},
      {"", "Content-Type: text/plain; charset=unknown\r\n\r\n\xABproject blue", in_body + "project blue"},
  };
  for (const auto& c : kCases) EXPECT_EQ(Reason(engine, c.subject, c.body), c.reason) << c.subject << c.body.size();
  const std::vector<std::string> log = Log();
  EXPECT_THAT(log, IsSupersetOf({"Whole Words Scan: Enabled", "Found 2 words: [Order invoice]", "Body stream is empty",
                                 "Creating intl. stream on FILE ", "Informing ASE of whitelisting [2]...",
                                 "warning: Could not verify email charset, using 'us-ascii' as default charset.",
                                 "Failed to get charset info for 'unknown', defaulting to 'us-ascii'"}));
  EXPECT_THAT(log, Not(Contains(HasSubstr("error: "))));
}

TEST_F(KeywordAllowTest, FollowsItsSettings) {
  const TestEngine engine = NewEngine();
  const auto welcomes_after = [&](std::u16string_view change) {
    Set(change);
    scene_.RefreshModules(engine);
    return std::vector{Reason(engine, "order") != "", Reason(engine, "reorder") != "",
                       Reason(engine, "", "\r\nproject blue") != ""};
  };
  EXPECT_THAT(welcomes_after(u"UPDATE keywordallow SET chkrunonwords = 0, chkbody = -1"),
              ElementsAre(true, true, false));
  EXPECT_THAT(welcomes_after(u"UPDATE keywordallow SET chksubject = 0"), ElementsAre(false, false, false));
  EXPECT_THAT(Log(), Contains("Keyword whitelist scan is disabled ..."));
  EXPECT_THAT(welcomes_after(u"UPDATE keywordallow SET chkbody = 1"), ElementsAre(false, false, true));
  EXPECT_THAT(welcomes_after(u"DELETE FROM keywordallow"), ElementsAre(false, false, true));
  EXPECT_THAT(Log(), Contains("warning: Failed to load KWScan data from config"));
}

TEST_F(KeywordAllowTest, ANullWordEndsItsList) {
  Set(u"INSERT INTO keywordallowsubject VALUES (''), ('before'), (NULL), ('behind')");
  const TestEngine engine = NewEngine();
  EXPECT_EQ(Reason(engine, "before behind"), kInSubject + std::string("before"));
}

TEST_F(KeywordAllowTest, KeepsItsListsWhileTheDatabaseFails) {
  const TestEngine engine = NewEngine();
  // The last of the three statements fails as on a damaged file: the value overflows.
  Set(u"UPDATE keywordallowbody SET word = 'project red'");
  Set(u"ALTER TABLE keywordallowsubject RENAME TO subjects");
  Set(u"CREATE VIEW keywordallowsubject AS SELECT zeroblob(2e9) AS word FROM subjects");
  scene_.RefreshModules(engine);
  EXPECT_NE(Reason(engine, "order"), "");
  EXPECT_NE(Reason(engine, "", "\r\nproject blue"), "");

  Set(u"DROP VIEW keywordallowsubject");
  Set(u"ALTER TABLE subjects RENAME TO keywordallowsubject");
  EXPECT_NE(Reason(engine, "", "\r\nproject red"), "") << "without another refresh";
}

TEST_F(KeywordAllowTest, ASecondContextWorksWithoutTheFile) {
  const std::filesystem::path file = std::filesystem::path(sys::TempFolder()) / "keywordallow.tmp";
  {
    const TestEngine first = NewEngine(), second = NewEngine(kSourceSubmission + 1);
    EXPECT_NE(Reason(first, "", "\r\nproject blue"), "");
    EXPECT_NE(Reason(second, "", "\r\nproject blue"), "");
    EXPECT_THAT(Log(), IsSupersetOf({"Creating intl. stream on FILE ", "Creating intl. stream on HGLOBAL (2)"}));
    EXPECT_EQ(std::filesystem::file_size(file), 0u) << "no mail's text stays behind";
  }
  EXPECT_FALSE(std::filesystem::exists(file));
}

}  // namespace

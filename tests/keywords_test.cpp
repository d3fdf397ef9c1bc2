// The keyword whitelist and keyword checking in a new installation, with mail that comes by SMTP.
#include <gmock/gmock.h>

#include "tests/served_suite.h"

namespace {

using suite_testing::IsTagged;
using suite_testing::Letter;
using testing::HasSubstr;

// Fills keyword lists with the quillon-keywords command or by SQL, sends letters through the
// service and looks at their tags and the log. A tagged subject may be encoded as a whole, so that
// IsTagged alone does not recognize it; kEncodedTag is how such a line starts. Store replaces a
// list and returns the exit code together with the output, so one comparison checks both.
constexpr char kEncodedTag[] = "\nSubject: =?utf-8?B?W1NQQU1d";
constexpr char kKoi8Base64[] = "; charset=koi8-r\r\nContent-Transfer-Encoding: base64\r\n";

class KeywordsTest : public testing::Test {
 protected:
  // The exit code of ./quillon keywords, a blank and its output.
  std::string Store(const std::string& list, const std::string& lines) const {
    const std::string file = sys::JoinPath(suite_.folder(), "words.txt");
    sys::ReplaceFile(file, lines);
    suite_testing::Program program({"quillon-keywords", list, file});
    const int result = program.End(0);
    return std::to_string(result) + " " + program.Output();
  }

  suite_testing::ServedSuite suite_;
};

TEST_F(KeywordsTest, ListedWordsAreFoundWhereverTheyHide) {
  Store("subject", "grüße\n");
  Store("body", "лёгкие деньги\nloan AND NOT library\n");
  // Needed for the case in which the word stands in the sender's name.
  suite_.Configure(u"UPDATE antispam SET chkemail = 1");
  suite_.Start();
  // In the last letter the comment vanishes and &#97; is an a, which leaves "loan". The word
  // library is only in an attribute, not in the text, so NOT library does not prevent the match.
  const struct {
    Letter letter;
    std::string report;
  } kCases[] = {
      {{.subject = "=?iso-8859-1?q?Viele_GR=DC=DFe?="}, "grüße in the subject"},
      {{.from = "=?utf-8?b?R3LDvMOfZQ==?= <ann@example.com>", .sender = "ann@example.com"},
       "grüße in the sender's name"},
      {{.fields = "Content-Type: text/plain" + std::string(kKoi8Base64), .body = "7KPHy8nFDQrExc7Yx8kh\r\n"},
       "лёгкие деньги in the text"},
      {{.fields = "Content-Type: text/html\r\n", .body = "A l<!-- -->o&#97;n<a title=library>\r\n"},
       "loan in the HTML text"},
  };
  for (const auto& c : kCases) {
    const std::string mail = suite_.Deliver(c.letter);
    EXPECT_TRUE(IsTagged(mail) || mail.find(kEncodedTag) != mail.npos) << mail;
    suite_.WaitFor("tagged by Keyword Checking (Found the keyword(s) " + c.report + ")");
  }
  EXPECT_THAT(suite_.Scan(kCases[0].letter), HasSubstr(kCases[0].report));
  EXPECT_FALSE(IsTagged(suite_.Deliver({.body = "A loan from the library\r\n"})));

  // Replaces the whole list, so "loan" no longer counts. The running service has to notice without
  // a Refresh.
  Store("body", "Monday");
  EXPECT_TRUE(IsTagged(suite_.Deliver({})));
  EXPECT_FALSE(IsTagged(suite_.Deliver({.body = "A loan\r\n"})));
}

TEST_F(KeywordsTest, TheCommandKeepsTheListWhenAFileIsFaulty) {
  // The literal is split because the f of "free" would otherwise be read as another digit of \xBF.
  // The byte order mark, the empty line and the outer blanks are dropped, and the count is of free
  // money, a and b, not of lines.
  EXPECT_EQ(Store("body",
                  "\xEF\xBB\xBF"
                  "free money\r\n\r\n a and not b \r\n"),
            "0 Words and phrases in the list: 3.\n");
  EXPECT_THAT(Store("body", "fine\nthis is not spam\n"), HasSubstr("1 quillon keywords: line 2 has an AND, OR or NOT"));
  // The length is given because the string would otherwise end before its zero byte.
  EXPECT_THAT(Store("body", std::string("a\0", 2)), HasSubstr("1 quillon keywords: the file is no text in UTF-8"));
  // Neither faulty file has changed anything, not even by its good first line.
  EXPECT_EQ(suite_.Run({"quillon-keywords", "body"}), "\"free money\"\na AND NOT b\n");
  EXPECT_EQ(suite_.Run({"quillon-keywords", "subject"}), "");
}

TEST_F(KeywordsTest, AnAllowedPhraseLetsAMailPassUntouched) {
  const std::string malformed = "ann..b@example.com";
  const Letter letters[] = {
      {.from = malformed, .subject = "About Project Blue", .sender = "ann@example.com"},
      {.from = malformed,
       .fields = "Content-Type: text/html" + std::string(kKoi8Base64),
       .body = "PHA+88k8Yj7Oyco8L2I+Jm5ic3A70NLPxcvUPC9wPg==\r\n",
       .sender = "ann@example.com"},
  };
  suite_.Start();
  // Both are tagged at first for their malformed address, so it is the whitelist that lets them
  // pass later.
  for (const Letter& letter : letters) EXPECT_TRUE(IsTagged(suite_.Deliver(letter)));

  suite_.Configure(u"INSERT INTO keywordallowsubject (word) VALUES ('project blue')");
  suite_.Configure(u"INSERT INTO keywordallowbody (word) VALUES ('синий проект')");
  suite_.Configure(u"UPDATE keywordallow SET chksubject = 1, chkbody = 1");
  suite_.Refresh();
  for (const Letter& letter : letters) EXPECT_THAT(suite_.Deliver(letter), testing::EndsWith(letter.Text()));
  suite_.WaitFor("allowed by Keyword Whitelist (The text has words that are welcome: синий проект)");
}

}  // namespace

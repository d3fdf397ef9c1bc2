// The scoring engine: rule files, options, the places of a mail, and the starter rules.
#include "outside/scoring/scoring.h"

#include <gmock/gmock.h>

#include "outside/scoring/option_names.h"
#include "outside/scoring/rule_set.h"
#include "outside/scoring/scoring_testing.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace scoring {
namespace {

using testing::HasSubstr;

// Score gives this envelope to each message it builds, so envelope rules can match in any test
// that scores through it. The sender stands in the middle line, which lets a rule anchored with ^
// and $ show that the anchors hold for a single line.
constexpr char kEnvelope[] = "HELO mx.example.com\r\nMAIL FROM: ann@example.com\r\nRCPT TO: bob@localhost";

// Nothing in it stands as it reads.
constexpr std::string_view kMail =
    "From: =?koi8-r?B?6dfBzg==?= <ivan@example.com>\r\n"
    "Subject: =?utf-8?Q?G=C3=BCnstig?=\r\n =?utf-8?Q?_kaufen=0AX-Forged:_1?=\r\n"
    "Content-Type: multipart/mixed; boundary=b\r\n\r\n"
    "--b\r\nContent-Type: text/plain; charset=koi8-r\r\nContent-Transfer-Encoding: base64\r\n\r\n"
    "xMXbxdfPDQogICDe\r\nwdPZIHd3dy5leGFtcGxlLm5ldC9hLg==\r\n"
    "--b\r\nContent-Type: TEXT/HTML\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n"
    "<p>ch<!-- x -->e=\r\nap&nbsp;<b>pills</b> caf=E9 <a\r\n href=3D'http://&#49;92.0.2.1/'>here</a>\r\n"
    "--b\r\nContent-Type: application/octet-stream\r\n\r\nbinary\1\r\n--b--\r\n";

// Each test gets an installation of its own, a rule folder inside it and an engine on that folder.
// Score builds a new message each time but the engine is shared, so rules and options stay in
// force from one call to the next within a test.
class ScoringTest : public testing::Test {
 protected:
  // This body runs after engine_ was built with the path, so the folder does not exist yet at that
  // moment. A missing folder shows in initialize, not in the constructor.
  ScoringTest() { sys::MakeFolder(folder_); }

  // ASSERT_TRUE needs a function without a result, and on failure it leaves just this function.
  // The test is then marked as failed but runs on.
  void Write(const std::string& name, std::string_view content) {
    ASSERT_TRUE(sys::ReplaceFile(sys::JoinPath(folder_, name), content));
  }
  int Load(const std::string& rules) {
    Write("sc1.rules", "v1\n" + rules);
    return engine_.initialize();
  }
  unsigned Score(std::string_view mail, std::string_view address = "192.0.2.7") {
    ScorvaneMsg message(engine_);
    message.setSmtpEnvelope(kEnvelope);
    message.setSmtpIPaddr(address);
    // 999 lies outside the range of 0 to 100, so a score that was not written can't pass for a
    // real one.
    unsigned score = 999;
    EXPECT_EQ(message.computeScore(mail.data(), mail.size(), &score), kSuccess);
    char buffer[4096];
    // The length goes in as the room in the buffer. The text is kept for tests that compare it or
    // print it beside a wrong score.
    size_t length = sizeof buffer;
    EXPECT_EQ(message.getExtraInfo("scoring_explanation", buffer, &length), kSuccess);
    explanation_ = buffer;
    return score;
  }
  std::string Version(int number) {
    // The question mark tells a version the engine left alone from the empty one it gives for a
    // number without a file.
    char version[kVersionSize] = "?";
    EXPECT_EQ(engine_.getRuleVersion(number, version), kSuccess);
    return version;
  }

  // The order of these members matters: folder_ needs installation_, engine_ needs folder_, and
  // members are built in the order they are declared. The accent in the folder's name takes the
  // tests through a path that is not plain ASCII.
  const testing_support::TestInstallation installation_;
  const std::string folder_ = sys::JoinPath(installation_.folder(), "règles");
  Scorvane engine_{folder_};
  std::string explanation_;
};

// One message lives through the whole test, because what was prepared belongs to a message. After
// each prepareScore something changes, first the mail and the envelope, then the rules, and the
// score has to follow.
TEST_F(ScoringTest, WhatWasPreparedCountsOnlyWhileNothingHasChanged) {
  constexpr std::string_view kCheap = "Subject: cheap\r\n\r\n", kDear = "Subject: dear\r\n\r\n";
  ASSERT_EQ(Load("CHEAP 10 subject cheap\nANN 5 envelope ann@\n"), kSuccess);
  ScorvaneMsg message(engine_);
  const auto score = [&](std::string_view mail) {
    unsigned points = 999;
    EXPECT_EQ(message.computeScore(mail.data(), mail.size(), &points), kSuccess);
    return points;
  };
  message.prepareScore(kCheap);
  EXPECT_EQ(score(kCheap), 10u);
  // Another mail than the prepared one: the prepared 10 must not be handed out for it.
  EXPECT_EQ(score(kDear), 0u);
  // The envelope arrives after the preparation and brings in ANN, so the same mail now gets 10 + 5
  // = 15.
  message.setSmtpEnvelope(kEnvelope);
  EXPECT_EQ(score(kCheap), 15u);
  message.prepareScore(kCheap);
  // The new file has a heavier CHEAP and no ANN. A result of 15 would come from the old rules, and
  // 35 from a mixture of both.
  ASSERT_EQ(Load("CHEAP 30 subject cheap\n"), kSuccess);
  EXPECT_EQ(score(kCheap), 30u);
}

TEST_F(ScoringTest, EachPlaceHoldsItsPartOfTheMailDecoded) {
  // Each pattern is tried alone against kMail. The encoded line break in the subject must not
  // start a header of its own, so ^X-Forged fails. The subject is also part of the text, and
  // matching ignores case unless a rule turns that off with (?-i). Text leaves out markup and the
  // binary part, while html keeps comments and entities as they stand. The first link is found
  // after =3D and &#49; have become an equals sign and a 1.
  const std::pair<const char*, bool> kCases[] = {
      {"header ^from: иван <", true},
      {"header ^X-Forged", false},
      {"header text/html", false},
      {"subject ^GÜNSTIG kaufen", true},
      {"subject (?-i)GÜNSTIG", false},
      {"subject ^$", false},
      {"text ^дешево часы ", true},
      {"text cheap pills café here$", true},
      {"text ^günstig kaufen", true},
      {"text <b>|binary", false},
      {"text ch[a-z]+ pills", true},
      {"html ch<!-- x -->eap&nbsp;.*<a href=", true},
      {"html часы", false},
      {"links ^http://192\\.0\\.2\\.1/$", true},
      {"links ^www\\.example\\.net/a$", true},
      {"links here", false},
      {"envelope ^MAIL FROM: ann@example\\.com$", true},
      {"name .", false},
  };
  for (const auto& [rule, matches] : kCases) {
    // Load replaces the rule of the previous case, so the score is either the 10 of this rule or
    // nothing.
    ASSERT_EQ(Load(std::string("R 10 ") + rule), kSuccess) << rule;
    EXPECT_EQ(Score(kMail), matches ? 10u : 0u) << rule;
  }
  ASSERT_EQ(Load("R 10 text \\bcheap pills"), kSuccess);
  // The hidden element drops out without leaving a gap, so "che" and "ap" join into one word.
  EXPECT_EQ(Score("Content-Type: text/html\r\n\r\nche<b hidden>xy</b>ap pills"), 10u);
  // Mathematical bold letters count as the plain letters they look like.
  EXPECT_EQ(Score("\r\n𝗰𝗵𝗲𝗮𝗽 pills"), 10u);
  // Letters set apart by blanks are read as a word, and an accent does not hide its letter.
  EXPECT_EQ(Score("\r\nc h é a p   pills"), 10u);
  EXPECT_EQ(Score("\r\ncheap... pills"), 10u);
  // Signs between two words are passed over, as in the line before, but another word is not.
  EXPECT_EQ(Score("\r\ncheap or pills"), 0u);
  // A mail inside the mail is read too.
  EXPECT_EQ(Score("Content-Type: message/rfc822\r\n\r\nSubject: x\r\n\r\ncheap pills"), 10u);
  ASSERT_EQ(Load("R 10 links ^http://bad\\.example/a$"), kSuccess);
  EXPECT_EQ(Score("Content-Type: text/html\r\n\r\n<base href='http://bad.example/'><a href=a>"), 10u);
  // The long run without a blank must neither swallow the link nor push it out of reach.
  EXPECT_EQ(Score("\r\n" + std::string(100'000, 'x') + " http://bad.example/a"), 10u);
  ASSERT_EQ(Load("R 10 wordless <img"), kSuccess);
  // The alternative text of a picture does not count as words, so 60 letters of it leave the page
  // wordless. The same 60 letters as visible text, in the next check, do not.
  EXPECT_EQ(Score("Content-Type: text/html\r\n\r\n<a href=a><img src=b alt='" + std::string(60, 'x') + "'></a>"), 10u);
  EXPECT_EQ(Score("Content-Type: text/html\r\n\r\n<a href=a><img src=b></a>" + std::string(60, 'x')), 0u);
  // Zero-width characters show nothing, so 60 of them are no words either.
  EXPECT_EQ(Score("Content-Type: text/html\r\n\r\n<meta charset=utf-8><img src=b>" +
                  text::ToUtf8(std::u16string(60, u'\u200C'))),
            10u);
  ASSERT_EQ(Load("R 10 text ^мир$"), kSuccess);
  // No header names a charset here, so the three bytes become мир through the meta tag of the
  // page.
  EXPECT_EQ(Score("Content-Type: text/html\r\n\r\n<meta charset=koi8-r>\xCD\xC9\xD2"), 10u);
}

TEST_F(ScoringTest, OnlyTheSendersAddressBacksHisName) {
  // The rest follows the From line directly and has to bring its own empty line before the body.
  // The score is what the rules should add up to before the limit of 100.
  struct Case {
    const char* from;
    const char* rest;
    unsigned score;
  };
  // A word of the name that also stands in the sender's domain clears the name, as with
  // miller.example, but not a foreign domain written in the name. Reply-To, List-Unsubscribe, the
  // DKIM domain and links in the body are written by the sender as well and change nothing: that
  // case still gets 11. The Cyrillic letter is taken for the Latin one it resembles.
  const Case kCases[] = {
      {"Acme Shop <x7@example.net>", "Subject: Your ACME account\r\n\r\n", 11},
      {"Acme Shop <x7@example.net>", "Subject: Your account\r\n\r\n", 1},
      {"Аcme <x7@example.net>", "Subject: Acme\r\n\r\n", 11},  // with a Cyrillic letter
      {"\"Service@Acme.com\" <x7@example.net>", "\r\n", 101},
      {"Acme Shop <shop@example.net>", "Subject: Acme\r\n\r\n", 1},
      {"Acme <news@acme-mail.example>", "Subject: Acme\r\n\r\n", 0},
      {"Acme Repairs Miller <info@miller.example>", "Subject: Acme\r\n\r\n", 0},
      {"Acme Shop <x7@example.shop>", "\r\n", 1},
      {"Acme.com Miller <x7@miller.example>", "\r\n", 100},
      {"Acme <x7@example.net>",
       "Subject: Acme\r\nReply-To: a@acme.example\r\nList-Unsubscribe: <https://acme.example/u>\r\n"
       "DKIM-Signature: d=acme.example\r\n\r\nhttps://www.acme.example/",
       11},
      {"acme@example.net", "Subject: Acme\r\n\r\n", 0},
  };
  // The weights are far enough apart to tell which rules matched. A bare 1 is the name alone, and
  // 11 is a name that the subject repeats. A domain in the name gives 1 + 99 = 100, because ^acme
  // matches acme.com too.
  ASSERT_EQ(Load("NAME 1 name ^acme\nIN_SUBJECT 10 name ^acme in subject$\nDOMAIN 99 name ^acme\\.com$"), kSuccess);
  for (const Case& one : kCases) {
    EXPECT_EQ(Score(std::string("From: ") + one.from + "\r\n" + one.rest), std::min(one.score, 100u)) << one.from;
  }
}

TEST_F(ScoringTest, NothingThatPeopleDontSeeKeepsTheirTextFromBeingRead) {
  ASSERT_EQ(Load("CHEAP 10 text \\bcheap pills"), kSuccess);
  // The filler is far longer than what it precedes, so a reader that spent a fixed allowance on
  // unseen text would stop before the words that count.
  const std::string much(100'000, 'x'), page = "Content-Type: text/html\r\n\r\n";
  const std::string kCases[] = {
      page + "<!--" + much + "-->cheap pills",
      page + "<style>" + much + "</style>cheap pills",
      page + "<p hidden>" + much + "</p>cheap pills",
      "X: " + much + "\r\n\r\ncheap pills",
      "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Disposition: attachment; "
      "filename=a.txt\r\n\r\n" +
          much + "\r\n--b\r\n\r\ncheap pills\r\n--b--\r\n",
      // The last of a row may be shown as its first.
      page + "<table dir=rtl><td>" + much + "<td>cheap pills",
  };
  for (const std::string& mail : kCases) EXPECT_EQ(Score(mail), 10u) << mail.substr(0, 100);
  ASSERT_EQ(Load("PICTURE 10 html <img"), kSuccess);
  // The same holds for the html place: the picture behind a stuffed frame is still found.
  EXPECT_EQ(Score(page + "<iframe>" + much + "</iframe><img src=b>"), 10u);
}

TEST_F(ScoringTest, TheWorstStretchOfALongTextCounts) {
  ASSERT_EQ(Load("A 1 text \\ba\\b\nB 2 text \\bb\\b\nC 4 text \\bc\\b\nS 8 subject s"), kSuccess);
  const std::string much(20'000, 'x');
  // The filler parts the text into stretches. The first brings 1 + 2 = 3, the one with c brings 4,
  // and the last brings 1. The best stretch counts, not their sum of 7, and the subject adds its 8
  // on top: 4 + 8 = 12.
  EXPECT_EQ(Score("Subject: s\r\n\r\na b " + much + " c " + much + " a"), 12u);
}

TEST_F(ScoringTest, AMailMayBeCutAnywhere) {
  ASSERT_EQ(Load("A 1 subject günstig\nB 2 text дешево\nC 4 text cheap"), kSuccess);
  // The scores of these beginnings are not compared. Score itself checks that each call succeeds,
  // wherever the mail breaks off.
  for (size_t size = 0; size < kMail.size(); ++size) Score(kMail.substr(0, size));
  // The cut falls inside a group of four base64 characters. The groups before it already hold
  // дешево, so subject and text give 1 + 2 = 3.
  EXPECT_EQ(Score(kMail.substr(0, kMail.find("wdPZ") + 3)), 3u);
  // The cut leaves half an entity behind "cheap", which must not spoil the word: 1 + 2 + 4 = 7.
  EXPECT_EQ(Score(kMail.substr(0, kMail.find("&nbsp;") + 3)), 7u);
  // The announced boundary does not occur in the body, which is read all the same.
  EXPECT_EQ(Score("Content-Type: multipart/mixed; boundary=never\r\n\r\ncheap"), 4u);
}

TEST_F(ScoringTest, WeightsAddUpOnceEachBetweenZeroAndAHundred) {
  // Comments, empty lines, tabs, runs of blanks and both kinds of line ends are all accepted in
  // one file.
  ASSERT_EQ(Load("# comment\r\n\r\n SMALL\t30  text  a b \r\nLARGE 80 text c\r\nKIND -50 text d\r\n"), kSuccess);
  // The phrase stands there twice and its weight counts once.
  EXPECT_EQ(Score("\r\na b a b"), 30u);
  // 30 + 80 = 110 is cut to 100, and in the next check 30 - 50 = -20 is raised to 0.
  EXPECT_EQ(Score("\r\na b c"), 100u);
  EXPECT_EQ(Score("\r\na b d"), 0u);
  // The limits apply to the finished sum: 80 + 30 - 50 = 60. Cutting 110 to 100 before taking off
  // the 50 would give 50.
  EXPECT_EQ(Score("\r\nd a b c"), 60u);
  // The signs are listed from the highest weight to the lowest, neither in the order of the file
  // nor in that of the mail.
  EXPECT_EQ(explanation_, "LARGE\t(80)\nSMALL\t(30)\nKIND\t(-50)");
}

TEST_F(ScoringTest, AThirdCountsOfWhatSignsOfOneKindBringBeyondTheLimitOfTheirFile) {
  constexpr char kRules[] = "A 70 text a\nB 30 subject b\nX 30 header ^x:\n";
  ASSERT_EQ(Load(kRules), kSuccess);
  EXPECT_EQ(Score("Subject: b\r\n\r\na"), 100u);
  // The second line has no number after the keyword and passes as an ordinary comment, so the
  // limit stays at 50.
  ASSERT_EQ(Load(std::string("#kind-limit 50\n#kind-limit that\n") + kRules), kSuccess);
  EXPECT_EQ(Score("\r\na"), 50u);
  // Text and subject are of one kind. A is held to 50, and B adds a third of its 30, which makes
  // 60.
  EXPECT_EQ(Score("Subject: b\r\n\r\na"), 60u);
  // The header is of another kind, so X counts in full: 60 + 30 = 90.
  EXPECT_EQ(Score("X: 1\r\nSubject: b\r\n\r\na"), 90u);
  Write("own", "1\nOWN 20 text a\nB -30 subject b");
  // The option takes effect with the reload in the next line. The custom file has no limit line of
  // its own.
  engine_.setOption("custom_rules_list", folder_ + "/own");
  ASSERT_EQ(engine_.reloadOptions(), kSuccess);
  EXPECT_EQ(Score("Subject: b\r\n\r\na"), 70u);
}

TEST_F(ScoringTest, ThousandsOfPhrasesFitAndAnySignsPartTheirWords) {
  // The question mark makes the blank before "now" optional, so "watchesnow" fits as well.
  std::string rules = "A 10 text cheap watches ?now\n";
  // Two thousand phrases of twelve words, many of which recur in other phrases, must still load as
  // one set.
  for (int i = 0; i < 2'000; ++i) {
    rules += "B" + std::to_string(i) + " 1 text ";
    for (int word = 0; word < 12; ++word) rules += "w" + std::to_string(i * word) + " ";
    rules += "\n";
  }
  ASSERT_EQ(Load(rules), kSuccess);
  const std::string type = "Content-Type: text/plain; charset=utf-8\r\n\r\n";
  // A blank, dashes, dots and an emoji all part the two words in the same way.
  for (const char* const gap : {" ", " - ", "...... ", " \u2014 ", " \U0001F449 "})
    EXPECT_EQ(Score(type + "cheap" + gap + "watchesnow"), 10u) << gap;
  // Chinese letters are no mere signs, so they break the phrase. Words written together do not
  // match where the rule asks for a gap.
  EXPECT_EQ(Score(type + "cheap \u4E2D\u6587 watches, cheapwatches"), 0u);
}

TEST_F(ScoringTest, AFileThatDoesNotParseIsNamedWithItsLineAndLeavesTheRules) {
  ASSERT_EQ(Load("A 10 text a"), kSuccess);
  // Lines are counted from 1, empty ones included. A version is a single word of at most 49
  // characters, so an empty file, a rule in the first line and 50 letters all fail there.
  const std::pair<std::string, const char*> kCases[] = {
      {"", "line 1: this is no version"},
      {"B 10 text b", "line 1: this is no version"},
      {std::string(50, 'v'), "line 1: this is no version"},
      {"v\n\n<b> 1 text b", "line 3: a name"},
      {"v\nB 1x text b", "line 2: the weight"},
      {"v\nB 1 body b", "line 2: there is no such place"},
      {"v\nB 1 text", "line 2: the pattern is missing"},
      {"v\nB 1 text " + std::string(2001, 'b'), "line 2: the pattern has more than 2000 characters"},
      {"v\nB 1 text (b", "line 2: missing )"},
      {"v\nB 1 text \xFF", "line 2: invalid UTF-8"},
  };
  // NewText gives what was added since the previous call, so each case is checked against its own
  // message and not an earlier one.
  scoring_testing::EngineLog log;
  for (const auto& [content, reason] : kCases) {
    Write("sc100.rules", content);
    EXPECT_EQ(engine_.reloadRules(folder_), kBadRules) << content;
    EXPECT_THAT(log.NewText(), HasSubstr(std::string("/sc100.rules, ") + reason));
    // A file that fails takes no rule away and adds none: A still counts its 10 and B nothing.
    EXPECT_EQ(Score("\r\na b"), 10u);
  }
  // A new engine has no earlier rules to fall back on and reports the same failure.
  EXPECT_EQ(Scorvane(folder_).initialize(), kBadRules);

  // A byte order mark before the version is accepted and does not become part of it, and 49
  // characters are just short enough.
  Write("sc100.rules", "\xEF\xBB\xBF" + std::string(49, 'v') + "\nB 1 text b");
  EXPECT_EQ(engine_.reloadRules(folder_), kSuccess);
  // Both files count now: 10 from sc1.rules and 1 from sc100.rules.
  EXPECT_EQ(Score("\r\na b"), 11u);
  EXPECT_EQ(Version(100), std::string(49, 'v'));
  EXPECT_EQ(Version(2), "");
}

TEST_F(ScoringTest, WorksWithoutRuleFilesButNotWithoutAFolder) {
  // Numbers run from 1 to 100 without leading zeros, and nothing may follow the ending. The
  // content is no rule, so kNoRules instead of kBadRules shows that none of these files was read.
  for (const char* name : {"sc0.rules", "sc101.rules", "sc01.rules", "sc.rules", "sc1.rules~"}) Write(name, "?\n?");
  Write("own", "1\nOWN 5 text a");
  // This relative path starts at the installation folder, not at the rule folder.
  engine_.setOption("custom_rules_list", "règles/own");
  // kNoRules is no obstacle to scoring: the custom rule still brings its 5.
  EXPECT_EQ(engine_.initialize(), kNoRules);
  EXPECT_EQ(Score("\r\na"), 5u);
  EXPECT_EQ(Scorvane(folder_ + "/none").initialize(), kInvalidFolder);
}

TEST_F(ScoringTest, OptionsAreCheckedAndKept) {
  // The value 1 may not suit each option, so the check is just that the name is known.
  for (const std::string_view name : kPublicOptions) EXPECT_NE(engine_.setOption(name, "1"), kInvalidKey);
  // Names are compared with their case.
  EXPECT_EQ(engine_.setOption("Spam_Threshold", "50"), kInvalidKey);
  EXPECT_EQ(engine_.setOption("spam_threshold", "100"), kSuccess);
  // The bounds are 1 and 100, and a number must fill the whole value. None of these may displace
  // the 100 set before, which is read back at the end.
  for (const char* value : {"0", "101", "", "5x"}) EXPECT_EQ(engine_.setOption("spam_threshold", value), kInvalidValue);
  // One bad entry refuses the whole list.
  EXPECT_EQ(engine_.setOption("blocked_ip_list", "192.0.2.1, nonsense"), kInvalidValue);
  EXPECT_EQ(engine_.setOption("blocked_domain_list", "*.example.com"), kInvalidValue);

  // The value 100 needs four bytes with its final zero. With a length of 3 the call fails, and the
  // check then raises the length to 4, with which the same call succeeds.
  char buffer[4];
  size_t length = 3;
  EXPECT_EQ(engine_.getOption("spam_threshold", buffer, &length), kBufferTooSmall);
  ASSERT_EQ(length++, 3u);
  EXPECT_EQ(engine_.getOption("spam_threshold", buffer, &length), kSuccess);
  EXPECT_STREQ(buffer, "100");
}

TEST_F(ScoringTest, ListsAndSwitchesCountFromTheNextReloadOfOptions) {
  ASSERT_EQ(Load("A 95 text a"), kSuccess);
  // Takes the member function to ask, so addresses and domains share one check.
  const auto repute = [&](auto ask, const char* name) {
    unsigned score = 999;
    EXPECT_EQ((engine_.*ask)(name, &score), kSuccess);
    return score;
  };
  engine_.setOption("blocked_ip_list", "198.51.100.0/24, 2001:db8::1");
  engine_.setOption("blocked_domain_list", "Example.org example.net");
  engine_.setOption("approved_ip_list", "192.0.2.7");
  // The options are set but not reloaded, so the approved address has no effect yet.
  EXPECT_EQ(Score("\r\na"), 95u);
  ASSERT_EQ(engine_.reloadOptions(), kSuccess);
  EXPECT_EQ(Score("\r\na"), 0u);
  EXPECT_EQ(Score("\r\na", "192.0.2.8"), 95u);
  EXPECT_EQ(repute(&Scorvane::getReputeIP, "198.51.100.9"), 100u);
  // Addresses are compared by value, not by spelling: case and a written-out zero make no
  // difference.
  EXPECT_EQ(repute(&Scorvane::getReputeIP, "2001:DB8:0::1"), 100u);
  EXPECT_EQ(repute(&Scorvane::getReputeIP, "198.51.101.9"), 0u);
  // A listed domain covers the names below it, whatever their case and with a final dot. It has to
  // begin at a dot, so myexample.org stays out.
  EXPECT_EQ(repute(&Scorvane::getReputeDomain, "mx.example.ORG."), 100u);
  EXPECT_EQ(repute(&Scorvane::getReputeDomain, "myexample.org"), 0u);

  // Options add up over these calls, since each one changes a single option and leaves the others.
  // The address is not the approved one, which would hide the effect with a 0.
  const auto score_with = [&](const char* name, const std::string& value) {
    engine_.setOption(name, value);
    EXPECT_EQ(engine_.reloadOptions(), kSuccess);
    return Score("\r\na", "192.0.2.8");
  };
  Write("own", "1\nOWN -5 text a");
  EXPECT_EQ(score_with("custom_rules_list", folder_ + "/own"), 90u);
  // The domain is that of the sender in kEnvelope. Emptying the list in the next line brings back
  // 95 - 5 = 90.
  EXPECT_EQ(score_with("approved_domain_list", "example.com"), 0u);
  EXPECT_EQ(score_with("approved_domain_list", ""), 90u);
  // The switch also silences the custom rule.
  EXPECT_EQ(score_with("enable_rules", "no"), 0u);
}

// Two rules for words may match the same ones, and so may two for the sender or for the page.
TEST_F(ScoringTest, NoTwoStarterRulesOfOneKindAreEnough) {
  const std::string core = sys::JoinPath(installation_.folder(), "spamscore/core");
  // No place stands in two groups, so a rule is filed under one kind at most.
  const std::vector<std::set<Place>> kinds = {
      {kSubject, kText}, {kHeader, Place::kEnvelope, kName}, {kLinks, kHtml, kWordless}};
  std::vector<std::vector<Rule>> rules(kinds.size());
  for (const char* file : {"/sc12.rules", "/sc13.rules"}) {
    for (const Rule& rule : ReadRuleFile(core + file).rules) {
      EXPECT_GT(rule.weight, 0) << rule.name << " would excuse who writes what it looks for";
      for (size_t i = 0; i < kinds.size(); ++i) {
        if (kinds[i].contains(rule.place)) rules[i].push_back(rule);
      }
    }
  }
  for (std::vector<Rule>& of_kind : rules) {
    // With the heaviest first, checking the first two covers each other pair of the kind. The
    // calls of at throw if a kind has fewer than two rules.
    std::ranges::sort(of_kind, std::greater(), &Rule::weight);
    EXPECT_LT(PointsOf(std::array<const Rule*, 2>{&of_kind.at(0), &of_kind.at(1)}), kDefaultThreshold)
        << of_kind[0].name << " and " << of_kind[1].name;
  }
}

TEST_F(ScoringTest, StarterRulesTakeSeveralSignsForSpamAndLeaveHonestMailAlone) {
  const std::string core = sys::JoinPath(installation_.folder(), "spamscore/core");
  ASSERT_EQ(engine_.reloadRules(core), kSuccess);
  EXPECT_GE(
      Score("Subject: Hello\r\n\r\nDear friend, I got your contact from a chamber. My late husband left the sum\r\n"
            "of US$ 12 million. Keep this in the utmost confidence."),
      kDefaultThreshold);
  EXPECT_GE(Score("From: Paketdienst <info@example.net >\r\nSubject: Paketdienst\r\n\r\n"
                  "Sie haben (1) Paket. Es fallen Zollgebühren an."),
            kDefaultThreshold);
  // Each of these mails carries wording or markup that also occurs in spam, such as a deadline, a
  // prize, an inheritance or many colours. They may score, but must stay below the threshold.
  constexpr std::string_view kHonestMails[] = {
      "From: news@shop.example\r\nSubject: 20% off this week!\r\nContent-Type: text/html\r\n\r\n"
      "<p>Our spring sale, for a limited time. <a href='https://shop.example/u'>Click here</a> to unsubscribe.",
      "From: Bank <news@bank.example>\r\nSubject: Mortgage rates have dropped\r\nContent-Type: text/html\r\n\r\n"
      "<p>Interest rates are low. Refinance your home loan and lower your monthly payments. Ask us for a free "
      "consultation. <a href='https://bank.example/u'>Click here</a> to unsubscribe.",
      "From: Museum <news@museum.example>\r\nSubject: Free entry on Sunday!\r\nContent-Type: text/html\r\n\r\n"
      "<p>Guided tours at no cost. To be removed from our mailing list, <a href='https://museum.example/u'>click "
      "here</a>.",
      "From: Carrier <info@carrier.example>\r\nSubject: Your parcel is on hold\r\n\r\n"
      "Your parcel is on hold until the customs duties of 23 euros are paid. To avoid its return, pay within 48 hours.",
      "From: App <noreply@app.firebaseapp.com>\r\nSubject: Verify your email\r\nContent-Type: text/html\r\n\r\n"
      "<p>Follow this link to verify your email: <a href='https://app.firebaseapp.com/__/auth'>verify</a>",
      "From: Shop <news@shop.example>\r\nSubject: =?utf-8?Q?=F0=9F=8E=81?= Last chance: win a 500 euro voucher!\r\n"
      "List-Unsubscribe: <https://shop.example/u>\r\nContent-Type: text/html\r\n\r\n"
      "<p>Take our short survey for a chance to win a 500 euro voucher. Claim your gift now: 50% off, ends tonight.",
      "From: Ann <ann@example.com>\r\nSubject: HAPPY BIRTHDAY BOB!!!\r\nContent-Type: text/html\r\n\r\n"
      "<font color=red size=6>h</font><font color=blue>a</font><font color=green>p</font><font color=red>p</font>"
      "<font color=blue>y</font> <font color=red>b</font><font color=blue>i</font><font color=green>r</font>"
      "<font color=red>t</font><font color=blue>h</font><font color=green>d</font><font color=red>a</font>y!!!",
      "From: Solicitor <office@solicitor.example>\r\nSubject: Estate of the late Mr Smith\r\n\r\n"
      "Dear Madam, as next of kin you inherit 12,000 euros. Your urgent reply is needed before the bank can transfer "
      "them. All is treated in the strictest confidence.",
  };
  // The explanation is read after Score has run, so a failure lists the rules that matched this
  // mail.
  for (const std::string_view mail : kHonestMails) EXPECT_LT(Score(mail), kDefaultThreshold) << explanation_;
}

TEST_F(ScoringTest, StarterRulesTellSpamFromWhatLooksLikeIt) {
  // The two mails of a pair resemble each other, and the difference is what the rule must see:
  // foreign letters within a word, for instance, against foreign words written next to Latin ones.
  constexpr struct {
    std::string_view good, spam;
  } kCases[] = {{"Message-ID: <004c01db9a3e$5b2c7d10$11857730@office>\r\n\r\nHello",
                 "Message-ID: <004c61db9a3e$5b2c7d10$11857730@office>\r\n\r\nHello"},
                {"Subject: [PATCH] batman-adv: fix a leak\r\n\r\n", "Subject: [ADV] fix a leak\r\n\r\n"},
                {"From: Firm < info@firm.example >\r\n\r\n", "From: Firm <info@firm.example >\r\n\r\n"},
                {"\r\nפגישה בZoom מחר בOffice שלנו", "\r\nacסount and pasסword"},
                {"\r\nราคาของPumpรุ่นXJที่ส่งในEmailนี้", "\r\nacกount and pasกword"},
                {"\r\nPictures: https://a.example https://b.example https://c.example https://d.example",
                 "\r\nPictures: zxcvbz qwrtp sdfgk pqrst of what"},
                {"\r\nClick through our programme * Call the box office or write to us",
                 "\r\nYou may unsubscribe by clicking here. Or by writing to us"}};
  ASSERT_EQ(engine_.reloadRules(sys::JoinPath(installation_.folder(), "spamscore/core")), kSuccess);
  for (const auto& [good, spam] : kCases) {
    // The good mail must not score at all. For the other any score will do, since a single sign
    // need not reach the threshold.
    EXPECT_EQ(Score(good), 0u) << explanation_;
    EXPECT_GT(Score(spam), 0u) << spam;
  }
}

}  // namespace
}  // namespace scoring

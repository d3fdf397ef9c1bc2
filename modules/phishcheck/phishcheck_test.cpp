// Anti-phishing in a real engine: keywords, the block list, and its loader.
#include <gmock/gmock.h>

#include <thread>

#include "common/blocklist/file_lock.h"
#include "common/blocklist/testing/records.h"
#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"

namespace {

using namespace reputation_testing;
using namespace testing;
using blocklist_testing::Record;

class PhishcheckTest : public Test, protected ReputationScene {
 protected:
  PhishcheckTest() {
    Set("UPDATE edt SET phishcheck = 1, phishing_keywords = 1, blocklist = 1, blocklistpath = '" + path_ + "'");
    Set("INSERT INTO phishing_keywords VALUES ('MyBank'), ('parcel')");
  }
  void StartAndLoad() {
    Start("phishcheck");
    sys::FinishWork();
  }
  void RefreshAndLoad() {
    Refresh();
    sys::FinishWork();
  }
  bool IsCaught(const std::string& link) { return !Judge(WithText(link)).empty(); }
  std::vector<std::string> Log() { return NewLines("ase_phishcheck"); }
  void WaitForLine(const std::string& line) {
    while (!Value(Log(), Contains(StartsWith(line)))) std::this_thread::yield();
  }

  const std::string path_ = sys::JoinPath(folder(), "list.txt");
};

TEST_F(PhishcheckTest, CatchesALinkThatOnlySpeaksOfTheBrand) {
  StartAndLoad();
  const struct {
    std::string from;
    std::string link;
    bool is_caught;
  } cases[] = {
      {"\"MYBANK Service\" <a@x.org>", "http://x.org/myBank/login", true},
      {"=?utf-8?B?TXlCYW5r?= <a@x.org>", "http://x.club/%6dybank", true},
      {"a@mybank.com", "http://a:mybank@x.org/", true},
      {"a@mybank.com", "http://www.mybank.com@x.org/login", true},
      {"a@mybank.com", "http://%6dybank%2F@x.org/", true},
      {"a@mybank.com", "http://mybank.com/parcel", true},
      {"a@mybank.com", "http://www.mybank.com/mybank", false},
      {"a@mybank.com", "x.org/mybank", false},
      {"Ann <a@x.org>", "http://x.org/mybank", false},
  };
  for (const auto& c : cases) {
    const std::string report = Judge({"From: " + c.from + "\r\nContent-Type: text/html\r\n\r\n" + c.link});
    EXPECT_EQ(report, c.is_caught ? "A link in the mail is a known or likely phishing address" : "") << c.link;
    EXPECT_EQ(marks(), c.is_caught ? "phishcheck plugin=22:10 reason=22:100001 spam=2:-1" : " spam=2:0");
  }
}

// Then it takes the links that were found before the mail's turn.
TEST_F(PhishcheckTest, JudgesTheSameWithoutALog) {
  sys::ReplaceFile(path_, Record("bad.com", "/login"));
  Config().SetNumber(u"Debug", 0);
  StartAndLoad();
  const std::string parts =
      "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nhttp://good.com/login\r\n--b\r\n";
  const std::string page = "Content-Type: text/html\r\n\r\n<a href='http://bad.com/";
  EXPECT_NE(Judge({parts + "\r\nhttp://bad.com/login\r\n--b--\r\n"}), "");
  EXPECT_NE(Judge({parts + page + "login'>\r\n--b--\r\n"}), "");
  EXPECT_EQ(Judge({parts + page + "'>\r\n--b--\r\n"}), "");
}

TEST_F(PhishcheckTest, HasASwitchForEachCheck) {
  sys::ReplaceFile(path_, Record("bad.com", "^http://bad\\.com/login"));
  StartAndLoad();
  const Mail by_keyword = {"From: MyBank <a@x.org>\r\n\r\nhttp://x.org/mybank"};
  for (const std::string off : {"phishcheck", "phishing_keywords", "blocklist"}) {
    Set("UPDATE edt SET phishcheck = 1, phishing_keywords = 1, blocklist = 1");
    Set("UPDATE edt SET " + off + " = 0");
    RefreshAndLoad();
    EXPECT_EQ(!Judge(by_keyword).empty(), off == "blocklist");
    EXPECT_EQ(IsCaught("http://bad.com/login"), off == "phishing_keywords");
    EXPECT_EQ(IsCaught("http://www.good.com@bad.com./login"), off == "phishing_keywords");
  }
}

TEST_F(PhishcheckTest, TakesANewFileAtARefresh) {
  sys::ReplaceFile(path_, "_revision\t7\n" + Record("a.com", "(") + Record("bad.com", "/login"));
  StartAndLoad();
  EXPECT_NE(Judge(WithText("hello", "http://a.com/ http://bad.com/login")), "");
  EXPECT_THAT(Log(),
              AllOf(Contains(HasSubstr("_revision [7]")), Contains(StartsWith("error: is_phish() failed: bad_"))));
  RefreshAndLoad();
  EXPECT_THAT(Log(), Contains("Anti-Phishing data is up-to-date"));

  sys::ReplaceFile(path_, Record("worse.com", "/login", "ANOTHER1"));
  EXPECT_TRUE(IsCaught("http://bad.com/login"));
  Config().SetText(u"PhishKeyString", u"ANOTHER1");
  RefreshAndLoad();
  EXPECT_FALSE(IsCaught("http://bad.com/login"));
  EXPECT_TRUE(IsCaught("http://worse.com/login"));

  sys::DeleteFile(path_);
  RefreshAndLoad();
  EXPECT_TRUE(IsCaught("http://worse.com/login"));
}

TEST_F(PhishcheckTest, TheFirstMailBehindANewFileMeetsIt) {
  sys::ReplaceFile(path_, Record("bad.com", "/login"));
  StartAndLoad();
  EXPECT_TRUE(IsCaught("http://bad.com/login"));
  Log();
  sys::ReplaceFile(path_, Record("worse.com", "/login"));
  clock().Sleep(1000);
  WaitForLine("Loader, New blocklist ptr");
  EXPECT_TRUE(IsCaught("http://worse.com/login"));
}

TEST_F(PhishcheckTest, LetsNobodyWaitForTheLoader) {
  sys::ReplaceFile(path_, Record("bad.com", "/login"));
  orvelBerkelyDB::libORVELBDBds writer;
  writer._lock(path_);
  Start("phishcheck");
  WaitForLine("Obtaining lock");
  EXPECT_FALSE(IsCaught("http://bad.com/login"));
  Refresh();
  WaitForLine("Another thread is already loading the data");
  Stop();

  Start("phishcheck");
  WaitForLine("Obtaining lock");
  writer._unlock();
  sys::FinishWork();
  EXPECT_TRUE(IsCaught("http://bad.com/login"));
}

}  // namespace

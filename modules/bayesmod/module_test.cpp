// The module in a real engine, while trainers and other servers change its files.
#include <gmock/gmock.h>

#include <filesystem>
#include <future>
#include <thread>

#include "modules/framework/testing/module_scene.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "outside/spamcore/testing/training.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace {

using namespace mta_testing;
using namespace spamcore_testing;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using Lines = std::vector<std::string>;

constexpr DWORD kInterval = 10'000;
// The tests learn from such log lines how far the module's background work has come, so a change
// to its wording there needs one here.
constexpr char kLoaded[] = "[SS] << Slave switch completed";
constexpr char kLatest[] = "[SS] Loaded file is the latest. Returning";
const std::string kSpam = SpamText(1000), kGood = GoodText(1000);

class Chain : public TestEngine {
 public:
  explicit Chain(DWORD id = kSourceSubmission) : TestEngine({{.name = "first"}}, id, {"bayesmod"}) {}

  bool Catches(const std::string& body, const std::string& fields = "") const {
    // Extra fields must each end with a line break of their own, as the one after them makes the
    // empty line before the body.
    TestMessage message(*this, {.text = "Subject: Hello\r\n" + fields + "\r\n" + body});
    EXPECT_EQ(message.Process(), S_OK);
    return message.Get(ORVEL_ASEMSGPROPS_SPAM).Number() != 0;
  }
};

class Bayesian : public testing::Test, protected framework_testing::ModuleScene {
 protected:
  // Switches the module on before a test creates its Chain, so that the engine starts with it
  // enabled.
  Bayesian() { Set(u"enable = 1"); }

  void Set(const std::u16string& values) const { Execute("config.mdb", u"UPDATE antispam2_spamfilter SET " + values); }
  // Writes the two token files but no weights file. It returns nothing because the ASSERT macros
  // need a void function.
  void TeachEnough() const {
    ASSERT_EQ(Teach(files_.spam, Texts(SpamText, 100)), S_OK);
    ASSERT_EQ(Teach(files_.good, Texts(GoodText, 100)), S_OK);
  }
  Lines Logged() { return NewLines("ase_bayesian"); }
  // All that was logged until a line that begins so.
  Lines Await(const std::string& start) {
    Lines lines;
    const auto is_it = [&](const std::string& line) { return line.starts_with(start); };
    // Looks about once a millisecond and gives up after 30,000 tries, so at least 30 seconds. A
    // line that never comes fails the test, but the lines are still returned.
    for (int i = 0; i < 30'000 && std::ranges::none_of(lines, is_it); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      std::ranges::move(Logged(), std::back_inserter(lines));
    }
    EXPECT_THAT(lines, Contains(StartsWith(start)));
    return lines;
  }
  Lines Tick(const std::string& awaited) {
    // Discards older lines, so that an earlier load can't pass for the awaited one.
    Logged();
    clock().Sleep(kInterval);
    return Await(awaited);
  }

  const Files files_;
};

TEST_F(Bayesian, TheFirstMailIsJudgedAndAHitIsToldToTheEngine) {
  TeachEnough();
  // The token files are there before the engine starts and no Tick follows, so the first mail
  // itself has to wait for the set.
  const Chain chain;
  TestMessage message(chain, {.text = "Subject: Hello\r\n\r\n" + kSpam});
  ASSERT_EQ(message.Process(), S_OK);
  EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME).Text(), u"bayesmod");
  EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID).vt, VT_I4);
  EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID).Number(), 4);
  EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_REASON_ID).Number(), 40001);
  EXPECT_FALSE(message.Get(QLS_ACTIONS_PROP_BLOCK_REPORT).Text().empty());

  EXPECT_FALSE(chain.Catches(kGood));
  // The same words under an image type give no tokens, so the mail passes with a warning rather
  // than an error.
  EXPECT_FALSE(chain.Catches(kSpam, "Content-Type: image/gif\r\n"));
  EXPECT_THAT(Logged(),
              testing::AllOf(Contains("warning: Invalid tokens returned"), Not(Contains(StartsWith("error")))));
}

TEST_F(Bayesian, AReportIsJudgedAndSoIsTheMailThatItReturns) {
  TeachEnough();
  const auto report = [](const std::string& words, const std::string& returned) {
    return "--b\r\n\r\n" + words + "\r\n--b\r\nContent-Type: message/delivery-status\r\n\r\nStatus: 5.1.1\r\n" +
           "--b\r\nContent-Type: message/rfc822\r\n\r\nSubject: Hello\r\n\r\n" + returned + "\r\n--b--\r\n";
  };
  const std::string type = "Content-Type: multipart/report; report-type=delivery-status; boundary=b\r\n";
  const Chain chain;
  // Spam on either side is enough: first in the returned mail, then in the report's own words. The
  // third case shows that the form of a report alone isn't taken for spam.
  EXPECT_TRUE(chain.Catches(report(kGood, kSpam), type));
  EXPECT_TRUE(chain.Catches(report(kSpam, kGood), type));
  EXPECT_FALSE(chain.Catches(report(kGood, kGood), type));
}

TEST_F(Bayesian, FollowsTheFilesAndIsSilentWhileTheyStay) {
  const Chain chain;
  // Without any files nothing is caught, and their absence is not logged as an error.
  EXPECT_FALSE(chain.Catches(kSpam));
  EXPECT_THAT(Logged(), Not(Contains(StartsWith("error"))));
  TeachEnough();
  Tick(kLoaded);
  EXPECT_TRUE(chain.Catches(kSpam));

  Logged();
  for (int i = 0; i < 10; ++i) {
    clock().Sleep(kInterval);
    // Real time for the background thread to log something, if it were going to; the test's clock
    // alone wouldn't give it that.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  EXPECT_THAT(Logged(), IsEmpty());
  // A refresh makes the module look again and log it, even though the files are unchanged.
  RefreshModules(chain);
  Await(kLatest);

  // With all three files gone the module switches to a set without tokens, rather than keeping the
  // old one.
  for (const std::string& path : {files_.spam, files_.good, files_.weights}) std::filesystem::remove(path);
  Tick(kLoaded);
  EXPECT_FALSE(chain.Catches(kSpam));
}

TEST_F(Bayesian, PutsItsOwnMailsBackIntoACopyThatCarriesTheSameTime) {
  // Weights from a single spam mail, to stand in later for an outdated copy.
  Teach(files_.spam, {kSpam});
  MakeWeights();
  const std::string early = sys::ReadWholeFile(files_.weights).value();
  TeachEnough();
  const Chain chain;
  EXPECT_TRUE(chain.Catches(kSpam));
  const auto time = std::filesystem::last_write_time(files_.weights);
  sys::ReplaceFile(files_.weights, early);
  // Puts the old time back, so that the time of the last write can't give the exchange away.
  std::filesystem::last_write_time(files_.weights, time);
  Tick(kLoaded);
  EXPECT_TRUE(chain.Catches(kSpam));
  // Asks without the engine, to show that the lost mails are back in the weights file too.
  EXPECT_LT(VerdictOn(kSpam), 0);
}

TEST_F(Bayesian, WhileItIsOffItMakesTheWeightsButLoadsNothing) {
  Set(u"enable = 0");
  TeachEnough();
  const Chain chain;
  Lines lines = Await("[SS] Weights file <");
  EXPECT_FALSE(chain.Catches(kSpam));
  // Adds what the mail itself caused to be logged, so that the check below covers the time before
  // and after it.
  std::ranges::move(Logged(), std::back_inserter(lines));
  EXPECT_THAT(lines, Not(Contains(HasSubstr("Slave switch"))));
  EXPECT_LT(VerdictOn(kSpam), 0);

  // Also shows that -1 switches the filter on, and that it can be switched off and on again in a
  // running engine.
  for (const bool is_on : {true, false, true}) {
    Set(is_on ? u"enable = -1" : u"enable = 0");
    RefreshModules(chain);
    EXPECT_EQ(chain.Catches(kSpam), is_on);
  }
}

TEST_F(Bayesian, WithoutAutogenItOnlyLoadsAndKeepsItsSetWhenThatFails) {
  Set(u"autogen = 0");
  TeachEnough();
  const Chain chain;
  // The token files alone are of no use here, as the module leaves the making of weights to
  // others.
  EXPECT_FALSE(chain.Catches(kSpam));
  EXPECT_EQ(MakeWeights(), S_OK);
  Tick(kLoaded);
  // Two files that can't be loaded as weights: a few bytes, and a token file in the wrong place.
  // After each the earlier set must go on catching spam.
  for (const std::string& bytes : {std::string("QLTOKENS"), sys::ReadWholeFile(files_.spam).value()}) {
    sys::ReplaceFile(files_.weights, bytes);
    Tick("error: [SS]  ERROR: Loading token file failed");
    EXPECT_TRUE(chain.Catches(kSpam));
  }
}

TEST_F(Bayesian, GoesOnWithItsWeightsWhileATokenFileIsDamagedAndSaysSoOnce) {
  TeachEnough();
  const Chain chain;
  EXPECT_TRUE(chain.Catches(kSpam));
  const std::string whole = sys::ReadWholeFile(files_.spam).value();
  sys::ReplaceFile(files_.spam, whole.substr(0, 500));
  EXPECT_THAT(Tick(kLatest), Contains(testing::AllOf(StartsWith("error"), HasSubstr(files_.spam))).Times(1));
  // Teaches the spam text as good mail a hundred times. Had it been merged, the text would no
  // longer be caught, so the catch below proves that the old weights are still in use.
  Teach(files_.good, std::vector(100, kSpam));
  EXPECT_THAT(Tick(kLatest), Not(Contains(StartsWith("error"))));
  // One line for both ticks together: the damage is reported at the first and not repeated at the
  // second.
  EXPECT_THAT(NewLines("spamcore"), testing::ElementsAre(HasSubstr("is damaged")));
  EXPECT_TRUE(chain.Catches(kSpam));

  // Once the file is whole again, the good mails taught meanwhile take effect, and the same text
  // passes.
  sys::ReplaceFile(files_.spam, whole);
  Tick(kLoaded);
  EXPECT_FALSE(chain.Catches(kSpam));
}

TEST_F(Bayesian, WithoutASetItWaitsForAnothersLoadAndWithOneItComesBackLater) {
  TeachEnough();
  // The test owns the mutex from the start and so plays another process that is loading.
  sys::NamedMutex loading(u"QL_BYSM_ASYNC_LOCK_MUTEX", true);
  const Chain chain;
  // On a thread of its own, since the first mail waits until the mutex is free.
  auto first = std::async(std::launch::async, [&] { return chain.Catches(kSpam); });
  Await("[SS] More recent file detected");
  loading.Unlock();
  EXPECT_TRUE(first.get());

  loading.Lock();
  Teach(files_.good, std::vector(100, kSpam));
  // With a set in hand the module doesn't wait but tries again at a later interval, and meanwhile
  // judges by the old set.
  Tick("[SS] Another thread is asynchronously loading");
  EXPECT_TRUE(chain.Catches(kSpam));
  loading.Unlock();
  Tick(kLoaded);
  EXPECT_FALSE(chain.Catches(kSpam));
}

TEST_F(Bayesian, TwoContextsThatStartTogetherBothJudge) {
  TeachEnough();
  // Both start on the same files at once, and the one that comes second must still end up with a
  // set.
  const Chain inbound, outbound(kSourceOutbound);
  EXPECT_TRUE(inbound.Catches(kSpam));
  EXPECT_TRUE(outbound.Catches(kSpam));
}

TEST_F(Bayesian, EndsDuringALoad) {
  TeachEnough();
  for (int i = 0; i < 20; ++i) {
    // Makes each start build the weights again, so that there is work to interrupt.
    std::filesystem::remove(files_.weights);
    const Chain chain;
    // From 0 to 3.8 ms, so that the engine is shut down at different stages of the load.
    std::this_thread::sleep_for(std::chrono::microseconds(200 * i));
  }
  Logged();
  // Declared before the engine, so it is released after it: the engine has to end while its load
  // still waits for the mutex.
  const sys::NamedMutex loading(u"QL_BYSM_ASYNC_LOCK_MUTEX", true);
  const Chain waiting;
  Await("[SS] More recent file detected");
}

}  // namespace

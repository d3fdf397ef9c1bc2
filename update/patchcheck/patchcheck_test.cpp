// Tests of the check for patches, and of its mail to the administrator.
#include "update/patchcheck/patchcheck.h"

#include <gmock/gmock.h>

#include <future>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"
#include "update/testing/tasks.h"
#include "update/testing/update_server.h"

namespace {

using namespace update_testing;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::ScriptedWebServer;

// The four elements that Patch puts into each patch. The table of flawed lists below leaves out
// one of them at a time, and each time the check fails.
constexpr char kName[] = "<patchnameid>One</patchnameid>";
constexpr char kLink[] = "<patchlink>http://example.com/one</patchlink>";
constexpr char kDate[] = "<patchcreationdate>2026-12-01</patchcreationdate>";
constexpr char kBuild[] = "<lastbuild>7</lastbuild>";

// Of an element that stands twice the first counts.
std::string Patch(const std::string& more = "") {
  // The additions stand in front of the defaults, so Patch("<lastbuild>8</lastbuild>") is a patch
  // for build 8 although kBuild still follows with 7.
  return "<patch>" + more + kName + kLink + kDate + kBuild + "</patch>";
}
std::string List(const std::string& patches) {
  return "<patches>" + patches + "</patches>";
}

// Each test calls Init itself, after it has arranged the files and settings that the start reads.
// The odd first values of count_ and url_ show whether a call really writes its results.
class PatchCheckTest : public testing::Test {
 protected:
  PatchCheckTest() {
    SwitchUpdatesOn();
    // The task's own check is off in these tests, so each success below also shows that a direct
    // check does not depend on that switch.
    Configure("UPDATE patches SET enable = 0");
    // The installed build decides which patches count: with 7 here, a patch with lastbuild 7 or 8
    // counts and one with 6 does not.
    Key().SetNumber(u"Build", 7);
  }
  // After a failed start the context is still null here, so PTCHCHK_Deinit has to bear a null.
  ~PatchCheckTest() override { PTCHCHK_Deinit(context_); }

  HRESULT Init() { return PTCHCHK_Init(&context_, text::FromUtf8(installation_.folder()).c_str()); }
  HRESULT Check(DWORD room = 100) { return PTCHCHK_CheckPatches(context_, &count_, url_, room); }

  const testing_support::TestInstallation installation_;
  const UpdateServer server_;
  PatchCheckContext* context_ = nullptr;
  DWORD count_ = 99;
  char16_t url_[100] = u"old";
};

TEST_F(PatchCheckTest, PatchesCountByBuildAndProductAndAFlawedListIsAFailure) {
  const std::string start = "<patches><patch>", end = "</patch></patches>";
  // A number is the expected count of a good list, and an empty optional stands for E_FAIL. The
  // spaces in the last but one case push the list over 1 MiB. The comment without an end in the
  // last case stays below that, so it fails by its form and not by its size.
  const std::pair<std::string, std::optional<DWORD>> kCases[] = {
      {"<patches/>", 0},
      {List(Patch() + "<!-- two -->" + Patch("<lastbuild>8</lastbuild>")), 2},
      {List(Patch("<lastbuild>6</lastbuild>")), 0},
      {List(Patch("<product>12</product>") + Patch("<product>QL15</product>")), 1},
      {"", {}},
      {"<patches>" + Patch(), {}},
      {"<html><body>Not found</body></html>", {}},
      {start + kLink + kDate + kBuild + end, {}},
      {start + kName + kDate + kBuild + end, {}},
      {start + kName + kLink + kBuild + end, {}},
      {start + kName + kLink + kDate + end, {}},
      {List(Patch("<patchcreationdate>2026-02-30</patchcreationdate>")), {}},
      {"<!DOCTYPE patches [<!ENTITY x SYSTEM '/etc/passwd'>]>" + List(Patch("<instdesc>&x;</instdesc>")), {}},
      {List(Patch() + std::string(1 << 20, ' ')), {}},
      {"<!--" + std::string(1'000'000, '-'), {}},
  };
  ASSERT_EQ(Init(), S_OK);
  EXPECT_EQ(Check(), E_FAIL) << "without an address";
  for (const auto& [list, count] : kCases) {
    SCOPED_TRACE(list.substr(0, 300));
    server_.PublishPatches(list);
    EXPECT_EQ(Check(), count ? S_OK : E_FAIL);
    // A failure has to set the count to 0, not leave the one from the case before. Mail goes out
    // only for a count above 0, and a single one for two patches.
    EXPECT_EQ(count_, count.value_or(0));
    EXPECT_EQ(TakeSubmittedMails().size(), count_ > 0 ? 1u : 0u);
  }
}

TEST_F(PatchCheckTest, TheMailHasABlockForEachPatchAndTheCallerGetsTheFirstPage) {
  // The percent signs have to reach the mail unchanged, which they would not if the description
  // were used as a format.
  server_.PublishPatches(List(Patch("<patchurl>http://a/</patchurl><instdesc>100%s %n sure</instdesc>") +
                              Patch("<patchnameid>Two</patchnameid><kblink>http://kb/</kblink>")));
  ASSERT_EQ(Init(), S_OK);
  EXPECT_EQ(Check(10), S_OK);
  EXPECT_EQ(std::u16string(url_), u"http://a/");
  EXPECT_THAT(TakeSubmittedMails(),
              ElementsAre(testing::AllOf(HasSubstr("Subject: Patches for Quillon are available\r\n"),
                                         testing::EndsWith("http://a/\r\n\r\n"
                                                           "Patch: One\r\nDate (day.month.year): 01.12.2026\r\n"
                                                           "Download: http://example.com/one\r\n"
                                                           "100%s %n sure\r\n---\r\n\r\n"
                                                           "Patch: Two\r\nDate (day.month.year): 01.12.2026\r\n"
                                                           "Download: http://example.com/one\r\n"
                                                           "Further reading: http://kb/\r\n\r\n---\r\n\r\n"))));
  // One character less is too little. The count is still given, and the text is emptied so that
  // the caller does not read the page of the earlier call.
  EXPECT_EQ(Check(9), PTCHCHK_E_BUFFER_TOO_SMALL);
  EXPECT_EQ(count_, 2u);
  EXPECT_EQ(url_[0], 0);
}

TEST_F(PatchCheckTest, WithoutAnAdministratorTheCheckSucceedsAndTheLogTells) {
  // The mail then fails with E_INVALIDARG, which must not turn a finished check into a failure.
  Configure("UPDATE administrator SET Object_ID = ''");
  server_.PublishPatches(List(Patch()));
  ASSERT_EQ(Init(), S_OK);
  EXPECT_EQ(Check(), S_OK);
  EXPECT_THAT(TakeSubmittedMails(), IsEmpty());
  EXPECT_THAT(LogOf(kPatchCheck), HasSubstr("Failed to send the patch list: 0x80070057"));
}

TEST_F(PatchCheckTest, AFailedStartLeavesNoContext) {
  sys::DeleteFile(PathOf("m_patchcheck.strings"));
  EXPECT_EQ(Init(), PTCHCHK_E_NO_TEXTS);
  // The texts are still missing here, so the other error code shows that the settings are looked
  // at before the texts.
  sys::DeleteFile(PathOf("config.mdb"));
  EXPECT_EQ(Init(), PTCHCHK_E_NO_SETTINGS);
  EXPECT_EQ(context_, nullptr);
}

TEST_F(PatchCheckTest, OneCheckRunsAtATimeInAllProcesses) {
  server_.PublishPatches(List(""));
  sys::Event holds(true);
  // The other process keeps its probe until it is killed, since pause() returns only after a
  // signal handler has run. Init succeeds meanwhile; only the check itself is refused.
  testing_support::Child other([&] {
    PatchProbe* probe = nullptr;
    APC_Init(&probe);
    holds.Set();
    return pause() == 0;
  });
  ASSERT_EQ(Init(), S_OK);
  sys::WaitFor(holds);
  EXPECT_EQ(Check(), APC_E_ALREADY_RUNNING);
  // The killed process never gives its probe back, so the success that follows shows that the
  // exclusion ends with its holder.
  other.Kill();
  EXPECT_EQ(Check(), S_OK);
}

TEST_F(PatchCheckTest, ACancelEndsOnlyTheCheckThatIsRunning) {
  sys::Event is_asked(true);
  const ScriptedWebServer silent([&](const std::string& request, testing_support::LineSocket& client) {
    is_asked.Set();
    ScriptedWebServer::KeepSilent(request, client);
  });
  Key(u"\\Config").SetText(u"PatchListUrl", text::FromUtf8(silent.Url()));
  ASSERT_EQ(Init(), S_OK);
  std::future<HRESULT> check = std::async(std::launch::async, [&] { return Check(); });
  // The cancel has to wait until the request has reached the silent server, because a cancel
  // before the check is running does nothing.
  ASSERT_TRUE(sys::WaitFor(is_asked, 30'000));
  PTCHCHK_CancelRequest(context_);
  EXPECT_EQ(check.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  EXPECT_EQ(check.get(), E_ABORT);

  // A cancel without a running check must leave nothing behind that would abort the next one.
  PTCHCHK_CancelRequest(context_);
  server_.PublishPatches(List(""));
  EXPECT_EQ(Check(), S_OK);
}

}  // namespace

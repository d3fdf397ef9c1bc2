// The schedules of the three kinds of updates, and what their buttons say. tests/console_fetching_test.cpp has what
// they do to mail.
#include "console/filters/download_config.h"
#include "console/testing/console_test.h"
#include "outside/cryptolib/cryptolib.h"
#include "outside/spamcore/testing/training.h"
#include "outside/taskhost/task.h"
#include "platform/system/service.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"
#include "update/engineupdate/engineupdate.h"
#include "update/testing/tasks.h"
#include "update/testing/update_server.h"

namespace console {
namespace {

using namespace ui::user;
using namespace update_testing;
using testing::ElementsAre;
using testing::HasSubstr;
using testing_support::ScriptedWebServer;

// Where a page is found in the tree, the id of its dialog, and the id of its row in au_profiles.
struct Place {
  const char* node;
  int page;
  const char16_t* profile;
};
constexpr Place kPhishing = {"Anti-spam/Filters/Anti-phishing", 1142, u"phishupdate"};
constexpr Place kTokens = {"Anti-spam/Filters/Bayesian filter", 10051, u"bayesian"};
constexpr Place kRules = {"Anti-spam/Filters/Scoring engine", 1171, u"spamscore"};

enum { kNow = 1090, kEnabled = 1313, kInterval = 1317 };
// The names without a number count on from 22914: kCancelled is 22915 and kFailed 22916.
enum { kProgress = 22910, kCurrent = 22914, kCancelled, kFailed, kNotMade = 22930 };

class UpdatePagesTest : public ConsoleTest {
 protected:
  ui::Page& Open(const Place& place) { return OpenPage(place.node, place.page); }

  // The text of the message.
  std::string Press(const Place& place, int box, std::function<void(ui::Dialog&)> meanwhile = {}) {
    ui::Page& page = Open(place);
    // The progress dialog is announced only for a download that should start. Without `meanwhile`,
    // the press is expected to end with its box alone.
    if (meanwhile) host_.ExpectDialog(kProgress, std::move(meanwhile));
    // Both results of a merge, 371 and 372, come after a dialog of its own, which Escape closes.
    if (box == 371 || box == 372)
      host_.ExpectDialog(231, [](ui::Dialog& merging) { Key(merging, ui::KeyCode::kEscape); });
    host_.ExpectBox(box);
    Click(page.Button(kNow));
    // The button works with what is stored and must leave the page unmodified.
    EXPECT_FALSE(page.modified());
    page.sheet()->Cancel();
    return text::ToUtf8(host_.boxes.back().text);
  }
  // The empty function is not the same as none: it makes Press expect the progress dialog and lets
  // it run to its end.
  std::string Download(const Place& place, int box) {
    return Press(place, box, [](ui::Dialog&) {});
  }
};

TEST_F(UpdatePagesTest, AnIntervalIsCheckedOnlyWhileUpdatesAreOn) {
  // One below and one above the limits of 5 to 30 minutes are refused with their own text, 596.
  // The tokens' 0 gets the general one, 20006.
  const std::tuple<Place, const char16_t*, int> cases[] = {
      {kPhishing, u"4", 596}, {kRules, u"31", 596}, {kTokens, u"0", 20006}};
  for (const auto& [place, interval, refusal] : cases) {
    ui::Page& page = Open(place);
    Click(page.Button(kEnabled));
    // Clicked while updates are on, because the box is disabled otherwise. It is the 1 in the
    // middle of the row expected below.
    Click(page.Button(1324));
    Type(page.Edit(kInterval), interval);
    host_.ExpectBox(refusal);
    EXPECT_FALSE(page.sheet()->Apply());
    // This turns updates off again and so disables the interval. A disabled edit is not checked,
    // so Ok succeeds and even the refused number is stored, as in "0|1|4".
    Click(page.Button(kEnabled));
    EXPECT_TRUE(page.sheet()->Ok());
    EXPECT_THAT(Stored(text::Format(u"SELECT * FROM au_profiles WHERE id = '%s'", place.profile),
                       {u"enabled", u"enablenotifyonsuccess", u"interval"}),
                ElementsAre("0|1|" + text::ToUtf8(interval)));
  }
}

TEST_F(UpdatePagesTest, WithoutAnAddressTheButtonsSayWhereToSetOne) {
  Press(kPhishing, 22931);
  Press(kRules, 22934);
  // Neither row gives an address to use: the one of type 1 is empty, and type 0 belongs to a
  // source that is not chosen here.
  Configure("INSERT INTO au_servers (server, type) VALUES ('', 1), ('127.0.0.1', 0)");
  Press(kTokens, 22931);
  // A missing address is told to the user but not logged as an error.
  EXPECT_THAT(ErrorLines(), testing::IsEmpty());
}

TEST_F(UpdatePagesTest, ADownloadThatCannotBePreparedIsNotStartedAndSaysWhy) {
  UseServer(9);
  // Not a text that can be decrypted, so preparing fails before any progress dialog. Without a row
  // of proxy settings it fails as well.
  Configure("UPDATE proxy_settings SET proxy_password = 'damaged'");
  for (const Place& place : {kPhishing, kTokens})
    EXPECT_THAT(Press(place, kNotMade), HasSubstr("password of the proxy"));
  Configure("DELETE FROM proxy_settings");
  for (const Place& place : {kPhishing, kTokens}) Press(place, kNotMade);
}

TEST_F(UpdatePagesTest, TheConfigurationHasTheServersOfItsSourceEachWithTheProxy) {
  char16_t stored[250];
  // The size is that of the buffer in characters, not in bytes.
  DWORD size = std::size(stored);
  SimpleEncryptW(cryptolib::ProxyPasswordKey().c_str(), u"s3cret", stored, &size);
  ado::NewCommand(config_, u"UPDATE proxy_settings SET proxy_password = ?")->Execute({com::Variant(stored)});
  // Source 0 takes the servers of type 0. That leaves out b and makes c the second of the list,
  // ahead of d, which is not preferred.
  Configure(
      "INSERT INTO au_servers (server, type, preferred) VALUES ('a', 0, 1), ('b', 1, 0), ('c', 0, 1), ('d', 0, 0)");
  Configure("UPDATE au_settings SET source = 0, mode = 1");
  frame();
  DownloadConfig config;
  LoadUpdateDownloadConfig(u"bayesian", config);

  com::Variant value;
  const auto number = [&](LONG property) { return UPDL_GetProp(&config.get(), property, value.Out()), value.Number(); };
  // Lists count from 0, so index 1 is the second entry. Looking there for the password shows that
  // the proxy is repeated for each server, not given just once.
  const auto second = [&](LONG list) { return UPDL_GetListProp(&config.get(), list, 1, value.Out()), value.Text(); };
  EXPECT_EQ(number(UPTL_VALUEID_DLSOURCE), UPTL_SOURCE_FTP);
  // The stored mode is 1, and the property has the opposite value.
  EXPECT_EQ(number(UPTL_VALUEID_FTPMODE), 0);
  EXPECT_EQ(number(UPTL_VALUEID_PREFERREDSERVER), 1);
  EXPECT_TRUE(second(UPTL_LISTID_SERVER) == u"c");
  EXPECT_TRUE(second(UPTL_LISTID_PROXYPASSWORD) == u"s3cret");
}

TEST_F(UpdatePagesTest, ASilentServerCanBeCancelled) {
  for (const Place& place : {kPhishing, kTokens}) {
    // Declared before the server, whose handler refers to it, so that it is destroyed after it.
    sys::Event asked(true);
    const ScriptedWebServer silent([&](const std::string& request, testing_support::LineSocket& client) {
      asked.Set();
      ScriptedWebServer::KeepSilent(request, client);
    });
    UseServer(silent.port());
    Press(place, kCancelled, [&](ui::Dialog& progress) {
      // Escape is pressed only once the request has arrived, so that it cancels a download waiting
      // for its answer and not one that has yet to begin.
      ui::Loop::Wait(asked);
      Key(progress, ui::KeyCode::kEscape);
    });
  }
}

TEST_F(UpdatePagesTest, AFailureTellsItsReason) {
  UpdateServer server;
  UseServer(server.port());
  for (const Place& place : {kPhishing, kTokens}) EXPECT_THAT(Download(place, kFailed), HasSubstr("not have the file"));
  // Each publication gets past the failure before it: first there is no file, then a revision that
  // is no number, then a good number with a list that is not valid.
  server.PublishNumber("<html>");
  EXPECT_THAT(Download(kPhishing, kFailed), HasSubstr("no valid revision"));
  server.PublishRevision(1, "<html>");
  EXPECT_THAT(Download(kPhishing, kFailed), HasSubstr("list that came is not valid"));
  server.PublishArchive("spam", "no archive");
  EXPECT_THAT(Download(kTokens, kFailed), HasSubstr("damaged"));
}

TEST_F(UpdatePagesTest, TokensThatWereNotMergedAreFetchedAgainAndOthersOnce) {
  UpdateServer server;
  UseServer(server.port());
  const DWORD refreshes = Refreshes();
  server.PublishTokens("no token file");
  Download(kTokens, 372);
  // The second press must fetch and fail again. Had the first one been remembered as done, it
  // would say kCurrent.
  Download(kTokens, 372);
  EXPECT_EQ(Refreshes(), refreshes);

  server.PublishTokens(ForeignTokens(spamcore_testing::Texts(spamcore_testing::SpamText, 3)));
  // Once merged, the same tokens are not fetched again, and the two presses together cause a
  // single refresh.
  Download(kTokens, 371);
  Download(kTokens, kCurrent);
  EXPECT_EQ(Refreshes(), refreshes + 1);
}

TEST_F(UpdatePagesTest, TheRulesStateIsShownAsItIsStored) {
  // Opens the page anew each time, since the texts have to come from the table as it is now.
  const auto state = [&] {
    ui::Page& page = Open(kRules);
    const std::u16string shown = page.Edit(1381).text() + u"|" + page.Edit(1382).text() + u"|" + page.Edit(1383).text();
    page.sheet()->Cancel();
    return text::ToUtf8(shown);
  };
  EXPECT_EQ(state(), "None yet|None yet|None yet");
  // The time counts steps of 100 ns from 1601. It lies 32645 seconds after the start of 1970,
  // which is 9:04:05.
  Configure(
      "UPDATE au_profiles SET currentversion = 'v7', lastattemptresult = 1, "
      "lastsuccessfuldownload = 116445062450000000");
  EXPECT_EQ(state(), "v7|The download failed|1 Jan 1970, 9:04:05");
  // A result of 3 has no text, which leaves nothing between the two separators.
  Configure("UPDATE au_profiles SET lastattemptresult = 3");
  EXPECT_THAT(state(), HasSubstr("||"));
}

TEST_F(UpdatePagesTest, RulesAreAskedForOnlyOfAnIdleTask) {
  Configure("REPLACE INTO antispam2_spamscore VALUES ('livefeed', 'http://127.0.0.1:9/index.txt')");
  Press(kRules, 624);

  // A state that cannot be read counts as running.
  sys::DeleteRegTree(sys::RegRoot::kLocalMachine,
                     u"SYSTEM\\CurrentControlSet\\Services\\" + std::u16string(taskhost::kService));
  Press(kRules, 627);
  const auto trigger = sys::NamedEvent::Create(engineupdate::kTriggerEvent, false);
  // Created already set, so the task seems to be running: the press gives 625 and must not pull
  // the trigger. After the reset the same press does.
  const auto running = sys::NamedEvent::Create(engineupdate::kRunningEvent, true, true);
  Press(kRules, 625);
  EXPECT_FALSE(trigger->IsSet());
  running->Reset();
  Press(kRules, 626);
  EXPECT_TRUE(trigger->IsSet());
}

}  // namespace
}  // namespace console

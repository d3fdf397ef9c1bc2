// Fetching newer rules from a real web server, and all that can go wrong with it.
#include <gmock/gmock.h>

#include "outside/scoring/scoring.h"
#include "outside/scoring/scoring_testing.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/format.h"

namespace scoring {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing_support::FilesIn;
using testing_support::LineSocket;
using testing_support::ScriptedWebServer;

// Their first lines are the versions, 1 and 2. Both texts have 14 bytes.
constexpr char kFirst[] = "1\nA 10 text a\n";
constexpr char kSecond[] = "2\nA 20 text a\n";

class RetrievalTest : public testing::Test {
 protected:
  // An option set before this call takes effect here, too, since reloadOptions comes before the
  // retrieval.
  int Retrieve(const std::string& livefeed, sys::Waitable* abort = nullptr) {
    engine_.setOption("livefeed", livefeed);
    engine_.reloadOptions();
    return engine_.retrieveRules(folder_, abort);
  }
  int Retrieve() { return Retrieve(server_.livefeed()); }

  // The order matters: folder_ is made from installation_, and engine_ from folder_.
  const testing_support::TestInstallation installation_;
  const std::string folder_ = sys::JoinPath(installation_.folder(), "fetched");
  scoring_testing::RuleServer server_;
  Scorvane engine_{folder_};
};

TEST_F(RetrievalTest, FetchesTheFilesWhoseVersionDiffers) {
  server_.PublishRules("sc1.rules", kFirst);
  server_.PublishRules("sc2.rules", kFirst);
  EXPECT_EQ(Retrieve(), kSuccess);
  EXPECT_EQ(Retrieve(), kUpToDate);

  server_.PublishRules("sc2.rules", kSecond);
  // The index still names sc1.rules, so success shows that a file whose version is present is not
  // asked for. The slash in the query must not change the folder the files are fetched from.
  sys::DeleteFile(sys::JoinPath(server_.folder(), "sc1.rules"));
  EXPECT_EQ(Retrieve(server_.livefeed() + "?from=/here"), kSuccess);
  EXPECT_THAT(FilesIn(folder_), ElementsAre(kFirst, kSecond));

  // The version still agrees with the index. It is the second line, a name without a weight, that
  // makes reading fail and has the file fetched anew.
  sys::ReplaceFile(sys::JoinPath(folder_, "sc2.rules"), "2\ndamaged");
  EXPECT_EQ(Retrieve(), kSuccess);
  EXPECT_THAT(FilesIn(folder_), ElementsAre(kFirst, kSecond));
}

// A newer Quillon brings rules that a server of one's own may not have yet.
TEST_F(RetrievalTest, ANewerVersionStays) {
  // In the first two pairs the order of plain text would be the wrong way round, "10" before "9"
  // and "12" before "2". In the third the newer version has one part more.
  const std::pair<std::string, std::string> versions[] = {
      {"today-10", "today-9"}, {"2026.12", "2026.2"}, {"2026.4.1", "2026.4"}};
  for (const auto& [present, published] : versions) {
    sys::MakeFolder(folder_);
    sys::ReplaceFile(sys::JoinPath(folder_, "sc1.rules"), present + "\nA 10 text a\n");
    server_.PublishRules("sc1.rules", published + "\nA 20 text a\n");
    EXPECT_EQ(Retrieve(), kUpToDate) << published;
    // Other letters in the version make the two incomparable, so the file is replaced although its
    // figures are lower.
    server_.PublishRules("sc1.rules", "my-" + published + "\nA 20 text a\n");
    EXPECT_EQ(Retrieve(), kSuccess) << published;
  }
}

// Each time a sound new sc1.rules comes first, and must not arrive either.
TEST_F(RetrievalTest, ABadUpdateChangesNoFile) {
  server_.PublishRules("sc1.rules", kFirst);
  ASSERT_EQ(Retrieve(), kSuccess);
  server_.PublishRules("sc1.rules", kSecond);
  // Changes the first occurrence in the index and leaves the files alone. `from` has to be there,
  // or replace throws.
  const auto in_index = [&](std::string_view from, std::string_view to) {
    std::string index = FilesIn(server_.folder(), "index.txt").at(0);
    server_.Publish("index.txt", index.replace(index.find(from), from.size(), to));
  };
  // Publish changes a file and leaves its line in the index as it was. So "A 99" keeps the 14
  // bytes and fails by its hash, one byte less fails by its size, and 100,000 bytes run over the
  // limit of 14 during the download.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"has not the hash", [&] { server_.Publish("sc2.rules", "2\nA 99 text a\n"); }},
      {"has not the size", [&] { server_.Publish("sc2.rules", "2\nA 20 text a"); }},
      {"size exceeded", [&] { server_.Publish("sc2.rules", std::string(100'000, '2')); }},
      {"has not the version", [&] { in_index("sc2.rules 2", "sc2.rules 3"); }},
      {"sc2.rules, line 2", [&] { server_.PublishRules("sc2.rules", "2\nA 20 text (a\n"); }},
      {"404", [&] { sys::DeleteFile(sys::JoinPath(server_.folder(), "sc2.rules")); }},
      {"not a rule file's", [&] { in_index("sc2.rules", "../sc2.rules"); }},
      {"not a rule file's", [&] { in_index("sc2.rules", "sc2.rules/../../sc2.rules"); }},
      {"comes twice", [&] { in_index("sc2.rules", "sc1.rules"); }},
      {"The index, line 1", [&] { server_.Publish("index.txt", "<html>Please log in</html>"); }},
      {"The index is empty", [&] { server_.Publish("index.txt", ""); }},
  };
  scoring_testing::EngineLog log;
  for (const auto& [reason, spoil] : cases) {
    server_.PublishRules("sc2.rules", kSecond);
    spoil();
    // One case gives kBadRules: the open bracket comes with a matching index and fails when the
    // RuleSet is made. Its reason starts with the bare name, because fetched files have no folder
    // in their path yet.
    EXPECT_EQ(Retrieve(), std::string_view(reason).starts_with("sc2.rules") ? kBadRules : kNotRetrieved) << reason;
    EXPECT_THAT(log.NewText(), HasSubstr(reason));
    EXPECT_THAT(FilesIn(folder_), ElementsAre(kFirst)) << reason;
  }

  // A line that starts with # is no rule, so the file is sound and merely too long for the disk.
  // The success at the end, with the same files published, shows that nothing else was wrong.
  server_.PublishRules("sc2.rules", kSecond + std::string(100'000, '#'));
  {
    const testing_support::FullDisk full(50'000);
    EXPECT_EQ(Retrieve(), kNotRetrieved);
  }
  EXPECT_THAT(FilesIn(folder_), ElementsAre(kFirst));
  EXPECT_EQ(Retrieve(), kSuccess);
}

TEST_F(RetrievalTest, AFileThatIsTooMuchBesideTheOthersIsNotKept) {
  const auto publish_half = [&](int number) {
    std::string rules = "1\n";
    // Each pattern repeats a letter 1000 times, and the numbers make them all different. RuleSet
    // spreads such rules for the text over four searches: about 113 in each from one file, which
    // compile, and 225 from both, which are too large.
    for (int i = 0; i < 450; ++i) rules += text::Format("R%d 1 text %d-%da{1000}\n", i, number, i);
    server_.PublishRules(text::Format("sc%d.rules", number), rules);
  };
  publish_half(1);
  ASSERT_EQ(Retrieve(), kSuccess);
  publish_half(2);
  EXPECT_EQ(Retrieve(), kBadRules);
  // The folder still loads, as the second file was refused before it was put there.
  EXPECT_EQ(engine_.initialize(), kSuccess);
}

TEST_F(RetrievalTest, TellsAFailedNetworkFromAMissingAddress) {
  EXPECT_EQ(Retrieve(""), kNotRetrieved);
  server_.Stop();
  EXPECT_EQ(Retrieve(), kNetworkError);
  const ScriptedWebServer silent(ScriptedWebServer::KeepSilent);
  // The server accepts the request and never answers, so the call ends by its timeout, which
  // counts as a failed network.
  engine_.setOption("sntimeout", "1");
  EXPECT_EQ(Retrieve(silent.Url()), kNetworkError);
}

TEST_F(RetrievalTest, GoesThroughTheProxyAndCanBeAborted) {
  // Declared before the proxy, whose handler refers to it. It is set once the request has arrived,
  // so the abort meets a download that is waiting for its answer.
  sys::Event abort(true);
  const ScriptedWebServer proxy([&](const std::string& request, LineSocket& client) {
    EXPECT_THAT(request, HasSubstr("Proxy-Authorization: Basic YW5uOnNlY3JldA=="));
    abort.Set();
    ScriptedWebServer::KeepSilent(request, client);
  });
  engine_.setOption("proxy_host", proxy.address());
  engine_.setOption("proxy_userpwd", "ann:secret");
  engine_.setOption("proxy_authtype", "basic");
  // Long enough that the abort ends the call. A timeout would give kNetworkError instead.
  engine_.setOption("sntimeout", "3600");
  server_.PublishRules("sc1.rules", kFirst);
  EXPECT_EQ(Retrieve(server_.livefeed(), &abort), kNotRetrieved);
}

}  // namespace
}  // namespace scoring

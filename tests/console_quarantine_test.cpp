// The quarantine is moved in the console while ./quillon serve takes spam.
#include <filesystem>

#include "console/common/services.h"
#include "outside/scanfw/actions.h"
#include "platform/testing/roomy_disk.h"
#include "platform/testing/smtp_client.h"
#include "tests/console_changes.h"

namespace suite_testing {
namespace {

namespace fs = std::filesystem;

// Moves the quarantine folder twice through the console while four threads keep sending spam, then
// checks that each mail is in the list exactly once. The subjects are consecutive numbers from a
// shared atomic counter, so a lost or doubled mail shows up when the sent and listed subjects are
// compared.
void MoveQuarantine(Scene& scene, const std::string& folder) {
  fs::create_directory(folder);
  ui::Page& page = scene.OpenPage("Anti-spam/Quarantine/Quarantine settings", 1247);
  scene.host_.ExpectFile(ui::FileChoice{folder});
  scene.host_.ExpectBox(715);
  ui::user::Click(page.Button(1133));
  EXPECT_TRUE(page.sheet()->Ok());
}

// The last field of each line but the first.
std::vector<std::string> ListedSubjects() {
  std::istringstream list(Scene::Run({"quillon-quarantine"}));
  std::vector<std::string> subjects;
  std::string line;
  // In a line without a tab, rfind gives npos, and npos + 1 wraps to 0, so the whole line is kept.
  for (std::getline(list, line); std::getline(list, line);) subjects.push_back(line.substr(line.rfind('\t') + 1));
  return subjects;
}

TEST(ConsoleQuarantineTest, ItMovesWhileSeveralClientsSendSpam) {
  Scene scene;
  const testing_support::RoomyDisk disk;
  scene.Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('*@example.net', 5)");
  // There is no WHERE, so the action applies to each filter in the table.
  scene.Configure(text::Format(u"UPDATE actions SET actionsflag = %d", int(QLS_ACTION_MOVE_TO_QUARANTINE)));
  scene.Start();
  const auto attendant_runs = [] { return console::GetServiceStatus(console::kAttendantService) == SERVICE_RUNNING; };
  ASSERT_TRUE(scene.Within(attendant_runs));

  // Keeps the clients from sending without end if a move hangs. The check and the increment are
  // separate steps, so four clients may overshoot it slightly.
  constexpr int kMost = 5000;
  std::atomic<int> begun = 0;
  std::vector<std::jthread> clients;
  for (int i = 0; i < 4; ++i) {
    clients.emplace_back([&](std::stop_token stop) {
      while (!stop.stop_requested() && begun < kMost) {
        EXPECT_THAT(scene.Send({.from = "eve@example.net", .subject = std::to_string(begun++)}),
                    testing::StartsWith("250"));
      }
    });
  }
  // The target is fixed once per call: if 37 mails have begun, it waits until 57 have.
  const auto let_more_come = [&] { return scene.Within([&, enough = begun + 20] { return begun >= enough; }); };
  for (const char* folder : {"/second", "/third"}) {
    EXPECT_TRUE(let_more_come());
    MoveQuarantine(scene, scene.folder() + folder);
    EXPECT_TRUE(attendant_runs());
  }
  EXPECT_TRUE(let_more_come());
  // Destroying a jthread requests its stop and joins it, so begun no longer changes after this
  // line.
  clients.clear();
  scene.WaitFor("quarantined by", size_t(begun));

  std::vector<std::string> sent, listed = ListedSubjects();
  for (int i = 0; i < begun; ++i) sent.push_back(std::to_string(i));
  // Both lists are sorted as text, "10" before "2", which does no harm as long as both are sorted
  // alike.
  std::ranges::sort(sent);
  std::ranges::sort(listed);
  EXPECT_EQ(listed, sent);
  for (const char* gone : {"/Quarantine/quarantine.edb", "/second/quarantine.edb", "/mailboxes/bob@localhost"})
    EXPECT_FALSE(fs::exists(scene.folder() + gone)) << gone;
  EXPECT_THAT(scene.service().Output(), testing::Not(testing::ContainsRegex("delivered to|started again")));
  EXPECT_THAT(scene.ErrorLines(), testing::IsEmpty());
  scene.Stop();
  EXPECT_FALSE(attendant_runs());
}

}  // namespace
}  // namespace suite_testing

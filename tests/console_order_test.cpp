// A new order of the filters, and the restart that the console offers, change which filter judges a mail.
#include "tests/console_changes.h"

namespace suite_testing {
namespace {

using namespace ui::user;

// Makes two filters object to one mail, with different tag texts, so that the tag tells which of
// them judged it first. The mail has a blacklisted envelope sender and an empty From. The
// blacklist wins until the console moves it to the end and restarts the service.
void LetTwoFiltersObject(Scene& scene) {
  scene.Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('*@example.com', 5)");
  scene.Configure(u"UPDATE actions SET tagtext = 'LISTED' WHERE stringid = 'blacklist'");
  scene.Configure(u"UPDATE actions SET tagtext = 'HEADER' WHERE stringid = 'antispam2'");
}

void MoveBlacklistToTheEnd(Scene& scene) {
  scene.host_.ExpectDialog(20200, [](ui::Dialog& dialog) {
    // Typing selects the row; the loop below then moves it down until the button no longer takes a
    // click.
    Type(dialog.Rows(1000), u"Blacklist");
    while (Click(dialog.Button(1002))) continue;
    Click(dialog.Button(ui::kOk));
  });
  scene.host_.ExpectBox(20261, ui::kYes);
  scene.host_.ExpectBox(20201);
  scene.Select("Anti-spam/Filter order");
  scene.frame().DoDefault();
}

const Change kChanges[] = {
    {.name = "TheOtherOfTwoFiltersTagsAfterTheRestart",
     .prepare = LetTwoFiltersObject,
     .change = MoveBlacklistToTheEnd,
     .mail = {.from = "", .sender = "ann@example.com"},
     .before = ArrivesWith("LISTED"),
     .after = ArrivesWith("HEADER")},
};
INSTANTIATE_TEST_SUITE_P(Order, ConsoleChangeTest, testing::ValuesIn(kChanges), testing::PrintToStringParamName());

}  // namespace
}  // namespace suite_testing

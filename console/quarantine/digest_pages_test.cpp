// The rules of the digests' three pages, and that the attendant reads what they store.
#include "console/testing/console_test.h"
#include "outside/attendant/digests.h"
#include "platform/testing/clock.h"
#include "reports/testing/report_scene.h"

namespace console {
namespace {

using reports_testing::At;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using namespace ui::user;

constexpr char kNode[] = "Anti-spam/Spam digests";
enum { kOn = 1263, kFrequency = 1440, kDay = 1441, kTime = 1442, kFormat = 1447, kList = 1453 };

class DigestPagesTest : public ConsoleTest {};

// Frequencies are picked by index: 2 is monthly with 28 days, 1 weekly with 7, and 0 has none. The
// last day is chosen each time, so index 27 is stored as "3|28". Without days the choice fails,
// and the day is stored as 0.
TEST_F(DigestPagesTest, TheDaysFollowTheFrequency) {
  ui::Page& page = OpenPage(kNode, 1188);
  EXPECT_FALSE(page.Combo(kFrequency).enabled());
  Click(page.Button(kOn));
  for (const auto& [frequency, days, stored] : {std::tuple(2, 28, "3|28"), {1, 7, "2|7"}, {0, 0, "1|0"}}) {
    Choose(page.Combo(kFrequency), frequency);
    EXPECT_EQ(std::ssize(page.Combo(kDay).items()), days);
    EXPECT_EQ(page.Combo(kDay).selected(), days ? 0 : -1);
    EXPECT_EQ(Choose(page.Combo(kDay), days - 1), days > 0);
    EXPECT_TRUE(page.sheet()->Apply());
    EXPECT_THAT(Stored(u"SELECT * FROM digest", {u"recips_when", u"recips_day"}), ElementsAre(stored));
  }
  // The first refresh lets the page take over weekly and day 5, so that the second one meets a
  // change of the frequency alone.
  config_->Execute(u"UPDATE digest SET recips_when = 2, recips_day = 5");
  page.OnRefresh();
  config_->Execute(u"UPDATE digest SET recips_when = 3");  // another console, and the day stays
  page.OnRefresh();
  EXPECT_EQ(page.Combo(kDay).items().size(), 28u);
  EXPECT_EQ(page.Combo(kDay).value(), 5);
}

TEST_F(DigestPagesTest, ADigestThatIsOnNeedsATimeAndSomethingToShow) {
  // Hour 24 has no item, so the time counts as not chosen. A distribution of 2 is not 1 and leaves
  // its box unticked, so with the two zeros the digest has nothing to show.
  config_->Execute(
      u"UPDATE digest SET recips_enabled = 1, recips_time = 24, recips_counts = 0, "
      u"recips_distribution = 2, recips_list = 0");
  ui::Page& page = OpenPage(kNode, 1188);
  host_.ExpectBox(24120);
  EXPECT_FALSE(page.sheet()->Apply());
  Choose(page.Combo(kTime), 0);
  host_.ExpectBox(646);
  EXPECT_FALSE(page.sheet()->Apply());
  Click(page.Button(1449));
  EXPECT_TRUE(page.sheet()->Apply());
  // Unticking the box takes the only content away again, but the digest is switched off with it,
  // and then neither rule applies.
  for (const int box : {1449, int(kOn)}) Click(page.Button(box));
  EXPECT_TRUE(page.sheet()->Apply());
}

// The recipients' page asks the switch on the users' page once that has been shown, and the stored
// value otherwise. The first click fails because the stored digest is off, the second succeeds
// though nothing has been applied.
TEST_F(DigestPagesTest, TheRecipientsFollowTheSwitchBeforeItIsApplied) {
  ui::Sheet& sheet = OpenSheet(kNode);
  EXPECT_FALSE(Click(sheet.Show(1190).Button(1451)));
  Click(sheet.Show(1188).Button(kOn));
  EXPECT_TRUE(Click(sheet.Show(1190).Button(1451)));
  EXPECT_FALSE(sheet.page().Item(1458).visible());
  // Only listed users are to get the digest and the list is empty, so nobody would.
  host_.ExpectBox(564);
  EXPECT_FALSE(sheet.Apply());
  // Discarding drops the click on the switch, and the note that the digest is off is back.
  sheet.Discard();
  EXPECT_TRUE(OpenPage(kNode, 1190).Item(1458).visible());
}

TEST_F(DigestPagesTest, EveryOpeningSortsTheRecipientsAndFindsDuplicates) {
  config_->Execute(u"UPDATE digest SET recips_enabled = 1");
  // The rows are inserted out of order, and the empty address must not be shown.
  config_->Execute(u"INSERT INTO digest_recipients (email) VALUES ('cy@x.org'), (''), ('Ann@x.org'), ('bob@x.org')");
  for (int opening = 0; opening < 2; ++opening) {
    ui::Page& page = OpenPage(kNode, 1190);
    EXPECT_THAT(Shown(page.Rows(kList)), ElementsAre("Ann@x.org", "bob@x.org", "cy@x.org"));
    ClickHeader(page.Rows(kList), 0);
    EXPECT_EQ(page.Rows(kList).text(0), u"cy@x.org");
    host_.ExpectDialog(10022, [](ui::Dialog& dialog) {
      Type(dialog.Edit(216), u"ANN@x.org");
      Click(dialog.Button(ui::kOk));
    });
    host_.ExpectBox(200);
    Click(page.Button(1090));
    EXPECT_TRUE(page.sheet()->Ok());
  }
}

class SentDigestTest : public reports_testing::ReportScene, public ConsoleDriver {
 protected:
  // What the attendant sends after two transfers at that time.
  std::vector<std::string> SentAt(double date) {
    const testing_support::TestClock clock(text::FromLocal(text::FromOleDate(date)).value());
    // The second transfer must not bring a second digest at the same time; the one matcher in
    // ElementsAre below would fail on two files.
    for (int i = 0; i < 2; ++i) digest_.AfterTransfer(attendant::LocalNow(), true);
    return testing_support::TakeFiles(installation_.folder() + "/pickup");
  }

  logging::ComponentLog log_{"attendant"};
  attendant::Digest digest_{attendant::Digest::kAdministrator, log_, [] { return false; }};
};

TEST_F(SentDigestTest, ItReachesTheAdministratorOnItsDayAndHour) {
  config_->Execute(u"UPDATE administrator SET Object_ID = 'root@localhost'");
  Transfer({.verdicts = {{.date = At(1)}}});
  ui::Page& page = OpenPage(kNode, 1183);
  Click(page.Button(kOn));
  ASSERT_TRUE(Choose(page.Combo(kFrequency), u"Weekly") && Choose(page.Combo(kDay), u"Wednesday") &&
              Choose(page.Combo(kTime), u"15:00") && Choose(page.Combo(kFormat), u"Plain text"));
  ASSERT_TRUE(page.sheet()->Ok());

  // At(2) is the Wednesday. At(1, 15) has the right hour on the day before, and At(2, 14, 59, 59)
  // is one second early. One digest_ sees all these times in rising order, so a mail sent too soon
  // would show up here.
  for (const double early : {At(0), At(1, 15), At(2, 14, 59, 59)}) EXPECT_THAT(SentAt(early), IsEmpty());
  EXPECT_THAT(SentAt(At(2, 15)), ElementsAre(AllOf(HasSubstr("\nTo: root@localhost\r"), HasSubstr("Spam digest"),
                                                   testing::Not(HasSubstr("text/html")))));
}

}  // namespace
}  // namespace console

// All windows of the console, and its help.
#include <gmock/gmock.h>

#include "console/framework/snapin_ids.h"
#include "console/view/document.h"
#include "console/view/help_topics.h"
#include "console/view/icons.h"
#include "console/view/main_window.h"
#include "console/view/shots/flaws.h"
#include "console/view/shots/stage.h"
#include "console/view/shots/tour.h"
#include "console/view/texts.h"
#include "scanhost/testing/program_installation.h"
#include "tests/programs.h"

namespace view {
namespace {

// Takes the whole tour on a stage of its own and fails once for each flaw found. Scrolling is
// allowed where the font or the screen leaves too little room, and the sizes of the sheets are
// then not compared.
void ExpectNoFlaws(const StageOptions& options, bool may_scroll) {
  const Stage stage(options);
  stage.FillWithSamples();
  std::set<const ui::Element*> shown;
  std::map<QString, QSize> sizes;  // of sheets, by the node
  Tour([&](const Sight& sight) {
    if (sight.dialog) shown.insert(&sight.dialog->element());
    if (sight.name.startsWith("page-") && !may_scroll) {
      // Cutting off the last part leaves the sheet's name: "page-anti-spam-settings-1134" becomes
      // "page-anti-spam-settings". emplace() keeps the first size entered, so later pages are held
      // against the first.
      const auto sheet = sizes.emplace(sight.name.section(u'-', 0, -2), sight.window.size()).first;
      EXPECT_EQ(sight.window.size(), sheet->second) << qPrintable(sight.name) << ": the sheet changes its size";
    }
    for (const QString& flaw : FindLayoutFlaws(sight.window, sight.dialog, may_scroll)) {
      ADD_FAILURE() << qPrintable(sight.name + ": " + flaw);
    }
  }).Run();
  // Elements are compared by address, which works because Library() returns a reference to the
  // same resources that the tour's dialogs come from.
  for (const auto& [id, dialog] : Library().dialogs()) EXPECT_TRUE(shown.contains(&dialog)) << id;
}

TEST(TourTest, NoControlIsMissingOverlapsOrIsCutOff) {
  ExpectNoFlaws({}, false);
}

TEST(TourTest, NorWithAFontHalfAsLargeAgain) {
  ExpectNoFlaws({.font_scale = 1.5}, true);
}

TEST(TourTest, NorOnASmallScreen) {
  ExpectNoFlaws({.screen = {700, 450}}, true);
}

// Fails the test for any dialog, box or notice. The dialog is also ended at once, so that a modal
// one can't keep the test waiting for a person.
class UndisturbedHost : public QtHost {
  void Open(ui::Dialog& dialog, bool) override {
    ADD_FAILURE() << "dialog " << dialog.id();
    dialog.EndDialog(ui::kCancel);
  }
  size_t ShowBox(const ui::Box& box) override {
    ADD_FAILURE() << "box " << box.id;
    return 0;
  }
  void ShowNotice(const ui::Box& notice) override { ADD_FAILURE() << "notice " << notice.id; }
};

void SelectAll(ui::Frame& frame, const ui::TreeItem& node) {
  frame.Select(node);
  // What choosing the node has posted gets its turn here, before the next node is chosen.
  Settle();
  for (const auto& child : node.children) SelectAll(frame, *child);
}

TEST(TourTest, BesideARunningServerNoNodeDisturbsByBeingChosen) {
  const Stage stage;
  // Port 0 lets the system pick a free one, so the test can't collide with another server.
  suite_testing::Service::Set(u"Listen", u"127.0.0.1:0");
  const suite_testing::Service serve;
  const auto runs = [](const std::u16string& service) {
    sys::ServiceStatus status;
    // A query that fails counts as not running yet, and the wait below goes on.
    return sys::QueryServiceStatus(service, &status) == 0 && status.state == SERVICE_RUNNING;
  };
  ASSERT_TRUE(scanhost_testing::ProgramInstallation::Within(
      [&] { return std::ranges::all_of(sys::AutomaticServices(), runs); }));

  UndisturbedHost host;
  ui::Frame frame(CLSID_Snapin);
  MainWindow window(frame, host);
  window.show();
  SelectAll(frame, frame.root());
  // A log that doesn't exist reads as empty and passes. The closing quote is left out of the
  // pattern, so it also finds words that begin with "error".
  EXPECT_THAT(sys::ReadWholeFile(sys::LogFolder() + "/cfgconsole.txt").value_or(""),
              testing::Not(testing::HasSubstr("\"error")));
}

void ExpectIcons(const ui::TreeItem& node) {
  // An icon that can't be found gives a null pixmap, and no error of its own.
  EXPECT_FALSE(Icon(IconName(node.image)).pixmap(16).isNull()) << "image " << node.image;
  for (const auto& child : node.children) ExpectIcons(*child);
}

void ExpectIcons(const ui::Element& element) {
  const std::string name = ToQt(element.Text("icon")).toStdString();
  // Most elements need no icon, so an empty name passes; a name that is given must lead to a
  // picture.
  EXPECT_TRUE(name.empty() || !Icon(name).pixmap(16).isNull()) << name;
  for (const ui::Element& child : element.children) ExpectIcons(child);
}

TEST(TourTest, EveryIconThatIsNamedExists) {
  const Stage stage;
  const QtHost host;
  ExpectIcons(ui::Frame(CLSID_Snapin).root());
  for (const auto& [id, dialog] : Library().dialogs()) ExpectIcons(dialog);
}

TEST(TourTest, EveryHelpNumberLeadsToItsHeading) {
  const Stage stage;
  Document page;
  for (const HelpTopic& topic : HelpTopics()) EXPECT_TRUE(page.Show(topic.place)) << topic.place;
  for (const HelpPage& listed : HelpPages()) EXPECT_TRUE(page.Show(listed.file)) << listed.file;
  for (const auto& [id, dialog] : Library().dialogs()) {
    // Exactly one topic may have the number: with none the dialog's help would lead nowhere, with
    // two it would be ambiguous.
    EXPECT_EQ(std::ranges::count(HelpTopics(), dialog.Number("help"), &HelpTopic::number), 1) << "dialog " << id;
  }
}

}  // namespace
}  // namespace view

// All windows of the console, and its help.
#include <gmock/gmock.h>

#include "console/framework/snapin_ids.h"
#include "console/view/document.h"
#include "console/view/help_topics.h"
#include "console/view/icons.h"
#include "console/view/shots/flaws.h"
#include "console/view/shots/stage.h"
#include "console/view/shots/tour.h"
#include "console/view/texts.h"

namespace view {
namespace {

void ExpectNoFlaws(double font_scale) {
  const Stage stage({.font_scale = font_scale});
  stage.FillWithSamples();
  std::set<const ui::Element*> shown;
  Tour([&](const Sight& sight) {
    if (sight.dialog) shown.insert(&sight.dialog->element());
    for (const QString& flaw : FindLayoutFlaws(sight.window, sight.dialog, font_scale > 1)) {
      ADD_FAILURE() << qPrintable(sight.name + ": " + flaw);
    }
  }).Run();
  for (const auto& [id, dialog] : Library().dialogs()) EXPECT_TRUE(shown.contains(&dialog)) << id;
}

TEST(TourTest, NoControlIsMissingOverlapsOrIsCutOff) {
  ExpectNoFlaws(1);
}

TEST(TourTest, NorWithAFontHalfAsLargeAgain) {
  ExpectNoFlaws(1.5);
}

void ExpectIcons(const ui::TreeItem& node) {
  EXPECT_FALSE(Icon(IconName(node.image)).pixmap(16).isNull()) << "image " << node.image;
  for (const auto& child : node.children) ExpectIcons(*child);
}

void ExpectIcons(const ui::Element& element) {
  const std::string name = ToQt(element.Text("icon")).toStdString();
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
    EXPECT_EQ(std::ranges::count(HelpTopics(), dialog.Number("help"), &HelpTopic::number), 1) << "dialog " << id;
  }
}

}  // namespace
}  // namespace view

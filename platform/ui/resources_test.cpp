// Reading dialog files and texts, and finding their flaws.
#include <gmock/gmock.h>

#include "platform/ui/host.h"
#include "platform/ui/testing/resource_flaws.h"
#include "platform/ui/testing/test_resources.h"

namespace ui {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

// Two blanks more of indentation mean one level deeper, so edit 8 hangs under radio 7 and not
// under the dialog. A line that starts with a quote continues the text before it with nothing put
// between, and words after it, such as "limit 9", still belong to edit 8.
TEST(ResourcesTest, LinesBecomeATreeAndLongTextsGoOn) {
  const Resources resources = ResourcesFrom({{"a/x.dialog", R"(# A comment
dialog 5 "Say \"it\"" help 12
  radio 7 first "&Own…"
    edit 8 spin -1 30 hint "Name "
                           "or address" limit 9
  text "One "
       "two"
)"}});
  const Element& dialog = resources.Dialog(5);
  EXPECT_EQ(dialog.text, u"Say \"it\"");
  ASSERT_EQ(dialog.children.size(), 3u);
  EXPECT_EQ(dialog.children[0].text, u"&Own…");
  const Element& edit = dialog.children[0].children.at(0);
  EXPECT_EQ(edit.Text("hint"), u"Name or address");
  // The last argument picks one of the values behind a word: 0 gives -1 here, and 1 would give 30.
  EXPECT_EQ(edit.Number("spin", 0, 0), -1);
  EXPECT_EQ(edit.Number("limit"), 9);
  EXPECT_EQ(dialog.children[1].text, u"One two");
  // The text has only two lines at the first level, the radio and the text. The third child is the
  // holder for buttons, which the reader adds by itself.
  EXPECT_EQ(dialog.children[2].kind, Kind::kButtons);
  EXPECT_THAT([&] { resources.Dialog(6); }, ThrowsMessage<std::out_of_range>(HasSubstr("dialog 6")));
}

TEST(ResourcesTest, AWrongLineIsNamed) {
  // Each pair is a file and a part of the complaint it must cause. Lines count from 1, so the knob
  // is reported at 2. In the case of the double id the second 2 sits inside a row, which shows
  // that ids are unique in the whole dialog and not just among siblings.
  const std::pair<const char*, const char*> kCases[] = {
      {"page 1\n  knob 2", "x.dialog:2: there is no \"knob\""},
      {"page 1\n  edit 2 limt 5", "takes no \"limt\""},
      {"page 1\n  edit 2 limit", "a number is missing"},
      {"page 1\n  text \"open", "no end"},
      {"page 1\n    edit 2", "indented"},
      {"page 1\n  edit 2\n  row\n    check 2", "x.dialog:4: the id 2 stands twice"},
      {"page 1\npage 2", "one page"},
  };
  for (const auto& [file, complaint] : kCases) {
    EXPECT_THAT(
        [&] {
          ResourcesFrom({{"x.dialog", file}});
        },
        ThrowsMessage<std::invalid_argument>(HasSubstr(complaint)));
  }
  // Numbers of texts are shared by all the files, so the second file that uses 4 is the one named.
  EXPECT_THAT(
      [] {
        ResourcesFrom({{"a/strings.txt", "4 One"}, {"b/strings.txt", "4 Two"}});
      },
      ThrowsMessage<std::invalid_argument>(HasSubstr("b/strings.txt:1")));
}

TEST(ResourcesTest, FlawsAreFound) {
  // The check comes first where a guide should. Edit 3 is excused, as the check above it explains
  // it, but edit 4 is not. "&Use" takes the u that "Bl&ue" wants again, and the doubled signs in
  // button 6 are plain text. ElementsAre also fixes the order of the flaws.
  const Resources resources = ResourcesFrom({{"x.dialog", R"(page 1
  check 2 "&Use R&&D"
    edit 3
  edit 4
  button 5 "Bl&ue"
  button 6 "This && that"
)"}});
  EXPECT_THAT(FindFlaws(resources), testing::ElementsAre(HasSubstr("guide"), HasSubstr("4 \"\" has no caption"),
                                                         HasSubstr("another's mnemonic"), HasSubstr("no mnemonic")));
}

TEST(ResourcesTest, ButtonsComeFromTheTextAndNeverFromAValue) {
  // The doubled backslash puts a backslash and an n into the file, while the single one ends the
  // line. The value holds brackets of its own, and these must stay text in both boxes.
  const Resources resources = ResourcesFrom({{"strings.txt", "1 Remove %s?\\nReally? [Remove|Keep]\n2 It is %s\n"}});
  const text::Arg value[] = {u"a [b|c]"};
  const Box question = MakeBox(resources, 1, Icon::kQuestion, value);
  EXPECT_EQ(question.text, u"Remove a [b|c]?\nReally?");
  EXPECT_EQ(question.buttons, (std::vector<std::u16string>{u"Remove", u"Keep"}));
  EXPECT_TRUE(MakeBox(resources, 2, Icon::kError, value).buttons.empty());
}

}  // namespace
}  // namespace ui

// The switch and the keywords of anti-phishing.
#include "console/testing/console_test.h"
#include "platform/system/file.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

// The page is found by its node path; the resource number given to OpenPage picks one of the pages
// under it.
constexpr char kNode[] = "Anti-spam/Filters/Anti-phishing";
enum { kAdd = 1090, kKeywordsOn = 1285, kList = 1307, kEdit, kRemove, kImport, kExport };

class PhishingPagesTest : public ConsoleTest {
 protected:
  // The switch is set in the database before the page opens, so the page comes up with it on and
  // the keywords can be edited at once.
  ui::Page& OpenKeywords() {
    config_->Execute(u"UPDATE edt SET phishing_keywords = 1");
    return OpenPage(kNode, 1141);
  }
  // Dialog and message are announced before the click, because the click itself opens them. A box
  // of 0 means that no message is expected; a number is that of the refusal which follows kOk.
  void Enter(ui::ButtonControl& button, const std::u16string& keyword, int box = 0) {
    host_.ExpectDialog(1144, [=](ui::Dialog& dialog) {
      Type(dialog.Edit(1322), keyword);
      Click(dialog.Button(ui::kOk));
    });
    if (box) host_.ExpectBox(box);
    Click(button);
  }
  void Import(ui::Page& page, const std::string& path, int box) {
    host_.ExpectFile(ui::FileChoice{path, true});
    host_.ExpectBox(box);
    Click(page.Button(kImport));
  }
};

TEST_F(PhishingPagesTest, TheSwitchIsAlsoThatOfTheBlockList) {
  config_->Execute(u"UPDATE edt SET phishcheck = 2, blocklist = 1");
  ui::Page& page = OpenPage(kNode, 1133);
  EXPECT_FALSE(page.Button(1263).checked());
  // The stored 2|1 shows as off, although blocklist is 1. The first click therefore turns the
  // switch on and stores 1|1, the second turns it off and stores 0|0.
  for (const char* stored : {"1|1", "0|0"}) {
    Click(page.Button(1263));
    EXPECT_TRUE(page.sheet()->Apply());
    EXPECT_THAT(Stored(u"SELECT * FROM edt", {u"phishcheck", u"blocklist"}), ElementsAre(stored));
  }
}

TEST_F(PhishingPagesTest, KeywordsAreKeptInOrderAndOnlyExactRepeatsAreRefused) {
  ui::Page& page = OpenKeywords();
  EXPECT_TRUE(page.Button(kKeywordsOn).checked());  // although the table is empty
  // With the switch on and no keyword in the list, Apply is refused with a message.
  host_.ExpectBox(594);
  EXPECT_FALSE(page.sheet()->Apply());

  for (const char16_t* keyword : {u"parcel", u"bank", u"Bank"}) Enter(page.Button(kAdd), keyword);
  Enter(page.Button(kAdd), u"bank", 200);
  EXPECT_THAT(Shown(page.Rows(kList)), ElementsAre("Bank", "bank", "parcel"));
  // The click on the header turns the order round, so row 0 is now "parcel". Renaming it to "Bank"
  // repeats another row and is refused; renaming it to "post" works.
  ClickHeader(page.Rows(kList), 0);
  Click(page.Rows(kList), 0);
  Enter(page.Button(kEdit), u"Bank", 200);
  Click(page.Rows(kList), 0);
  Enter(page.Button(kEdit), u"post");
  // F2 opens the same dialog as the edit button, and cancelling it leaves the row as it was.
  host_.ExpectDialog(1144, [](ui::Dialog& dialog) { Click(dialog.Button(ui::kCancel)); });
  Key(page.Rows(kList), ui::KeyCode::kF2);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM phishing_keywords", {u"entry"}), ElementsAre("post", "bank", "Bank"));
}

TEST_F(PhishingPagesTest, KeywordsComeBackFromAFileAndABadFileChangesNothing) {
  ui::Page& page = OpenKeywords();
  for (const char16_t* keyword : {u"\"it's\" <&>", u"c:\\new", u"Größe 銀行"}) Enter(page.Button(kAdd), keyword);
  const std::vector<std::string> exported = Shown(page.Rows(kList));
  const std::string path = folder() + "/keywords.xml", bad = folder() + "/bad.xml";
  host_.ExpectFile(ui::FileChoice{path});
  host_.ExpectBox(20015);
  Click(page.Button(kExport));

  // This keyword is not in the exported file, so the list now differs from it, and a failed import
  // that touched the list would show.
  Enter(page.Button(kAdd), u"later");
  const std::vector<std::string> listed = Shown(page.Rows(kList));
  const std::string whole = sys::ReadWholeFile(path).value();
  // The file does not exist yet. An empty one gets a message of its own, while a cut-off export
  // and plain binary data get the same one as the missing file.
  Import(page, bad, 20010);
  sys::ReplaceFile(bad, "");
  Import(page, bad, 20011);
  // The length of 3 is given because the text starts with a null byte, at which a plain literal
  // would end.
  for (const std::string& content : {whole.substr(0, whole.size() - 30), std::string("\0\xFF\1", 3)}) {
    sys::ReplaceFile(bad, content);
    Import(page, bad, 20010);
  }
  EXPECT_EQ(Shown(page.Rows(kList)), listed);

  // A table separated by semicolons is read too: the heading is skipped, the first column taken
  // and doubled quotes made single. The import replaces the list, so "later" is gone.
  sys::ReplaceFile(bad, "Keyword;Since\r\nmybank;2024\r\n\"\"\"it's\"\" <&>\";2023\r\n");
  Import(page, bad, 20016);
  EXPECT_THAT(Shown(page.Rows(kList)), ElementsAre("\"it's\" <&>", "mybank"));
  Import(page, path, 20012);
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Stored(u"SELECT * FROM phishing_keywords", {u"entry"}), exported);
}

}  // namespace
}  // namespace console

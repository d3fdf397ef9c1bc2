// The keyword pages' own rules.
#include "console/testing/console_test.h"
#include "platform/system/file.h"

namespace console {
namespace {

using namespace ui::user;
using namespace std::string_literals;
using testing::ElementsAre;

class KeywordPagesTest : public ConsoleTest {
 protected:
  ui::Page& OpenBody() { return OpenPage("Anti-spam/Filters/Keyword checking", 218); }

  // Without a content the file is missing.
  void Import(ui::Page& page, const std::optional<std::string>& content, int message = 146, bool replace = true) {
    content ? sys::ReplaceFile(file_, *content) : sys::DeleteFile(file_);
    host_.ExpectFile({{file_, replace}});
    host_.ExpectBox(message);
    Click(page.Button(1259));
    host_.Verify();
  }

  std::string Hex(const std::u16string& column) const {
    return Stored(u"SELECT hex(" + column + u") AS bytes FROM antispam", {u"bytes"}).at(0);
  }

  const std::string file_ = folder() + "/keywords.txt";
};

TEST_F(KeywordPagesTest, AListTakesThePlaceOfTheStoredOneByteForByte) {
  ui::Page& page = OpenBody();
  // The first list is stored only to be longer than the second: anything left over from it would
  // show in the bytes.
  Import(page, "something much longer than the next list\nand so on\n");
  ASSERT_TRUE(page.sheet()->Apply());
  Import(page, "abc\n\"free money\"\nabc AND NOT xyz\n");
  ASSERT_TRUE(page.sheet()->Apply());
  // Three lines make four words, since the condition has two, and the operand column holds 16
  // bytes, four for each word.
  EXPECT_EQ(Hex(u"bodyoperand"), "00000000010000000200002003000051");
  EXPECT_EQ(Hex(u"body"),
            "6100620063000000660072006500650020006D006F006E00650079000000"
            "6100620063000000780079007A000000");
  EXPECT_EQ(Hex(u"subject"), "");
}

TEST_F(KeywordPagesTest, WhatIsExportedComesBackAndABadFileReplacesNothing) {
  ui::Page& page = OpenBody();
  // The byte order mark must not become part of the first word, and the escaped quotes and
  // backslashes must come out single, as expect_list shows.
  Import(page,
         "\xEF\xBB\xBF"
         R"("say \"hi\"")"
         "\n"
         R"(c:\\spam\\)"
         "\nGrüße OR выигрыш\n");
  const auto expect_list = [&] {
    EXPECT_THAT(Shown(page.Rows(4046)), ElementsAre(R"(say "hi")", R"(c:\spam\)", "Grüße OR выигрыш"));
  };
  expect_list();
  host_.ExpectFile({{file_}});
  host_.ExpectBox(154);
  Click(page.Button(1024));
  const std::string exported = sys::ReadWholeFile(file_).value();
  Import(page, exported);
  expect_list();

  // Stores the good list first, so that modified() at the end can show that none of the failed
  // imports touched the page.
  ASSERT_TRUE(page.sheet()->Apply());
  Import(page, std::nullopt, 250);
  Import(page, "", 147);
  // The last letter takes two bytes in UTF-8. Cutting off the newline and one more byte leaves
  // half of it.
  Import(page, exported.substr(0, exported.size() - 2), 250);  // within a letter
  // The s suffix keeps the zero bytes; as a plain literal the text would end at the first one.
  Import(page, "PK\3\4\x14\0\0\0words.txt\nmore\xFF\1"s, 250);
  expect_list();
  EXPECT_FALSE(page.modified());
}

TEST_F(KeywordPagesTest, ASwitchAloneLeavesWhatTheRobotHasAddedMeanwhile) {
  ui::Page& page = OpenBody();
  // Changes the list behind the open page. The page then saves only ticks, so it must not write
  // back the list it loaded.
  config_->Execute(u"UPDATE antispam SET body = x'6100620063000000', bodyoperand = x'00000000'");
  Click(page.Button(1186));
  // With the main switch off, adding a word is disabled, but the option 1019 can still be clicked.
  EXPECT_FALSE(Click(page.Button(1120)));
  EXPECT_TRUE(Click(page.Button(1019)));
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM antispam", {u"chkbody", u"chkrunonwords", u"chksubject"}), ElementsAre("0|0|1"));
  EXPECT_THAT(Shown(OpenBody().Rows(4046)), ElementsAre("abc"));
}

TEST_F(KeywordPagesTest, ListsFollowWhatOthersHaveDoneMeanwhile) {
  ui::Page& page = OpenBody();
  config_->Execute(u"UPDATE antispam SET body = x'6F006C0064000000', bodyoperand = x'00000000'");
  page.OnRefresh();
  EXPECT_THAT(Shown(page.Rows(4046)), ElementsAre("old"));
  EXPECT_FALSE(page.modified());

  Import(page, "mine\n");
  config_->Execute(
      u"UPDATE antispam SET body = x'6F006C00640000006100620063000000', bodyoperand = x'0000000001000000'");
  // The last look held "old". The import has replaced it by "mine", and only "abc" is new in the
  // table, so "mine" and "abc" are stored.
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Shown(page.Rows(4046)), ElementsAre("mine", "abc"));
  EXPECT_EQ(Hex(u"body"), "6D0069006E00650000006100620063000000");

  Import(page, "xyz\n");
  ASSERT_TRUE(page.sheet()->Apply());
  // "abc" must not return: after the last save it belongs to what the page has seen, so its
  // absence counts as the user's removal.
  EXPECT_EQ(Hex(u"body"), "780079007A000000");

  // Others have emptied the list, and the import adds "new" to "xyz". The removal of "xyz" is
  // followed, and "new" stays because the table never held it.
  config_->Execute(u"UPDATE antispam SET body = NULL, bodyoperand = NULL");
  Import(page, "new\n", 146, false);
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_EQ(Hex(u"body"), "6E00650077000000");
}

}  // namespace
}  // namespace console

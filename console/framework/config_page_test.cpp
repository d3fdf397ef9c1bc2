// What the bases of the pages offer beyond that which the first pages use.
#include "console/framework/list_page.h"
#include "console/testing/console_test.h"
#include "platform/system/file.h"
#include "platform/testing/files.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;
using namespace ui::user;
using namespace std::string_literals;

// The ids must agree with the enum of SamplePage, and the items of the combo leave out the 9 that
// the table holds at first.
constexpr std::string_view kDialog = R"(page 1 "Sample"
  guide "A sample."
  check 10 "On"
  check 11 "Only at one"
  check 12 "A bit"
  edit 13 "Number:"
  combo 14 "Choice:"
    item 5 "Five"
    item 6 "Six"
  edit 15 "Search:"
  list 16 "Words:"
  button 17 "Add"
  button 18 "Edit"
  button 19 "Remove"
)";
constexpr std::string_view kTexts = "20006 From %d to %d.";
constexpr ui::ResourceFile kFiles[] = {{"sample.dialog", kDialog.begin(), kDialog.end()},
                                       {"strings.txt", kTexts.begin(), kTexts.end()}};

// A column whose new value depends on the stored one.
Column Bits(int check, const char16_t* name, LONG mask) {
  return {name, [=](ui::Dialog& page, ado::Field& field) { page.Button(check).SetChecked(field.Number() & mask); },
          [=](ui::Dialog& page, ado::Field& stored) {
            // Works on the value stored at the time of the save, so bits outside the mask survive:
            // with mask 4, a stored 4103 becomes 4099 when the box is not ticked.
            return com::Variant((stored.Number() & ~mask) | (page.Button(check).checked() ? mask : 0));
          }};
}

class SamplePage final : public ListPage {
 public:
  // Counts on from 10 in the order of kDialog, so kWords is 16 and kRemove 19.
  enum { kOn = 10, kAtOne, kBit, kNumber, kChoice, kSearch, kWords, kAdd, kEdit, kRemove };

  explicit SamplePage(const ui::Resources& resources) : ListPage(1, {u"load (0x%X)", u"save (0x%X)"}, resources) {
    Bind(u"SELECT * FROM sample",
         {column::Tick(kOn, u"is_on"), column::TickAtOne(kAtOne, u"at_one"), Bits(kBit, u"bits", 4),
          column::Number(kNumber, u"number", {1, 99}), column::Choice(kChoice, u"choice")});
    // Only the rows of kind 7 belong to this list; the tests check that the row of kind 8 outlives
    // each rewrite.
    BindList(words, {.rows = {u"words", {u"word"}, u"kind", com::Variant(7)},
                     .read = [](_Recordset& record) { return record.Field(u"word").Text(); },
                     .write = [](const std::u16string& word) { return Values{com::Variant(word)}; }});
    BindRows(words, {kWords, kAdd, kEdit, kRemove}, [this](const std::u16string& word) {
      asked_with = word;
      return answer;
    });
    NotStored({kSearch});
  }
  using ListPage::AddRow;
  using ListPage::Export;
  using ListPage::Import;

  // The reply to the next question about a row. Without a value it acts like a cancelled dialog.
  std::optional<std::u16string> answer;
  // Differs from the empty text with which Add asks, so a question that was never put can be told
  // from one put with an empty row.
  std::u16string asked_with = u"nothing";
  ui::List<std::u16string> words{*this,
                                 kWords,
                                 {.text = [](const std::u16string& word, int) { return word; },
                                  .key = [](const std::u16string& word) { return word; }}};

 private:
  void UpdateControls() override { Edit(kNumber).Enable(Button(kOn).checked()); }
};

class ConfigPageTest : public ConsoleTest {
 protected:
  ConfigPageTest() {
    // Awkward values on purpose: at_one is neither 0 nor 1, bits has 4 set among others (4096 + 4
    // + 1), choice is no item of the combo, and 'a' is there twice. The tables must exist before
    // the sheet opens, since that loads the page.
    config_->ExecuteNative(
        "CREATE TABLE sample (is_on YESNO, at_one LONG, bits LONG, number LONG, choice LONG, other LONG);"
        "INSERT INTO sample VALUES (1, 2, 4101, 50, 9, 1);"
        "CREATE TABLE words (word TEXT(255), kind LONG);"
        "INSERT INTO words VALUES ('a', 7), ('b', 7), ('a', 7), ('foreign', 8)");
    frame();
    sheet_.Open();
  }
  ~ConfigPageTest() override { sheet_.Discard(); }

  std::string Row() {
    return Stored(u"SELECT * FROM sample", {u"is_on", u"at_one", u"bits", u"number", u"choice", u"other"}).at(0);
  }
  // Called through ui::Page because ConfigPage declares its override private.
  void Refresh() { static_cast<ui::Page&>(page_).OnRefresh(); }
  std::vector<std::string> Words() { return Stored(u"SELECT * FROM words", {u"word", u"kind"}); }

  // The order of these three matters: the page is built from the resources and the sheet from the
  // page.
  const ui::Resources resources_{kFiles};
  SamplePage page_{resources_};
  ui::Sheet sheet_{u"Sample", {&page_}};
};

TEST_F(ConfigPageTest, BoundControlsShowAndStoreTheirOwnColumnsOnly) {
  EXPECT_TRUE(page_.Button(page_.kOn).checked());
  EXPECT_FALSE(page_.Button(page_.kAtOne).checked());
  // Neither typing into a control named in NotStored nor selecting a row may mark the page.
  Type(page_.Edit(page_.kSearch), u"a");
  Click(page_.words, 0);
  EXPECT_FALSE(page_.modified());

  config_->Execute(u"UPDATE sample SET other = 2, bits = bits + 2");
  Click(page_.Button(page_.kBit));
  // Empty, just below and just above the range of 1 to 99, and 2^32 + 1, which would pass as 1 if
  // it were cut to 32 bits.
  for (const char16_t* bad : {u"", u"0", u"100", u"4294967297"}) {
    Type(page_.Edit(page_.kNumber), bad);
    host_.ExpectBox(20006);
    EXPECT_FALSE(sheet_.Apply());
  }
  // Unticking this disables the number, whose bad text then no longer stops the apply and is not
  // stored: 50 stays.
  Click(page_.Button(page_.kOn));
  EXPECT_TRUE(sheet_.Apply());
  // The others' 2 is added to 4101 and the page's 4 taken away, which gives 4099. The unticked
  // at_one goes from 2 to 0, while the 9 that the combo cannot show is kept.
  EXPECT_EQ(Row(), "0|0|4099|50|9|2");
  EXPECT_EQ(Words().size(), 4u) << "a list that has not changed is not written";
}

TEST_F(ConfigPageTest, WhatOthersHaveSetMeanwhileStaysUnlessThePageHasSetItToo) {
  config_->Execute(u"UPDATE sample SET at_one = 1, number = 60, choice = 5, bits = 3");
  Type(page_.Edit(page_.kNumber), u"70");
  EXPECT_TRUE(sheet_.Apply());
  // Only number was changed on both sides, and there the page wins with 70. The tick is stored as
  // -1, though the table began with 1.
  EXPECT_EQ(Row(), "-1|1|3|70|5|1");
  EXPECT_TRUE(page_.Button(page_.kAtOne).checked()) << "the page follows";
  EXPECT_FALSE(page_.Button(page_.kBit).checked());
  EXPECT_EQ(page_.Combo(page_.kChoice).value(), 5);
  Click(page_.Button(page_.kAtOne));
  // 50 is what the first load showed, but the page has since stored 70. Compared with the first
  // load, this edit would look like no change and be lost.
  Type(page_.Edit(page_.kNumber), u"50");
  EXPECT_TRUE(sheet_.Apply());
  EXPECT_EQ(Row(), "-1|0|3|50|5|1") << "back to what it was at first";
}

TEST_F(ConfigPageTest, AnOpenPageFollowsOthersButKeepsWhatIsEntered) {
  Type(page_.Edit(page_.kNumber), u"70");
  config_->Execute(u"UPDATE sample SET is_on = 0, number = 60");
  Refresh();
  EXPECT_FALSE(page_.Button(page_.kOn).checked());
  // The refresh unticks kOn and then updates the controls, so the edit is disabled although it
  // keeps its 70.
  EXPECT_FALSE(page_.Edit(page_.kNumber).enabled());
  EXPECT_EQ(page_.Edit(page_.kNumber).text(), u"70");
  Click(page_.Button(page_.kOn));
  EXPECT_TRUE(sheet_.Apply());
  EXPECT_EQ(Row(), "-1|0|4101|70|9|1");

  config_->Execute(u"UPDATE sample SET is_on = 0");
  config_->Execute(u"INSERT INTO words VALUES ('theirs', 7)");
  config_->Execute(u"DELETE FROM words WHERE word = 'b'");
  Refresh();
  EXPECT_FALSE(page_.modified());
  EXPECT_THAT(Shown(page_.words), ElementsAre("a", "theirs"));
  page_.words.Sort({0, ui::Direction::kDescending});
  config_->Execute(u"INSERT INTO words VALUES ('other', 7)");
  Refresh();
  EXPECT_THAT(Shown(page_.words), UnorderedElementsAre("a", "theirs", "other")) << "to sort a list is no change";
  config_->Execute(u"DELETE FROM words WHERE word = 'other'");
  Refresh();
  page_.words.Sort({0, ui::Direction::kAscending});

  page_.AddRow(page_.words, std::u16string(u"ours"));
  config_->Execute(u"INSERT INTO words VALUES ('more', 7)");
  Refresh();
  EXPECT_THAT(Shown(page_.words), ElementsAre("a", "theirs", "ours")) << "a changed list follows when it is stored";
  EXPECT_TRUE(sheet_.Apply());
  // The rewrite puts the page's rows behind the foreign one, with the double 'a' stored once, and
  // then adds 'more', which the page had not shown.
  EXPECT_THAT(Words(), ElementsAre("foreign|8", "a|7", "theirs|7", "ours|7", "more|7"));
}

TEST_F(ConfigPageTest, ARewriteKeepsTheRowsOfOtherOwnersAndWhatOthersHaveChanged) {
  page_.words.Remove(0);
  page_.AddRow(page_.words, std::u16string(u"c"));
  // Both sides add 'c', which must end up in the table once; 'robot' is known to the others only.
  config_->Execute(u"INSERT INTO words VALUES ('c', 7), ('robot', 7)");
  EXPECT_TRUE(sheet_.Apply());
  EXPECT_THAT(Words(), ElementsAre("foreign|8", "b|7", "c|7", "robot|7"));

  // Row 2 is 'robot', which the list has shown since the last apply. An apply saves only a
  // modified page, so the mark is set by hand.
  page_.words.Remove(2);
  page_.SetModified();
  config_->Execute(u"INSERT INTO words VALUES ('a', 7)");
  EXPECT_TRUE(sheet_.Apply());
  EXPECT_THAT(Words(), ElementsAre("foreign|8", "b|7", "c|7", "a|7"));

  page_.AddRow(page_.words, std::u16string(u"d"));
  // The page still lists 'b' but has not touched it, so the save must not bring it back.
  config_->Execute(u"DELETE FROM words WHERE word = 'b'");
  EXPECT_TRUE(sheet_.Apply());
  EXPECT_THAT(Words(), ElementsAre("foreign|8", "c|7", "a|7", "d|7"));
  EXPECT_THAT(Shown(page_.words), ElementsAre("c", "a", "d"));
}

TEST_F(ConfigPageTest, ARowIsAddedAndEditedByTheSameQuestion) {
  EXPECT_FALSE(page_.Button(page_.kEdit).enabled());
  page_.answer = u"c";
  Click(page_.Button(page_.kAdd));
  EXPECT_EQ(page_.asked_with, u"");
  ASSERT_TRUE(sheet_.Apply());

  Click(page_.words, 1);
  // No answer and the unchanged word both leave the page unmodified.
  for (const std::optional<std::u16string>& same : {std::optional<std::u16string>(), std::optional(u"b"s)}) {
    page_.answer = same;
    Click(page_.Button(page_.kEdit));
    EXPECT_EQ(page_.asked_with, u"b");
    EXPECT_FALSE(page_.modified());
  }
  // 'c' is in the list already, so the edit of 'b' ends in a box and the row stays as it was.
  page_.answer = u"c";
  host_.ExpectBox(200);
  Click(page_.Button(page_.kEdit));
  page_.answer = u"d";
  Click(page_.words, 1);
  DoubleClick(page_.words, 1);
  EXPECT_THAT(Shown(page_.words), ElementsAre("a", "d", "c"));
  EXPECT_TRUE(page_.modified());
}

TEST_F(ConfigPageTest, TheWindowsGoOnWhileASaveWaitsForAnotherWriter) {
  Click(page_.Button(page_.kAtOne));
  const auto other = std::make_shared<std::optional<ado::Transaction>>(config_);
  // The other transaction ends only when the loop runs this task, so the apply can succeed only if
  // it keeps the loop going while it waits.
  ui::Loop::Post([other] { other->reset(); });
  EXPECT_TRUE(sheet_.Apply());
  EXPECT_EQ(Row(), "-1|1|4101|50|9|1");
}

TEST_F(ConfigPageTest, OneFailedRowUndoesTheWholeSave) {
  const std::string row = Row();
  const std::vector<std::string> words = Words();
  config_->ExecuteNative(
      "CREATE TRIGGER refuse BEFORE INSERT ON words WHEN new.word = 'bad' BEGIN SELECT RAISE(ABORT, 'no'); END");
  // A change of the sample row goes along with the bad word, to show that the failure in one table
  // undoes the other as well.
  Click(page_.Button(page_.kBit));
  page_.AddRow(page_.words, std::u16string(u"bad"));
  host_.ExpectBox(20005);
  EXPECT_FALSE(sheet_.Apply());
  EXPECT_EQ(Row(), row);
  EXPECT_EQ(Words(), words);
}

TEST_F(ConfigPageTest, AnImportTouchesTheListOnlyWithRowsAndEndsInOneMessage) {
  using Rows = std::vector<std::u16string>;
  host_.ExpectBox(20010);
  page_.Import(page_.words, true, []() -> Rows { throw std::runtime_error("cut off"); });
  host_.ExpectBox(20011);
  page_.Import(page_.words, true, [] { return Rows(); });
  EXPECT_FALSE(page_.modified());

  host_.ExpectBox(20013);
  // With false the rows join those in the list, and 'b' is not doubled. With true, below, they
  // replace them.
  page_.Import(page_.words, false, [] { return Rows{u"b", u"c"}; });
  EXPECT_THAT(Shown(page_.words), ElementsAre("a", "b", "c"));
  host_.ExpectBox(20012);
  page_.Import(page_.words, true, [] { return Rows{u"b"}; });
  EXPECT_THAT(Shown(page_.words), ElementsAre("b"));
  EXPECT_TRUE(page_.modified());
}

TEST_F(ConfigPageTest, AFailedExportLeavesTheOldFileAndNoOther) {
  const std::string exports = folder() + "/exports", path = exports + "/list.txt";
  sys::MakeFolder(exports);
  host_.ExpectBox(20015);
  page_.Export(path, 1, [](const std::string& file) { sys::ReplaceFile(file, "old"); });
  host_.ExpectBox(20014);
  page_.Export(path, 1, [](const std::string& file) {
    // The writer leaves half a file behind before it throws; the folder must still hold nothing
    // but the file with "old".
    sys::ReplaceFile(file, "half");
    throw std::runtime_error("full");
  });
  EXPECT_THAT(testing_support::TakeFiles(exports), ElementsAre("old"));
}

}  // namespace
}  // namespace console

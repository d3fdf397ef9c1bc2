// The list of keywords and conditions, with its import and export.
#include "console/common/keyword_list.h"

#include "console/common/dialogs_testing.h"
#include "console/common/list_data.h"
#include "console/common/text_file.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using namespace ui::user;
using keywords::kAnd;
using keywords::kOr;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr size_t kMostTerms = keywords::StoredList::kMostTerms;

// A list in a real window, with the number of reported changes in changes_. The minimum length of
// 3 is what makes "ab" too short in the tests below.
class KeywordListTest : public testing::Test, public Desk {
 protected:
  KeywordListTest() {
    window_.Open();
    list_.SetMinWordLength(3);
  }

  void Load(const std::vector<KeywordCondition>& conditions) {
    keywords::StoredList stored;
    for (const KeywordCondition& condition : conditions) stored.Append(condition);
    list_.LoadEncoded(stored);
  }
  void LoadWords(std::initializer_list<const char16_t*> words) {
    std::vector<KeywordCondition> conditions;
    for (const char16_t* word : words) conditions.push_back({{.word = word}});
    Load(conditions);
  }

  bool Import(std::string_view bytes, std::initializer_list<int> boxes, bool replace = false) {
    sys::ReplaceFile(path_, bytes);
    // The file choice and the boxes are announced beforehand, as ImportFromFile returns only when
    // all of them have been answered.
    host.ExpectFile({{path_, replace}});
    for (const int box : boxes) host.ExpectBox(box);
    return list_.ImportFromFile();
  }

  std::vector<std::string> Shown() const {
    std::vector<std::string> texts;
    for (size_t i = 0; i < list_.size(); ++i) texts.push_back(text::ToUtf8(list_.text(i)));
    return texts;
  }

  static void AddTerm(ui::Dialog& editor, std::u16string_view joiner, std::u16string_view word) {
    Choose(editor.Combo(4059), joiner);
    Type(editor.Edit(4065), word);
    // Enter adds the typed term and leaves the dialog open for the next one.
    Key(editor, ui::KeyCode::kEnter);
  }

  const std::string path_ = installation.folder() + "/keywords.txt";
  int changes_ = 0;
  ui::Dialog window_{kWindowWithList};
  // Declared after window_, because its constructor registers handlers there.
  CSortListCtrl list_{window_, kItsList, [this] { ++changes_; }};
};

TEST_F(KeywordListTest, AWordIsThereOnceInAnyCase) {
  // ZEBRA repeats zebra and is dropped on loading, so Übel is in row 1. The next entries show that
  // case is also ignored beyond ASCII.
  LoadWords({u"zebra", u"ZEBRA", u"Übel"});
  host.ExpectDialog(4032, [](ui::Dialog& dialog) { Key(dialog, ui::KeyCode::kEscape); });
  EXPECT_FALSE(list_.AddWord());
  host.ExpectEntry(4032, 1015, u"üBEL");
  host.ExpectBox(200);
  EXPECT_FALSE(list_.AddWord());
  // Changing only the capitals of a row is refused as a duplicate, and no change is counted.
  host.ExpectEntry(4032, 1015, u"Zebra");
  host.ExpectBox(200);
  EXPECT_FALSE(list_.EditRow(0));
  EXPECT_EQ(changes_, 0);

  host.ExpectEntry(4032, 1015, u" apple ");
  EXPECT_TRUE(list_.AddWord());
  EXPECT_THAT(Shown(), ElementsAre("zebra", "Übel", "apple"));
  EXPECT_EQ(changes_, 1);

  // APPLE is listed already and the second pear repeats the first, so only pear and plum are
  // added.
  host.ExpectEntry(4032, 1015, u"pear, APPLE, plum, pear");
  EXPECT_TRUE(list_.AddWord());
  // zoo takes the place of zebra, plum is skipped as listed, and fig goes to the end.
  host.ExpectEntry(4032, 1015, u"zoo, plum, fig");
  EXPECT_TRUE(list_.EditRow(0));
  EXPECT_THAT(Shown(), ElementsAre("zoo", "Übel", "apple", "pear", "plum", "fig"));
  // zoo is the edited row itself and stays, and lion is what makes the entry new.
  host.ExpectEntry(4032, 1015, u"zoo, lion");
  EXPECT_TRUE(list_.EditRow(0));
  EXPECT_THAT(Shown(), ElementsAre("zoo", "Übel", "apple", "pear", "plum", "fig", "lion"));
}

TEST_F(KeywordListTest, RemovingEditingAndSavingGoByTheShownRows) {
  Load({{{.word = u"one"}}, {{.word = u"aaa"}, {true, kAnd, u"bbb"}, {false, kOr, u"ccc"}}, {{.word = u"three"}}});
  host.ExpectBox(397);
  EXPECT_FALSE(list_.DeleteSelected());
  Click(list_, 0);
  // No keeps the row, and Yes to the same key then deletes it. After that position 1 is "three",
  // which may become "one" because the first "one" is gone.
  host.ExpectBox(127, ui::kNo);
  Key(list_, ui::KeyCode::kDelete);
  host.ExpectBox(127, ui::kYes);
  Key(list_, ui::KeyCode::kDelete);
  host.ExpectEntry(4032, 1015, u"one");
  DoubleClick(list_, 1);

  const keywords::StoredList stored = list_.SaveEncoded();
  EXPECT_THAT(stored.words, ElementsAre(u"aaa", u"bbb", u"ccc", u"one"));
  EXPECT_THAT(stored.operands, ElementsAre(0x20000000, 0x41000001, 0x10000002, 3));
  // The deletion and the edit count, the refused deletion does not.
  EXPECT_EQ(changes_, 2);
}

TEST_F(KeywordListTest, SortingAndTypingMindTheCase) {
  LoadWords({u"abc", u"Abd", u"abe"});
  ClickHeader(list_, 0);
  // The first click sorts downwards. By code units "A" comes before "a", so Abd ends up last here
  // and first after the second click.
  EXPECT_THAT(Shown(), ElementsAre("abe", "abc", "Abd"));
  ClickHeader(list_, 0);
  EXPECT_THAT(Shown(), ElementsAre("Abd", "abc", "abe"));
  Type(list_, u"ab");
  // Abd in row 0 does not match "ab", as typing minds the case; abc in row 1 does.
  EXPECT_EQ(list_.first_selected(), 1u);
}

TEST_F(KeywordListTest, TheMenuOffersWhatTheSelectionAllows) {
  LoadWords({u"one", u"two"});
  const auto enabled = [&](int id) { return std::ranges::find(host.last_menu, id, &ui::MenuItem::id)->enabled; };
  host.ExpectMenu(32771);
  Key(list_, ui::KeyCode::kMenu);
  // Nothing was selected when the menu opened, so neither Edit nor Delete was offered. The chosen
  // command then selects both rows.
  EXPECT_FALSE(enabled(32774) || enabled(32775));
  host.ExpectMenu(32775);
  host.ExpectBox(20508);  // for two
  Key(list_, ui::KeyCode::kMenu);
  // With two rows selected Delete is offered but Edit is not, since it works on one row.
  EXPECT_FALSE(enabled(32774));
  EXPECT_EQ(list_.size(), 0u);
}

TEST_F(KeywordListTest, AConditionIsBuiltTermByTerm) {
  host.ExpectDialog(4029, [&](ui::Dialog& editor) {
    EXPECT_FALSE(editor.Combo(4059).enabled() || editor.Item(1120).enabled());
    AddTerm(editor, u"", u"\t first ");
    // A single term is not accepted as a condition, so OK is answered with a message and the
    // dialog stays.
    host.ExpectBox(159);
    Click(editor.Button(ui::kOk));
    // "ab" is below the minimum of 3, and "FIRST" after it repeats the first term in other
    // capitals. Neither is in the result.
    host.ExpectBox(160);
    AddTerm(editor, u"AND", u"ab");
    host.ExpectBox(689);
    AddTerm(editor, u"AND", u"FIRST");
    AddTerm(editor, u"AND NOT", u"two words");
    // This message does not stop the term: "not" is taken, and is shown in quotes to tell it from
    // the operator.
    host.ExpectBox(664);
    AddTerm(editor, u"OR NOT", u"not");
    AddTerm(editor, u"OR", u"xor");
    // No keeps "last*" out. The operator AND is still chosen, so the "last" typed afterwards joins
    // with it when OK is clicked.
    host.ExpectBox(20510, ui::kNo);
    AddTerm(editor, u"AND", u"last*");
    Type(editor.Edit(4065), u"last");  // what is typed counts, also without Add
    Click(editor.Button(ui::kOk));
  });
  EXPECT_TRUE(list_.AddCondition());
  EXPECT_THAT(Shown(), ElementsAre(R"(first AND NOT "two words" OR NOT "not" OR xor AND last)"));
}

// From "aaa AND NOT bbb OR ccc", button 1044 moves a term up, 1054 moves it down and 1121 removes
// it. A term takes its operator along, so ccc moved up gives "aaa OR ccc AND NOT bbb". When bbb
// comes to the front, its AND NOT passes to aaa, or is dropped if aaa was removed. The last two
// cases push against an end and change nothing.
TEST_F(KeywordListTest, TermsMoveWithTheirOperatorsButTheFirstHasNone) {
  const struct {
    size_t row;
    int button;
    const char* result;
  } kCases[] = {{1, 1044, "bbb AND NOT aaa OR ccc"}, {0, 1054, "bbb AND NOT aaa OR ccc"},
                {2, 1044, "aaa OR ccc AND NOT bbb"}, {0, 1121, "bbb OR ccc"},
                {0, 1044, "aaa AND NOT bbb OR ccc"}, {2, 1054, "aaa AND NOT bbb OR ccc"}};
  for (const auto& each : kCases) {
    Load({{{.word = u"aaa"}, {true, kAnd, u"bbb"}, {false, kOr, u"ccc"}}});
    host.ExpectDialog(4029, [&](ui::Dialog& editor) {
      Click(editor.Rows(4051), each.row);
      if (each.button == 1121) host.ExpectBox(161);
      Click(editor.Button(each.button));
      Click(editor.Button(ui::kOk));
    });
    list_.EditRow(0);
    EXPECT_THAT(Shown(), ElementsAre(each.result));
    // The first term is stored alike in each case, so no operator stays with a term that has moved
    // to the front.
    EXPECT_EQ(list_.SaveEncoded().operands[0], 0x20000000u);
  }
}

TEST_F(KeywordListTest, AnImportAppendsOrReplaces) {
  LoadWords({u"old"});
  // OLD is a duplicate, the empty line is no entry, and blanks inside a phrase shrink to one. "ab
  // AND cde" loses its short term and becomes cde, which the last line repeats. That makes four
  // entries read and two new.
  EXPECT_TRUE(Import("OLD\r\n\r\ncheap   pills\nab AND cde\ncde", {142, 146}));
  EXPECT_THAT(Shown(), ElementsAre("old", "cheap pills", "cde"));
  EXPECT_THAT(text::ToUtf8(host.boxes.back().text), HasSubstr("file: 4. New in the list: 2."));
  // An empty file replaces nothing, so this is not a change although replacing was chosen.
  EXPECT_FALSE(Import("", {147}, true));
  EXPECT_TRUE(Import("cde", {146}, true));
  EXPECT_THAT(Shown(), ElementsAre("cde"));

  host.ExpectFile({{path_ + ".missing", true}});
  host.ExpectBox(250);
  EXPECT_FALSE(list_.ImportFromFile());
  // A file that cannot be read leaves the list alone, too. The two changes counted are the two
  // successful imports.
  EXPECT_EQ(list_.size(), 1u);
  EXPECT_EQ(changes_, 2);
}

TEST_F(KeywordListTest, APhraseIsNoConditionThoughItReadsAlike) {
  Load({{{.word = u"rock AND roll"}},
        {{.word = u"rock"}, {false, kAnd, u"roll"}},
        {{.word = u"rock"}, {false, kOr, u"roll"}}});
  // The quotes show that the first row is one phrase. All three rows must survive, as their keys
  // differ.
  EXPECT_THAT(Shown(), ElementsAre("\"rock AND roll\"", "rock AND roll", "rock OR roll"));
  const keywords::StoredList stored = list_.SaveEncoded();
  EXPECT_EQ(stored.Conditions().size(), 3u);
  EXPECT_TRUE(list_.FollowOthers(stored, stored));
  EXPECT_EQ(list_.size(), 3u);
}

TEST_F(KeywordListTest, AnExportReadsBackAsItWas) {
  const std::vector<KeywordCondition> conditions = {{{.word = uR"(c:\é\)"}},
                                                    {{.word = u"say \"so\""}, {true, kAnd, u"xor"}},
                                                    {{.word = std::u16string(1500, u'a')}, {false, kOr, u"end"}}};
  Load(conditions);
  host.ExpectFile({{path_}});
  host.ExpectBox(154);
  EXPECT_TRUE(list_.ExportToFile());
  const std::string bytes = sys::ReadWholeFile(path_).value();
  // The export begins with the UTF-8 mark and ends its lines with \n alone. Backslashes are
  // doubled, quotes inside a word get a backslash, and a word that reads like an operator, such as
  // xor, is put in quotes.
  EXPECT_EQ(bytes,
            "\xEF\xBB\xBF"
            R"(c:\\é\\)"
            "\n"
            R"("say \"so\"" AND NOT "xor")"
            "\n" +
                std::string(1500, 'a') + " OR end\n");
  Import(bytes, {146}, true);
  EXPECT_EQ(list_.SaveEncoded().Conditions(), conditions);

  // The path lies below a file, so writing fails; the result is still true because a file was
  // chosen.
  host.ExpectFile({{path_ + "/below"}});
  host.ExpectBox(20504);
  EXPECT_TRUE(list_.ExportToFile());
}

TEST_F(KeywordListTest, OnlyFilesFromElsewhereAreTablesOrHaveHeadings) {
  // Each list holds words that could be misread: headings, separators, operators, quotes, markup,
  // or blanks at the ends. Exported and imported again, they must come back exactly, and "word" in
  // the first list must not pass for a heading.
  const std::vector<std::vector<KeywordCondition>> kLists = {
      {{{.word = u"word"}}, {{.word = u"casino"}}},
      {{{.word = u"he said or \"she\""}}, {{.word = u"\"she\", he said"}}, {{.word = u"\"and\""}}},
      {{{.word = u"5\" or 7\",9\""}}, {{.word = u"5\" a,b"}}, {{.word = u"12\";x"}}},
      {{{.word = u"a|b"}}, {{.word = u"not"}, {true, kAnd, u"c|d"}}, {{.word = u"end|"}}},
      {{{.word = u"say \""}, {false, kOr, u"so\""}}, {{.word = u"sep=,"}}, {{.word = u"---"}}},
      {{{.word = u"<html>"}}, {{.word = u"\u00A0Ünï発票\u3000"}}, {{.word = u" \t blanks "}}, {{.word = u"\\\"\\"}}},
  };
  for (const std::vector<KeywordCondition>& conditions : kLists) {
    Load(conditions);
    host.ExpectFile({{path_}});
    host.ExpectBox(154);
    EXPECT_TRUE(list_.ExportToFile());
    EXPECT_TRUE(Import(sys::ReadWholeFile(path_).value(), {146}, true));
    EXPECT_EQ(list_.SaveEncoded().Conditions(), conditions);
  }
  // Each table differs from an export: the first ends its lines with \r\n, the second has no mark,
  // and the third has columns. So the heading is dropped, which message 142 reports.
  for (const char* const table :
       {"\xEF\xBB\xBFWord\r\ncasino\r\n", "Word\ncasino\n", "\xEF\xBB\xBFWord;Since\ncasino;May\n"}) {
    EXPECT_TRUE(Import(table, {142, 146}, true));
    EXPECT_THAT(Shown(), ElementsAre("casino"));
  }
}

TEST_F(KeywordListTest, NoRowIsTakenThatCouldNotBeStored) {
  std::string file;
  // This makes kMostTerms - 1 words, which leaves room for one term. The repeated word0 needs
  // none, but "one AND two" needs two and is left out, hence the message 20503.
  for (size_t i = 0; i + 1 < kMostTerms; ++i) file += "word" + std::to_string(i) + "\n";
  EXPECT_TRUE(Import(file + "word0\none AND two\n", {20503}));
  EXPECT_EQ(list_.size(), kMostTerms - 1);
  host.ExpectEntry(4032, 1015, u"last");
  EXPECT_TRUE(list_.AddWord());
  // "last" has filled the list, so one more term is refused.
  host.ExpectEntry(4032, 1015, u"too many");
  host.ExpectBox(20502);
  EXPECT_FALSE(list_.AddWord());
  // Replacing a word by a word needs no more room, so a full list can still be edited. Row 0
  // changes in place and "last" stays at the end.
  host.ExpectEntry(4032, 1015, u"changed");
  EXPECT_TRUE(list_.EditRow(0));
  EXPECT_EQ(list_.SaveEncoded().words.back(), u"last");
}

}  // namespace
}  // namespace console

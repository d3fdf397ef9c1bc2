// The stored form of a keyword list, and its conditions as lines of text.
#include "modules/keywordcheck/stored_list.h"

#include <gmock/gmock.h>

#include "modules/framework/testing/module_scene.h"
#include "modules/keywordcheck/condition_line.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace keywords {
namespace {

using testing::ElementsAre;

class StoredListTest : public testing::Test {
 protected:
  com::Ptr<_Recordset> Row() const {
    auto row = ado::NewRecordset();
    row->Open(kTable, connection_, ado::Lock::kOptimistic);
    return row;
  }
  void Store(const StoredList& list) const {
    const auto row = Row();
    WriteList(*row, kBody, list);
    row->Update();
  }

  const framework_testing::ModuleScene scene_;
  const com::Ptr<_Connection> connection_ = scene_.Connect("config.mdb");
};

TEST_F(StoredListTest, HasItsForm) {
  const std::vector<KeywordCondition> conditions = {
      {{.word = u"a"}}, {{.word = u"é b"}}, {{.word = u"c"}, {true, kAnd, u"d"}}};
  StoredList list = ReadList(*Row(), kBody);
  for (const KeywordCondition& condition : conditions) EXPECT_TRUE(list.Append(condition));
  Store(list);
  EXPECT_EQ(connection_->Execute(u"SELECT hex(body) || ' ' || hex(bodyoperand) AS bytes FROM antispam")
                ->Field(u"bytes")
                .Text(),
            u"61000000E9002000620000006300000064000000 00000000010000000200002003000051");

  list = ReadList(*Row(), kBody);
  EXPECT_EQ(list.Conditions(), conditions);
  EXPECT_TRUE(list.PlainKeywords().contains(u"é b"));
  EXPECT_FALSE(list.PlainKeywords().contains(u"c"));
  Store({});
  EXPECT_EQ(ReadList(*Row(), kBody).size(), 0u);
}

TEST_F(StoredListTest, ReadsNothingBeyondItsColumns) {
  connection_->Execute(u"UPDATE antispam SET body = x'61000000620063', bodyoperand = x'000000000100000002'");
  StoredList list = ReadList(*Row(), kBody);
  EXPECT_THAT(list.Conditions(), ElementsAre(KeywordCondition{{.word = u"a"}}));
  EXPECT_TRUE(list.Append({{.word = u"z"}}));
  EXPECT_THAT(list.words, ElementsAre(u"a", u"z"));
  EXPECT_THAT(list.operands, ElementsAre(0, 1));
}

TEST_F(StoredListTest, TakesOnlySoMuchTextAndReadsAnOlderListWhole) {
  connection_->Execute(u"UPDATE antispam SET body = x'61000000' || zeroblob(5000000), bodyoperand = zeroblob(8)");
  EXPECT_GT(ReadList(*Row(), kBody).words.size(), kMostText);
  EXPECT_THROW(Store({.words = {std::u16string(kMostText, u'a')}, .operands = {0}}), _com_error);
}

TEST(StoredList, RefusesWhatItCannotNumber) {
  StoredList list;
  while (list.size() + 1 < StoredList::kMostTerms) list.Append({{.word = u"a"}});
  EXPECT_FALSE(list.Append({{.word = u"b"}, {.word = u"c"}}));
  EXPECT_TRUE(list.Append({{.word = u"b"}}));
  EXPECT_FALSE(list.Append({{.word = u"c"}}));
  EXPECT_EQ(list.operands.back(), 0xFFFFu);
}

TEST(ConditionLine, IsReadAndWritten) {
  const struct {
    std::u16string_view line;
    std::u16string_view written;
    bool has_stray_operator = false;
  } kCases[] = {
      {u" free  money ", u"\"free money\""},
      {u"a and not b c Or \"not\"", u"a AND NOT \"b c\" OR \"not\""},
      {u"\"rock and roll\" \"b\"", u"\"rock and roll\" OR b"},
      {uR"( he said "go and win", Bob)", uR"("he said \"go and win\", Bob")"},
      {uR"(12" disk)", uR"("12\" disk")"},
      {uR"(a\"b\\ OR c:\d)", uR"(a\"b\\ OR c:\\d)"},
      {u"", u""},
      {u"this is not spam", u"\"this is spam\"", true},
      {u"NOT a", u"a", true},
      {u"or a", u"a", true},
      {u"a AND", u"a", true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(text::ToUtf8(c.line));
    const ConditionLine read = ReadConditionLine(c.line);
    EXPECT_EQ(WriteConditionLine(read.condition), c.written);
    EXPECT_EQ(read.has_stray_operator, c.has_stray_operator);
    EXPECT_EQ(ReadConditionLine(c.written).condition, read.condition);
  }
}

}  // namespace
}  // namespace keywords

// The list class: order, duplicates, search and keys.
#include <gmock/gmock.h>

#include "platform/text/compare.h"
#include "platform/ui/testing/test_resources.h"
#include "platform/ui/user.h"

namespace ui {
namespace {

using Row = std::u16string;

const Resources kResources = ResourcesFrom({{"x.dialog", "dialog 1\n  list 10 ticks"}});

// A dialog with one list, keyed by the row's folded text, so rows that differ only in case are
// duplicates. The constructor makes the controls; a test that calls MakeControls again gets an
// empty list.
struct Words : Dialog {
  explicit Words(ListRules rules = {})
      : Dialog(1, kResources),
        list(*this, 10, {.text = [](const Row& row, int) { return row; }, .key = text::FoldCase, .rules = rules}) {
    OnEvery([this](const Report& report) { events.push_back(report.event); });
    MakeControls();
  }
  using Dialog::MakeControls;
  // Puts a star before each selected row that is on show. Each row also gets a blank in front, and
  // the erase takes off the first one; with no rows it does nothing.
  Row Shown() const {
    Row all;
    for (size_t i = 0; i < list.size(); ++i) all += (list.selected(i) ? u" *" : u" ") + list.text(i);
    return all.erase(0, 1);
  }
  List<Row> list;
  std::vector<Event> events;
};

TEST(ListTest, TheRulesDecideWhereRowsStand) {
  // `added` is the list before a click on the header, `clicked` after it. By code units Z (5A)
  // comes before a (61), b (62) and é (E9); kNoCase moves Z behind b, and kLanguage behind é as
  // well.
  const struct {
    ListRules rules;
    Row added, clicked;
  } kCases[] = {
      {{}, u"b Z é *a", u"Z *a b é"},
      {{.first_click = Direction::kDescending}, u"b Z é *a", u"é b *a Z"},
      {{.order = Order::kNoCase, .new_row = Place::kFirst}, u"*a é Z b", u"*a b Z é"},
      {{.order = Order::kLanguage, .new_row = Place::kInOrder}, u"*a b é Z", u"*a b é Z"},
      {{.new_row = Place::kInOrder, .before_click = Direction::kDescending}, u"é b *a Z", u"Z *a b é"},
      {{.sorting = Sorting::kNoColumn}, u"b Z é *a", u"b Z é *a"},
  };
  for (const auto& [rules, added, clicked] : kCases) {
    Words words(rules);
    // B folds to the key of b, so three of the four rows count.
    EXPECT_EQ(words.list.AddAll({u"b", u"Z", u"B", u"é"}), 3u);
    EXPECT_TRUE(words.list.Add(u"a"));
    EXPECT_EQ(words.Shown(), added);
    user::ClickHeader(words.list, 0);
    EXPECT_EQ(words.Shown(), clicked);
  }
}

TEST(ListTest, AKeyIsTakenAsLongAsItsRowIsThere) {
  Words words;
  words.list.AddAll({u"one", u"two", u"three"});
  EXPECT_FALSE(words.list.Add(u"TWO"));
  EXPECT_EQ(words.Shown(), u"one *two three");
  // The row at 2 holds the key "three", so the row at 0 can't take it, while the row at 2 may
  // change to another spelling of its own key.
  EXPECT_FALSE(words.list.Replace(0, u"Three"));
  EXPECT_TRUE(words.list.Replace(2, u"Three"));
  EXPECT_TRUE(words.list.Replace(0, u"four"));
  EXPECT_EQ(words.list.RemoveSelected(), 1u);
  // Replace has freed "one" and RemoveSelected "two", but "FOUR" repeats "four".
  EXPECT_EQ(words.list.AddAll({u"one", u"two", u"FOUR"}), 2u);
  words.list.Move(3, 1);
  EXPECT_EQ(words.Shown(), u"four two Three one");
  words.MakeControls();
  EXPECT_TRUE(words.list.Add(u"one"));
  EXPECT_EQ(words.Shown(), u"*one");
}

TEST(ListTest, WhatTheSearchHidesIsKeptAndNeverRemoved) {
  Words words;
  words.list.AddAll({u"ann", u"bob", u"Hanna"});
  user::Key(words.list, KeyCode::kSelectAll);
  words.list.Search(u"AN");
  EXPECT_EQ(words.Shown(), u"*ann *Hanna");
  words.list.RemoveSelected();
  // Bob was selected too, but hidden, so it stays; it comes back without its star.
  EXPECT_EQ(words.list.total(), 1u);
  words.list.Search(u"");
  EXPECT_EQ(words.Shown(), u"bob");
}

TEST(ListTest, TypingFindsAndTheSpaceBarTicks) {
  Words words({.typing = Typing::kExactCase});
  words.list.AddAll({u"ab", u"Ac", u"ad"});
  user::Type(words.list, u"a");
  // The second a goes on from ab and passes over Ac, for the case has to match.
  user::Type(words.list, u"a");
  EXPECT_EQ(words.Shown(), u"ab Ac *ad");
  words.events.clear();
  user::Key(words.list, KeyCode::kSpace);
  EXPECT_TRUE(words.list.ticked(2));
  EXPECT_THAT(words.events, testing::ElementsAre(Event::kTickChanged, Event::kTickClicked));
}

}  // namespace
}  // namespace ui

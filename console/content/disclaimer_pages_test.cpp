// Making a disclaimer, and its pages.
#include "console/common/settings.h"
#include "console/content/content_testing.h"
#include "console/testing/console_test.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

constexpr char kFolder[] = "Mail management/Disclaimers", kNotice[] = "Mail management/Disclaimers/Notice";

class DisclaimerPagesTest : public ConsoleTest {
 protected:
  DisclaimerPagesTest() {
    AddAnnAndBob(folder());
    config_->Execute(
        u"INSERT INTO disclaimers (id, displayname, object_id, object_type, text_disclaimer) "
        u"VALUES (7, 'Notice', 'localhost', 1, 'Old')");
  }

  std::vector<std::string> Disclaimers(const std::vector<std::u16string>& columns) const {
    return Stored(u"SELECT * FROM disclaimers", columns);
  }
};

TEST_F(DisclaimerPagesTest, ANewOneForAUserOpensTheAddressBookUntilSomebodyIsChosen) {
  ui::Sheet* const sheet = NewItem(*this, kFolder, 1036, [&](ui::Dialog& dialog) {
    Click(dialog.Button(1003));
    host_.ExpectDialog(2000, [](ui::Dialog& book) { Click(book.Button(ui::kCancel)); });
    Click(dialog.Button(ui::kOk));
    ExpectPick(host_, u"bob");
    Click(dialog.Button(ui::kOk));
  });
  ASSERT_TRUE(sheet);
  EXPECT_EQ(sheet->page().id(), 1235) << "its text is what it lacks";
  EXPECT_EQ(sheet->Show(107).Edit(1004).text(), u"bob@localhost");
  EXPECT_THAT(Disclaimers({u"object_id", u"object_type"}), ElementsAre("localhost|1", "id-bob|0"));

  ExpectPick(host_, u"ann");
  Click(sheet->page().Button(1005));
  host_.ExpectBox(377);
  EXPECT_FALSE(sheet->Apply());
  Type(sheet->Show(1238).Edit(216), u"Ann's");
  EXPECT_TRUE(sheet->Ok());
  EXPECT_THAT(Disclaimers({u"object_id", u"text_disclaimer"}), ElementsAre("localhost|Old", "id-ann|Ann's"));
}

TEST_F(DisclaimerPagesTest, APageSaysThatNoMailLeavesWithoutANextHop) {
  ui::Page& page = OpenPage(kNotice, 107);
  EXPECT_TRUE(page.Item(1012).visible());
  sys::RegKey smtp;
  smtp.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Smtp");
  smtp.SetText(u"NextHop", u"smtp://192.0.2.1");
  page.OnRefresh();
  EXPECT_FALSE(page.Item(1012).visible());
}

TEST_F(DisclaimerPagesTest, WithoutALocalDomainNoneIsMadeForADomain) {
  config_->Execute(u"DELETE FROM domain_list");
  EXPECT_FALSE(NewItem(*this, kFolder, 1036, [&](ui::Dialog& dialog) {
    host_.ExpectBox(23810);
    Click(dialog.Button(ui::kOk));
    Click(dialog.Button(ui::kCancel));
  }));
  EXPECT_EQ(Disclaimers({u"id"}).size(), 1u);
}

TEST_F(DisclaimerPagesTest, WhoeverItIsForSurvivesAChangeOfItsPlace) {
  const struct {
    const char16_t* values;
    const char* stored;
  } kCases[] = {
      {u"object_id = 'gone.example', object_type = 1", "gone.example|1|1"},
      {u"object_id = 'localhost', object_type = NULL", "localhost|1|1"},
      {u"object_id = 'id-gone', object_type = 0", "id-gone|0|1"},
  };
  for (const auto& each : kCases) {
    config_->Execute(text::Format(u"UPDATE disclaimers SET disclaimer_pos = 2, %s", each.values));
    ui::Page& page = OpenPage(kNotice, 107);
    Click(page.Button(1010));
    ASSERT_TRUE(page.sheet()->Ok());
    EXPECT_THAT(Disclaimers({u"object_id", u"object_type", u"disclaimer_pos"}), ElementsAre(each.stored));
  }
}

TEST_F(DisclaimerPagesTest, AnyChangeStoresThePlaceThatIsShown) {
  config_->Execute(u"UPDATE disclaimers SET disclaimer_pos = NULL");
  ui::Page& page = OpenPage(kNotice, 1238);
  Type(page.Edit(216), u"New");
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Disclaimers({u"text_disclaimer", u"disclaimer_pos"}), ElementsAre("New|2"));
}

TEST_F(DisclaimerPagesTest, ThePageThatSavesFirstJudgesWhatAllThreeShow) {
  ui::Sheet& sheet = OpenSheet(kNotice);
  Click(sheet.page().Button(1010));
  Click(sheet.Show(1238).Button(1021));
  host_.ExpectBox(694);
  EXPECT_FALSE(sheet.Apply());
  Click(sheet.Show(1235).Button(1021));
  Type(sheet.Show(1238).Edit(216), u"");
  host_.ExpectBox(377);
  EXPECT_FALSE(sheet.Apply());
  const std::vector<std::u16string> columns = {u"disclaimer_pos", u"text_disclaimer", u"html_disclaimer",
                                               u"encoding_text", u"encoding_html"};
  EXPECT_THAT(Disclaimers(columns), ElementsAre("2|Old||1|1"));

  host_.ExpectEntry(23800, 216, u"<P class=x>Sent in <b>confidence");
  Click(sheet.Show(1235).Button(1120));
  EXPECT_EQ(sheet.page().Html(500).html(), u"<P class=x>Sent in <b>confidence");
  EXPECT_TRUE(sheet.Ok());
  EXPECT_THAT(Disclaimers(columns), ElementsAre("1||<P class=x>Sent in <b>confidence|0|0"));
}

TEST_F(DisclaimerPagesTest, OneThatAnotherConsoleHasRemovedIsSaidToBeGone) {
  ui::Page& page = OpenPage(kNotice, 1238);
  Type(page.Edit(216), u"New");
  config_->Execute(u"DELETE FROM disclaimers");
  host_.ExpectBox(20005);
  EXPECT_FALSE(page.sheet()->Apply());
  EXPECT_NE(host_.boxes.back().text.find(u"Somebody else has removed it"), std::u16string::npos);
}

TEST_F(DisclaimerPagesTest, WhatAnotherConsoleHasChangedMeanwhileStays) {
  ui::Page& page = OpenPage(kNotice, 107);
  config_->Execute(u"UPDATE disclaimers SET text_disclaimer = 'Theirs'");
  for (const int place : {1010, 1011, 1010}) {
    Click(page.Button(place));
    EXPECT_TRUE(page.sheet()->Apply());
    EXPECT_THAT(Disclaimers({u"text_disclaimer", u"disclaimer_pos"}),
                ElementsAre(place == 1010 ? "Theirs|1" : "Theirs|2"));
  }
}

TEST_F(DisclaimerPagesTest, CancelLeavesNothingForTheNextOpeningAndNumericReferencesStay) {
  config_->Execute(u"UPDATE disclaimers SET encoding_text = 0, encoding_html = 2");
  host_.ExpectEntry(23800, 216, u"<p>Dropped</p>");
  Click(OpenPage(kNotice, 1235).Button(1120));
  frame().sheet()->Discard();

  OpenPage(kNotice, 1235);
  Type(frame().sheet()->Show(1238).Edit(216), u"New");
  EXPECT_TRUE(frame().sheet()->Ok());
  EXPECT_THAT(Disclaimers({u"text_disclaimer", u"html_disclaimer", u"encoding_html"}), ElementsAre("New||2"));
}

TEST_F(DisclaimerPagesTest, OnlyADirectoryOffersItsFieldsAsPlaceholders) {
  ui::Page& page = OpenPage(kNotice, 1238);
  for (const auto& [mode, picker] : {std::pair(u"AD", 1260), std::pair(u"ADO", 155)}) {
    g_consoleSettings.m_userMode = mode;
    ui::user::Select(page.Edit(216), 0, 0);
    host_.ExpectDialog(picker, [](ui::Dialog& dialog) { DoubleClick(dialog.Rows(1022), 1); });
    Click(page.Button(1181));
  }
  EXPECT_EQ(page.Edit(216).text(), u"[SenderName][SenderName]Old");
  EXPECT_TRUE(page.modified());
}

TEST_F(DisclaimerPagesTest, ExclusionsKeepUnknownUsersEverySpellingAndThoseOfOtherDisclaimers) {
  config_->Execute(
      u"INSERT INTO Disclaimers_Exclusions VALUES (7, 'id-gone'), (7, 'id-ann'), (7, 'fax@example.com'), (8, 'other')");
  ui::Page& page = OpenPage(kNotice, 1262);
  host_.ExpectEntry(10022, 216, u"Fax@example.com");
  Click(page.Button(1120));
  ExpectPick(host_, u"bob");
  Click(page.Button(1122));
  ExpectPick(host_, u"ann");
  host_.ExpectBox(200);
  Click(page.Button(1122));
  EXPECT_THAT(Shown(page.Rows(1056)),
              ElementsAre("id-gone", "ann@localhost", "fax@example.com", "Fax@example.com", "bob@localhost"));
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM Disclaimers_Exclusions", {u"disclaimerid", u"object"}),
              ElementsAre("8|other", "7|id-gone", "7|id-ann", "7|fax@example.com", "7|Fax@example.com", "7|id-bob"));
}

TEST_F(DisclaimerPagesTest, AnotherConsolesExclusionsAreShownOnceTheirUsersAreLookedUp) {
  ui::Page& page = OpenPage(kNotice, 1262);
  config_->Execute(u"INSERT INTO Disclaimers_Exclusions VALUES (7, 'id-bob'), (7, 'fax@example.com')");
  EXPECT_FALSE(page.OnRefresh());
  while (!page.OnRefresh()) continue;
  EXPECT_THAT(Shown(page.Rows(1056)), ElementsAre("bob@localhost", "fax@example.com"));
  config_->Execute(u"DELETE FROM Disclaimers_Exclusions WHERE object = 'id-bob'");
  EXPECT_TRUE(page.OnRefresh());
  EXPECT_THAT(Shown(page.Rows(1056)), ElementsAre("fax@example.com"));
  EXPECT_FALSE(page.modified());
}

}  // namespace
}  // namespace console

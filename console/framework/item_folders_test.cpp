// The folders whose items are rows of a table: adding, renaming, switching and removing.
#include "console/framework/item_folders.h"

#include "console/framework/config_page.h"
#include "console/testing/console_test.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr char kDisclaimers[] = "Mail management/Disclaimers";
constexpr char kMonitoring[] = "Mail management/Mail monitoring";
constexpr char kReplies[] = "Mail management/Auto-replies";

struct PlainPage final : ConfigPage {
  PlainPage() : ConfigPage(1134, {u"load (0x%X)", u"save (0x%X)"}) {}
};

class ItemFoldersTest : public ConsoleTest {
 protected:
  void New(const char* folder, LONG command = 2) {
    Select(folder);
    frame().DoCommand(command, ui::Frame::Target::kNode);
  }
  std::vector<std::string> Rows() {
    std::vector<std::string> rows;
    for (const ui::Pane::Row& row : frame().pane().rows) {
      rows.push_back(std::to_string(row.image));
      for (const std::u16string& cell : row.cells) rows.back() += "|" + text::ToUtf8(cell);
    }
    return rows;
  }

  std::optional<ChosenObject> chosen_ = ChosenObject{u"localhost", 1};
  const NewItemDialog new_disclaimer_{SheetId::kDisclaimer, [this] { return chosen_; }};
  const NewItemDialog new_rule_{SheetId::kMonitoringRule, [this] { return chosen_; }};
};

TEST_F(ItemFoldersTest, NewItemsGetFreeNamesAndIdsAndInheritNothing) {
  config_->Execute(u"INSERT INTO disclaimers (id, displayname) VALUES (2147483647, 'NEW DISCLAIMER'), (1, '')");
  config_->Execute(u"INSERT INTO Disclaimers_Exclusions VALUES (2, 'left@example.com')");
  const DWORD refreshes = Refreshes();
  New(kDisclaimers);
  New(kDisclaimers);
  chosen_.reset();
  New(kDisclaimers);
  EXPECT_THAT(Rows(),
              ElementsAre("1097|NEW DISCLAIMER||Has no text yet", "1097|New disclaimer (1)|localhost|Has no text yet",
                          "1097|New disclaimer (2)|localhost|Has no text yet"));
  EXPECT_THAT(Stored(u"SELECT * FROM disclaimers WHERE object_type = 1",
                     {u"id", u"object_id", u"disclaimer_pos", u"encoding_text", u"encoding_html"}),
              ElementsAre("2|localhost|2|1|1", "3|localhost|2|1|1"));
  EXPECT_THAT(Stored(u"SELECT * FROM Disclaimers_Exclusions", {u"object"}), IsEmpty());
  EXPECT_EQ(Refreshes(), refreshes + 2);
}

TEST_F(ItemFoldersTest, ADeletedItemsNumberIsNotGivenOutAgain) {
  for (const auto& [folder, table] : {std::pair(kDisclaimers, u"disclaimers"), {kMonitoring, u"mm_profiles"}}) {
    New(folder);
    config_->Execute(std::u16string(u"DELETE FROM ") + table);
    CloseConsole();
    New(folder);
    EXPECT_THAT(Stored(std::u16string(u"SELECT * FROM ") + table, {u"id"}), ElementsAre("2"));
  }
}

TEST_F(ItemFoldersTest, ARuleIsRenamedSwitchedAndDeletedWithItsRows) {
  New(kMonitoring);
  New(kMonitoring, 3);
  config_->Execute(u"INSERT INTO mm_rules (profile_id) VALUES (1), (2)");
  config_->Execute(u"INSERT INTO mm_sender_exclude (profile_id) VALUES (2)");
  ASSERT_EQ(frame().pane().selected_row, 1u);

  EXPECT_FALSE(frame().Rename(u" "));
  host_.ExpectBox(20024);
  EXPECT_FALSE(frame().Rename(u"inbound mail rule"));
  EXPECT_TRUE(frame().Rename(u"O'Neil's"));
  frame().DoCommand(1);
  EXPECT_THAT(Rows(), ElementsAre("1072|Inbound mail rule|Inbound|On", "1107|O'Neil's|Outbound|Off"));
  EXPECT_EQ(frame().actions().commands.at(0).strName, u"Switch &on");
  EXPECT_THAT(Stored(u"SELECT * FROM mm_profiles", {u"displayname", u"direction", u"enabled"}),
              ElementsAre("Inbound mail rule|0|1", "O'Neil's|1|0"));

  host_.ExpectBox(688, ui::kNo);
  frame().Do(MMC_VERB_DELETE);
  host_.ExpectBox(688);
  frame().Do(MMC_VERB_DELETE);
  EXPECT_EQ(Rows().size(), 1u);
  EXPECT_THAT(Stored(u"SELECT id FROM mm_profiles UNION ALL SELECT profile_id FROM mm_rules "
                     u"UNION ALL SELECT profile_id FROM mm_sender_exclude",
                     {u"id"}),
              ElementsAre("1", "1"));
}

TEST_F(ItemFoldersTest, WhatTheDatabaseRefusesIsShownAndChangesNothing) {
  New(kDisclaimers);
  const std::vector<std::string> before = Rows();
  {
    const auto lock = LockDatabase();
    host_.ExpectBox(20022);
    EXPECT_FALSE(frame().Rename(u"Other"));
    host_.ExpectBox(20022);
    frame().DoCommand(1);
    host_.ExpectBox(687);
    host_.ExpectBox(20023);
    frame().Do(MMC_VERB_DELETE);
    host_.ExpectBox(20021);
    frame().DoCommand(2, ui::Frame::Target::kNode);
  }
  EXPECT_EQ(Rows(), before);

  config_->Execute(u"DELETE FROM disclaimers");
  host_.ExpectBox(20022);
  frame().DoCommand(1);
  Select(kDisclaimers);
  EXPECT_THAT(Rows(), IsEmpty());
}

TEST_F(ItemFoldersTest, ANewAutoReplyOpensItsSheetAndIsNotDeletedUnderIt) {
  const PagePlace place(SheetId::kAutoReply, 1, MakePage<PlainPage>);
  host_.ExpectDialog(10022, [](ui::Dialog& dialog) {
    ui::user::Type(dialog.Edit(216), u"sales@localhost");
    ui::user::Click(dialog.Button(ui::kOk));
  });
  New(kReplies);
  EXPECT_THAT(Stored(u"SELECT * FROM autoreplies", {u"recipient", u"auto_reply_from", u"include_email_sent"}),
              ElementsAre("sales@localhost|sales@localhost|1"));
  ASSERT_NE(frame().sheet(), nullptr);
  EXPECT_FALSE(frame().actions().Has(MMC_VERB_RENAME));
  host_.ExpectBox(110);
  frame().Do(MMC_VERB_DELETE);

  config_->Execute(u"UPDATE autoreplies SET recipient = 'info@localhost'");
  frame().sheet()->page().SetModified();
  EXPECT_TRUE(frame().sheet()->Ok());
  EXPECT_THAT(Rows(), ElementsAre("1079|info@localhost"));
  host_.ExpectBox(686);
  frame().Do(MMC_VERB_DELETE);
  EXPECT_THAT(Rows(), IsEmpty());
}

TEST_F(ItemFoldersTest, ADeletedSwitchRowIsMadeAgain) {
  const PagePlace place(SheetId::kAutoReplies, 1, MakePage<PlainPage>);
  config_->Execute(u"DELETE FROM autoreplies_settings");
  OpenSheet(kReplies);
  EXPECT_THAT(Stored(u"SELECT * FROM autoreplies_settings", {u"enabled"}), ElementsAre("1"));
}

TEST_F(ItemFoldersTest, ADisclaimerNeedsATextAndEncodingsThatAgree) {
  New(kDisclaimers);
  DisclaimerSettings settings;
  settings.id = 1;
  settings.Load();
  const struct {
    std::u16string text, html;
    LONG encoding_html;
    int box;
  } kCases[] = {
      {u"", u"", 1, 377},
      {u"", u"<HTML><BODY></BODY></HTML>", 1, 377},
      {u"", u"<p>Twenty-four units</p>", 1, 377},
      {u"", u"<p>Twenty-five units.</p>", 1, 0},
      {u"Text", u"", 2, 694},
      {u"Text", settings.blank_html, 1, 0},
  };
  for (const auto& each : kCases) {
    std::tie(settings.text_disclaimer, settings.html_disclaimer, settings.encoding_html) =
        std::tie(each.text, each.html, each.encoding_html);
    if (each.box) host_.ExpectBox(each.box);
    EXPECT_EQ(settings.IsValid(), each.box == 0);
  }
  settings.Save();
  EXPECT_THAT(Stored(u"SELECT * FROM disclaimers", {u"text_disclaimer", u"html_disclaimer"}), ElementsAre("Text|"));
}

}  // namespace
}  // namespace console

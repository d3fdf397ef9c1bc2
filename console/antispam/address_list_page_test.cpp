// The blacklist's page, and with it what the whitelist's shares.
#include "console/testing/console_test.h"
#include "platform/ado/open_file.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// The page's own numbers are protected in AddressListPage, so they are repeated here and have to
// be changed together with those.
enum { kList = 1001, kOn = 1052, kImport = 1103, kAdd = 1120, kRemove = 1121, kSearch = 1381, kExport = 4049 };
enum {
  kImportFailed = 20010,
  kNothingToImport = 20011,
  kImported = 20012,
  kImportedSome = 20013,
  kExported = 20015,
  kImportedNotAll = 20016
};

class BlacklistPageTest : public ConsoleTest {
 protected:
  // This writes past the page. Before the first call of page() it sets up what the page will load;
  // after it, it plays somebody else who changes the table meanwhile.
  void Store(const std::u16string& rows) const {
    config_->Execute(u"INSERT INTO antispam2_blacklist (entry, type, description) VALUES " + rows);
  }
  std::vector<std::string> Table() const {
    return Stored(u"SELECT * FROM antispam2_blacklist", {u"entry", u"type", u"description"});
  }
  // The page is opened on first use and then kept, so a test has to store its starting rows before
  // it calls this, list(), or a helper that uses them.
  ui::Page& page() { return *(page_ ? page_ : page_ = &OpenPage("Anti-spam/Filters/Blacklist", 222)); }
  ui::ListControl& list() { return page().Rows(kList); }

  // The choice is a position in the combo box and not the stored type: 0 is stored as 4, 1 as 5
  // and 3 as 1.
  void Add(std::u16string entry, int choice = 1, int box = 0) {
    ui::Page& shown = page();
    host_.ExpectDialog(129, [=](ui::Dialog& dialog) {
      Type(dialog.Edit(1182), entry);
      Choose(dialog.Combo(1523), choice);
      Click(dialog.Button(ui::kOk));
    });
    if (box) host_.ExpectBox(box);
    Click(shown.Button(kAdd));
  }
  void RemoveShown() {
    ui::user::Select(list(), std::array{ui::ListControl::Range{0, list().size()}});
    host_.ExpectBox(list().size() == 1 ? 127 : 20508);
    Key(list(), ui::KeyCode::kDelete);
  }
  // Import and export share file_, so an export followed by an import is a round trip. Verify
  // makes sure that both the file prompt and the box have really come.
  void UseFile(int button, bool replace, int box) {
    host_.ExpectFile({{file_, replace}});
    host_.ExpectBox(box);
    Click(page().Button(button));
    host_.Verify();
  }

  const std::string file_ = folder() + "/list.xml";
  ui::Page* page_ = nullptr;
};

TEST_F(BlacklistPageTest, WhoeverIsBlockedLeavesTheWhitelist) {
  config_->Execute(
      u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('bob@x.example', 1), ('ann@x.example', 1), "
      u"('bob@x.example', 0)");
  // Bob is blocked as a sender, so his whitelist row of type 1 goes. His row of type 0 is about
  // something else and stays, as does ann.
  Add(u"Bob@x.example");
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM antispam2_whitelist", {u"entry", u"type"}),
              ElementsAre("ann@x.example|1", "bob@x.example|0"));
}

TEST_F(BlacklistPageTest, OnlyANewEntryOrAnotherAddressDecidesAnew) {
  // Bob is blocked since 2020 and allowed since 2021, so his whitelist row survives only while the
  // block keeps its older time. Old has no time in either list, which the updates to NULL bring
  // about, and eve is there to be turned into zoe.
  config_->Execute(
      u"INSERT INTO antispam2_blacklist (entry, type, decided) VALUES ('bob@x.example', 5, '2020'), "
      u"('old@x.example', 5, ''), ('eve@x.example', 5, '2020')");
  config_->Execute(u"UPDATE antispam2_blacklist SET decided = NULL WHERE decided = ''");
  config_->Execute(
      u"INSERT INTO antispam2_whitelist (entry, type, decided) VALUES ('bob@x.example', 1, '2021'), "
      u"('old@x.example', 1, ''), ('zoe@x.example', 1, '2021')");
  config_->Execute(u"UPDATE antispam2_whitelist SET decided = NULL WHERE decided = ''");
  const auto allowed = [&] { return Stored(u"SELECT * FROM antispam2_whitelist", {u"entry"}); };
  const auto edit = [&](const char16_t* entry, std::function<void(ui::Dialog&)> change) {
    Type(list(), entry);
    host_.ExpectDialog(129, [=](ui::Dialog& dialog) { change(dialog), Click(dialog.Button(ui::kOk)); });
    Click(page().Button(1122));
    ASSERT_TRUE(page().sheet()->Apply());
  };
  edit(u"bob", [](ui::Dialog& dialog) { Type(dialog.Edit(1183), u"Sold our address"); });
  edit(u"bob", [](ui::Dialog& dialog) { Choose(dialog.Combo(1523), 3); });
  // The file has no column for the time. Replacing the list from it must still leave bob at 2020,
  // or the next Apply would take him off the whitelist.
  UseFile(kExport, false, kExported);
  UseFile(kImport, true, kImported);
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(allowed(), ElementsAre("bob@x.example", "old@x.example", "zoe@x.example"));
  // Zoe is another address than eve, so the time of 2020 is not passed on to her. The block is
  // new, and her whitelist row of 2021 has to go.
  edit(u"eve", [](ui::Dialog& dialog) { Type(dialog.Edit(1182), u"zoe@x.example"); });
  EXPECT_THAT(allowed(), ElementsAre("bob@x.example", "old@x.example"));
  Add(u"new@x.example, old@x.example");
  // Bob has had this type since the second edit, so this replaces his row. It is a new decision,
  // yet the description that was not typed again is taken over from the old row.
  Add(u"BOB@x.example", 3);
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(allowed(), IsEmpty());
  EXPECT_THAT(Table(), testing::Contains("bob@x.example|1|Sold our address"));
}

TEST_F(BlacklistPageTest, DomainsAreShownAndSoughtAsPeopleWriteThem) {
  // The table holds the domain in its ASCII form, while the list and the search work with the
  // readable one.
  Add(u"ann@bücher.example");
  EXPECT_EQ(list().text(0), u"ann@bücher.example");
  Type(page().Edit(kSearch), u"BÜCHER");
  EXPECT_EQ(list().size(), 1u);
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre("ann@xn--bcher-kva.example|5|"));
}

TEST_F(BlacklistPageTest, EntriesAreLoweredAndKeptInOrderAndOnlyAddressesAreShown) {
  Store(
      u"('ÉVE@Example.net', 5, NULL), ('example.net', 5, ''), ('no@type.example', NULL, ''), ('m@x.example', 3, 'M')");
  // The first two differ only in case and make one row. The third has another type and therefore
  // makes a row of its own.
  Add(u"Bob@x.example");
  Add(u"BOB@x.example");
  Add(u"bob@x.example", 0);
  EXPECT_THAT(Shown(list(), 2), ElementsAre("bob@x.example|Sender", "bob@x.example|Recipients",
                                            "m@x.example|Sender in the envelope", "Éve@example.net|Sender"));
  // A first click on a header sorts downwards, so the order becomes Éve, m, bob. The n added next
  // has to land between Éve and m, and the table keeps the order shown, with the unshown
  // example.net behind it.
  ClickHeader(list(), 2);
  ClickHeader(list(), 0);
  Add(u"n@x.example");
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre("Éve@example.net|5|", "n@x.example|5|", "m@x.example|3|M", "bob@x.example|5|",
                                   "bob@x.example|4|", "example.net|5|"));
}

TEST_F(BlacklistPageTest, DomainsAndPastedAddressesAreTakenForWhatTheyMean) {
  Add(u"Bad.example");
  Add(u"Ann <ann@example.org>");
  Add(u"a@x.example\r\n@y.example; *b@x.example\r\n");
  // The comma within the quotes belongs to the name and must not split the entry. The line after
  // this one adds two addresses that are already listed, so the list stays at eight rows.
  Add(u"\"C, D\" <c@x.example>\r\nE <e@x.example>, f@x.example");
  Add(u"a@x.example, c@x.example");
  EXPECT_THAT(Shown(list()), UnorderedElementsAre("*@bad.example", "ann@example.org", "a@x.example", "*@y.example",
                                                  "*b@x.example", "c@x.example", "e@x.example", "f@x.example"));
}

TEST_F(BlacklistPageTest, WhoeverIsBlockedIsNoLongerLearnt) {
  const com::Ptr<_Connection> learnt = ado::OpenFile(folder() + "/autoallow.mdb");
  learnt->Execute(u"INSERT INTO autoallow (entry) VALUES ('eve@x.example'), ('zoe@x.example')");
  Add(u"Eve@x.example");
  // Zoe is entered as a recipient, which says nothing about mail from her, and the pattern below
  // covers her without naming her. Neither may remove her learnt row, so she is the one left.
  Add(u"zoe@x.example", 0);
  Add(u"*@x.example");
  ASSERT_TRUE(page().sheet()->Apply());
  const auto first = [&] { return learnt->Execute(u"SELECT entry FROM autoallow")->Field(u"entry").Text(); };
  EXPECT_EQ(first(), u"zoe@x.example");

  learnt->Execute(u"INSERT INTO autoallow (entry) VALUES ('ann@x.example')");
  learnt->Execute(u"DELETE FROM autoallow WHERE entry = 'zoe@x.example'");
  // The open transaction keeps the learnt senders from being changed. The Apply has to succeed all
  // the same, with ann still learnt, and her removal has to follow once the lock is gone.
  std::optional<ado::Transaction> lock(learnt);
  Add(u"ann@x.example");
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_EQ(first(), u"ann@x.example");
  lock.reset();
  // The removal comes at a moment of its own, so the test looks again every 10 ms, for about 10
  // seconds at most.
  for (int tries = 0; tries < 1000 && learnt->Execute(u"SELECT entry FROM autoallow")->RecordCount() > 0; ++tries)
    sys::Sleep(10);
  EXPECT_TRUE(learnt->Execute(u"SELECT entry FROM autoallow")->Eof());
}

TEST_F(BlacklistPageTest, PatternsThatThePageDoesNotShowOutlastEveryApply) {
  Store(u"('*.Example.net', 5, 'Subdomains'), ('old@example.org', 5, '')");
  RemoveShown();
  // The page is already open, so it has not seen this pattern yet. Two Applies follow because the
  // first writes the kept rows anew and the second has to find them again.
  Store(u"('^a*@x.example|b@y.example', 1, NULL)");
  ASSERT_TRUE(page().sheet()->Apply());
  Add(u"new@example.org");
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre("new@example.org|5|", "*.Example.net|5|Subdomains", "^a*@x.example|b@y.example|1|"));
}

// Among servers that share their lists the later decision counts, so an old one must not pass for a new one.
TEST_F(BlacklistPageTest, AnApplyKeepsWhenTheOtherEntriesWereDecided) {
  config_->Execute(
      u"INSERT INTO antispam2_blacklist (entry, type, description, decided) VALUES "
      u"('Old@x.example', 5, NULL, '2020'), ('*.pattern.example', 5, '', '2021'), ('unknown@x.example', 5, '', '')");
  config_->Execute(u"UPDATE antispam2_blacklist SET decided = NULL WHERE decided = ''");
  Add(u"new@x.example");
  ASSERT_TRUE(page().sheet()->Apply());
  // The present time cannot be foretold, so lengths are compared: 4 for the two stored years, 23
  // for a new time. The 0 shows that a row without a time has not been given one.
  EXPECT_THAT(
      Stored(u"SELECT entry, length(decided) AS size "
             u"FROM antispam2_blacklist",
             {u"entry", u"size"}),
      UnorderedElementsAre("old@x.example|4", "*.pattern.example|4", "unknown@x.example|0", "new@x.example|23"));
}

TEST_F(BlacklistPageTest, TheSearchChangesNothingAndRemovingTakesOnlyWhatItShows) {
  Store(u"('a@one.example', 5, ''), ('b@two.example', 5, ''), ('c@one.example', 5, '')");
  Type(page().Edit(kSearch), u"ONE");
  EXPECT_FALSE(page().modified());
  RemoveShown();
  // The new entry does not contain ONE, so the search is emptied to show it. This also brings back
  // b, which was hidden and so was spared by the removal.
  Add(u"d@three.example");
  EXPECT_THAT(Shown(list()), ElementsAre("b@two.example", "d@three.example"));

  Click(page().Button(kOn));
  for (const int id : {kList, kAdd, kRemove, kImport, kExport}) EXPECT_FALSE(page().Item(id).enabled()) << id;
  EXPECT_TRUE(page().Item(kSearch).enabled());
}

TEST_F(BlacklistPageTest, AnExportComesBackUnchangedWithWhatTheSearchHid) {
  Store(
      uR"(('"o''neil\x"@müller.example', 3, 'Says "<&>" \\ 日本 😀'), ('*@example.net', 0, ''), ('*@example.net', 5, ' '))");
  const std::vector<std::string> before = Table();
  // The search leaves one of the three rows in view, but the export has to write them all.
  Type(page().Edit(kSearch), u"neil");
  UseFile(kExport, false, kExported);
  Add(u"gone@example.org");
  // The three rows of the file are still listed, so the import adds nothing and gone remains as
  // the fourth. The replacing import further down has to drop him and give back just the three.
  UseFile(kImport, false, kImportedSome);
  EXPECT_EQ(list().size(), 4u);

  RemoveShown();
  Add(u"gone@example.org");
  ASSERT_TRUE(page().sheet()->Apply());
  UseFile(kImport, true, kImported);
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), testing::UnorderedElementsAreArray(before));
}

TEST_F(BlacklistPageTest, ATextFileGivesWhatTypingItsLinesWould) {
  // Four lines give entries, and a bare domain or one behind an @ becomes a pattern for the whole
  // domain. The sentence and the address of over 300 characters are the two left out; the empty
  // line is not counted.
  sys::ReplaceFile(file_,
                   "Eve@example.net\r\n\"*@spam.example\"\n\nexample.org\n@example.com\nWrite to ann@example.com\n" +
                       std::string(300, 'x') + "@example.net\n");
  UseFile(kImport, false, kImportedNotAll);
  EXPECT_THAT(text::ToUtf8(host_.boxes.back().text),
              testing::AllOf(HasSubstr("added: 4"), HasSubstr("list: 2\nWrite to ann@example.com\nxxx")));
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre("*@example.com|5|", "*@example.org|5|", "*@spam.example|5|", "eve@example.net|5|"));
}

TEST_F(BlacklistPageTest, TablesOfSpreadsheetsGiveTheirAddresses) {
  const std::u16string text =
      u"Name;E-Mail;Since\r\n\"Lee; Eve\";eve@x.example;12.03.2025\r\nMüller;mailto:Bob@x.example;\r\n"
      u"spam.example;\"An \"\"offer\"\"\";\r\nKim;;St.Gallen\r\n\"Zoe\" <zoe@x.example>;;\r\n"
      u"'kai@x.example';by admin@own.example;3.1.\r\n;;\r\n";
  // The same table is tried in three encodings: UTF-8 with its mark, one byte per character, and
  // UTF-16 with tabs for semicolons. The cast to char works because each character of the text
  // lies below 256.
  std::u16string tabs = u'\uFEFF' + text;
  std::ranges::replace(tabs, u';', u'\t');
  std::string latin;
  for (const char16_t c : text) latin += char(c);
  for (const std::string& file : {"\xEF\xBB\xBF" + text::ToUtf8(text), latin,
                                  std::string(reinterpret_cast<const char*>(tabs.data()), 2 * tabs.size())}) {
    sys::ReplaceFile(file_, file);
    UseFile(kImport, true, kImportedNotAll);
    EXPECT_THAT(Shown(list()), UnorderedElementsAre("*@spam.example", "bob@x.example", "eve@x.example", "kai@x.example",
                                                    "zoe@x.example"));
    // The heading and Kim, who has no address, are the two lines left out. The row of empty cells
    // is not counted.
    EXPECT_THAT(text::ToUtf8(host_.boxes.back().text), testing::AllOf(HasSubstr("list: 2\nName"), HasSubstr("\nKim")));
  }
}

TEST_F(BlacklistPageTest, OnlyOneColumnOfATableIsMeant) {
  // The addresses at own.example stand in another column and must not be blocked, not even in a
  // row whose own cell is empty. Such a row and the heading make the two that are left out.
  for (const char* table : {"Date;Sender;Recipient\r\n3.1.;bob@x.example;ann@own.example\r\n4.1.;"
                            "*@y.example;ann@own.example\r\n5.1.;;ann@own.example\r\n",
                            "Domain,Reported by\n\"y.example\",ann@own.example\nbob@x.example,kim@own.example\n"
                            ",kim@own.example\n"}) {
    sys::ReplaceFile(file_, table);
    UseFile(kImport, true, kImportedNotAll);
    EXPECT_THAT(Shown(list()), UnorderedElementsAre("*@y.example", "bob@x.example"));
    EXPECT_THAT(text::ToUtf8(host_.boxes.back().text), HasSubstr("list: 2\nD"));
  }
  sys::ReplaceFile(file_, "bob@x.example|5|\neve@x.example|5|Spam\n");
  UseFile(kImport, true, kImported);
  EXPECT_THAT(Shown(list()), UnorderedElementsAre("bob@x.example", "eve@x.example"));
}

TEST_F(BlacklistPageTest, AnEditedRowKeepsWhatWasNotChanged) {
  Store(u"('\"odd one\"@example.net', 3, 'Old'), ('b@example.net', 5, '')");
  Type(page().Edit(kSearch), u"odd");
  // Only the description changes, so the row has to keep its type 3 and its quoted address. The
  // click depends on the typing having worked.
  host_.ExpectDialog(129, [](ui::Dialog& dialog) { Type(dialog.Edit(1183), u"New") && Click(dialog.Button(ui::kOk)); });
  DoubleClick(list(), 0);
  Type(page().Edit(kSearch), u"");
  ui::user::Select(list(), {size_t(1)});
  EXPECT_EQ(list().text(1), u"b@example.net");
  host_.ExpectDialog(129, [](ui::Dialog& dialog) {
    // Two addresses in place of one split the row: b goes, and both new rows take over its type 5.
    Type(dialog.Edit(1182), u"c.example d@example.net");
    Click(dialog.Button(ui::kOk));
  });
  Click(page().Button(1122));
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), UnorderedElementsAre("\"odd one\"@example.net|3|New", "*@c.example|5|", "d@example.net|5|"));
}

TEST_F(BlacklistPageTest, ABadFileGivesOneMessageAndReplacesNothing) {
  Store(u"('a@example.net', 5, ''), ('b@example.net', 5, ''), ('c@example.net', 5, '')");
  UseFile(kExport, false, kExported);
  const std::string whole = sys::ReadWholeFile(file_).value();
  const struct {
    std::optional<std::string> content;
    int box;
  } cases[] = {
      {std::nullopt, kImportFailed},
      {"", kNothingToImport},
      {"No address here\n", kNothingToImport},
      {whole.substr(0, whole.find("c@example.net")), kImportFailed},
      {std::string("\177ELF\2\0\0\nx@y.example\n\1", 21), kImportFailed},
  };
  // A case without content stands for a file that does not exist. Replacing is asked for each
  // time, so three rows and an unmodified page show that a failed import has touched nothing.
  for (const auto& c : cases) {
    c.content ? sys::ReplaceFile(file_, *c.content) : sys::DeleteFile(file_);
    UseFile(kImport, true, c.box);
    EXPECT_EQ(list().size(), 3u);
    EXPECT_FALSE(page().modified());
  }
}

TEST_F(BlacklistPageTest, WhatOthersAddMeanwhileStaysUntilItIsRemovedHere) {
  Store(u"('old@example.net', 5, '')");
  RemoveShown();
  // The list is empty by now but not yet applied. The Apply may delete only what was removed here,
  // so this row has to survive it.
  Store(u"('other@example.net', 1, 'Robot')");
  Add(u"new@example.net");
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), UnorderedElementsAre("new@example.net|5|", "other@example.net|1|Robot"));
  // After the Apply the list also shows the other's row. It can now be removed like any other,
  // which leaves the table empty.
  RemoveShown();
  ASSERT_TRUE(page().sheet()->Apply());
  EXPECT_THAT(Table(), IsEmpty());
}

}  // namespace
}  // namespace console

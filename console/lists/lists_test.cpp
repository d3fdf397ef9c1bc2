// The wizard and the pages of mailing lists, in a file and on a server.
#include "console/common/database_settings.h"
#include "console/lists/list_driving.h"
#include "console/testing/console_test.h"
#include "console/testing/database_typing.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/testing/clock.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using namespace list_driving;
using namespace ui::user;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// kSenders is 23602 and kSubscribers 23603. The same numbers also turn up below as message boxes,
// which are counted apart from pages.
enum Page { kGeneral = 10060, kDatabase = 10059, kMapping = 10057, kFooter = 23601, kSenders, kSubscribers };
enum Control { kName = 1006, kPath = 1028, kServer = 1029, kExisting = 1030, kTable = 1042, kList = 1056 };
enum { kAdd = 1120, kRemove, kEdit };

class ListsTest : public ConsoleTest {
 protected:
  ui::Page& Open(int page, const std::string& list = "news") { return OpenPage(kNode + ("/" + list), page); }

  std::vector<std::string> Names() {
    // Selecting the node makes it read the lists, so the names are those a person would see, in
    // the order of the pane.
    Select(kNode);
    std::vector<std::string> names;
    for (const ui::Pane::Row& row : frame().pane().rows) names.push_back(text::ToUtf8(row.cells[0]));
    return names;
  }

  // Counts over the four tables that hold parts of a list, so that a leftover in any of them
  // shows. One newsletter with one permitted sender gives 3: its settings, its footer and the
  // permission.
  size_t RowsOfAllLists() const {
    size_t count = 0;
    for (const std::u16string table : {u"ls_settings", u"ls_footer", u"ls_mappings", u"ls_permissions"})
      count += config_->Execute(u"SELECT * FROM " + table)->RecordCount();
    return count;
  }

  std::u16string File(const std::string& name) const { return text::FromUtf8(folder() + "/Data/" + name + ".mdb"); }
  com::Ptr<_Connection> OpenFile(const std::string& name) const {
    // A missing file is created here, so whether the console has made one must be tested with
    // FileExists before this is called.
    if (!sys::FileExists(text::ToUtf8(File(name)))) ado::CreateDatabase(text::ToUtf8(File(name)));
    return CDBSettingsRecord{.path = File(name)}.Connect();
  }

  // Its subscribers are in a table of somebody else's.
  void MakeMappedNewsletter() {
    OpenFile("crm")->ExecuteNative("CREATE TABLE customers (mail TEXT, firm TEXT, gone LONG)");
    RunWizard(*this, kNewsletter, [&](ui::Sheet& wizard) {
      Type(wizard.page().Edit(kName), u"news");
      wizard.Next();
      Click(wizard.page().Button(kExisting));
      wizard.Next();
      Type(wizard.page().Edit(kPath), File("crm"));
      Type(wizard.page().Combo(kTable), u"customers");
      wizard.Next();
      Choose(wizard.page().Combo(1003), u"mail");
      // Combo 1005 is stored as the unsubscribed column and 1003 as the e-mail column. With firm
      // here at first, choosing gone later is a real change.
      Choose(wizard.page().Combo(1005), u"firm");
      wizard.Finish();
    });
  }
};

// In a file, and on a server.
class BothDatabasesTest : public ListsTest, public testing::WithParamInterface<bool> {
 protected:
  BothDatabasesTest() {
    if (GetParam()) server_.emplace();
  }

  // On the server all lists share one connection and the name does not matter; otherwise each list
  // has a file named after it.
  com::Ptr<_Connection> Database(const std::string& list) const {
    return server_ ? server_->connection() : OpenFile(list);
  }

  void GoToDatabase(ui::Sheet& wizard, const std::u16string& name, bool is_mapped = false) const {
    Type(wizard.page().Edit(kName), name);
    wizard.Next();
    // For a discussion list this is already the database page, for a newsletter the page before
    // it. The button has the same number on both, and the check of the page's id below then skips
    // the extra Next for the discussion list.
    if (server_) Click(wizard.page().Button(kServer));
    if (is_mapped) Click(wizard.page().Button(kExisting));
    if (wizard.page().id() != kDatabase) wizard.Next();
    if (server_) server_->TypeInto(wizard.page());
  }

  void Make(Command command, const std::u16string& name) {
    RunWizard(*this, command, [&](ui::Sheet& wizard) { GoToDatabase(wizard, name), wizard.Finish(); });
  }

  // Shows each page in turn, so one that cannot be opened is noticed, and closes the sheet with
  // nothing changed.
  std::vector<int> PagesOf(const std::string& list) {
    ui::Sheet& sheet = *Open(kGeneral, list).sheet();
    std::vector<int> ids;
    for (const ui::Page* page : sheet.pages()) ids.push_back(sheet.Show(page->id()).id());
    EXPECT_TRUE(sheet.Ok());
    return ids;
  }

  std::optional<TypedServer> server_;
};
INSTANTIATE_TEST_SUITE_P(Lists, BothDatabasesTest, testing::Bool(),
                         [](const auto& row) { return row.param ? "OnAServer" : "InAFile"; });

TEST_P(BothDatabasesTest, TheWizardMakesEachKind) {
  // The apostrophe would end a quoted SQL text early, so this name finds statements that are put
  // together without care for it.
  Make(kDiscussionList, u"O'Talk&co");
  Make(kNewsletter, u"news");
  // Doubled quotes stand for one inside a quoted SQL name, so the table is called Our "customers",
  // and one of its columns has a hyphen.
  Database("crm")->ExecuteNative(R"(CREATE TABLE "Our ""customers""" ("E-Mail" text, gone integer, firm text))");
  RunWizard(*this, kNewsletter, [&](ui::Sheet& wizard) {
    GoToDatabase(wizard, u"offers", true);
    Type(wizard.page().Edit(kPath), File("crm"));
    // There is no table of this name, so Next is refused. Opening the drop-down then lists the
    // real ones, and Choose succeeds only with an entry of that list.
    Type(wizard.page().Combo(kTable), u"clients");
    host_.ExpectBox(23613);
    EXPECT_FALSE(wizard.Next());
    DropDown(wizard.page().Combo(kTable));
    EXPECT_TRUE(Choose(wizard.page().Combo(kTable), u"Our \"customers\""));
    wizard.Next();
    Choose(wizard.page().Combo(1003), u"E-Mail");
    // The e-mail column alone is not enough; Finish waits for the unsubscribed column too.
    host_.ExpectBox(431);
    EXPECT_FALSE(wizard.Finish());
    Choose(wizard.page().Combo(1005), u"gone");
    wizard.Finish();
  });

  // dbbackend is 0 for a file and 1 for a server, and the table's name is in a different column
  // for each. In the rows below listmode 1 is a newsletter, and dbtype 1 a table that was there
  // before.
  const std::string backend = server_ ? "|1" : "|0";
  EXPECT_THAT(Stored(u"SELECT * FROM ls_settings",
                     {u"listname", u"listmode", u"dbtype", server_ ? u"sqltable" : u"jettable", u"dbbackend"}),
              ElementsAre("O'Talk&co|0|0|O'Talk&co_subscribers" + backend, "news|1|0|news_subscribers" + backend,
                          "offers|1|1|Our \"customers\"" + backend));
  EXPECT_THAT(Stored(u"SELECT * FROM ls_mappings", {u"email", u"unsubscribed", u"company"}),
              ElementsAre("E-Mail|gone|"));
  const std::vector<std::string> footers = Stored(u"SELECT * FROM ls_footer", {u"footer_text", u"footer_html"});
  EXPECT_THAT(footers.at(0), HasSubstr("<DIV><FONT size=2>To subscribe: O'Talk&co-subscribe@localhost</FONT></DIV>"));
  EXPECT_THAT(footers.at(2), testing::StartsWith("To write to the list: offers@localhost\r\n"
                                                 "To unsubscribe: offers-unsubscribe@localhost|<HTML><BODY>"));

  EXPECT_THAT(Names(), ElementsAre("O'Talk&co", "news", "offers"));
  // Lists made in this session stand in the order they were made. A new console sorts them by name
  // without regard to capitals, so news moves before O'Talk&co.
  CloseConsole();
  EXPECT_THAT(Names(), ElementsAre("news", "O'Talk&co", "offers"));
  // A discussion list has no page for senders, and a newsletter on a mapped table has the mapping
  // in place of the subscribers.
  EXPECT_THAT(PagesOf("O'Talk&co"), ElementsAre(kGeneral, kDatabase, kFooter, kSubscribers));
  EXPECT_THAT(PagesOf("news"), ElementsAre(kGeneral, kDatabase, kFooter, kSenders, kSubscribers));
  EXPECT_THAT(PagesOf("offers"), ElementsAre(kGeneral, kDatabase, kFooter, kMapping, kSenders));
  EXPECT_EQ(Open(kMapping, "offers").Combo(1003).text(), u"E-Mail");
  EXPECT_THAT(ErrorLines(), IsEmpty());
}

TEST_P(BothDatabasesTest, OnlyChangedSubscribersAreWritten) {
  Make(kDiscussionList, u"news");
  const com::Ptr<_Connection> database = Database("news");
  database->Execute(
      u"INSERT INTO news_subscribers (email, unsubscribed) VALUES ('ann@a.example', 0), "
      u"('bob@a.example', 0), ('cy@a.example', 0), ('dee@a.example', 1)");
  ui::Page& page = Open(kSubscribers);
  // What a list server does meanwhile.
  database->Execute(
      u"UPDATE news_subscribers SET unsubscribed = 1, company = 'Theirs' "
      u"WHERE email IN ('ann@a.example', 'bob@a.example')");
  database->Execute(
      u"INSERT INTO news_subscribers (email, company) VALUES ('late@a.example', ''), ('both@a.example', 'Theirs')");

  // Only the name is edited, so ann must keep the company and the unsubscribing that came from
  // outside after the page was opened.
  host_.ExpectDialog(130, [](ui::Dialog& dialog) { Type(dialog.Edit(1022), u"Zoë") && Click(dialog.Button(ui::kOk)); });
  DoubleClick(page.Rows(kList), 0);
  // These rows are cy and dee; one question covers both.
  ui::user::Select(page.Rows(kList), {2, 3});
  host_.ExpectBox(20508);  // for two
  Click(page.Button(kRemove));
  // The three cases of adding: o'neil is new, both has meanwhile been stored by somebody else, and
  // dee has just been removed on this page.
  for (const char16_t* address : {u"o'neil@a.example", u"both@a.example", u"dee@a.example"})
    AddSubscriber(*this, page, address);
  ASSERT_TRUE(page.sheet()->Ok());

  // bob was not touched on the page, and late was never seen by it, so both stay as the outside
  // left them. The row of both is not doubled and keeps its company. dee, unsubscribed at the
  // start, is subscribed after being removed and added again.
  EXPECT_THAT(Shown(Open(kSubscribers).Rows(kList), 4),
              UnorderedElementsAre("ann@a.example|Zoë|Theirs|Unsubscribed", "bob@a.example||Theirs|Unsubscribed",
                                   "dee@a.example|||Subscribed", "late@a.example|||Subscribed",
                                   "both@a.example||Theirs|Subscribed", "o'neil@a.example|||Subscribed"));
}

TEST_P(BothDatabasesTest, AnOpenPageFollowsTheTableOfItsSubscribers) {
  Make(kDiscussionList, u"news");
  const com::Ptr<_Connection> database = Database("news");
  database->Execute(u"INSERT INTO news_subscribers (email) VALUES ('ann@a.example'), ('bob@a.example')");
  testing_support::TestClock clock;
  ui::Page& page = Open(kSubscribers);
  // Lets the test clock run on second by second until the page shows the expected rows. A multiset
  // ignores their order but not duplicates. Rows that come from outside must not mark the page as
  // modified, or closing it would look like losing an edit.
  const auto expect = [&](std::multiset<std::string> rows) {
    ui::Loop::RunUntil([&] {
      clock.Sleep(1000);
      const std::vector<std::string> shown = Shown(page.Rows(kList), 4);
      return std::multiset<std::string>(shown.begin(), shown.end()) == rows;
    });
    EXPECT_FALSE(page.modified());
  };
  database->Execute(u"DELETE FROM news_subscribers WHERE email = 'ann@a.example'");
  database->Execute(u"UPDATE news_subscribers SET unsubscribed = 1");
  database->Execute(u"INSERT INTO news_subscribers (email) VALUES ('cy@a.example')");
  expect({"bob@a.example|||Unsubscribed", "cy@a.example|||Subscribed"});

  AddSubscriber(*this, page, u"dee@a.example");
  // cy may still be on the page when it is applied. Apply must store dee without bringing cy back.
  database->Execute(u"DELETE FROM news_subscribers WHERE email = 'cy@a.example'");
  ASSERT_TRUE(page.sheet()->Apply());
  expect({"bob@a.example|||Unsubscribed", "dee@a.example|||Subscribed"});
}

TEST_P(BothDatabasesTest, ARefusedApplyHasStoredNoSubscriber) {
  Make(kDiscussionList, u"news");
  const com::Ptr<_Connection> database = Database("news");
  ui::Page& page = Open(kSubscribers);
  AddSubscriber(*this, page, u"ann@a.example");
  // The page has to stay modified after a refusal, since the entered subscriber is still unsaved.
  const auto refuse = [&] {
    host_.ExpectBox(20005);
    EXPECT_FALSE(page.sheet()->Apply());
    EXPECT_TRUE(page.modified());
  };
  {
    // First config.mdb is locked while the subscribers' table could be written; that table must
    // stay empty all the same. The lock ends with the block, so the next refusal comes from the
    // missing table alone.
    const auto lock = LockDatabase();
    refuse();
    EXPECT_TRUE(database->Execute(u"SELECT * FROM news_subscribers")->Eof());
  }
  database->ExecuteNative("ALTER TABLE news_subscribers RENAME TO away");
  refuse();
  database->ExecuteNative("ALTER TABLE away RENAME TO news_subscribers");
  ASSERT_TRUE(page.sheet()->Ok());
  // Exactly one row: the two refused tries have neither lost the entry nor stored it twice.
  EXPECT_EQ(database->Execute(u"SELECT * FROM news_subscribers")->RecordCount(), 1);
}

TEST_P(BothDatabasesTest, NoTableIsReplaced) {
  // A table of the proposed name but with foreign columns is in the way, so Finish is refused and
  // the table is left alone. Renaming it afterwards frees the name for the next runs.
  Database("news")->ExecuteNative("CREATE TABLE news_subscribers (treasure text)");
  RunWizard(*this, kDiscussionList, [&](ui::Sheet& wizard) {
    GoToDatabase(wizard, u"news");
    host_.ExpectBox(23614);
    EXPECT_FALSE(wizard.Finish());
    wizard.Discard();
  });
  Database("news")->ExecuteNative("ALTER TABLE news_subscribers RENAME TO kept");

  // The table stays when config.mdb refuses the list, and serves the next try.
  config_->ExecuteNative("ALTER TABLE ls_footer RENAME TO away");
  RunWizard(*this, kDiscussionList, [&](ui::Sheet& wizard) {
    GoToDatabase(wizard, u"news");
    wizard.Finish();
    // Expected only after Finish, because this message comes from AddItem, when the wizard has
    // closed.
    host_.ExpectBox(20021);
  });
  // The table must be back before the count, which reads it. Zero then shows that the other tables
  // hold nothing of the refused list either.
  config_->ExecuteNative("ALTER TABLE away RENAME TO ls_footer");
  EXPECT_EQ(RowsOfAllLists(), 0u);
  // This row marks the table left by the second run. Seeing ann on the new list's page proves that
  // the third run took over that table, after a question, and made no new one.
  Database("news")->Execute(u"INSERT INTO news_subscribers (email) VALUES ('ann@a.example')");
  RunWizard(*this, kDiscussionList, [&](ui::Sheet& wizard) {
    GoToDatabase(wizard, u"news");
    host_.ExpectBox(23615);
    wizard.Finish();
  });
  EXPECT_THAT(Shown(Open(kSubscribers).Rows(kList)), ElementsAre("ann@a.example"));
}

TEST_F(ListsTest, TheWizardProposesTheFirstRealDomain) {
  // Nobody touches the domain in the wizard, so what is stored is the first entry proposed.
  config_->Execute(u"INSERT INTO DOMAIN_LIST (entry) VALUES ('example.com'), ('example.org')");
  MakeList(*this, kDiscussionList, u"club");
  EXPECT_THAT(Stored(u"SELECT * FROM ls_settings", {u"listname", u"domain"}), ElementsAre("club|example.com"));
}

TEST_F(ListsTest, CancelOnAnyPageLeavesNoList) {
  OpenFile("crm")->ExecuteNative("CREATE TABLE customers (mail TEXT)");
  for (const int last : {int(kGeneral), 132, int(kDatabase), int(kMapping)}) {
    RunWizard(*this, kNewsletter, [&](ui::Sheet& wizard) {
      Type(wizard.page().Edit(kName), u"news");
      // Also ends when Next is refused; the check of the page's id after the loop then reports
      // that the wanted page was not reached.
      while (wizard.page().id() != last && wizard.Next()) {
        ui::Page& page = wizard.page();
        // The mapping page comes only for a table that exists already, so this last run alone
        // chooses one and names it.
        if (page.id() == 132 && last == kMapping) Click(page.Button(kExisting));
        if (page.id() == kDatabase && last == kMapping)
          Type(page.Edit(kPath), File("crm")) && Type(page.Combo(kTable), u"customers");
      }
      EXPECT_EQ(wizard.page().id(), last);
      host_.ExpectBox(ui::Sheet::kDiscardQuestion);
      wizard.Cancel();
    });
  }
  EXPECT_EQ(RowsOfAllLists(), 0u);
  // The file is made by the wizard's last step, so cancelling before that must leave none behind.
  EXPECT_FALSE(sys::FileExists(text::ToUtf8(File("news"))));
}

TEST_F(ListsTest, ANameIsPlainAndNewAndTheProposalsFollowIt) {
  MakeList(*this, kNewsletter, u"news");
  RunWizard(*this, kDiscussionList, [&](ui::Sheet& wizard) {
    // The first seven break the rules for a name and give 23601. NEWS is well formed but taken,
    // for the lookup finds news in spite of the capitals, and so gives 462.
    for (const std::u16string name : {u"", u"../up", u"a/b", u"..", u"two words", u"\"quoted\"", u"a@b", u"NEWS"}) {
      Type(wizard.page().Edit(kName), name);
      host_.ExpectBox(name == u"NEWS" ? 462 : 23601);
      EXPECT_FALSE(wizard.Next());
    }
    // The path is proposed from the name each time the database page is reached, so going back and
    // typing second replaces the proposal made for first.
    for (const std::string name : {"first", "second"}) {
      Type(wizard.page().Edit(kName), text::FromUtf8(name));
      wizard.Next();
      EXPECT_EQ(wizard.page().Edit(kPath).text(), File(name));
      wizard.Back();
    }
    wizard.Discard();
  });
}

TEST_F(ListsTest, AListTakesAUsersAddressOnlyAfterAQuestion) {
  ado::OpenFile(folder() + "/userlist.mdb")->Execute(u"INSERT INTO usertable (mail) VALUES ('ann@localhost')");
  RunWizard(*this, kDiscussionList, [&](ui::Sheet& wizard) {
    Type(wizard.page().Edit(kName), u"ann");
    // No keeps the wizard on the page with the name still there, so the second Next asks the same
    // question again.
    host_.ExpectBox(23606, ui::kNo);
    EXPECT_FALSE(wizard.Next());
    host_.ExpectBox(23606);
    EXPECT_TRUE(wizard.Next());
    wizard.Discard();
  });
}

TEST_F(ListsTest, ThePagesShowAgainWhatWasStored) {
  MakeList(*this, kNewsletter, u"other");
  MakeList(*this, kNewsletter, u"news");
  ui::Page& general = Open(kGeneral);
  // Ticking the box makes the empty folder count, so Apply is refused until a path with a leading
  // slash is typed.
  Click(general.Button(1023));
  host_.ExpectBox(23603);
  EXPECT_FALSE(general.sheet()->Apply());
  Type(general.Edit(1024), u"/srv/returned");
  ui::Page& footer = Open(kFooter);
  // The placeholder picked in the dialog, its second row, goes in behind this text, which gives
  // Dear [FirstName_To].
  Type(footer.Edit(1005), u"Dear ");
  host_.ExpectDialog(155, [](ui::Dialog& dialog) { Click(dialog.Rows(1022), 1) && Click(dialog.Button(ui::kOk)); });
  Click(footer.Button(1181));
  host_.ExpectDialog(
      10022, [](ui::Dialog& dialog) { Type(dialog.Edit(216), u"ed@localhost") && Click(dialog.Button(ui::kOk)); });
  Click(Open(kSenders).Button(kAdd));
  ASSERT_TRUE(frame().sheet()->Ok());

  // With a new console the values can only come from the database, not from pages still open. The
  // list called other shows that senders are kept per list.
  CloseConsole();
  EXPECT_EQ(Open(kGeneral).Edit(1024).text(), u"/srv/returned");
  EXPECT_EQ(Open(kFooter).Edit(1005).text(), u"Dear [FirstName_To]");
  EXPECT_THAT(Shown(Open(kSenders).Rows(kList)), ElementsAre("ed@localhost"));
  EXPECT_THAT(Shown(Open(kSenders, "other").Rows(kList)), IsEmpty());
}

TEST_F(ListsTest, WhatAnotherConsoleHasChangedMeanwhileStays) {
  MakeMappedNewsletter();
  ui::Page &database = Open(kDatabase), &footer = Open(kFooter), &mapping = Open(kMapping);
  config_->Execute(u"UPDATE ls_settings SET dbuser = 'theirs'");
  config_->Execute(u"UPDATE ls_footer SET footer_text = 'Theirs'");
  config_->Execute(u"UPDATE ls_mappings SET company = 'firm'");
  // The path is changed and changed back, so the page was touched but differs in nothing. Applying
  // must then not write its old dbuser over theirs.
  Type(database.Edit(kPath), u"/other");
  Type(database.Edit(kPath), File("crm"));
  // The first round switches the footer off and maps unsubscribed to gone, the second undoes both.
  // Each Apply may write just these columns; the text and the company set from outside stay, and
  // the pages show them afterwards.
  for (const bool is_off : {true, false}) {
    Click(footer.Button(1003));
    Choose(mapping.Combo(1005), is_off ? u"gone" : u"firm");
    ASSERT_TRUE(frame().sheet()->Apply());
    EXPECT_THAT(Stored(u"SELECT * FROM ls_footer", {u"footer_text", u"enabled"}),
                ElementsAre(is_off ? "Theirs|0" : "Theirs|1"));
    EXPECT_THAT(Stored(u"SELECT * FROM ls_mappings", {u"company", u"unsubscribed"}),
                ElementsAre(is_off ? "firm|gone" : "firm|firm"));
    EXPECT_EQ(mapping.Combo(1004).text(), u"firm");
    EXPECT_EQ(footer.Edit(1005).text(), u"Theirs");
  }
  EXPECT_THAT(Stored(u"SELECT * FROM ls_settings", {u"dbuser"}), ElementsAre("theirs"));
}

TEST_F(ListsTest, TheMappingsFollowAnotherConsolesChoiceOfTheTable) {
  MakeMappedNewsletter();
  OpenFile("crm")->ExecuteNative("CREATE TABLE partners (address TEXT, away LONG)");
  ui::Page& mapping = Open(kMapping);
  config_->Execute(u"UPDATE ls_settings SET jettable = 'partners'");
  config_->Execute(u"UPDATE ls_mappings SET email = 'address', unsubscribed = 'away'");
  mapping.OnRefresh();
  // Leaving the page and coming back shows it anew. The new columns can be shown only if the page
  // has gone over to the table partners, as customers has neither of them.
  Open(kGeneral);
  Open(kMapping);
  EXPECT_EQ(mapping.Combo(1003).text(), u"address");
  EXPECT_EQ(mapping.Combo(1005).text(), u"away");
}

// Each round makes a list, enters something on one page and then deletes the list's rows behind
// the console's back. Apply must say so and not bring back part of the list, hence the zero over
// all four tables.
TEST_F(ListsTest, OneThatAnotherConsoleHasDeletedIsSaidToBeGone) {
  for (const auto& [id, name] : {std::pair(kFooter, "news"), {kSenders, "offers"}, {kSubscribers, "talks"}}) {
    MakeList(*this, kNewsletter, text::FromUtf8(name));
    ui::Page& page = Open(id, name);
    if (id == kFooter) {
      Type(page.Edit(1005), u"New");
    } else if (id == kSubscribers) {
      AddSubscriber(*this, page, u"ann@a.example");
    } else {
      host_.ExpectDialog(
          10022, [](ui::Dialog& dialog) { Type(dialog.Edit(216), u"ed@localhost") && Click(dialog.Button(ui::kOk)); });
      Click(page.Button(kAdd));
    }
    for (const std::u16string table : {u"ls_settings", u"ls_footer"}) config_->Execute(u"DELETE FROM " + table);
    host_.ExpectBox(20005);
    EXPECT_FALSE(page.sheet()->Apply());
    EXPECT_NE(host_.boxes.back().text.find(u"Somebody else has removed it"), std::u16string::npos);
    EXPECT_EQ(RowsOfAllLists(), 0u);
    page.sheet()->Discard();
    CloseConsole();
  }
}

TEST_F(ListsTest, TheSubscribersFollowAChangeOfTheDatabase) {
  MakeList(*this, kDiscussionList, u"news");
  // Without the file there is no table to add to, so the button is off.
  sys::DeleteFile(text::ToUtf8(File("news")));
  ui::Page& subscribers = Open(kSubscribers);
  EXPECT_FALSE(subscribers.Button(kAdd).enabled());

  ui::Page& database = Open(kDatabase);
  Type(database.Edit(kPath), File("moved"));
  // Going to the subscribers with a changed path asks first. No puts the old path back and leaves
  // the page unmodified; Yes, further down, stores the change, and the subscribers then go into
  // the new file.
  host_.ExpectBox(430, ui::kNo);
  Open(kSubscribers);
  EXPECT_EQ(database.Edit(kPath).text(), File("news"));
  EXPECT_FALSE(database.modified());

  Type(Open(kDatabase).Edit(kPath), File("moved"));
  host_.ExpectBox(430);
  AddSubscriber(*this, Open(kSubscribers), u"ann@a.example");
  ASSERT_TRUE(frame().sheet()->Ok());
  EXPECT_EQ(OpenFile("moved")->Execute(u"SELECT * FROM news_subscribers")->RecordCount(), 1);
}

TEST_F(ListsTest, WhatIsEnteredGoesIntoTheTableThatAnotherConsoleHasChosenMeanwhile) {
  MakeList(*this, kNewsletter, u"news");
  ui::Page& subscribers = Open(kSubscribers);
  AddSubscriber(*this, subscribers, u"ann@a.example");
  ui::Page& database = Open(kDatabase);
  const com::Ptr<_Connection> file = OpenFile("news");
  // ann is only entered on the page and not yet stored, so the copy starts empty. The counts at
  // the end tell which of the two tables got the row.
  file->ExecuteNative("CREATE TABLE others AS SELECT * FROM news_subscribers");
  config_->Execute(u"UPDATE ls_settings SET jettable = 'others'");
  database.OnRefresh();
  EXPECT_EQ(database.Combo(kTable).text(), u"others");
  ASSERT_TRUE(subscribers.sheet()->Ok());
  EXPECT_EQ(file->Execute(u"SELECT * FROM others")->RecordCount(), 1);
  EXPECT_EQ(file->Execute(u"SELECT * FROM news_subscribers")->RecordCount(), 0);
}

TEST_F(ListsTest, RenamingKeepsTheAddressAndDeletingTheSubscribers) {
  MakeList(*this, kNewsletter, u"news");
  config_->Execute(u"INSERT INTO ls_permissions SELECT listid, 'ed@localhost' FROM ls_settings");
  ui::Sheet& sheet = *Open(kGeneral).sheet();
  // A blank name is trimmed to nothing and refused without a message.
  EXPECT_FALSE(frame().Rename(u" "));
  EXPECT_TRUE(frame().Rename(u"Our news"));
  EXPECT_THAT(Stored(u"SELECT * FROM ls_settings", {u"listname", u"displayname"}), ElementsAre("news|Our news"));
  const auto remove = [&](std::initializer_list<int> boxes) {
    Select(kNode + std::string("/Our news"));
    for (const int box : boxes) host_.ExpectBox(box);
    frame().Do(MMC_VERB_DELETE);
  };
  // The sheet is still open, so the list only says so, without the question. After Cancel the same
  // command gets as far as asking.
  remove({110});
  sheet.Cancel();

  // The trigger makes the deletion fail at ls_settings. The person has already agreed, so 685
  // comes first and then 20023, and the three rows must all be there still.
  config_->ExecuteNative("CREATE TRIGGER stay BEFORE DELETE ON ls_settings BEGIN SELECT RAISE(ABORT, 'no'); END");
  remove({685, 20023});
  EXPECT_EQ(RowsOfAllLists(), 3u);
  config_->ExecuteNative("DROP TRIGGER stay");
  remove({685});
  EXPECT_EQ(RowsOfAllLists(), 0u);
  EXPECT_THAT(Names(), IsEmpty());
  // Deleting a list takes its rows from config.mdb but leaves the table of its subscribers.
  EXPECT_FALSE(OpenFile("news")->OpenSchema(ado::Schema::kTables, u"news_subscribers")->Eof());
}

TEST_F(ListsTest, TheNodeShowsTheListsThatAnotherConsoleHasMadeRenamedAndDeleted) {
  for (const char16_t* name : {u"a", u"b", u"c"}) MakeList(*this, kNewsletter, name);
  ui::Sheet& sheet = *Open(kGeneral, "a").sheet();
  config_->Execute(u"DELETE FROM ls_settings WHERE listname <> 'c'");
  config_->Execute(u"UPDATE ls_settings SET displayname = 'Our c'");
  // The row has no displayname, so the node falls back on listname and shows d, behind the lists
  // it already knew.
  config_->Execute(u"INSERT INTO ls_settings (listid, listname) VALUES ('theirs', 'd')");
  // a stays without a row because of its open sheet, b is gone, and c has its new name. Once the
  // sheet is closed, the next reading drops a.
  EXPECT_THAT(Names(), ElementsAre("a", "Our c", "d")) << "the first one's sheet is open";
  sheet.Discard();
  EXPECT_THAT(Names(), ElementsAre("Our c", "d"));
}

TEST_F(ListsTest, ListsThatWereEnteredByHandAreToldApart) {
  // Neither row has a listid. Each must get its own when the node is first shown, or deleting jobs
  // could not leave news alone.
  config_->Execute(
      u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'gone.example'), ('jobs', 'localhost')");
  // The list keeps its domain in the combo although that is not a local one.
  EXPECT_EQ(Open(kGeneral).Combo(1001).text(), u"gone.example");
  Select(kNode + std::string("/jobs"));
  host_.ExpectBox(685);
  frame().Do(MMC_VERB_DELETE);
  EXPECT_THAT(Stored(u"SELECT * FROM ls_settings", {u"listname"}), ElementsAre("news"));
}

}  // namespace
}  // namespace console

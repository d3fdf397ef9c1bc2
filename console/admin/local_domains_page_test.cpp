// The page's own rules, and with it as the example what every page does when saving or loading fails.
#include <sys/wait.h>

#include <thread>

#include "console/testing/console_test.h"
#include "platform/system/file.h"
#include "platform/testing/full_disk.h"
#include "platform/text/convert.h"
#include "pullsvc/down_conf.h"

namespace console {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using namespace ui::user;

// Drives the page as a user would and then compares it with the table itself, because the two
// differ in order and in spelling.
class LocalDomainsTest : public ConsoleTest {
 protected:
  enum { kList = 1056, kAdd = 1120, kRemove = 1121, kSaveFailed = 20005 };

  // rows is pasted in as the VALUES list, so it must be valid SQL. The delete comes first, so the
  // row that a fresh table holds, localhost, goes too.
  void Store(const std::u16string& rows) {
    config_->Execute(u"DELETE FROM domain_list");
    config_->Execute(u"INSERT INTO domain_list (entry, description) VALUES " + rows);
  }
  // Adds to the table without emptying it. The numbers start at 2 because localhost is already the
  // first row, so StoreMany(5000) inserts 4999 rows and the table then has 5000.
  void StoreMany(int count) {
    config_->ExecuteNative(
        text::Format("WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                     "INSERT INTO domain_list (entry, description) SELECT 'd' || i || '.example', 'One of many' FROM n",
                     count));
  }
  std::vector<std::string> Table() { return Stored(u"SELECT * FROM domain_list", {u"entry", u"description"}); }

  ui::Page& Open() { return OpenPage("General/General settings", 10036); }
  // The dialog runs inside the click on kAdd, so its script and a message that may follow have to
  // be queued before that click. A box of 0 means that no message is expected.
  void Add(ui::Page& page, const std::u16string& domain, int box = 0) {
    host_.ExpectDialog(10021, [&](ui::Dialog& dialog) {
      Type(dialog.Edit(216), domain);
      Type(dialog.Edit(1183), u"New");
      Click(dialog.Button(ui::kOk));
    });
    if (box) host_.ExpectBox(box);
    Click(page.Button(kAdd));
  }
};

TEST_F(LocalDomainsTest, ANewDomainIsShownFirstAndStoredLast) {
  // A NULL description has to read like an empty one, hence "a.example|" below.
  Store(u"('a.example', NULL), ('b.example', 'B')");
  ui::Page& page = Open();
  // The final dot is dropped, the list shows ç.example, and the table gets xn--7ca.example.
  Add(page, u"ç.example.");  // mail has it in another form
  // The list shows the table from its end: a, b are stored, b, a are shown, and the new domain
  // goes on top.
  EXPECT_THAT(Shown(page.Rows(kList)), ElementsAre("ç.example", "b.example", "a.example"));
  // One entry may name several domains, parted by comma, blank or semicolon. B.example is listed
  // already in another case, so it adds no row and brings no message.
  Add(page, u"c.example, B.example;d.example");
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Table(),
              ElementsAre("a.example|", "b.example|B", "xn--7ca.example|New", "c.example|New", "d.example|New"));
}

TEST_F(LocalDomainsTest, TwoConsolesLoseNoneOfEachOthersDomains) {
  Store(u"('a.example', ''), ('b.example', '')");
  ui::Page& page = Open();
  Add(page, u"c.example");
  // The page still holds a, b and c at this point. Saving must neither bring b back nor drop d, so
  // it cannot simply write its own list over the table.
  config_->Execute(u"DELETE FROM domain_list WHERE entry = 'b.example'");
  config_->Execute(u"INSERT INTO domain_list (entry, description) VALUES ('d.example', '')");
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Table(), ElementsAre("a.example|", "c.example|New", "d.example|"));
}

TEST_F(LocalDomainsTest, WhoeverRemovesADomainHearsWhatStillNamesIt) {
  Store(u"('A.example', ''), ('b.example', '')");
  config_->Execute(u"INSERT INTO disclaimers (displayname, object_id) VALUES ('Notice', 'A.example')");
  // The case differs from the stored A.example on purpose: uses are to be found in either
  // spelling. The list of b.example must stay out of the message, as that domain is kept.
  config_->Execute(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'a.example'), ('other', 'b.example')");
  config_->Execute(u"UPDATE administrator SET object_id = 'ann@a.example'");
  pullsvc::CScheme scheme;
  ASSERT_TRUE(scheme.Init());
  pullsvc::CDownConf mailboxes;
  mailboxes.ReadConfData(scheme);
  mailboxes.mailboxes = {
      {.pop_server = "pop.example.net", .login = "bob", .password = "", .alternate_address = "bob@A.example"}};
  mailboxes.WriteConfData(scheme);

  ui::Page& page = Open();
  // Rows are shown last first, so position 1 is A.example.
  ui::user::Select(page.Rows(kList), {1});
  host_.ExpectBox(127);
  Click(page.Button(kRemove));
  // The uses are told when saving, not when the row is removed. After a No the removal stays
  // pending, which is why the second Apply() asks again.
  host_.ExpectBox(21003, ui::kNo);
  EXPECT_FALSE(page.sheet()->Apply());
  const std::string text = text::ToUtf8(host_.boxes.back().text);
  for (const char* use : {"“Notice”", "news@a.example", "ann@a.example", "bob@pop.example.net"})
    EXPECT_THAT(text, HasSubstr(use));
  EXPECT_THAT(text, testing::Not(HasSubstr("other")));
  host_.ExpectBox(21003, ui::kYes);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre("b.example|"));
}

TEST_F(LocalDomainsTest, ADomainIsListedOnceInAnyCase) {
  Store(u"('example.com', ''), ('other.example', ''), ('EXAMPLE.com', '')");
  ui::Page& page = Open();
  // The second spelling is skipped while loading and logged. The first one stays, and being stored
  // first it is shown last.
  EXPECT_THAT(ErrorLines(), ElementsAre(HasSubstr("Cannot add list item (dupe)")));
  Add(page, u"Example.COM", 253);
  EXPECT_THAT(Shown(page.Rows(kList)), ElementsAre("other.example", "example.com"));
  // A refused duplicate leads the user to the row that is there already, and the page does not
  // count as changed.
  EXPECT_THAT(page.Rows(kList).selection(), ElementsAre(1));
  EXPECT_FALSE(page.modified());
}

TEST_F(LocalDomainsTest, OnlyTheDomainsSortAndOnlyTheSelectedAreRemoved) {
  Store(u"('B', '1'), ('ä', '2'), ('d', '3'), ('c', '4')");
  ui::Page& page = Open();
  ui::ListControl& list = page.Rows(kList);
  // A click on the description's header changes nothing: the rows stay in the reverse of their
  // stored order.
  ClickHeader(list, 1);
  EXPECT_THAT(Shown(list), ElementsAre("c", "d", "ä", "B"));
  ClickHeader(list, 0);
  // Sorting disregards case and puts ä before B, which plain character codes would not do.
  EXPECT_THAT(Shown(list), ElementsAre("ä", "B", "c", "d"));

  EXPECT_FALSE(page.Button(kRemove).enabled());
  // In the sorted list these are B and d. The button and the Delete key must ask the same
  // question, and a No leaves the page untouched.
  ui::user::Select(list, {1, 3});
  host_.ExpectBox(20508, ui::kNo);
  Click(page.Button(kRemove));
  EXPECT_FALSE(page.modified());
  host_.ExpectBox(20508);
  Key(list, ui::KeyCode::kDelete);
  EXPECT_FALSE(page.Button(kRemove).enabled());
  EXPECT_TRUE(page.sheet()->Apply());
  // The sorted order is saved too: ä, c on the screen is written from the bottom up as c, ä.
  EXPECT_THAT(Table(), ElementsAre("c|4", "ä|2"));

  Key(list, ui::KeyCode::kSelectAll);
  host_.ExpectBox(20508);
  Click(page.Button(kRemove));
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Table(), ElementsAre());
}

TEST_F(LocalDomainsTest, AfterALockedDatabaseOrAFullDiskTheSameApplyWorks) {
  StoreMany(5000);
  const std::vector<std::string> before = Table();
  ui::Page& page = Open();
  Add(page, u"new.example");
  // A refused save gives its reason, keeps the sheet open and leaves the page modified, so that
  // the user can try again.
  const auto expect_refusal = [&](const char16_t* reason) {
    host_.ExpectBox(kSaveFailed);
    EXPECT_FALSE(page.sheet()->Ok());
    EXPECT_NE(host_.boxes.back().text.find(reason), std::u16string::npos);
    EXPECT_TRUE(page.modified());
  };
  {
    // The lock lasts until the end of this block, so the next refusal can come from the disk
    // alone.
    const auto lock = LockDatabase();
    expect_refusal(u"Another program");
  }
  {
    const testing_support::FullDisk disk(20'000);
    expect_refusal(u"disk");
  }
  // Neither failed save may leave a part of its rows behind. The Ok() after it then stores the
  // domain without its being typed again.
  EXPECT_EQ(Table(), before);
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_EQ(Table().back(), "new.example|New");
}

TEST_F(LocalDomainsTest, APageThatCouldNotBeReadSaysSoAndNeverSaves) {
  // The table is away just while the page loads. It is back before the save, so a page that wrote
  // its empty list would succeed in wiping it, and the last check would show that.
  config_->ExecuteNative("ALTER TABLE domain_list RENAME TO away");
  ui::Page& page = Open();
  config_->ExecuteNative("ALTER TABLE away RENAME TO domain_list");
  EXPECT_NE(page.root().children()[0]->caption().find(u"could not be read"), std::u16string::npos);
  EXPECT_THAT(ErrorLines(), ElementsAre(HasSubstr("Error LoadLocalDomainSettings")));
  EXPECT_FALSE(Click(page.Button(kAdd)));
  // Forces the page to count as changed, or Ok() would have no reason to save it.
  page.SetModified();
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Table(), ElementsAre("localhost|This machine"));
}

TEST_F(LocalDomainsTest, APageThatCouldNotBeReadFollowsOnceItCan) {
  config_->ExecuteNative("ALTER TABLE domain_list RENAME TO away");
  ui::Page& page = Open();
  config_->ExecuteNative("ALTER TABLE away RENAME TO domain_list");
  {
    // A refresh that fails again returns false and leaves the page as it is. The next one, after
    // the lock is gone, fills the list and enables the buttons.
    const auto writer = LockDatabase();
    EXPECT_FALSE(page.OnRefresh());
  }
  EXPECT_TRUE(page.OnRefresh());
  EXPECT_THAT(Shown(page.Rows(kList)), ElementsAre("localhost"));
  EXPECT_TRUE(page.Button(kAdd).enabled());
}

TEST_F(LocalDomainsTest, AKillDuringTheSaveLeavesTheOldListOrTheNew) {
  // So many rows make the save last long enough to be hit by a kill.
  constexpr size_t kCount = 30'000;
  StoreMany(kCount);
  const std::string journal = folder() + "/config.mdb-journal";
  int killed_within = 0;
  // Runs at least 5 rounds, then goes on until one kill has hit an open transaction, but for no
  // more than 100 rounds.
  for (int round = 0; round < 100 && (round < 5 || killed_within == 0); ++round) {
    // Counted anew in each round, because an earlier child may have finished its save.
    const size_t before = Table().size();
    const pid_t child = fork();
    if (child == 0) {
      ui::Page& page = Open();
      Add(page, text::Format(u"round%d.example", round));
      page.sheet()->Ok();
      // _exit() skips the exit handlers and destructors that the child has copied from the test,
      // which would otherwise clean up under the parent.
      _exit(0);
    }
    // Set when the child was done before its journal was seen. It has then been reaped, and its
    // process number must not be killed any more.
    bool ended = false;
    while (!sys::FileExists(journal) && !ended) ended = waitpid(child, nullptr, WNOHANG) == child;
    if (!ended) {
      // Spreads the kills over the save: 0, 10, 20, 30 and 40 ms, so round 7 waits 20 ms.
      std::this_thread::sleep_for(std::chrono::milliseconds(round % 5 * 10));
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
    }
    // A journal that outlives its process shows that the kill came in the middle of the
    // transaction.
    killed_within += sys::FileExists(journal);
    EXPECT_THAT(Table().size(), testing::AnyOf(before, before + 1));
    config_->Execute(u"UPDATE dns_server SET name = name || 'x'");  // a writer clears a journal that is of no use
  }
  EXPECT_GT(killed_within, 0);
}

}  // namespace
}  // namespace console

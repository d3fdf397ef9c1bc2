// What the pages of a filter get from its node, and the order of the filters.
#include "console/framework/config_page.h"
#include "console/framework/filter_order.h"
#include "console/framework/page_conditions.h"
#include "console/testing/console_test.h"
#include "modules/hdrcheck/switches.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"

namespace console {
namespace {

using testing::ElementsAre;
using namespace ui::user;

// For their controls, these have the dialog files of other pages.
template <int kDialog>
struct TestPage : ConfigPage {
  TestPage() : ConfigPage(kDialog, {u"load (0x%X)", u"save (0x%X)"}) {}
  const CFilterNode& filter() const { return node<CFilterNode>(); }
  void Save() override { ExecuteConfig(statement); }

  // Save runs this, so a test decides what a page changes by setting it before the sheet is
  // applied.
  std::u16string statement;
};
constexpr int kFirst = 1134, kSecond = 10036;
using FirstPage = TestPage<kFirst>;
using SecondPage = TestPage<kSecond>;

class FilterNodeTest : public ConsoleTest {
 protected:
  // The row of `actions`, the number of action pages, and whether they are limited.
  std::string ActionsOf(const std::string& path) {
    // The sheet is opened anew for each call, so the pages are made from what the database says at
    // that moment.
    ui::Sheet& sheet = OpenSheet("Anti-spam/" + path);
    // The page for kSecondActionTab is the last in each of these sheets, even where the first
    // action page is left out. The cast to a reference throws if another page has got behind it.
    const CFilterNode& filter = dynamic_cast<SecondPage&>(*sheet.pages().back()).filter();
    const std::u16string key = filter.module_key();
    const std::string actions =
        text::ToUtf8(key) + " " + std::to_string(sheet.pages().size()) + (filter.limited_mode() ? " limited" : "");
    // A key that is misspelt in a node's values would find no row here, and its filter would have
    // no actions to edit.
    EXPECT_EQ(Stored(u"SELECT * FROM actions WHERE stringid = '" + key + u"'", {u"stringid"}).size(), 1u);
    sheet.Cancel();
    return actions;
  }

  // Both pages of the whitelists are changed, and each saves by its statement.
  void ApplyWhitelists(const char16_t* first, const char16_t* second) {
    ui::Sheet& sheet = OpenSheet("Anti-spam/Whitelists");
    dynamic_cast<FirstPage&>(sheet.Show(kFirst)).statement = first;
    dynamic_cast<SecondPage&>(sheet.Show(kSecond)).statement = second;
    // Both pages have to be marked before Ok. CWhitelistNode counts the marked pages to find out
    // which save is the last, and a page without a mark would not take part.
    for (ui::Page* page : sheet.pages()) page->SetModified();
    EXPECT_TRUE(sheet.Ok());
  }

  // The first two places serve all of kFilterSheets, and only the first one depends on a
  // condition. The whitelists are not among those sheets, so their two pages need places of their
  // own.
  const PagePlace first_{kFilterSheets, kFirstActionTab, MakePageIf<FirstPage, HasFirstActionPage>};
  const PagePlace second_{kFilterSheets, kSecondActionTab, MakePage<SecondPage>};
  const PagePlace first_whitelist_{SheetId::kWhitelist, 1, MakePage<FirstPage>};
  const PagePlace second_whitelist_{SheetId::kWhitelist, 2, MakePage<SecondPage>};
};

// Each expected text is the module key, the number of pages, and a word for limited choices.
// Greylisting has one page because kSecondLimited leaves out the first; new senders has both, but
// limited.
TEST_F(FilterNodeTest, EachFilterHasItsRowOfActionsAndItsActionPages) {
  std::vector<std::string> filters;
  for (const auto& filter : frame().Find(u"Anti-spam/Filters")->children)
    filters.push_back(ActionsOf("Filters/" + text::ToUtf8(filter->name)));
  EXPECT_THAT(filters, ElementsAre("spamscore 2", "phishcheck 2", "recipchk 2", "blacklist 2", "dnsbl 2", "surbl 2",
                                   "spf 2", "greylisting 1 limited", "antispam2 2", "antispam1 2", "bayesmod 2"));
  EXPECT_EQ(ActionsOf("New senders"), "firstsender 2 limited");

  // 5 is the engine that runs while the sender waits. HasFirstActionPage then says no for the
  // recipient check, and only the second page stays.
  config_->Execute(u"UPDATE ase_plugins SET engineid = 5");
  EXPECT_EQ(ActionsOf("Filters/Recipient check"), "recipchk 1");
  // With the row gone, reading the engine fails. That counts as not being on SMTP, so the first
  // page is back and the count is 2 again.
  config_->Execute(u"DELETE FROM ase_plugins");
  EXPECT_EQ(ActionsOf("Filters/Recipient check"), "recipchk 2");
}

TEST_F(FilterNodeTest, ACardSaysWhetherItsFilterIsOnAndWhatItDoes) {
  const auto states = [this] {
    Select("Anti-spam/Filters");
    std::vector<std::string> states;
    for (const ui::Pane::Row& row : frame().pane().rows) {
      // Keeps the first sentence only, and then drops its opening: "On: what it catches is tagged.
      // ..." becomes "tagged", and "Off. ..." becomes "Off".
      const std::string state = text::ToUtf8(row.cells[1].substr(0, row.cells[1].find(u'.')));
      constexpr std::string_view kOn = "On: what it catches is ";
      states.push_back(state.starts_with(kOn) ? state.substr(kOn.size()) : state);
    }
    return states;
  };
  // `phishing_keywords` stays on by intent of the query under test: without `phishcheck` it must
  // not make anti-phishing count as on.
  config_->Execute(u"UPDATE edt SET spamscore = 0, phishcheck = 0, phishing_keywords = 1, surbl = 0, greylist = 0");
  config_->Execute(u"UPDATE antispam2 SET checkblacklist = 0, checkopenrelay = 0");
  // The header checks count as on while one of their columns is not 0, so each of them has to be
  // cleared, in whichever table it is.
  for (const hdrcheck::Switch& one : hdrcheck::kSwitches)
    config_->Execute(text::Format(u"UPDATE %s SET %s = 0", one.table, one.column));
  config_->Execute(u"UPDATE antispam SET chkbody = 0, chksubject = 0");
  config_->Execute(u"UPDATE antispam2_spamfilter SET enable = 0");
  config_->Execute(u"UPDATE spfmain SET rejlevel = 0");
  EXPECT_THAT(states(), testing::Each("Off"));
  // `checkopenrelay` is still 0 here, so the DNS block lists are on through this column alone.
  config_->Execute(u"UPDATE edt SET dynipcheck_enabled = 1");
  EXPECT_THAT(states(), testing::Contains(testing::Ne("Off"))) << "one of a filter's checks is enough";

  config_->Execute(u"UPDATE edt SET spamscore = 1, phishcheck = 1, greylist = 1, surbl = 1");
  config_->Execute(u"UPDATE antispam2 SET checkblacklist = 1, checkopenrelay = 1, enable_charsets = 1");
  config_->Execute(u"UPDATE antispam SET chksubject = 1");
  config_->Execute(u"UPDATE antispam2_spamfilter SET enable = 1");
  config_->Execute(u"UPDATE spfmain SET rejlevel = 2");
  // This card says "refused" without a look at its row of `actions`.
  config_->Execute(u"UPDATE recipcheck SET enabled = 1");
  // Quarantining ends the list of names, so the card says "quarantined" and leaves the tag out.
  config_->Execute(u"UPDATE actions SET actionsflag = 2080 WHERE stringid = 'blacklist'");  // and a tag
  // Neither of these two actions excludes the other, so both are named, in the order of kDeeds and
  // not in that of the cards.
  config_->Execute(u"UPDATE actions SET actionsflag = 48 WHERE stringid = 'dnsbl'");
  EXPECT_THAT(states(), ElementsAre("tagged", "tagged", "refused", "quarantined", "moved to Junk, tagged", "tagged",
                                    "tagged", "delayed", "tagged", "tagged", "tagged"));
}

TEST_F(FilterNodeTest, NewSendersGoesOffWithTheLastWhitelist) {
  const auto new_senders = [this] { return Stored(u"SELECT * FROM edt", {u"firstsender"}).at(0); };
  // Switches off the whitelists that the two pages do not touch, so that their statements alone
  // decide whether one is left.
  config_->Execute(u"UPDATE edt SET firstsender = 1, ipallow = 0");
  config_->Execute(u"UPDATE autoallowplugin SET enable_autoallowfiltering = 0");

  // After the first page's save no whitelist is on, and the second page is still marked. A check
  // at that moment would switch new senders off too early; it has to wait for the second save.
  ApplyWhitelists(u"UPDATE antispam2 SET checkwhitelist = 0", u"UPDATE keywordallow SET chksubject = 1");
  EXPECT_EQ(new_senders(), "1") << "one whitelist has taken the place of another";

  // Now no whitelist is left, and the user is told so. The second statement changes nothing, but
  // its page still has to save to be the last one.
  host_.ExpectBox(20203);
  ApplyWhitelists(u"UPDATE keywordallow SET chksubject = 0", u"UPDATE edt SET ipallow = 0");
  EXPECT_EQ(new_senders(), "0");
}

class FilterOrderTest : public ConsoleTest {
 protected:
  enum { kFilters = 1000, kUp = 1001, kDown = 1002 };

  FilterOrderTest() { chain_.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Engines\\Inbound"); }

  // Only prepares the answer to the dialog, so it has to be called before OpenDialog, which does
  // not return until the dialog has been closed. The change is made first, then the button
  // `closed_by` is clicked.
  void Reorder(int closed_by, const std::function<void(ui::Dialog&)>& change) {
    host_.ExpectDialog(20200, [=](ui::Dialog& dialog) {
      change(dialog);
      Click(dialog.Button(closed_by));
    });
  }
  void OpenDialog() {
    Select("Anti-spam/Filter order");
    frame().DoDefault();
    // The node shows its dialog in place of a sheet, so none may be left open afterwards.
    EXPECT_EQ(frame().sheet(), nullptr);
  }

  sys::RegKey chain_;
};

TEST_F(FilterOrderTest, TheSameIndexesAreGivenOutInTheNewOrder) {
  Reorder(ui::kOk, [](ui::Dialog& dialog) {
    // The modules behind `autoallow` and `firstsender` are missing from the list, since they have
    // to keep their places.
    EXPECT_THAT(
        Shown(dialog.Rows(kFilters)),
        ElementsAre("Whitelists: IP addresses", "Recipient check", "Whitelists: addresses and domains",
                    "Whitelists: keywords", "Blacklist", "SPF", "DNS block lists", "Anti-phishing", "URL block lists",
                    "Scoring engine", "Header checks", "Keyword checking", "Bayesian filter"));
    // The first row is selected when the dialog opens, so Up is disabled and the click has no
    // effect. Down is then clicked until it is disabled too, which takes the first filter to the
    // very end.
    EXPECT_FALSE(Click(dialog.Button(kUp)));
    while (Click(dialog.Button(kDown))) continue;
  });
  host_.ExpectBox(20200);  // the mail server is stopped
  OpenDialog();
  // Each filter behind the first moves up by one place and takes the index of that place: the
  // recipient check gets the 30 that `ipallow` had, and `ipallow` gets the 220 of the last one.
  // The library stays with its name.
  EXPECT_EQ(chain_.Text(u"recipcheck"), u"30;recipcheck.dll");
  EXPECT_EQ(chain_.Text(u"ipallow"), u"220;ipallow.dll");
  // Modules that the dialog does not list keep their definitions untouched.
  EXPECT_EQ(chain_.Text(u"autoallow"), u"20;autoallow.dll");
  EXPECT_EQ(chain_.Text(u"firstsender"), u"900;firstsender.dll");
}

TEST_F(FilterOrderTest, CancelAndAnUnchangedOrderStoreNothing) {
  Reorder(ui::kCancel, [](ui::Dialog& dialog) { Click(dialog.Button(kDown)); });
  OpenDialog();
  // Ok with the order unchanged ends the dialog like Cancel, so no restart is offered and no box
  // is expected.
  Reorder(ui::kOk, [](ui::Dialog&) {});
  OpenDialog();
  EXPECT_EQ(chain_.Text(u"ipallow"), u"30;ipallow.dll");
}

TEST_F(FilterOrderTest, FiltersWithOneIndexCanChangePlaces) {
  // Shares index 30 with `ipallow`, which is listed before it.
  chain_.SetText(u"Our own", u"30;own.dll");
  // Without a semicolon there is no index, so this value is not listed, and storing must leave it
  // as it is.
  chain_.SetText(u"Broken", u"own.dll");
  Reorder(ui::kOk, [](ui::Dialog& dialog) { Click(dialog.Button(kDown)); });
  host_.ExpectBox(20200);
  OpenDialog();
  // The two places are 30 and 30. The new first filter gets 30 and `ipallow` gets 31; with 30 for
  // both, the swap would be lost at the next reading.
  EXPECT_EQ(ReadFilterOrder().front().name, u"Our own");
  EXPECT_EQ(chain_.Text(u"Broken"), u"own.dll");
}

}  // namespace
}  // namespace console

// What ConfigPage promises, for every page that can be reached through the tree.
#include <set>

#include "console/framework/config_page.h"
#include "console/testing/console_test.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"
#include "platform/ui/testing/resource_flaws.h"

namespace console {
namespace {

using testing::IsEmpty;

// One row for each folder of items, so that their pages are found too.
constexpr const char16_t* kSampleItems[] = {
    u"INSERT INTO disclaimers (id, displayname, object_id, object_type, text_disclaimer, encoding_text, encoding_html) "
    u"VALUES (1, 'Sample', 'localhost', 1, 'Sent in confidence', 1, 1)",
    u"CREATE TABLE subscribers (email TEXT, firstname TEXT, lastname TEXT, company TEXT, unsubscribed LONG)",
    u"INSERT INTO ls_settings (listid, listname, domain, listmode, dbtype, jettable, dbpath, unsubndr) SELECT kind, "
    u"'list' || kind, 'localhost', 1, kind, 'subscribers', file, 0 FROM (SELECT 0 AS kind UNION SELECT 1), "
    u"pragma_database_list WHERE seq = 0",
    u"INSERT INTO ls_footer (listid, enabled) VALUES ('0', 0), ('1', 0)",
    u"INSERT INTO ls_mappings (listid, email, unsubscribed) VALUES ('1', 'email', 'unsubscribed')",
    u"INSERT INTO mm_profiles VALUES (1, 'Sample', 0, 1, 'boss@localhost', 1)",
    u"INSERT INTO autoreplies VALUES (1, 'info@localhost', '', 0, 'info@localhost', 'Thank you', 'Soon.', '', 1, 0)",
};

// The boxes that belong to a page of a new installation, and the answer that changes nothing.
struct Said {
  // The number of the page, and that of the box it shows.
  int page, text;
  size_t button = ui::kYes;
};
const std::vector<Said> kSaidOnOpening = {};
// Used by OpenFlipped when the page must be opened while the switches are the other way round.
const std::vector<Said> kSaidOnOpeningSwitchedOn = {{101, 382}};
const std::vector<Said> kSaidOnLeaving = {{10033, 468}};  // or applying, changed or not
const std::vector<Said> kSaidBeforeSaving = {};
const std::vector<Said> kSaidAfterSaving = {{10042, 20200}};

// All that a person sees in the fields.
std::u16string StateOf(const ui::Control& control) {
  // Gives a line such as "1466=3" for each control that has something to show, then those of its
  // children, so two pages can be compared as text.
  std::u16string state;
  // A box without its tick gives "o" and not an empty text, which would leave it out of the result
  // altogether.
  if (const auto* button = dynamic_cast<const ui::ButtonControl*>(&control)) state = button->checked() ? u"x" : u"o";
  if (const auto* edit = dynamic_cast<const ui::EditControl*>(&control)) state = edit->text();
  if (const auto* combo = dynamic_cast<const ui::ComboControl*>(&control)) state = combo->text();
  if (const auto* range = dynamic_cast<const ui::RangeControl*>(&control))
    state = text::Format(u"%d", range->position());
  if (const auto* week = dynamic_cast<const ui::WeekControl*>(&control))
    state = text::FromUtf8(week->hours().to_string());
  if (const auto* list = dynamic_cast<const ui::ListControl*>(&control)) {
    // Sorted, so a list that comes back in another order still counts as the same, while a row
    // that is there twice is still counted twice.
    std::multiset<std::u16string> rows;
    for (size_t i = 0; i < list->size(); ++i) rows.insert(list->text(i) + (list->ticked(i) ? u" x," : u","));
    for (const std::u16string& row : rows) state += row;
  }
  // A control with nothing in it, such as an empty edit, leaves no line.
  if (!state.empty()) state = text::Format(u"%d=%s\n", control.id(), state);
  for (const ui::Control* child : control.children()) state += StateOf(*child);
  return state;
}

// Those that a person can type into.
std::vector<ui::EditControl*> OpenEditsOf(ui::Control& control) {
  // Edits that are disabled, hidden or read-only are passed over, but their children are still
  // looked at. The order is that of the tree of controls, parents first.
  std::vector<ui::EditControl*> edits;
  auto* const edit = dynamic_cast<ui::EditControl*>(&control);
  if (edit && edit->enabled() && edit->visible() && !edit->read_only()) edits.push_back(edit);
  for (ui::Control* child : control.children()) std::ranges::copy(OpenEditsOf(*child), std::back_inserter(edits));
  return edits;
}

// ForEachPage first walks the whole tree to find the pages, then opens each one and hands it to
// the test. Boxes that a page is known to show are announced through Expect just before the step
// that brings them up.
class AllPagesTest : public ConsoleTest {
 protected:
  struct Place {
    // The names in the tree joined by slashes, ending in a row of the pane where the item is found
    // only there.
    std::string path;
    int page;
  };

  AllPagesTest() {
    for (const char16_t* statement : kSampleItems) config_->Execute(statement);
  }

  // `check` gets each page alone in front of a sheet that has just opened.
  void ForEachPage(const std::function<void(const Place&, ConfigPage&)>& check) {
    // The walk is finished before the first check, because it opens and closes sheets itself and
    // fills first_pages_, which Open needs.
    std::vector<Place> places;
    for (const auto& child : frame().root().children) Collect(*child, "", &places);
    // Without this, a tree in which nothing is found would pass each test.
    ASSERT_FALSE(places.empty());
    for (const Place& place : places) {
      SCOPED_TRACE(place.path + ", page " + std::to_string(place.page));
      check(place, Open(place));
      // The check may have closed the sheet with OK. If it is still open, its changes are dropped
      // without the question that Cancel would ask.
      if (frame().sheet()) frame().sheet()->Discard();
      // Done for each page, while the trace still names it, so that a box which never came is not
      // blamed on a later page.
      host_.Verify();
    }
  }

  // The sheet opens on its first page and then turns to the one wanted. The boxes are announced in
  // that order: the first page opening, the first page being left, the wanted page opening.
  ConfigPage& Open(const Place& place) {
    // The path must have been collected before; an unknown one would give 0.
    const int first = first_pages_[place.path];
    Expect(kSaidOnOpening, first);
    if (first != place.page) {
      Expect(kSaidOnLeaving, first);
      Expect(kSaidOnOpening, place.page);
    }
    return dynamic_cast<ConfigPage&>(OpenPage(place.path, place.page));
  }

  // What somebody else does with SQL: whatever is on goes off, and the other way round. Done twice, all is as it was.
  void FlipAllSwitches() {
    // Finds the number columns of all tables. Identifiers are left out because flipping them would
    // break the links between rows, and source and mode because the page of the update servers
    // writes them with each save.
    constexpr char16_t kSwitches[] =
        u"SELECT t.name AS home, c.name AS switch FROM sqlite_master t, pragma_table_info(t.name) c "
        u"WHERE t.type = 'table' AND c.type IN ('LONG', 'YESNO') AND c.name NOT LIKE '%id' "
        u"AND c.name NOT IN ('source', 'mode')";
    // One transaction for all tables, so nobody sees them half flipped.
    ado::Transaction transaction(config_);
    for (const auto columns = config_->Execute(kSwitches); !columns->Eof(); columns->MoveNext()) {
      const std::u16string name = columns->Field(u"switch").Text();
      // 0 becomes 1 and 1 becomes 0. Other numbers and NULL do not match the condition and stay,
      // so a counter at 3 is left alone.
      config_->Execute(u"UPDATE " + columns->Field(u"home").Text() + u" SET " + name + u" = 1 - " + name + u" WHERE " +
                       name + u" IN (0, 1)");
    }
    transaction.Commit();
  }

  // The sheet's first page may refuse to be left when its switches are the other way round, so it is opened before.
  ui::Page& OpenFlipped(const Place& place) {
    // Must be called while the switches are flipped, and leaves them so. The page returned has
    // loaded the flipped values.
    const int first = first_pages_[place.path];
    // Here the page wanted is itself the first, so it has to open with the switches flipped, and
    // its box is expected.
    if (first == place.page) {
      Expect(kSaidOnOpeningSwitchedOn, first);
      return OpenPage(place.path, first);
    }
    // Puts the switches back for the opening of the first page. They are flipped again below,
    // before the wanted page is shown and reads them.
    FlipAllSwitches();
    ui::Sheet& sheet = OpenSheet(place.path);
    FlipAllSwitches();
    Expect(kSaidOnLeaving, first);
    return sheet.Show(place.page);
  }

  // A line for each row of each table.
  std::set<std::string> AllSettings() const {
    // Builds the expression for a whole row. For columns a and b it is ifnull(a, '') || '|' ||
    // ifnull(b, ''). Without ifnull a single NULL would turn the whole line into NULL.
    constexpr char16_t kTables[] =
        u"SELECT t.name AS home, group_concat('ifnull(' || c.name || ', '''')', ' || ''|'' || ') AS cells "
        u"FROM sqlite_master t, pragma_table_info(t.name) c WHERE t.type = 'table' GROUP BY t.name";
    // The order of the rows does not matter, and equal rows of one table count once.
    std::set<std::string> settings;
    for (const auto tables = config_->Execute(kTables); !tables->Eof(); tables->MoveNext()) {
      const std::u16string home = tables->Field(u"home").Text(), cells = tables->Field(u"cells").Text();
      // The name of the table goes in front, so equal cells in two tables remain two lines.
      for (const std::string& row : Stored(u"SELECT " + cells + u" AS cells FROM " + home, {u"cells"}))
        settings.insert(text::ToUtf8(home) + ": " + row);
    }
    return settings;
  }

  // Announces the boxes listed for this page, in the order of the list; for a page that is not
  // listed it does nothing.
  void Expect(const std::vector<Said>& boxes, int page) {
    for (const Said& said : boxes)
      if (said.page == page) host_.ExpectBox(said.text, said.button);
  }

 private:
  // While the pages are only counted, nobody minds what the first one says.
  struct Indifferent : ui::ScriptedHost {
    // Takes the last button, so index 2 of three, and 0 where there are no buttons.
    size_t ShowBox(const ui::Box& box) override { return box.buttons.empty() ? 0 : box.buttons.size() - 1; }
    void Open(ui::Dialog& dialog, bool) override { ui::user::Key(dialog, ui::KeyCode::kEscape); }
    using ScriptedHost::Open;
  };

  // Finds the pages of this item, of the rows in its pane and then, by calling itself, of the
  // items below it.
  void Collect(const ui::TreeItem& item, const std::string& above, std::vector<Place>* places) {
    const std::string path = above + text::ToUtf8(item.name);
    {
      const Indifferent host;
      std::vector<std::string> paths = {path};
      frame().Select(item);
      // Rows with an item of their own are left out, since the walk reaches them as children. The
      // paths are gathered first because CollectPages selects something else, which would change
      // the rows during the loop.
      for (const ui::Pane::Row& row : frame().pane().rows)
        if (!row.item) paths.push_back(path + "/" + text::ToUtf8(row.cells[0]));
      for (const std::string& each : paths) CollectPages(each, places);
    }
    // The indifferent host is gone with the block above, so the test's own host has to take its
    // place again.
    ui::SetHost(&host_);
    for (const auto& child : item.children) Collect(*child, path + "/", places);
  }

  void CollectPages(const std::string& path, std::vector<Place>* places) {
    Select(path);
    frame().Do(MMC_VERB_PROPERTIES);
    // An item without properties opens no sheet and adds no places.
    if (!frame().sheet()) return;
    // Nothing has turned the page yet, so the current one is the page on which the sheet opens.
    first_pages_[path] = frame().sheet()->page().id();
    for (const ui::Page* page : frame().sheet()->pages()) places->push_back({path, page->id()});
    frame().sheet()->Cancel();
  }

  // For each path the number of the page on which its sheet opens. CollectPages fills it; Open and
  // OpenFlipped read it.
  std::map<std::string, int> first_pages_;
};

TEST_F(AllPagesTest, NoDialogFileHasAFlaw) {
  frame();
  EXPECT_THAT(ui::FindFlaws(ui::DefaultResources()), IsEmpty());
}

TEST_F(AllPagesTest, EachOpensSilentlyAndItsOkChangesNothing) {
  // The frame is made first, so that anything written while it starts is already part of `before`.
  frame();
  // Compares the bytes of the whole database file, so even storing an equal value again could be
  // noticed, and the count of refreshes.
  const auto settings = [this] { return std::pair(Refreshes(), sys::ReadWholeFile(folder() + "/config.mdb")); };
  const auto before = settings();
  ForEachPage([&](const Place& place, ConfigPage& page) {
    EXPECT_TRUE(page.ready());
    EXPECT_FALSE(page.modified());
    Expect(kSaidOnLeaving, place.page);
    EXPECT_TRUE(page.sheet()->Ok());
    // A plain comparison in EXPECT_TRUE keeps the whole database out of the message when it fails.
    EXPECT_TRUE(settings() == before);
  });
  EXPECT_THAT(ErrorLines(), IsEmpty());
}

TEST_F(AllPagesTest, EachShowsAgainWhatItHasSaved) {
  ForEachPage([&](const Place& place, ConfigPage& page) {
    const std::string state = text::ToUtf8(StateOf(page.root()));
    const DWORD refreshes = Refreshes();
    // Makes OK save the page although no field has been touched.
    page.SetModified();
    for (const auto* boxes : {&kSaidOnLeaving, &kSaidBeforeSaving, &kSaidAfterSaving}) Expect(*boxes, place.page);
    ASSERT_TRUE(page.sheet()->Ok());
    // One save tells the others exactly once.
    EXPECT_EQ(Refreshes(), refreshes + 1);
    // The page is opened again here, so its state comes from the database and not from the old
    // fields.
    EXPECT_EQ(text::ToUtf8(StateOf(Open(place).root())), state);
  });
  EXPECT_THAT(ErrorLines(), IsEmpty());
}

TEST_F(AllPagesTest, EachTakesWhatIsTypedWholeOrSaysThatItIsTooLong) {
  ForEachPage([&](const Place&, ConfigPage& page) {
    for (ui::EditControl* edit : OpenEditsOf(page.root())) {
      const std::u16string before = edit->text();
      // In an edit of a single line the line breaks around the 1 must vanish, leaving no spaces
      // and losing no text.
      if (!edit->element().Has("lines")) {
        ui::user::Type(*edit, u"\r\n1\r\n");
        EXPECT_TRUE(edit->text() == u"1") << edit->id();
      }
      // A limit of 0 means that there is none, and the edit is skipped.
      if (const size_t most = edit->limit().most()) {
        // One more than the limit or the present text, whichever is longer: a limit of 50 and a
        // text of 3 give 51.
        const std::u16string longer(std::max(most, before.size()) + 1, u'1');
        ui::user::Type(*edit, longer);
        // Announced only after the typing, which itself must stay silent. The complaint comes with
        // Apply, and the text is kept whole.
        host_.ExpectBox(ui::Dialog::kTooLong);
        EXPECT_FALSE(page.sheet()->Apply());
        host_.Verify();
        EXPECT_TRUE(edit->text() == longer) << edit->id();
      }
      // Put back, or this edit would make Apply refuse while the next one is being tried.
      ui::user::Type(*edit, before);
    }
  });
}

TEST_F(AllPagesTest, EachShowsWhatOthersHaveStoredAndItsApplyLeavesThat) {
  ForEachPage([&](const Place& place, ConfigPage& page) {
    const std::string state = text::ToUtf8(StateOf(page.root()));
    // The switches change behind the open page. It is then saved without a change of its own, and
    // must not write back the old values it still has.
    FlipAllSwitches();
    const std::set<std::string> theirs = AllSettings();
    page.SetModified();
    for (const auto* boxes : {&kSaidOnLeaving, &kSaidBeforeSaving, &kSaidAfterSaving}) Expect(*boxes, place.page);
    EXPECT_TRUE(page.sheet()->Apply());
    EXPECT_THAT(AllSettings(), testing::ContainerEq(theirs));
    page.sheet()->Discard();

    ui::Page& flipped = OpenFlipped(place);
    // The page has loaded flipped values; this puts the first ones back, and the refresh must make
    // it show the same as at the start.
    FlipAllSwitches();
    flipped.OnRefresh();
    EXPECT_EQ(text::ToUtf8(StateOf(flipped.root())), state);
  });
}

TEST_F(AllPagesTest, NoneDropsChangesUnasked) {
  ForEachPage([&](const Place&, ConfigPage& page) {
    page.SetModified();
    host_.ExpectBox(ui::Sheet::kDiscardQuestion, ui::kNo);
    EXPECT_FALSE(page.sheet()->Cancel());
    // No is preset, so pressing Enter at once keeps the changes.
    EXPECT_EQ(host_.boxes.back().preset, size_t(ui::kNo));
    EXPECT_TRUE(page.modified());
  });
}

TEST_F(AllPagesTest, ALockedDatabaseRefusesEachAndItLosesNothing) {
  ForEachPage([&](const Place& place, ConfigPage& page) {
    const std::string state = text::ToUtf8(StateOf(page.root()));
    const DWORD refreshes = Refreshes();
    // Held to the end of the check, so the database stays locked through the whole attempt to
    // save.
    const auto lock = LockDatabase();
    page.SetModified();
    // The boxes that follow a save are left out, since no save succeeds here.
    for (const auto* boxes : {&kSaidOnLeaving, &kSaidBeforeSaving}) Expect(*boxes, place.page);
    host_.ExpectBox(20005);
    ASSERT_FALSE(page.sheet()->Ok());
    // After the failure the page must be ready for another try: still modified, its fields as they
    // were, and no refresh sent for something that was not stored.
    EXPECT_TRUE(page.modified());
    EXPECT_EQ(text::ToUtf8(StateOf(page.root())), state);
    EXPECT_EQ(Refreshes(), refreshes);
  });
  // The failed saves must leave lines in the log, which other tests here expect to have no errors.
  EXPECT_THAT(ErrorLines(), testing::Not(IsEmpty()));
}

}  // namespace
}  // namespace console

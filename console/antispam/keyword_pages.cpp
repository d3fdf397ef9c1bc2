// The two pages of keyword checking: the words for a mail's text, and those for its subject.
#include "console/common/keyword_list.h"
#include "console/framework/config_page.h"
#include "platform/com/error.h"
#include "platform/ui/host.h"

namespace console {
namespace {

// What the pages differ in.
struct KeywordPlace {
  int dialog;
  LogTexts log_texts;
  keywords::Columns columns;
  int main_switch, option;
  const char16_t* switch_column;
  const char16_t* option_column;
  int list, remove, import_file, export_file;
};

constexpr KeywordPlace kBody = {.dialog = 218,
                                .log_texts = {.load_failed = u"Error loading antispam rule (0x%X)",
                                              .save_failed = u"Error saving antispam body settings (0x%X)"},
                                .columns = keywords::kBody,
                                .main_switch = 1186,
                                .option = 1019,
                                .switch_column = u"chkbody",
                                .option_column = u"chkrunonwords",
                                .list = 4046,
                                .remove = 1097,
                                .import_file = 1259,
                                .export_file = 1024};
constexpr KeywordPlace kSubject = {.dialog = 4028,
                                   .log_texts = {.load_failed = u"Error loading antispam subject rule (0x%X)",
                                                 .save_failed = u"Error saving antispam subject settings (0x%X)"},
                                   .columns = keywords::kSubject,
                                   .main_switch = 1187,
                                   .option = 1529,
                                   .switch_column = u"chksubject",
                                   .option_column = u"chkemail",
                                   .list = 4047,
                                   .remove = 1121,
                                   .import_file = 1103,
                                   .export_file = 4049};

class KeywordPage : public ConfigPage {
 protected:
  explicit KeywordPage(const KeywordPlace& place) : ConfigPage(place.dialog, place.log_texts), place_(place) {
    Bind(kRow, {column::TickAtOne(place.main_switch, place.switch_column),
                column::TickAtOne(place.option, place.option_column)});
    // The two ticks are bound to their columns above, but the list is not: it has its own Load,
    // Save and AfterSave, and this binding only lets it follow changes made elsewhere.
    AddBinding({.follow = [this] { Follow(); }});
    keywords_.SetDialogLabels(kConditionLabel, -1);
    keywords_.SetMinWordLength(keywords::kShortestWord);
    OnClick(kAddWord, [this] { keywords_.AddWord(); });
    OnClick(kAddCondition, [this] { keywords_.AddCondition(); });
    // value() needs a selected row. UpdateControls sees to that by enabling the button only while
    // exactly one row is selected.
    OnClick(kEdit, [this] { keywords_.EditRow(keywords_.first_selected().value()); });
    OnClick(place.remove, [this] { keywords_.DeleteSelected(); });
    OnClick(place.import_file, [this] { keywords_.ImportFromFile(); });
    OnClick(place.export_file, [this] { keywords_.ExportToFile(); });
    // UpdateControls decides on the edit and remove buttons by the selection alone. Dropping the
    // selection disables both when the main switch is turned off.
    OnClick(place.main_switch, [this] { keywords_.SelectNone(); });
  }

 private:
  enum { kDependants = 1000, kAddWord = 1120, kAddCondition = 1096, kEdit = 4050 };
  static constexpr int kConditionLabel = 164, kFull = 20502;
  static constexpr char16_t kRow[] = u"SELECT * FROM antispam";

  void Load() override {
    seen_ = keywords::ReadList(*Open(kRow), place_.columns);
    keywords_.LoadEncoded(seen_);
    // Cleared after the list is filled, so that a notice of change raised by the filling would not
    // pass for the user's work.
    is_list_changed_ = false;
  }

  // A list that was changed here follows when it is stored.
  void Follow() {
    if (is_list_changed_) return;
    keywords::StoredList stored = keywords::ReadList(*Open(kRow), place_.columns);
    // Both parts are compared, because the same words can be joined by other operators. An
    // unchanged list is left as it is.
    if (stored.words == seen_.words && stored.operands == seen_.operands) return;
    keywords_.FollowOthers(stored, seen_);
    seen_ = std::move(stored);
  }

  void UpdateControls() override {
    Item(kDependants).Enable(Button(place_.main_switch).checked());
    Button(kEdit).Enable(keywords_.selected_count() == 1);
    Button(place_.remove).Enable(keywords_.selected_count() > 0);
    Button(place_.export_file).Enable(keywords_.size() > 0);
  }

  // The robot and other consoles change the list too: one that was changed here follows, and any other is left alone.
  void Save() override {
    if (!is_list_changed_) return;
    const com::Ptr<_Recordset> row = Open(kRow, ado::Lock::kOptimistic);
    keywords::StoredList stored = keywords::ReadList(*row, place_.columns);
    // The exception leaves before WriteList, so the stored list stays as it was.
    if (!keywords_.FollowOthers(stored, seen_)) throw _com_error(E_FAIL, ui::Text(kFull));
    // Moved forward before the write, because the page's list already contains the merged changes.
    // If the write failed and the user tried again, an older state would make the same changes
    // look new a second time.
    seen_ = std::move(stored);
    keywords::WriteList(*row, place_.columns, keywords_.SaveEncoded());
    row->Update();
  }

  void AfterSave() override {
    // The flag survives until here, so a save that failed is tried again with the list. What was
    // just written becomes the last look; otherwise the user's own words would later seem to come
    // from others.
    if (std::exchange(is_list_changed_, false)) seen_ = keywords_.SaveEncoded();
  }

  void OnListChanged() {
    // Kept apart from the page's general mark of change: a tick modifies the page but must not
    // cause the list to be written.
    is_list_changed_ = true;
    Changed();
  }

  // Only a reference, so the place must outlive the page. kBody and kSubject are constants that
  // last as long as the program.
  const KeywordPlace& place_;
  // Declared after place_, because its initializer reads the list's number from there.
  CSortListCtrl keywords_{*this, place_.list, [this] { OnListChanged(); }};
  keywords::StoredList seen_;  // what the table held at the last look
  bool is_list_changed_ = false;
};

struct CPageAntiSpam final : KeywordPage {
  CPageAntiSpam() : KeywordPage(kBody) {}
};

struct CPageAntiSpamSubject final : KeywordPage {
  CPageAntiSpamSubject() : KeywordPage(kSubject) {}
};

const PagePlace kBodyPlace(SheetId::kKeywords, 1, MakePage<CPageAntiSpam>);
const PagePlace kSubjectPlace(SheetId::kKeywords, 2, MakePage<CPageAntiSpamSubject>);

}  // namespace
}  // namespace console

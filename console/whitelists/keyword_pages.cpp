// The pages with the words that make a mail welcome: in its text, and in its subject.
#include "console/common/sorted_string_list.h"
#include "console/common/text_dialogs.h"
#include "console/framework/list_page.h"
#include "console/framework/text_table.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CPageKWList: Error loading settings (0x%X)",
                                .save_failed = u"CPageKWList: Error saving settings (0x%X)"};

// Both pages use these numbers, so their dialogs have to give the same controls the same ones.
enum {
  kList = 1001,
  kListAndButtons = 1002,
  kOn = 1052,
  kWholeWords = 1053,
  kAdd = 1120,
  kRemove = 1121,
  kEdit = 1122
};
enum { kEditTitle = 22320 };

// What the two pages share: the list, its buttons and the dialog for words. A derived page names
// its table of words and its switches, which has to include `kOn`, because `UpdateControls` reads
// it.
class CPageKWList : public ListPage {
 protected:
  CPageKWList(int dialog_id, const char16_t* table, std::vector<Column> switches) : ListPage(dialog_id, kLogTexts) {
    Bind(u"SELECT * FROM keywordallow", std::move(switches));
    BindList(words_, TextTable({table, {u"word"}}));
    BindRows(words_, {kList, kAdd, kEdit, kRemove}, [this](const std::u16string& before) {
      // An empty word means a new entry, which gets no title of its own.
      CEntryEditDlg dialog(before.empty() ? 0 : kEditTitle);
      dialog.SetHelp(help());
      dialog.text = before;
      // One pass through the dialog can yield several words. Cancelling yields none.
      return dialog.DoModal() == ui::kOk ? dialog.entries : std::vector<std::u16string>();
    });
  }

 private:
  void UpdateControls() override { Item(kListAndButtons).Enable(Button(kOn).checked()); }

  SortedStringList words_{*this, kList, SortedStringList::Mode::kAscending};
};

// The switches of both pages are columns of the same settings table, while each has its own table
// of words. Only this one can ask for whole words.
struct CPageKWList1 final : CPageKWList {
  CPageKWList1()
      : CPageKWList(22302, u"keywordallowbody",
                    {column::TickAtOne(kOn, u"chkbody"), column::TickAtOne(kWholeWords, u"chkrunonwords")}) {}
};

struct CPageKWList2 final : CPageKWList {
  CPageKWList2() : CPageKWList(22303, u"keywordallowsubject", {column::TickAtOne(kOn, u"chksubject")}) {}
};

const PagePlace kBodyPlace(SheetId::kWhitelist, 3, MakePage<CPageKWList1>);
const PagePlace kSubjectPlace(SheetId::kWhitelist, 4, MakePage<CPageKWList2>);

}  // namespace
}  // namespace console

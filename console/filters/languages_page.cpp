// The page of the header checks on which mail is judged by the language of its character set.
#include <numeric>

#include "console/framework/config_page.h"
#include "console/framework/list_table.h"
#include "modules/hdrcheck/language_groups.h"
#include "platform/ui/list.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadLanguageSettings (0x%X)",
                                .save_failed = u"Error SaveLanguageSettings (0x%X)"};

// The ticks stand for rows of antispam2_charsets, one per ticked group, and are loaded and saved
// as one whole set of ids. The mode decides what the set means: 0 blocks the ticked groups, 1
// blocks all others.
class CPageLanguages final : public ConfigPage {
 public:
  CPageLanguages() : ConfigPage(10034, kLogTexts) {
    Bind(u"SELECT * FROM antispam2", {column::Tick(kSwitch, u"enable_charsets"),
                                      column::Radios({{kTickedAreSpam, 0}, {kOthersAreSpam, 1}}, u"charsets_mode")});
    const ListTable<DWORD> table = {.rows = {u"antispam2_charsets", {u"grpid"}},
                                    .read = [](_Recordset& record) { return DWORD(record.Field(u"grpid").Number(0)); },
                                    .write = [](DWORD id) { return Values{com::Variant(LONG(id))}; }};
    // Merging keeps what another console has stored meanwhile, where a plain overwrite would lose
    // it.
    BindWhole<Groups>({.read = [=] { return ReadRows(table); },
                       .show = [this](const Groups& stored) { Tick(stored); },
                       .shown = [this] { return TickedGroups(); },
                       .store = [=](const Groups& ids) { WriteRows(table, ids); },
                       .merge = WithChangesOfOthers<DWORD>});
  }

 private:
  enum { kDependants = 1000, kSwitch = 1011, kList = 1012, kTickedAreSpam = 1013, kOthersAreSpam = 1014 };
  enum { kWarning = 1015 };
  enum { kNoGroup = 340 };

  using Groups = std::vector<DWORD>;

  // The rows are made once, on the first load, with ids counting from 1: three names would give 1,
  // 2 and 3. Later loads only set the ticks. A stored id without a row ticks nothing and so is
  // missing from TickedGroups.
  void Tick(const Groups& ids) {
    if (groups_.size() == 0) {
      Groups all(std::size(hdrcheck::kLanguageGroupNames));
      std::iota(all.begin(), all.end(), 1);
      groups_.AddAll(std::move(all));
    }
    for (size_t i = 0; i < groups_.size(); ++i) groups_.SetTicked(i, std::ranges::count(ids, groups_.row(i)) > 0);
  }

  Groups TickedGroups() const {
    Groups ids;
    for (size_t i = 0; i < groups_.size(); ++i)
      if (groups_.ticked(i)) ids.push_back(groups_.row(i));
    return ids;
  }

  void UpdateControls() override {
    Item(kDependants).Enable(Button(kSwitch).checked());
    Item(kWarning).Show(Button(kSwitch).checked() && Button(kOthersAreSpam).checked());
  }

  // An empty set is refused only when the switch is on and the ticked groups are the blocked ones,
  // as nothing would be blocked then. With the other mode no ticks are needed.
  bool Validate() override {
    return !Button(kSwitch).checked() || Button(kOthersAreSpam).checked() || !TickedGroups().empty() ||
           Refuse(kNoGroup, kList);
  }

  ui::List<DWORD> groups_{*this,
                          kList,
                          {.text = [](DWORD id, int) { return std::u16string(hdrcheck::LanguageGroupName(id)); },
                           .rules = {.new_row = ui::Place::kInOrder}}};
};

const PagePlace kPlace(SheetId::kHeaderCheck, 3, MakePage<CPageLanguages>);

}  // namespace
}  // namespace console

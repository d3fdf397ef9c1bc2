// The page of the header checks on which mail is judged by the language of its character set.
#include "console/framework/config_page.h"
#include "console/framework/list_table.h"
#include "modules/hdrcheck/language_groups.h"
#include "platform/ui/list.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadLanguageSettings (0x%X)",
                                .save_failed = u"Error SaveLanguageSettings (0x%X)"};

class CPageLanguages final : public ConfigPage {
 public:
  CPageLanguages() : ConfigPage(10034, kLogTexts) {
    Bind(u"SELECT * FROM antispam2", {column::Tick(kSwitch, u"enable_charsets"),
                                      column::Radios({{kTickedAreSpam, 0}, {kOthersAreSpam, 1}}, u"charsets_mode")});
  }

 private:
  enum { kDependants = 1000, kSwitch = 1011, kList = 1012, kTickedAreSpam = 1013, kOthersAreSpam = 1014 };
  enum { kWarning = 1015 };
  enum { kNoGroup = 340 };

  void Load() override {
    std::vector<DWORD> ids;
    for (DWORD id = 1; id <= std::size(hdrcheck::kLanguageGroupNames); ++id) ids.push_back(id);
    groups_.AddAll(std::move(ids));
    Tick(ReadGroups());
    stored_groups_ = TickedGroups();
  }

  std::vector<DWORD> ReadGroups() const {
    std::vector<DWORD> ids;
    for (const com::Ptr<_Recordset> rows = table_.Read(); !rows->Eof(); rows->MoveNext())
      ids.push_back(DWORD(rows->Field(u"grpid").Number(0)));
    return ids;
  }

  void Tick(const std::vector<DWORD>& ids) {
    for (size_t i = 0; i < groups_.size(); ++i) groups_.SetTicked(i, std::ranges::count(ids, groups_.row(i)) > 0);
  }

  void UpdateControls() override {
    Item(kDependants).Enable(Button(kSwitch).checked());
    Item(kWarning).Show(Button(kSwitch).checked() && Button(kOthersAreSpam).checked());
  }

  bool Validate() override {
    return !Button(kSwitch).checked() || Button(kOthersAreSpam).checked() || !TickedGroups().empty() ||
           Refuse(kNoGroup, kList);
  }

  void Save() override {
    if (TickedGroups() == stored_groups_) return;  // another console may have changed them
    std::vector<DWORD> now = ReadGroups();
    Tick(WithChangesOfOthers(TickedGroups(), stored_groups_, now));
    stored_groups_ = std::move(now);
    table_.DeleteAll();
    const auto insert = table_.Inserter();
    for (const DWORD id : TickedGroups()) insert({com::Variant(LONG(id))});
  }

  void AfterSave() override { stored_groups_ = TickedGroups(); }

  std::vector<DWORD> TickedGroups() const {
    std::vector<DWORD> ids;
    for (size_t i = 0; i < groups_.size(); ++i)
      if (groups_.ticked(i)) ids.push_back(groups_.row(i));
    return ids;
  }

  const TableRows table_ = {u"antispam2_charsets", {u"grpid"}};
  std::vector<DWORD> stored_groups_;
  ui::List<DWORD> groups_{*this,
                          kList,
                          {.text = [](DWORD id, int) { return std::u16string(hdrcheck::LanguageGroupName(id)); },
                           .rules = {.new_row = ui::Place::kInOrder}}};
};

const PagePlace kPlace(SheetId::kHeaderCheck, 3, MakePage<CPageLanguages>);

}  // namespace
}  // namespace console

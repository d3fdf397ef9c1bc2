// The page that says which users get a digest.
#include "console/common/address_dialogs.h"
#include "console/common/file_prompts.h"
#include "console/common/sorted_string_list.h"
#include "console/framework/list_page.h"
#include "console/framework/text_table.h"
#include "outside/attendant/digest_settings.h"
#include "platform/ado/saved_recordset.h"

namespace console {
namespace {

using attendant::DigestUsers;

constexpr LogTexts kLogTexts = {
    .load_failed = u"CSpamDigestRecipList::LoadSettings() - Error getting settings (0x%X) %s",
    .save_failed = u"CSpamDigestRecipList::SaveSettings() - Error saving settings (0x%X) %s",
    .loading = u"CSpamDigestRecipList::LoadSettings() >>",
    .loaded = u"CSpamDigestRecipList::LoadSettings() <<",
    .saving = u"CSpamDigestRecipList::SaveSettings() >>",
    .saved = u"CSpamDigestRecipList::SaveSettings() <<"};

// Keeps the choice between only the listed users and all but them, with the list itself. Whether
// the digest is on belongs to the users' page; this one only asks and adapts its controls and its
// checks.
class CSpamDigestRecipList final : public ListPage {
 public:
  CSpamDigestRecipList() : ListPage(1190, kLogTexts) {
    Bind(u"SELECT * FROM digest",
         {column::Radios({{kOnly, LONG(DigestUsers::kOnlyListed)}, {kAllBut, LONG(DigestUsers::kAllButListed)}},
                         u"recips_reciplist")});
    // One description of the table serves both the loading and the import.
    const ListTable<std::u16string> table = TextTable({u"digest_recipients", {u"email"}});
    BindList(recipients_, table);
    BindImport(recipients_, kImport, table, AddressesInLine);
    BindRows(recipients_, {kList, kAdd, kEdit, kRemove}, AskForAddresses);
    OnClick(kExport, [this] { OnExport(); });
  }

 private:
  enum { kChoice = 1436, kOffNote = 1458, kOnly = 1451, kAllBut = 1452, kList = 1453 };
  enum { kAdd = 1090, kRemove = 1454, kEdit = 1455, kImport = 1310, kExport = 1311 };
  enum { kUsersPage = 1188, kUsersSwitch = 1263 };
  enum { kNobody = 564, kExportFailed = 20014 };

  // Answers for the switch as long as the users' page has no controls to ask.
  void LookAround() override { is_stored_on_ = Open(u"SELECT * FROM digest")->Field(u"recips_enabled").Number(0) == 1; }

  // As the page before this one shows it, applied or not.
  bool IsDigestOn() const {
    // A page without controls has no button yet, and so the stored value is used for it.
    for (const ui::Page* page : sheet()->pages())
      if (page->id() == kUsersPage && page->has_controls()) return page->Button(kUsersSwitch).checked();
    return is_stored_on_;
  }

  // The switch may have been clicked on the other page since this one was last shown, with nothing
  // here to tell of it.
  void OnSetActive() override {
    if (ready()) UpdateControls();
  }
  void UpdateControls() override {
    Item(kOffNote).Show(!IsDigestOn());
    Item(kChoice).Enable(IsDigestOn());
  }
  // An empty list is refused only where nobody would be left: the digest is on and goes to listed
  // users only. With "all but" an empty list excludes nobody.
  bool Validate() override {
    return !IsDigestOn() || !Button(kOnly).checked() || recipients_.total() > 0 || Refuse(kNobody, kAdd);
  }

  // The file has the table's ids, so the page applies itself first.
  void OnExport() {
    // A page that is not valid is not saved, and either failure ends the export before a file name
    // is asked for.
    if (modified() && !(Validate() && SaveNow())) return;
    const std::optional<std::string> path = PromptSaveFileName(XmlFiles());
    // Declared out here because the query fills it inside Attempt, where a failure is reported,
    // and the export reads it afterwards.
    com::Ptr<_Recordset> rows;
    if (path && Attempt(u"CSpamDigestRecipList::OnBtExport() - Exception while exporting (0x%X) %s", kExportFailed,
                        [&] { rows = Open(u"SELECT id, email FROM digest_recipients"); }))
      Export(*path, size_t(rows->RecordCount()), [&](const std::string& file) { ado::SaveRecordset(rows, file); });
  }

  SortedStringList recipients_{*this, kList, SortedStringList::Mode::kAscending};
  bool is_stored_on_ = false;
};

const PagePlace kPlace(SheetId::kDigest, 3, MakePage<CSpamDigestRecipList>);

}  // namespace
}  // namespace console

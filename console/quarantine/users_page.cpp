// The page that says which users another program is to mail about their quarantined mail.
#include "console/common/address_dialogs.h"
#include "console/common/file_prompts.h"
#include "console/common/list_xml.h"
#include "console/common/user_picker.h"
#include "console/common/validation.h"
#include "console/framework/list_page.h"
#include "console/framework/page_conditions.h"
#include "console/framework/text_table.h"
#include "platform/text/compare.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading user selection quarantine settings (0x%X) %s",
                                .save_failed = u"Error saving user selection quarantine settings (0x%X) %s",
                                .loading = u"CPageQuarantineUserSelection::LoadSettings() >>",
                                .loaded = u"CPageQuarantineUserSelection::LoadSettings() <<",
                                .saving = u"CPageQuarantineUserSelection::SaveSettings() >>",
                                .saved = u"CPageQuarantineUserSelection::SaveSettings() <<"};

// An address that does not pass the check yields nullopt instead of an exception, so one bad row
// does not by itself raise an error here.
std::optional<std::u16string> ReadValidAddress(_Recordset& record) {
  std::u16string address = record.Field(u"email").Text();
  return IsValidEmailAddressW(address) ? std::optional(std::move(address)) : std::nullopt;
}

class CPageQuarantineUserSelection final : public ListPage {
 public:
  CPageQuarantineUserSelection() : ListPage(1249, kLogTexts) {
    Bind(u"SELECT * FROM Quarantine", {column::Radios({{kListed, 1}, {kAll, 0}}, u"UserQuarUseUsersInList")});
    // The same description goes to BindList and BindImport, so stored and imported addresses share
    // one table, column and check. A change to it affects both.
    const ListTable<std::u16string> table = {
        .rows = {u"QuarantineUserList", {u"email"}}, .read = ReadValidAddress, .write = TextValues};
    BindList(users_, table);
    BindImport(users_, kImport, table, AddressesInLine);
    BindRows(users_, {kList, kAdd, kEdit, kRemove}, [this](const std::u16string& before) {
      // The node is asked each time the lambda runs, not once in the constructor. With a user list
      // of its own, addresses are typed, starting from the former value; otherwise one is picked
      // and the former value is not used.
      return HasOwnUserList(*m_pNode) ? AskForAddresses(before) : PickAddress();
    });
    OnClick(kExport, [this] { OnExport(); });
  }

 private:
  enum {
    kListed = 1495,
    kAll = 1496,
    kList = 1497,
    kAdd = 1120,
    kRemove = 1121,
    kEdit = 1122,
    kImport = 1103,
    kExport = 4049
  };
  enum { kNoAddress = 24112 };

  // Returns one address at most. An empty result means either that the picker was cancelled or
  // that the chosen user or group has no valid address as its shown text; only the second brings a
  // warning.
  static std::vector<std::u16string> PickAddress() {
    const std::optional<PickedUser> user = PickUser(COrvelAddrBook::kUsers | COrvelAddrBook::kGroups);
    if (!user) return {};
    if (IsValidEmailAddressW(user->shown)) return {user->shown};
    ui::Warn(kNoAddress, user->shown);
    return {};
  }

  // The list as it is shown, applied or not.
  void OnExport() {
    const std::optional<std::string> path = PromptSaveFileName(XmlFiles());
    if (!path) return;
    const std::vector<std::u16string> rows = AllRows(users_);
    // The lambda writes to the name that Export hands it, not to path, so Export decides which
    // file is written.
    Export(*path, rows.size(), [&](const std::string& file) {
      WriteXmlList(file, u"SELECT email FROM QuarantineUserList", {u"email"}, rows, TextValues);
    });
  }

  // Members are built after the base class and before the constructor's body, so the list is ready
  // when BindList takes it. The address serves as its own key, and the column number is ignored
  // because there is just one column.
  ui::List<std::u16string> users_{*this,
                                  kList,
                                  {.text = [](const std::u16string& address, int) { return address; },
                                   .key = [](const std::u16string& address) { return address; }}};
};

const PagePlace kPlace(SheetId::kQuarantine, 3, MakePage<CPageQuarantineUserSelection>);

}  // namespace
}  // namespace console

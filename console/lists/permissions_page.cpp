// The page with the addresses that may send a newsletter.
#include "console/common/address_dialogs.h"
#include "console/common/sorted_string_list.h"
#include "console/framework/list_page.h"
#include "console/framework/text_table.h"
#include "console/lists/list_server_node.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CLSPermissionsDlg::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CLSPermissionsDlg::SaveSettings Error saving settings (0x%X)"};

class CLSPermissionsDlg final : public ListPage {
 public:
  explicit CLSPermissionsDlg(const CLSItem& list) : ListPage(23602, kLogTexts), list_id_(list.list_id()) {
    // Ties the list box to the email column of those rows in ls_permissions whose listid is this
    // list's. The binding carries the addresses, so the class has no loading code of its own.
    BindList(senders_, TextTable({u"ls_permissions", {u"email"}, u"listid", com::Variant(list_id_)}));
    BindRows(senders_, {kList, kAdd, kEdit, kRemove}, AskForAddresses);
  }

 private:
  enum { kList = 1056, kAdd = 1120, kRemove = 1121, kEdit = 1122 };

  // Writes nothing itself. It makes saving fail once the list is gone, so that no addresses are
  // left behind for it.
  void Save() override { CheckListExists(list_id_); }

  const std::u16string list_id_;
  SortedStringList senders_{*this, kList, SortedStringList::Mode::kAscending};
};

// Depends on the mode alone: a newsletter has this page whether its table is mapped or its own.
const PagePlace kPlace(SheetId::kMailingList, 5,
                       MakeListPage<CLSPermissionsDlg>([](const ListKind& kind) { return kind.is_newsletter(); }));

}  // namespace
}  // namespace console

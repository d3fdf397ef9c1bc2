// The page with the senders and recipients whose mail does not get a disclaimer.
#include "console/common/address_dialogs.h"
#include "console/content/party.h"
#include "console/framework/item_folders.h"
#include "console/framework/list_page.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading the disclaimer's exclusions (0x%X)",
                                .save_failed = u"Error saving the disclaimer's exclusions (0x%X)"};

std::optional<Party> ReadExclusion(_Recordset& record) {
  const std::u16string object = record.Field(u"object").Text();
  return object.empty() ? std::nullopt : std::optional(Party::Stored(object));
}

class CPageDiscExclusions final : public ListPage {
 public:
  explicit CPageDiscExclusions(const ItemNode& disclaimer) : ListPage(1262, kLogTexts) {
    BindList(exclusions_,
             {.rows = {u"Disclaimers_Exclusions", {u"object"}, u"disclaimerid", com::Variant(disclaimer.id())},
              .read = ReadExclusion,
              .write = [](const Party& row) { return Values{com::Variant(row.id)}; },
              .look_up = &Party::LookUp});
    BindRemove(kList, kRemove);
    OnClick(kAddAddress, [this] {
      CEmailEntryDlg dialog;
      if (dialog.DoModal() == ui::kOk) AddRow(exclusions_, Party::Typed(dialog.address));
    });
    OnClick(kAddUser, [this] {
      if (const std::optional<Party> user = Party::Pick(COrvelAddrBook::kUsers)) AddRow(exclusions_, *user);
    });
  }

 private:
  enum { kList = 1056, kAddAddress = 1120, kRemove = 1121, kAddUser = 1122 };

  // Earlier entries may have one address in several spellings.
  ui::List<Party> exclusions_{
      *this,
      kList,
      {.text = &Party::Cell, .key = &Party::id, .rules = {.order = ui::Order::kLanguage}, .icon = &Party::Icon}};
};

const PagePlace kPlace(SheetId::kDisclaimer, 4, MakeItemPage<CPageDiscExclusions>);

}  // namespace
}  // namespace console

// The page with the domains that the server takes mail for.
#include "console/common/host_dialogs.h"
#include "console/framework/described_entry.h"
#include "console/framework/list_page.h"
#include "platform/text/compare.h"
#include "platform/text/domain.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadLocalDomainSettings (0x%X)",
                                .save_failed = u"Error SaveLocalDomainSettings (0x%X)"};

class CPageLocalDomains final : public ListPage {
 public:
  CPageLocalDomains() : ListPage(10036, kLogTexts) {
    // The order of the table matters: digests are sent from its first domain with a dot.
    BindList(domains_, DescribedEntry::Table(u"domain_list", u"Cannot add list item (dupe)"));
    BindRows(domains_, {kList, kAdd, kEdit, kRemove}, AskForDomain, kListedAlready);
  }

 private:
  enum { kList = 1056, kAdd = 1120, kRemove = 1121, kEdit = 1122 };
  enum { kListedAlready = 253, kAddTitle = 21001, kExample = 21002 };

  static std::optional<DescribedEntry> AskForDomain(const DescribedEntry& before) {
    CHostEntryDlg dialog;
    dialog.SetTitle(ui::Text(kAddTitle));
    dialog.SetHint(ui::Text(kExample));
    dialog.shows_description = true;
    dialog.host = before.entry;
    dialog.description = before.description;
    if (dialog.DoModal() != ui::kOk) return std::nullopt;
    if (dialog.host.ends_with('.')) dialog.host.pop_back();  // no address would match it
    return DescribedEntry{text::AsciiDomain(dialog.host), dialog.description};
  }

  ui::List<DescribedEntry> domains_{*this, kList, DescribedEntry::Switches()};
};

const PagePlace kPlace(SheetId::kGeneralSettings, 3, MakePage<CPageLocalDomains>);

}  // namespace
}  // namespace console

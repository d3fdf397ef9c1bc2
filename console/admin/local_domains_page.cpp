// The page with the domains that the server takes mail for. Whoever removes one hears of the settings that name it.
#include "console/common/host_dialogs.h"
#include "console/framework/described_entry.h"
#include "console/framework/list_page.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "pullsvc/down_conf.h"

namespace console {
namespace {

enum { kStillUsed = 21003, kDisclaimer, kMailingList, kAdministrator, kPop3 };

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadLocalDomainSettings (0x%X)",
                                .save_failed = u"Error SaveLocalDomainSettings (0x%X)"};

bool IsInDomain(std::u16string_view address, std::u16string_view domain) {
  return text::Address(address).domain() == text::Domain(domain);
}

// A line for each.
std::u16string UsesOf(const std::u16string& domain) {
  std::u16string uses;
  const auto add = [&uses](int text_id, const std::u16string& name) { uses += u"\n" + ui::Text(text_id, name); };
  const auto add_rows = [&](const char16_t* query, int text_id) {
    for (const auto rows = ExecuteConfig(query, {com::Variant(domain)}); !rows->Eof(); rows->MoveNext())
      add(text_id, rows->Field(u"name").Text());
  };
  add_rows(u"SELECT displayname AS name FROM disclaimers WHERE object_id = ?", kDisclaimer);
  add_rows(u"SELECT listname || '@' || domain AS name FROM ls_settings WHERE domain = ?", kMailingList);
  const std::u16string administrator = OpenConfig(u"SELECT * FROM administrator")->Field(u"object_id").Text();
  if (IsInDomain(administrator, domain)) add(kAdministrator, administrator);

  pullsvc::CScheme scheme;
  pullsvc::CDownConf fetching;
  if (scheme.Init()) fetching.ReadConfData(scheme);
  for (const pullsvc::Mailbox& mailbox : fetching.mailboxes)
    if (IsInDomain(text::FromUtf8(mailbox.alternate_address), domain)) add(kPop3, text::FromUtf8(mailbox.Name()));
  return uses;
}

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
    return DescribedEntry{text::Domain(dialog.host).text(), dialog.description};
  }

  void Load() override { stored_ = AllRows(domains_); }
  void AfterSave() override { Load(); }

  bool BeforeSave() override {
    std::u16string uses;
    const auto read = [&] {
      const std::vector<std::u16string> present = ReadLocalDomains();
      for (const DescribedEntry& row : stored_) {
        const std::u16string domain = text::Domain(row.entry).text();
        if (!domains_.Contains(row) && std::ranges::count(present, domain) > 0) uses += UsesOf(domain);
      }
    };
    if (const std::optional<Failure> failure = FailureOf(read))
      g_consoleSettings.Log(kError, u"Error looking for the uses of a domain (0x%X)", failure->code);
    return uses.empty() || ui::Ask(kStillUsed, uses);
  }

  std::vector<DescribedEntry> stored_;
  ui::List<DescribedEntry> domains_{*this, kList, DescribedEntry::Switches()};
};

const PagePlace kPlace(SheetId::kGeneralSettings, 3, MakePage<CPageLocalDomains>);

}  // namespace
}  // namespace console

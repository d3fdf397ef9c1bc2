// The page with the domains that the server takes mail for. Whoever removes one hears of the settings that name it.
#include <set>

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

// Another setting that names a domain, as a line of the question says it.
struct Use {
  text::Domain domain;
  std::u16string line;
};

std::vector<Use> UsesOfDomains() {
  std::vector<Use> uses;
  const auto add = [&](int text_id, const text::Domain& domain, const std::u16string& name) {
    uses.push_back({domain, u"\n" + ui::Text(text_id, name)});
  };
  const auto add_rows = [&](const char16_t* query, int text_id) {
    for (const auto rows = OpenConfig(query); !rows->Eof(); rows->MoveNext())
      add(text_id, text::Domain(rows->Field(u"domain").Text()), rows->Field(u"name").Text());
  };
  add_rows(u"SELECT object_id AS domain, displayname AS name FROM disclaimers", kDisclaimer);
  add_rows(u"SELECT domain, listname || '@' || domain AS name FROM ls_settings", kMailingList);
  const std::u16string administrator = OpenConfig(u"SELECT * FROM administrator")->Field(u"object_id").Text();
  add(kAdministrator, text::Address(administrator).domain(), administrator);

  pullsvc::CScheme scheme;
  pullsvc::CDownConf fetching;
  if (scheme.Init()) fetching.ReadConfData(scheme);
  for (const pullsvc::Mailbox& mailbox : fetching.mailboxes)
    add(kPop3, text::Address(text::FromUtf8(mailbox.alternate_address)).domain(), text::FromUtf8(mailbox.Name()));
  return uses;
}

class CPageLocalDomains final : public ListPage {
 public:
  CPageLocalDomains() : ListPage(10036, kLogTexts) {
    // The order of the table matters: digests are sent from its first domain with a dot.
    BindList(domains_, DescribedEntry::Table(u"domain_list", u"Cannot add list item (dupe)"));
    BindRows(domains_, {kList, kAdd, kEdit, kRemove}, AskForDomains, kListedAlready);
  }

 private:
  enum { kList = 1056, kAdd = 1120, kRemove = 1121, kEdit = 1122 };
  enum { kListedAlready = 253, kAddTitle = 21001, kExample = 21002, kEditTitle = 20509 };

  static std::vector<DescribedEntry> AskForDomains(const DescribedEntry& before) {
    CHostEntryDlg dialog;
    dialog.SetTitle(ui::Text(before.entry.empty() ? kAddTitle : kEditTitle));
    dialog.SetHint(ui::Text(kExample));
    dialog.shows_description = dialog.takes_several = true;
    dialog.host = before.entry;
    dialog.description = before.description;
    std::vector<DescribedEntry> rows;
    if (dialog.DoModal() != ui::kOk) return rows;
    for (const std::u16string& domain : dialog.hosts) rows.push_back({text::Domain(domain).text(), dialog.description});
    return rows;
  }

  void Load() override { stored_ = AllRows(domains_); }
  void AfterSave() override { Load(); }

  // The list may be long, so what names a domain is looked up in it, and not the other way round.
  std::u16string UsesOfRemoved() const {
    std::vector<Use> uses = UsesOfDomains();
    std::erase_if(uses, [this](const Use& use) {
      return use.domain.empty() || domains_.Contains({use.domain.text(), u""});
    });
    if (uses.empty()) return {};
    std::set<text::Domain> before, present;
    for (const DescribedEntry& row : stored_) before.emplace(row.entry);
    // One that another has removed already is not ours to ask about.
    for (const std::u16string& domain : ReadLocalDomains()) present.emplace(domain);
    std::u16string lines;
    for (const Use& use : uses)
      if (before.contains(use.domain) && present.contains(use.domain)) lines += use.line;
    return lines;
  }

  bool BeforeSave() override {
    std::u16string uses;
    if (const std::optional<Failure> failure = FailureOf([&] { uses = UsesOfRemoved(); }))
      g_consoleSettings.Log(kError, u"Error looking for the uses of a domain (0x%X)", failure->code);
    return uses.empty() || ui::Ask(kStillUsed, uses);
  }

  std::vector<DescribedEntry> stored_;
  ui::List<DescribedEntry> domains_{*this, kList, DescribedEntry::Switches()};
};

const PagePlace kPlace(SheetId::kGeneralSettings, 3, MakePage<CPageLocalDomains>);

}  // namespace
}  // namespace console

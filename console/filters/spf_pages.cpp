// The pages of the SPF check: how strict it is, and which mail it spares.
#include <arpa/inet.h>

#include "console/common/address_dialogs.h"
#include "console/common/host_check.h"
#include "console/common/host_dialogs.h"
#include "console/filters/perimeter_notice.h"
#include "console/framework/described_entry.h"
#include "console/framework/list_page.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr LogTexts kGeneralLog = {
    .load_failed = u"CPageSPFGeneral::LoadSettings() - Error loading spf settings (0x%X)",
    .save_failed = u"CPageSPFGeneral::SaveSettings() - Error saving spf settings (0x%X)",
    .loading = u"CPageSPFGeneral::LoadSettings() >>",
    .loaded = u"CPageSPFGeneral::LoadSettings() <<",
    .saving = u"CPageSPFGeneral::SaveSettings() >>",
    .saved = u"CPageSPFGeneral::SaveSettings() <<",
};
constexpr LogTexts kExceptionsLog = {.load_failed = u"Error loading wlist settings (0x%X)",
                                     .save_failed = u"Error saving spf wlist settings (0x%X)"};

constexpr char16_t kSettingsRow[] = u"SELECT * FROM spfmain WHERE id = 1";

// An installation has the row, unless somebody has deleted it. What the pages show is then that of the new one.
void EnsureSettingsRow() {
  // An existing row is left alone, whatever it holds, so calling this from both pages does no harm
  // to stored settings.
  if (!OpenConfig(kSettingsRow)->Eof()) return;
  ChangeConfig([] {
    // The new row has level 0, trusts forwarders and has both exception lists off.
    ExecuteConfig(
        u"INSERT INTO spfmain (id, rejlevel, trustedforwarder, ipallow, recipwhitelist) VALUES (1, 0, 1, 0, 0)");
  });
}

class CPageSPFGeneral final : public ConfigPage {
 public:
  CPageSPFGeneral() : ConfigPage(19287, kGeneralLog) {
    const auto show = [](ui::Dialog& page, ado::Field& field) {
      const LONG stored = field.Number(0);
      // A stored level outside 0 to 3 is shown as the strictest: both 7 and -1 put the slider at
      // 3. A missing value counts as 0.
      page.Slider(kSlider).SetPosition(stored >= 0 && stored <= kStrictest ? stored : kStrictest);
    };
    // This binding stands before that of the row, so that the row exists when its columns are
    // read.
    AddBinding({.load = EnsureSettingsRow});
    // Only the showing is special here; the value to save is taken from the slider as for any
    // other column.
    Bind(kSettingsRow, {{u"rejlevel", show, column::Slider(kSlider, u"rejlevel").value}});
    OnClick(kTest, [this] { RunHostCheck(hostcheck::kSpf, Button(kTest)); });
  }

 private:
  enum { kTest = 1090, kLevelName = 1479, kSlider = 4178, kLevelDescription = 4180 };
  // The texts lie in the order of the levels, so level 2 has the name 46 and the description 10. A
  // further level needs a text at the end of both runs as well as a higher kStrictest.
  enum { kFirstDescription = 8, kFirstName = 44 };  // of level 0; the others follow
  static constexpr LONG kStrictest = 3;

  LONG level() const { return Slider(kSlider).position(); }

  void UpdateControls() override {
    Label(kLevelName).SetText(ui::Text(kFirstName + level()));
    Label(kLevelDescription).SetText(ui::Text(kFirstDescription + level()));
    // The test is offered only when nothing is left to save and the check is on, so the level
    // shown is also the stored one.
    Button(kTest).Enable(!modified() && level() > 0);
  }

  bool BeforeSave() override {
    // The notice informs and does not decide: the save goes on in any case. At level 0 the check
    // is off, and there is nothing to point out.
    if (level() > 0) ShowPerimeterNotice({.page = u"CPageSPFGeneral", .behind_others = 535, .at_perimeter = 511});
    return true;
  }
};

// The last number of an IPv4 address weighs most. Networks and IPv6 addresses come behind all of them.
int CompareIP(const DescribedEntry& a, const DescribedEntry& b, int) {
  const auto value = [](const DescribedEntry& row) { return le32toh(inet_addr(text::ToAnsi(row.entry).c_str())); };
  const DWORD first = value(a), second = value(b);
  // The values are compared, not subtracted, because an unsigned difference would wrap round and
  // could get the wrong sign.
  return (first > second) - (first < second);
}

class CPageSPFWList final : public ListPage {
 public:
  CPageSPFWList() : ListPage(19288, kExceptionsLog) {
    AddBinding({.load = EnsureSettingsRow});
    Bind(kSettingsRow, {column::TickAtOne(kUseServers, u"ipallow"), column::TickAtOne(kUseAddresses, u"recipwhitelist"),
                        column::TickAtOne(kTrustForwarders, u"trustedforwarder")});
    BindList(servers_, DescribedEntry::Table(u"spfipwlist", u"CPageSPFWList::Cannot add list item ip (dupe)"));
    BindList(addresses_, DescribedEntry::Table(u"spfrecwlist", u"CPageSPFWList::Cannot add list item rec (dupe)"));
    // The ids are given in the order list, add, edit, remove. Both lists share Ask, each with the
    // dialog for its kind of entry.
    BindRows(servers_, {kServers, kAddServer, kEditServer, kRemoveServer}, Ask<CIPEntryDlg>);
    BindRows(addresses_, {kAddresses, kAddAddress, kEditAddress, kRemoveAddress}, Ask<CAddressEntryDlg>);
  }

 private:
  enum { kServersPart = 1001, kServers = 1003, kAddServer = 1005, kRemoveServer = 1006, kUseServers = 1009 };
  enum { kAddressesPart = 1002, kAddresses = 1004, kAddAddress = 1007, kRemoveAddress = 1008, kUseAddresses = 1010 };
  enum { kTrustForwarders = 1011, kEditServer = 1012, kEditAddress = 1013 };

  void UpdateControls() override {
    // An unticked list only has its controls disabled; its entries are not removed here.
    Item(kServersPart).Enable(Button(kUseServers).checked());
    Item(kAddressesPart).Enable(Button(kUseAddresses).checked());
  }

  template <class Input>
  static std::optional<DescribedEntry> Ask(const DescribedEntry& before) {
    Input dialog;
    // The assignment is compiled only for a dialog type that has this member, so one template
    // serves dialogs with and without it.
    if constexpr (requires { dialog.shows_description; }) dialog.shows_description = true;
    dialog.address = before.entry;
    dialog.description = before.description;
    // Any end but kOk gives no entry, which differs from an entry with empty texts.
    if (dialog.DoModal() != ui::kOk) return std::nullopt;
    return DescribedEntry{dialog.address, dialog.description};
  }

  // Only the servers need an order of their own; the addresses use the default one.
  ui::List<DescribedEntry> servers_{*this, kServers, DescribedEntry::Switches(CompareIP)};
  ui::List<DescribedEntry> addresses_{*this, kAddresses, DescribedEntry::Switches()};
};

const PagePlace kGeneralPlace(SheetId::kSpf, 1, MakePage<CPageSPFGeneral>);
const PagePlace kExceptionsPlace(SheetId::kSpf, 2, MakePage<CPageSPFWList>);

}  // namespace
}  // namespace console

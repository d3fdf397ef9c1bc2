// The page with the servers and networks whose mail is welcome.
#include "common/ipaddress/ip_list.h"
#include "console/common/host_dialogs.h"
#include "console/framework/list_page.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CPageWhiteListIP: Error loading settings (0x%X)",
                                .save_failed = u"CPageWhiteListIP: Error saving settings (0x%X)"};

// The text that stands in the mask column for an entry that can't be parsed.
constexpr int kIgnored = 22321;

// One row of the list, kept as it was typed. Validity, sort key and icon are worked out from
// `Canonical` each time, so there is no second state to keep in step.
struct Network {
  static std::optional<Network> Read(_Recordset& record) {
    Network network{record.Field(u"ip").Text(), record.Field(u"mask").Text(), record.Field(u"description").Text()};
    // A record without an address is dropped; an empty mask or description is kept.
    return network.ip.empty() ? std::nullopt : std::optional(std::move(network));
  }
  // The order has to match the columns named in `BindList`: ip, mask, description.
  Values Write() const { return {com::Variant(ip), com::Variant(mask), com::Variant(description)}; }
  bool operator==(const Network&) const = default;

  bool HasPrefix() const { return ip.find(u'/') != ip.npos; }  // the mask does not count then
  // As the filter reads it, in a form that sorts by number. Empty for what it ignores.
  std::u16string Canonical() const {
    IPEntry entry;
    // With a prefix the address is parsed as it stands; without one, the mask is joined to it by a
    // backslash.
    if (!ParseIPEntry(text::ToUtf8(HasPrefix() ? ip : ip + u'\\' + mask), &entry)) return {};
    return text::FromUtf8(FormatIPEntry(entry));
  }
  bool IsValid() const { return !Canonical().empty(); }

  std::u16string Cell(int column) const {
    // Column 0 is the address, 2 the description, and the mask column doubles as the place for the
    // notice.
    return column == 0 ? ip : column == 2 ? description : IsValid() ? mask : ui::Text(kIgnored);
  }
  // Two spellings of the same network share a key. An entry that can't be parsed falls back on its
  // raw text, so that it still has one.
  std::u16string Key() const { return IsValid() ? Canonical() : ip + u'\\' + mask; }
  std::string Icon() const { return IsValid() ? "network" : "warning"; }
  static int Compare(const Network& a, const Network& b, int column) {
    // The address column goes by key, hence by number; as plain text, 10 would come before 9.
    return column == 0 ? a.Key().compare(b.Key()) : text::CompareNoCase(a.Cell(column), b.Cell(column));
  }

  std::u16string ip, mask, description;
};

class CPageWhiteListIP final : public ListPage {
 public:
  CPageWhiteListIP() : ListPage(22304, kLogTexts) {
    Bind(u"SELECT * FROM edt", {column::Tick(kOn, u"ipallow")});
    BindList(networks_,
             {.rows = {u"ipallow", {u"ip", u"mask", u"description"}}, .read = Network::Read, .write = &Network::Write});
    BindRows(networks_, {kList, kAdd, kEdit, kRemove}, [this](const Network& network) { return AskFor(network); });
  }

 private:
  enum { kList = 1001, kListAndButtons = 1002, kOn = 1052, kAdd = 1120, kRemove = 1121, kEdit = 1122 };

  void UpdateControls() override { Item(kListAndButtons).Enable(Button(kOn).checked()); }

  // Returns nothing if the dialog is cancelled.
  std::optional<Network> AskFor(const Network& network) const {
    CIPSubnetInput dialog;
    dialog.SetHelp(help());
    // Both fields start with the address, whichever of them the dialog then uses. They are joined
    // again on return, which relies on the other one coming back empty.
    dialog.address = dialog.subnet = network.ip;
    // A mask beside a prefix has no effect, so it is not offered.
    if (!network.HasPrefix()) dialog.mask = network.mask;
    dialog.description = network.description;
    if (dialog.DoModal() != ui::kOk) return std::nullopt;
    return Network{dialog.address + dialog.subnet, dialog.mask, dialog.description};
  }

  ui::List<Network> networks_{
      *this,
      kList,
      {.text = &Network::Cell, .key = &Network::Key, .compare = Network::Compare, .icon = &Network::Icon}};
};

const PagePlace kPlace(SheetId::kWhitelist, 5, MakePage<CPageWhiteListIP>);

}  // namespace
}  // namespace console

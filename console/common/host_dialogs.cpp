/*
 * Checks what is entered in the dialogs for hosts, an IP address, a single address or network, and
 * a proxy. The constructors bind controls to fields, Prepare sets up the rest, and Accept tests
 * the input and ends in Refuse, with a message and the control at fault, if something is wrong.
 * Where a dialog offers choices, UpdateControls enables just the inputs that the current choice
 * needs, at the start and after each click.
 */
#include "console/common/host_dialogs.h"

#include "common/ipaddress/ip_list.h"
#include "console/common/ip_address.h"
#include "console/common/settings.h"
#include "console/common/validation.h"
#include "platform/text/convert.h"

namespace console {
namespace {

enum Field {
  kHost = 216,
  kIp = 1013,
  kPassword = 1171,
  kDescription = 1183,
  kHint = 1199,
  kSingle = 1216,
  kNetwork = 1219,
  kUseProxy = 1263,
  kAddress = 1381,
  kSubnet = 1406,
  kMask = 1407,
  kPort = 1430,
  kUseCredentials = 1431,
  kUser = 1432,
  kProxyType = 1461,
};
enum Message {
  kNoDomain = 103,
  kNoPassword = 457,
  kNoPort = 471,
  kNoProxy = 472,
  kNoUser = 473,
  kNoIp = 513,
  kPrefixAndMask = 725,
  kOtherKindOfMask = 20500,
};

constexpr size_t kLongestName = 255;  // as the tables have it
constexpr char16_t kHostMaskV4[] = u"255.255.255.255";
constexpr char16_t kHostMaskV6[] = u"ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff";

// Of a valid address.
bool HasPrefix(std::u16string_view address) {
  return address.find(u'/') != address.npos;
}
bool IsV6(std::u16string_view address) {
  return address.find(u':') != address.npos;
}

}  // namespace

CHostEntryDlg::CHostEntryDlg() : EntryDialog(10021) {
  Bind(kHost, host);
  Bind(kDescription, description);
}

void CHostEntryDlg::Prepare() {
  Item(kDescription).Show(shows_description);
  if (!hint_.empty()) Label(kHint).SetText(hint_);
}

bool CHostEntryDlg::Accept() {
  const std::vector<std::u16string_view> names = WordsIn(Trim(kHost));
  const auto is_name = [](std::u16string_view name) { return name.size() <= kLongestName && IsValidDomainW(name); };
  // all_of is true for an empty list, so an empty box needs its own test. One bad name refuses the
  // whole entry.
  if (names.empty() || (names.size() > 1 && !takes_several) || !std::ranges::all_of(names, is_name))
    return Refuse(kNoDomain, kHost);
  hosts.assign(names.begin(), names.end());
  if (hosts.size() == 1) Edit(kHost).SetText(hosts[0]);  // without a comma behind it
  return true;
}

CIPEntryDlg::CIPEntryDlg() : EntryDialog(19286) {
  Bind(kIp, address);
  Bind(kDescription, description);
}

void CIPEntryDlg::Prepare() {
  Item(kDescription).Show(shows_description);
}

bool CIPEntryDlg::Accept() {
  return IsValidIPAddress(Trim(kIp)) || Refuse(kNoIp, kIp);
}

CIPSubnetInput::CIPSubnetInput() : EntryDialog(1126) {
  Bind(kDescription, description);
  On(ui::Event::kClicked, {kSingle, kNetwork}, [this] { UpdateControls(); });
}

void CIPSubnetInput::InitAddress(int index, const std::u16string& text) {
  // The index must be 0 to 2, in this order.
  constexpr int kEdits[] = {kAddress, kSubnet, kMask};
  g_consoleSettings.Log(kInfo, u"CIPSubnetInput::InitAddress(%d, %s) >> ", index, text);
  Edit(kEdits[index]).SetText(text);
  g_consoleSettings.Log(kInfo, u"CIPSubnetInput::InitAddress() << ");
}

void CIPSubnetInput::Prepare() {
  InitAddress(0, address);
  InitAddress(1, subnet);
  InitAddress(2, mask);
  const bool is_single = mask.empty() || mask == kHostMaskV4 || mask == kHostMaskV6;
  Button(is_single ? kSingle : kNetwork).Choose();
  UpdateControls();
  Item(is_single ? kAddress : kSubnet).Focus();
}

void CIPSubnetInput::UpdateControls() {
  Enable({kAddress}, Button(kSingle).checked());
  Enable({kSubnet, kMask}, Button(kNetwork).checked());
}

bool CIPSubnetInput::Accept() {
  return Button(kSingle).checked() ? AcceptAddress() : AcceptSubnet();
}

bool CIPSubnetInput::AcceptAddress() {
  if (!IsValidIPAddress(Trim(kAddress))) return Refuse(kNoIp, kAddress);
  address = Edit(kAddress).text();
  subnet.clear();
  mask = HasPrefix(address) ? u"" : IsV6(address) ? kHostMaskV6 : kHostMaskV4;
  return true;
}

bool CIPSubnetInput::AcceptSubnet() {
  const std::u16string& new_subnet = Trim(kSubnet);
  const std::u16string& new_mask = Trim(kMask);
  if (new_subnet.empty()) return Refuse(kNoIp, kSubnet);
  if (new_mask.empty()) return Refuse(kNoIp, kMask);
  if (HasPrefix(new_subnet)) return Refuse(kPrefixAndMask, kSubnet);
  if (!IsValidIPAddress(new_subnet)) return Refuse(kNoIp, kSubnet);
  if (!IsValidIPAddress(new_mask)) return Refuse(kNoIp, kMask);
  if (IsV6(new_subnet) != IsV6(new_mask)) return Refuse(kOtherKindOfMask, kMask);
  if (IPEntry entry; !ParseIPEntry(text::ToAnsi(new_subnet + u'\\' + new_mask), &entry)) return Refuse(kNoIp, kMask);
  // The fields change only after the last test, so a refused entry leaves all three as they were.
  address.clear();
  subnet = new_subnet;
  mask = new_mask;
  return true;
}

CUpdateServerDlg::CUpdateServerDlg() : EntryDialog(1181) {
  Bind(kAddress, proxy.address);
  Bind(kPort, proxy.port);
  Bind(kUser, proxy.user);
  Bind(kPassword, proxy.password);
  On(ui::Event::kClicked, {kUseProxy, kUseCredentials}, [this] { UpdateControls(); });
}

void CUpdateServerDlg::Prepare() {
  Button(kUseProxy).SetChecked(proxy.uses_proxy);
  Button(kUseCredentials).SetChecked(proxy.uses_credentials);
  Combo(kProxyType).Select(0);
  UpdateControls();
}

void CUpdateServerDlg::UpdateControls() {
  Enable({kAddress, kPort, kUseCredentials}, Button(kUseProxy).checked());
  // Both boxes count: switching the proxy off disables the credentials even while their own box
  // stays ticked.
  Enable({kUser, kPassword, kProxyType}, Button(kUseProxy).checked() && Button(kUseCredentials).checked());
}

bool CUpdateServerDlg::IsProxyValid() {
  if (!IsValidDomainW(Trim(kAddress))) return Refuse(kNoProxy, kAddress);
  // A port that yields no number counts as 0 and so fails the range test.
  const long long number = Edit(kPort).number().value_or(0);
  if (number < 1 || number > 65535) return Refuse(kNoPort, kPort);
  if (!Button(kUseCredentials).checked()) return true;
  if (Edit(kUser).text().empty()) return Refuse(kNoUser, kUser);
  return !Edit(kPassword).text().empty() || Refuse(kNoPassword, kPassword);
}

bool CUpdateServerDlg::Accept() {
  // Settings that nobody has touched are accepted unchecked, so old values that would not pass do
  // not keep the dialog from closing with OK.
  if (!IsModified()) return true;
  if (Button(kUseProxy).checked() && !IsProxyValid()) return false;
  // The constructor binds only the text boxes, so the two check boxes are copied by hand.
  proxy.uses_proxy = Button(kUseProxy).checked();
  proxy.uses_credentials = Button(kUseCredentials).checked();
  return true;
}

}  // namespace console

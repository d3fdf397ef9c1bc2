// The page with the preferred update server, and the proxy through which all updates are fetched.
#include "console/common/host_dialogs.h"
#include "console/common/hyper_link.h"
#include "console/common/validation.h"
#include "console/framework/config_page.h"
#include "outside/cryptolib/cryptolib.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error CPageUpdates::LoadSettings (0x%X)",
                                .save_failed = u"Error CPageUpdates::SaveSettings (0x%X)",
                                .loading = u"CPageUpdates::LoadSettings >>",
                                .loaded = u"CPageUpdates::LoadSettings <<",
                                .saving = u"CPageUpdates::SaveSettings >>",
                                .saved = u"CPageUpdates::SaveSettings <<"};

constexpr char16_t kSettingsRow[] = u"SELECT * FROM au_settings";
constexpr char16_t kProxyRow[] = u"SELECT * FROM proxy_settings WHERE id = 1";
// Written to proxytype with each change of the proxy, whatever the dialog holds.
constexpr LONG kAsTheProxyAsks = 2;

// The comparison covers all three fields, so another preferred server is enough to make two lists
// differ.
struct UpdateServer {
  bool operator==(const UpdateServer&) const = default;

  std::u16string name;
  LONG id;
  bool is_preferred;
};
using UpdateServers = std::vector<UpdateServer>;

// The failures, the servers and the proxy are bound one by one, so a change to one leaves the
// others as the table has them. The proxy has no fields on the page: the dialog's copy stands for
// what is shown, and the label describes it.
class CPageUpdates final : public ConfigPage {
 public:
  CPageUpdates() : ConfigPage(1145, kLogTexts) {
    Bind(kSettingsRow, {column::Number(kFailures, u"consec_failures", {0, 65535})});
    // ReadServers and ShownServers give the same fields in the same order, so a list that nobody
    // touched equals the one that was read.
    BindWhole<UpdateServers>({.read = ReadServers,
                              .show = [this](const UpdateServers& servers) { FillServerList(servers); },
                              .shown = [this] { return ShownServers(); },
                              .store = StorePreferred});
    BindWhole<ProxySettings>({.read = ReadProxySettings,
                              .show = [this](const ProxySettings& stored) { dialog_.proxy = stored; },
                              .shown = [this] { return dialog_.proxy; },
                              .store = [this](const ProxySettings& proxy) { StoreProxySettings(proxy); }});
    OnClick(kProxy, [this] { OnProxySettings(); });
    help_.SetURL(u"help:1320");
  }

 private:
  enum { kServers = 1328, kNoServer = 1329, kHelp = 1467, kFailures = 1466, kProxy = 1423, kWay = 1424 };
  enum { kBadPassword = 48, kDirect = 23220, kByProxy = 23221, kNotEncrypted = 23222 };

  // Those of the type in use. Without a preferred one the first counts.
  static UpdateServers ReadServers() {
    UpdateServers servers;
    const com::Variant type(Open(kSettingsRow)->Field(u"source").Number(1));
    const auto rows = ExecuteConfig(u"SELECT * FROM au_servers WHERE type = ? ORDER BY id", {type});
    for (; !rows->Eof(); rows->MoveNext())
      servers.push_back(
          {rows->Field(u"server").Text(), rows->Field(u"id").Number(), rows->Field(u"preferred").Number(0) != 0});
    // FillServerList selects the first server when none is preferred. Marking it here too keeps
    // the list that was read equal to the one shown; otherwise they would differ without anybody's
    // doing.
    if (!servers.empty() && std::ranges::none_of(servers, &UpdateServer::is_preferred)) servers[0].is_preferred = true;
    return servers;
  }

  void FillServerList(const UpdateServers& servers) {
    std::vector<ui::ComboControl::Item> items;
    int preferred = 0;
    for (const UpdateServer& server : servers) {
      // The size before the server is added is its index: with 'a' and a preferred 'b' it is 1
      // when 'b' comes. If several are preferred, the last one wins.
      if (server.is_preferred) preferred = int(items.size());
      items.push_back({server.name, server.id});
    }
    Item(kNoServer).Show(items.empty());
    Item(kServers).Show(!items.empty());
    // The items must be there before the selection, which is an index into them.
    Combo(kServers).SetItems(std::move(items));
    Combo(kServers).Select(preferred);
  }

  UpdateServers ShownServers() {
    UpdateServers servers;
    // The selected server is known by its id, so two servers with the same name are not confused.
    for (const auto& [name, id] : Combo(kServers).items()) servers.push_back({name, id, id == Combo(kServers).value()});
    return servers;
  }

  // Others may have added a server meanwhile, and prefer that.
  static void StorePreferred(const UpdateServers& servers) {
    // Some server in the list must be preferred, because the result of the search is used at once.
    const com::Variant id(std::ranges::find(servers, true, &UpdateServer::is_preferred)->id);
    // One statement sets the chosen row to 1 and the others of its type to 0, including rows that
    // the page never read. If the chosen server has been deleted meanwhile, the inner query gives
    // NULL, which equals no type, and nothing changes.
    ExecuteConfig(u"UPDATE au_servers SET preferred = (id = ?) WHERE type = (SELECT type FROM au_servers WHERE id = ?)",
                  {id, id});
  }

  static ProxySettings ReadProxySettings() {
    const com::Ptr<_Recordset> row = Open(kProxyRow);
    ProxySettings proxy;
    // Only a 1 means on; any other number counts as off.
    proxy.uses_proxy = row->Field(u"proxy_enabled").Number(0) == 1;
    proxy.address = row->Field(u"proxy_address").Text();
    proxy.port = row->Field(u"proxy_port").Text();
    proxy.uses_credentials = row->Field(u"use_credentials").Number(0) == 1;
    proxy.user = row->Field(u"proxy_username").Text();
    // One that cannot be read is empty, and the dialog asks for it.
    if (const int result = cryptolib::DecryptProxyPassword(row->Field(u"proxy_password").Text(), &proxy.password))
      g_consoleSettings.Log(kError, u"CPageUpdates - proxy settings loading failed (0x%X)", result);
    return proxy;
  }

  void UpdateControls() override {
    // Taken from the dialog and not from the table, so the label names a new proxy even before it
    // is saved.
    const ProxySettings& proxy = dialog_.proxy;
    Label(kWay).SetText(proxy.uses_proxy ? ui::Text(kByProxy, proxy.address, proxy.port) : ui::Text(kDirect));
  }

  void OnProxySettings() {
    // OK without a change does not mark the page as modified.
    if (dialog_.DoModal() != ui::kOk || !dialog_.IsModified()) return;
    g_consoleSettings.Log(kInfo, u"CPageUpdates - proxy settings changed, refreshing parent data");
    Changed();
  }

  // Encrypts the password before anything is written, since this can still refuse the save.
  // StoreProxySettings relies on the result.
  bool BeforeSave() override {
    // Cleared first, so that a password which has been emptied is stored as empty and not as the
    // one encrypted last time.
    encrypted_password_.clear();
    const std::u16string& password = dialog_.proxy.password;
    if (password.empty()) return true;
    if (!IsStorablePassword(password)) return Refuse(kBadPassword, kProxy);
    char16_t encrypted[256];
    // Goes in as the room that may be used, a little less than the buffer has, and comes back as
    // the length of the encrypted text, which the assignment below needs.
    DWORD size = 250;
    if (SimpleEncryptW(cryptolib::ProxyPasswordKey().c_str(), password.c_str(), encrypted, &size) != 0)
      return Refuse(kNotEncrypted, kProxy);
    encrypted_password_.assign(encrypted, size);
    return true;
  }

  // These two belong to no field of the page and get the same values with each save.
  void Save() override { ExecuteConfig(u"UPDATE au_settings SET source = 1, mode = 0"); }

  // The password stored is the one that BeforeSave has encrypted, not the readable one in `proxy`,
  // so BeforeSave must have run first. The port goes from text to number: "3128" becomes 3128, and
  // an empty one becomes 0.
  void StoreProxySettings(const ProxySettings& proxy) const {
    const com::Ptr<_Recordset> row = Open(kProxyRow, ado::Lock::kOptimistic);
    const auto set = [&](const char16_t* name, const auto& value) { row->Field(name).SetValue(com::Variant(value)); };
    set(u"proxy_enabled", LONG(proxy.uses_proxy));
    set(u"proxy_address", proxy.address);
    set(u"proxy_port", LONG(std::atoi(text::ToUtf8(proxy.port).c_str())));
    set(u"use_credentials", LONG(proxy.uses_credentials));
    set(u"proxy_username", proxy.user);
    set(u"proxy_password", encrypted_password_);
    set(u"proxytype", kAsTheProxyAsks);
    // The values set above reach the table only with this call, all together.
    row->Update();
  }

  CHyperLink help_{*this, kHelp};
  CUpdateServerDlg dialog_;  // has the page's values of the proxy
  // Carries the password from BeforeSave to StoreProxySettings within one save.
  std::u16string encrypted_password_;
};

const PagePlace kPlace(SheetId::kGeneralSettings, 2, MakePage<CPageUpdates>);

}  // namespace
}  // namespace console

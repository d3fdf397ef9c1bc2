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
constexpr LONG kAsTheProxyAsks = 2;

class CPageUpdates final : public ConfigPage {
 public:
  CPageUpdates() : ConfigPage(1145, kLogTexts) {
    Bind(kSettingsRow, {column::Number(kFailures, u"consec_failures", {0, 65535})});
    OnClick(kProxy, [this] { OnProxySettings(); });
  }

 private:
  enum { kServers = 1328, kNoServer = 1329, kHelp = 1467, kFailures = 1466, kProxy = 1423, kWay = 1424 };
  enum { kBadPassword = 48, kDirect = 23220, kByProxy = 23221, kNotEncrypted = 23222 };

  void Load() override {
    server_type_ = Open(kSettingsRow)->Field(u"source").Number(1);
    FillServerList();
    LoadProxySettings();
    help_.SetURL(u"help:1320");
  }

  void FillServerList() {
    std::vector<ui::ComboControl::Item> items;
    int preferred = 0;
    const com::Ptr<_Recordset> rows =
        ExecuteConfig(u"SELECT * FROM au_servers WHERE type = ? ORDER BY id", {com::Variant(server_type_)});
    for (; !rows->Eof(); rows->MoveNext()) {
      if (rows->Field(u"preferred").Number(0) != 0) preferred = int(items.size());
      items.push_back({rows->Field(u"server").Text(), rows->Field(u"id").Number()});
    }
    Item(kNoServer).Show(items.empty());
    Item(kServers).Show(!items.empty());
    Combo(kServers).SetItems(std::move(items));
    Combo(kServers).Select(preferred);
    shown_server_ = Combo(kServers).value();
  }

  void LoadProxySettings() {
    const com::Ptr<_Recordset> row = Open(kProxyRow);
    proxy_.uses_proxy = row->Field(u"proxy_enabled").Number(0) == 1;
    proxy_.address = row->Field(u"proxy_address").Text();
    proxy_.port = row->Field(u"proxy_port").Text();
    proxy_.uses_credentials = row->Field(u"use_credentials").Number(0) == 1;
    proxy_.user = row->Field(u"proxy_username").Text();
    // One that cannot be read is empty, and the dialog asks for it.
    if (const int result = cryptolib::DecryptProxyPassword(row->Field(u"proxy_password").Text(), &proxy_.password))
      g_consoleSettings.Log(kError, u"CPageUpdates - proxy settings loading failed (0x%X)", result);
  }

  void UpdateControls() override {
    Label(kWay).SetText(proxy_.uses_proxy ? ui::Text(kByProxy, proxy_.address, proxy_.port) : ui::Text(kDirect));
  }

  void OnProxySettings() {
    if (proxy_.DoModal() != ui::kOk || !proxy_.IsModified()) return;
    g_consoleSettings.Log(kInfo, u"CPageUpdates - proxy settings changed, refreshing parent data");
    proxy_changed_ = true;
    Changed();
  }

  bool BeforeSave() override {
    if (!proxy_changed_) return true;
    if (!IsStorablePassword(proxy_.password)) return Refuse(kBadPassword, kProxy);
    char16_t encrypted[256];
    DWORD size = 250;
    if (SimpleEncryptW(cryptolib::ProxyPasswordKey().c_str(), proxy_.password.c_str(), encrypted, &size) != 0)
      return Refuse(kNotEncrypted, kProxy);
    encrypted_password_.assign(encrypted, size);
    return true;
  }

  void Save() override {
    ExecuteConfig(u"UPDATE au_settings SET source = 1, mode = 0");
    if (const std::optional<int> id = Combo(kServers).value(); id && id != shown_server_) {
      ExecuteConfig(u"UPDATE au_servers SET preferred = 0 WHERE type = ?", {com::Variant(server_type_)});
      ExecuteConfig(u"UPDATE au_servers SET preferred = 1 WHERE id = ?", {com::Variant(LONG(*id))});
    }
    if (proxy_changed_) SaveProxySettings();
  }

  void SaveProxySettings() {
    const com::Ptr<_Recordset> row = Open(kProxyRow, ado::Lock::kOptimistic);
    const auto set = [&](const char16_t* name, const auto& value) { row->Field(name).SetValue(com::Variant(value)); };
    set(u"proxy_enabled", LONG(proxy_.uses_proxy));
    set(u"proxy_address", proxy_.address);
    set(u"proxy_port", LONG(std::atoi(text::ToUtf8(proxy_.port).c_str())));
    set(u"use_credentials", LONG(proxy_.uses_credentials));
    set(u"proxy_username", proxy_.user);
    set(u"proxy_password", encrypted_password_);
    set(u"proxytype", kAsTheProxyAsks);
    row->Update();
  }

  void AfterSave() override {
    proxy_changed_ = false;
    shown_server_ = Combo(kServers).value();
  }

  CHyperLink help_{*this, kHelp};
  LONG server_type_ = 1;
  std::optional<int> shown_server_;  // as it is stored
  CUpdateServerDlg proxy_;           // its members are the page's values
  bool proxy_changed_ = false;
  std::u16string encrypted_password_;
};

const PagePlace kPlace(SheetId::kGeneralSettings, 2, MakePage<CPageUpdates>);

}  // namespace
}  // namespace console

/*
 * Turns rows of the config database into the updconfig configuration from which a download is
 * made. LoadUpdateDownloadConfig runs the whole sequence for an archive, while a caller with other
 * needs can use the setters itself. A server is not one object but one entry in each of several
 * parallel lists, so all servers must add to the same lists, in step. Failures leave as a
 * _com_error with a readable text, thrown as soon as a call fails.
 */
#include "console/filters/download_config.h"

#include "console/filters/update_schedule_page.h"
#include "outside/cryptolib/cryptolib.h"
#include "platform/com/error.h"
#include "platform/ui/host.h"

namespace console {
namespace {

using com::Variant;

enum Message { kNoServer = 22931, kProxyPasswordUnreadable = 22932 };
constexpr ULONG kProductVersion = 15;

// The format takes the result.
void Require(HRESULT result, const char16_t* format) {
  if (FAILED(result)) throw _com_error(result, text::Format(format, result));
}

struct ListEntry {
  LONG list;
  Variant value;
  const char16_t* what;
};

// The result of UPDL_AddList goes straight on as the position to set, so the value lands in the
// entry just made. Entries before a failing one stay in the configuration.
void Append(UpdateConfig& config, const std::vector<ListEntry>& entries) {
  for (const auto& [list, value, what] : entries) {
    const HRESULT result = UPDL_SetListProp(&config, list, UPDL_AddList(&config, list), value);
    if (FAILED(result)) throw _com_error(result, text::Format(u"setlistprop %s failed; %#x", what, result));
  }
}

std::vector<ListEntry> EntriesOf(_Recordset& server) {
  return {{UPTL_LISTID_SERVER, Variant(server.Field(u"server").Text()), u"servername"},
          {UPTL_LISTID_PORT, Variant(server.Field(u"port").Number()), u"serverport"},
          {UPTL_LISTID_USER, Variant(server.Field(u"user").Text()), u"user"},
          {UPTL_LISTID_PASSWORD, Variant(server.Field(u"password").Text()), u"password"}};
}

// Yields all seven entries even when proxy_enabled is 0, so that the proxy lists stay as long as
// the server lists. A password that cannot be decrypted ends the load instead of going on without
// one.
std::vector<ListEntry> ReadProxy() {
  const com::Ptr<_Recordset> row = OpenConfig(u"SELECT * FROM proxy_settings WHERE id = 1");
  const auto number = [&](const char16_t* column) { return row->Field(column).Number(0); };
  std::u16string password;
  if (cryptolib::DecryptProxyPassword(row->Field(u"proxy_password").Text(), &password) != cryptolib::kDone)
    throw _com_error(E_FAIL, ui::Text(kProxyPasswordUnreadable));
  return {{UPTL_LISTID_PROXYENABLED, Variant(number(u"proxy_enabled") != 0), u"proxy enabled"},
          {UPTL_LISTID_PROXYCREDENTIALS, Variant(number(u"use_credentials") != 0), u"usecredentials enabled"},
          {UPTL_LISTID_PROXYADDRESS, Variant(row->Field(u"proxy_address").Text()), u"proxy address"},
          {UPTL_LISTID_PROXYPORT, Variant(number(u"proxy_port")), u"proxy port"},
          {UPTL_LISTID_PROXYUSER, Variant(row->Field(u"proxy_username").Text()), u"proxy username"},
          {UPTL_LISTID_PROXYPASSWORD, Variant(password), u"proxy password"},
          {UPTL_LISTID_PROXYTYPE, Variant(number(u"proxytype")), u"proxy authentication type"}};
}

}  // namespace

// library_ is declared before config_, so this runs before the configuration is created, and
// UPDL_Deinit after it is released. When UPDL_Init fails the destructor does not run, and nothing
// is deinitialised.
DownloadConfig::Library::Library() {
  Require(UPDL_Init(), u"Failed to init updl; %#x");
}

DownloadConfig::DownloadConfig() {
  UpdateConfig* made = nullptr;
  Require(UPDL_CreateConfig(&made), u"Failed to create config object; %#x");
  config_.reset(made);
}

void DownloadConfig::Set(LONG property, const Variant& value, const char16_t* failure) {
  Require(UPDL_SetProp(config_.get(), property, value), failure);
}

void DownloadConfig::SetSource(LONG source) {
  Set(UPTL_VALUEID_DLSOURCE, Variant(source), u"failed to set dl source; %#x");
}

void DownloadConfig::SetFtpMode(bool passive) {
  Set(UPTL_VALUEID_FTPMODE, Variant(LONG(passive)), u"failed to set ftp mode; %#x");
}

void DownloadConfig::SetFiles(_Recordset& profile) {
  const auto text = [&](const char16_t* column) { return Variant(profile.Field(column).Text()); };
  Set(UPTL_VALUEID_FILENAME, text(u"filename"), u"Failed to set BaseCurrentRevisionName, hr=%#x");
  Set(UPTL_VALUEID_LOCALPATH, text(u"localpath"), u"Failed to set LocalPath, hr=%#x");
  Set(UPTL_VALUEID_REMOTEPATH, text(u"remotepath"), u"failed to set remotepath; %#x");
}

void DownloadConfig::SetIdentity() {
  const std::u16string address = OpenConfig(u"SELECT * FROM administrator")->Field(u"object_id").Text();
  const ULONG build = g_consoleSettings.ReadRootDword(u"Build").value_or(0);
  Set(UPTL_VALUEID_ADMINEMAIL, Variant(address), u"Failed to set administrator email, hr=%#x");
  Set(UPTL_VALUEID_PRODUCTVERSION, Variant(kProductVersion), u"Failed to set Product Version, hr=%#x");
  Set(UPTL_VALUEID_BUILD, Variant(build), u"Failed to set Build Number, hr=%#x");
}

// servers_ is the zero-based position of the server being added, so it moves on only after the
// preferred one is set. Rows a, blank and b give a position 0 and b position 1; if b is preferred,
// 1 is stored, as the blank row takes no position. The cursor ends past the last row.
void DownloadConfig::AddServers(_Recordset& servers) {
  const std::vector<ListEntry> proxy = ReadProxy();
  for (; !servers.Eof(); servers.MoveNext()) {
    if (servers.Field(u"server").Text().empty()) continue;
    Append(*config_, EntriesOf(servers));
    Append(*config_, proxy);
    if (servers.Field(u"preferred").Number(0) == 1)
      Set(UPTL_VALUEID_PREFERREDSERVER, Variant(servers_), u"Failed to set preferred server: %#x");
    ++servers_;
  }
}

bool DownloadConfig::RequireServer() const {
  if (servers_ == 0) ui::Inform(kNoServer);
  return servers_ > 0;
}

void LoadUpdateDownloadConfig(std::u16string_view profile, DownloadConfig& config) {
  config.SetIdentity();
  const com::Ptr<_Recordset> settings = OpenConfig(u"SELECT * FROM au_settings");
  const LONG source = settings->Field(u"source").Number();
  // Any source but 0 means HTTP here, but the servers below are matched against the stored number
  // itself. A mode of 1 gives SetFtpMode(false), any other number true.
  config.SetSource(source != 0 ? UPTL_SOURCE_HTTP : UPTL_SOURCE_FTP);
  config.SetFtpMode(settings->Field(u"mode").Number() != 1);
  config.AddServers(*ExecuteConfig(u"SELECT * FROM au_servers WHERE type = ?", {Variant(source)}).get());
  config.SetFiles(*OpenConfig(ProfileQuery(profile)).get());
}

}  // namespace console

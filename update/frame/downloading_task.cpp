/*
 * Gives update tasks their download configuration and their mails about success and failure. The
 * registry and the database supply the installation's identity, the proxy and the failure
 * threshold, which are kept in members; NewConfig later puts them into a fresh configuration
 * together with the profile and the servers. So both kinds of settings must be read before
 * NewConfig is called. Failures are counted apart from that, and the count and the time of the
 * first one end up in the failure mail.
 */
#include "update/frame/downloading_task.h"

#include "outside/cryptolib/cryptolib.h"
#include "platform/system/clock.h"
#include "update/frame/download.h"

namespace update {
namespace {

using com::Variant;

constexpr char16_t kProductCode[] = u"QL";
constexpr ULONG kProductVersion = 15;
constexpr DWORD kTextRoom = 1000;
// File times count in steps of 100 nanoseconds.
constexpr text::FileTime kSecond = 10'000'000;

// Appends an entry to one of the configuration's lists and fills it. A failure throws and leaves
// the configuration half filled, so the caller has to drop it.
void AddListValue(UpdateConfig& config, LONG list, const Variant& value) {
  const LONG index = UPDL_AddList(&config, list);
  if (const HRESULT result = UPDL_SetListProp(&config, list, index, value); FAILED(result)) {
    Fail("Failed UPDL_SetListProp(%p,%ld,%ld,VARIANT) (%#x)", static_cast<const void*>(&config), list, index, result);
  }
}

}  // namespace

DownloadingTask::DownloadingTask(const TaskNames& names, std::u16string_view registry_root,
                                 std::u16string_view application_folder)
    : UpdateTask(names, registry_root, application_folder) {
  // The destructor calls UPDL_Deinit. If the base's constructor throws, neither of the two runs.
  UPDL_Init();
}

void DownloadingTask::ReadRegistrySettings() {
  UpdateTask::ReadRegistrySettings();
  install_id_ = RegistryText(u"ID");
  log().Info("Install ID: %S", install_id_);
}

// The proxy's values count only together: one proxy's password never goes to another.
void DownloadingTask::ReadDownloadSettings() {
  const Rows row(database(), u"SELECT * FROM proxy_settings", "proxy_settings table");
  // Collected in a local first: when a column cannot be read or the password cannot be decrypted,
  // the exception leaves the former proxy_ whole.
  decltype(proxy_) proxy;
  proxy.enabled = row.Number(u"proxy_enabled", "proxy_settings proxy_enabled") != 0;
  log().Info("proxy_settings proxy_enabled: %s", YesOrNo(proxy.enabled));
  proxy.address = row.Text(u"proxy_address", "proxy_settings proxy_address");
  log().Info("proxy_settings proxy_address: %S", proxy.address);
  proxy.port = row.Number(u"proxy_port", "proxy_settings proxy_port");
  log().Info("proxy_settings proxy_port: %ld", proxy.port);
  proxy.use_credentials = row.Number(u"use_credentials", "proxy_settings use_credentials") != 0;
  log().Info("proxy_settings use_credentials: %s", YesOrNo(proxy.use_credentials));
  proxy.user_name = row.Text(u"proxy_username", "proxy_settings proxy_username");
  log().Info("proxy_settings proxy_username: %S", proxy.user_name);
  // The password is the one proxy value that does not go to the log.
  const std::u16string stored = row.TextOrNull(u"proxy_password", "proxy_settings proxy_password");
  if (const int result = cryptolib::DecryptProxyPassword(stored, &proxy.password)) {
    Fail("Failed to decrypt proxy password (%d)", result);
  }
  proxy.type = row.Number(u"proxytype", "proxy_settings proxytype");
  log().Info("proxy_settings proxytype: %ld", proxy.type);
  proxy_ = proxy;

  const Rows settings(database(), u"SELECT * FROM au_settings WHERE id=1", "au_settings table");
  failure_threshold_ = settings.Number(u"consec_failures", "au_settings consec_failures");
  log().Info("au_settings consec_failures: %d", failure_threshold_);
}

// Steps that fail throw, and `config` then frees what has been made. A query without rows is no
// failure here: the configuration simply has no servers.
updconfig::Config DownloadingTask::NewConfig(const Rows& profile, std::u16string_view servers_query) const {
  UpdateConfig* made = nullptr;
  Require(UPDL_CreateConfig(&made), "Failed to create config: 0x%x");
  updconfig::Config config(made);
  // The whole table is built before the first property is set, so a remote path that cannot be
  // read throws before that.
  const std::tuple<LONG, Variant, const char*> properties[] = {
      {UPTL_VALUEID_DLSOURCE, Variant(LONG(UPTL_SOURCE_HTTP)), "Failed to set dl source, hr=%#x"},
      {UPTL_VALUEID_REMOTEPATH, Variant(profile.Text(u"remotepath")), "Failed to set config field: remotepath: %#x"},
      {UPTL_VALUEID_ADMINEMAIL, Variant(administrator()), "Failed to set administrator email, hr=%#x"},
      {UPTL_VALUEID_PRODUCTCODE, Variant(kProductCode), "Failed to set product code, hr=%#x"},
      {UPTL_VALUEID_INSTALLID, Variant(install_id_), "Failed to set install id, hr=%#x"},
      {UPTL_VALUEID_PRODUCTVERSION, Variant(kProductVersion), "Failed to set product version, hr=%#x"},
      {UPTL_VALUEID_BUILD, Variant(build()), "Failed to set build number, hr=%#x"}};
  for (const auto& [number, value, failure] : properties) SetProperty(*config, number, value, failure);

  Rows servers(database(), servers_query, "servers");
  // The index counts the rows from 0 in the query's order, which is thus the order of the servers
  // in the configuration.
  for (LONG index = 0; !servers.at_end(); servers.MoveNext()) AddServerEntry(*config, servers, index++);
  return config;
}

void DownloadingTask::AddServerEntry(UpdateConfig& config, const Rows& server, LONG index) const {
  // Each server adds one value to each of these lists, even when the proxy is off. That keeps the
  // lists equally long, so that the same index means the same server in all of them. An entry left
  // out for one server would shift the values of those after it.
  const std::pair<LONG, Variant> entries[] = {{UPTL_LISTID_SERVER, server.GetFieldValue(u"server", VT_BSTR)},
                                              {UPTL_LISTID_PORT, server.GetFieldValue(u"port", VT_I4)},
                                              {UPTL_LISTID_USER, server.GetFieldValue(u"user", VT_BSTR)},
                                              {UPTL_LISTID_PASSWORD, server.GetFieldValue(u"password", VT_BSTR)},
                                              {UPTL_LISTID_PROXYENABLED, Variant(proxy_.enabled)},
                                              {UPTL_LISTID_PROXYADDRESS, Variant(proxy_.address)},
                                              {UPTL_LISTID_PROXYPORT, Variant(proxy_.port)},
                                              {UPTL_LISTID_PROXYCREDENTIALS, Variant(proxy_.use_credentials)},
                                              {UPTL_LISTID_PROXYUSER, Variant(proxy_.user_name)},
                                              {UPTL_LISTID_PROXYPASSWORD, Variant(proxy_.password)},
                                              {UPTL_LISTID_PROXYTYPE, Variant(proxy_.type)}};
  for (const auto& [list, value] : entries) AddListValue(config, list, value);
  if (server.Number(u"preferred") != 1) return;
  // The preferred server is named by its place in the lists, so `index` must match the number of
  // servers added before. If several rows are preferred, the last is set last.
  SetProperty(config, UPTL_VALUEID_PREFERREDSERVER, Variant(index), "Failed to set preferred server: %#x");
}

bool DownloadingTask::CountFailure() {
  // The time is taken only at the first failure of a series, and a new series starts after
  // ForgetFailures. With a threshold of 3 the calls give false, false, true, and go on giving true
  // until the count is forgotten. A threshold of 0 or 1 gives true at once.
  if (++failure_count_ == 1) first_failure_ = sys::Now();
  return failure_count_ >= failure_threshold_;
}

void DownloadingTask::SendFailureMail(const ResultMail& mail, std::chrono::seconds unit) {
  // With a clock set back this is 0, and the mail tells of no time passed.
  const text::FileTime passed = std::max(sys::Now(), first_failure_) - first_failure_;  // the clock may be set back
  const std::u16string subject = LoadText(mail.subject, kTextRoom);
  // For 9,000 seconds and a unit of one hour, 90,000,000,000 steps become 9,000 seconds and then 2
  // hours; the rest is dropped. The unit must not be zero.
  const std::u16string body = LoadText(mail.body, kTextRoom, failure_count_, DWORD(passed / kSecond / unit.count()));
  // Comes after the body, which needs the count, and before the sending, so that the count starts
  // anew even if the mail cannot be sent.
  ForgetFailures();
  SubmitNotificationMail(subject, body, mail.not_sent);
}

void DownloadingTask::SendSuccessMail() const {
  // This leaves the failure count alone; a task that has succeeded calls ForgetFailures itself.
  const std::u16string subject = LoadText(u"ids_subject_success", kTextRoom);
  SubmitNotificationMail(subject, LoadText(u"ids_body_success", kTextRoom),
                         "Failed to send success notification: 0x%x");
}

}  // namespace update

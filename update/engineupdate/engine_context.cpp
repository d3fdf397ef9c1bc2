/*
 * Keeps one scoring engine supplied with its options. At the start the SDK defaults go in first,
 * then the shared proxy settings, then the engine's own overrides from the database and the name
 * server, and after that the engine is initialized. A reload repeats the proxy and the name server
 * alone and has the engine take up its options again. The three proxy options go through one
 * helper, which leaves alone a value that is already there and an option that the overrides have
 * claimed.
 */
#include "update/engineupdate/engine_context.h"

#include "modules/framework/exception.h"
#include "modules/scorvane/shared/sdk.h"
#include "outside/cryptolib/cryptolib.h"
#include "platform/system/clock.h"
#include "platform/text/convert.h"
#include "update/engineupdate/failure_log.h"

namespace engineupdate {
namespace {

using scorvane::CheckStatus;
using scorvane::ProxySettings;

// Null for a type without a name.
const char* SchemeOf(const ProxySettings& proxy) {
  return proxy.type == 0 ? "basic" : proxy.type == 1 ? "digest" : nullptr;
}

}  // namespace

// The database settings are held by reference and have to outlive this object. The engine is
// merely constructed here; it is of use after Init.
ScorvaneContext::ScorvaneContext(const framework::OrvelQlDbConfig& database, const std::string& data_path)
    : log_(database.logger()), database_(database), engine_(data_path) {
  log_.WriteInfoF(u"Scorvane Data Path [%S]", data_path);
  log_.WriteInfoF(u"SDK engine version [%S]", scorvane::EngineVersion(engine_));
}

ScorvaneContext::~ScorvaneContext() {
  log_.WriteInfoF(u">> ScorvaneContext::~ctor()");
  log_.WriteInfoF(u"<< ScorvaneContext::~ctor()");
}

void ScorvaneContext::Init() {
  LoadConfig(true);
  log_.WriteInfoF(u">> Ctx::Init");
  const DWORD start = sys::TickCount();
  // CheckStatus is true for a failure, here as in Change.
  if (const int status = engine_.initialize(); CheckStatus(status)) {
    log_.WriteErrorF(u"Failed to initialize Scorvane SDK engine. Error %d", status);
    throw framework::Exception(u"Failed to initialize Scorvane secondary engine instance", u"ScorvaneContext::Init");
  }
  // Whole seconds: 2900 ms are logged as 2.
  log_.WriteInfoF(u"Scorvane initialized in %d seconds", (sys::TickCount() - start) / 1000);
  log_.WriteInfoF(u"<< Ctx::Init");
}

void ScorvaneContext::ReloadConfig() {
  LoadConfig(false);
  engine_.reloadOptions();
}

void ScorvaneContext::LoadConfig(bool is_first) {
  log_.WriteInfoF(u">> LoadConfig");
  if (is_first) {
    log_.WriteInfoF(u"Setting SDK options ...");
    scorvane::ApplySdkDefaults(engine_);
    log_.WriteInfoF(u"Setting SDK options ... ok");
  }
  // At the start own_options_ is still empty here, so the shared proxy goes in and the overrides
  // below replace it. On a reload the set is filled, and Change skips what is in it.
  ApplyProxySettings();
  if (is_first) {
    log_.WriteInfoF(u"Setting SDK options override from db ...");
    own_options_ = scorvane::ApplySdkOverrides(log_, database_, engine_);
  }
  scorvane::ApplyDnsOverride(log_, database_, engine_);
  log_.WriteInfoF(u"<< LoadConfig ");
}

void ScorvaneContext::ApplyProxySettings() {
  const ProxySettings proxy = ProxySettings::Read(database_);
  LogProxySettings(proxy);

  // A disabled proxy gives an empty text, which removes an earlier host from the engine. Otherwise
  // "gate" and 8080 give "gate:8080".
  const std::string host = proxy.enabled ? text::Format("%S:%d", proxy.address, proxy.port) : "";
  if (Change("proxy_host", host)) {
    log_.WriteInfoF(u"[SSLoadConf] Updating proxy host [%S]", proxy.enabled ? host : "disabled");
  }
  const bool has_credentials = proxy.enabled && proxy.use_credentials;
  if (Change("proxy_userpwd", has_credentials ? CredentialsOf(proxy) : "")) {
    log_.WriteInfoF(u"[SSLoadConf] Updating proxy credentials [%s]", has_credentials ? proxy.user_name : u"disabled");
  }
  const char* const scheme = SchemeOf(proxy);
  // Disabled gives "", type 0 "basic", type 7 "auto". The return keeps the warning about a bad
  // type from coming back at every refresh.
  if (!Change("proxy_authtype", !proxy.enabled ? "" : scheme ? scheme : "auto")) return;
  if (proxy.enabled && !scheme) {
    log_.WriteWarningF(u"[SSLoadConf] Proxy Authentication type selected is not valid, defaulting to [auto]");
  } else {
    log_.WriteInfoF(u"[SSLoadConf] Updating proxy authtype [%S]", proxy.enabled ? scheme : "disabled");
  }
}

// Runs before the options change, so the log has the engine's present host beside the settings
// from the database.
void ScorvaneContext::LogProxySettings(const ProxySettings& proxy) const {
  const std::string host = scorvane::GetOption(engine_, "proxy_host").value_or("");
  log_.WriteInfoF(u"[SSLoadConf] SDK Proxy Host [%S][%d]", host, host.size());
  log_.WriteInfoF(u"[SSLoadConf] Proxy Status: [%s] ", proxy.enabled ? u"enabled" : u"disabled");
  log_.WriteInfoF(u"[SSLoadConf] Proxy Host: [%s] ", proxy.address);
  log_.WriteInfoF(u"[SSLoadConf] Proxy Port: [%d] ", proxy.port);
  log_.WriteInfoF(u"[SSLoadConf] Proxy Credentials: [%s] ", proxy.use_credentials ? proxy.user_name : u"n/a");
  log_.WriteInfoF(u"[SSLoadConf] Proxy AuthType: [%S] ", SchemeOf(proxy) ? SchemeOf(proxy) : "unknown");
}

std::string ScorvaneContext::CredentialsOf(const ProxySettings& proxy) const {
  std::u16string password;
  // A nonzero result is a failure. It goes to FailureLog, so it shows without Debug too.
  if (const int result = cryptolib::DecryptProxyPassword(proxy.password, &password)) {
    FailureLog().WriteErrorF(u"[SSLoadConf] The proxy password cannot be decrypted (%d)", result);
  }
  return text::ToUtf8(proxy.user_name + u':' + password);
}

// False when the option has that value already, or one of its own.
bool ScorvaneContext::Change(const char* option, const std::string& value) {
  // An option that was never set counts as empty, so switching off what was never on writes and
  // logs nothing.
  if (own_options_.contains(option) || scorvane::GetOption(engine_, option).value_or("") == value) return false;
  if (CheckStatus(engine_.setOption(option, value))) {
    log_.WriteErrorF(u"[SSLoadConf] Failed to set value for [%S]", option);
  }
  return true;
}

}  // namespace engineupdate

/*
 * Builds the robot's Settings from three tables of the configuration database. Init opens the
 * reply texts, takes the connection from the engine's channels and has ReadSettings fill a fresh
 * Settings, which replaces settings_ only once everything was read; a _com_error on the way leaves
 * the earlier ones in place. The defaults mean a robot that is off, so each early return in
 * ReadSettings yields a disabled one. Address and password come first, because they are needed
 * even when the robot is switched off.
 */
#include "modules/dirrobot/context.h"

#include "common/passwords/passwords.h"
#include "mta/local_domains.h"
#include "mta/module.h"
#include "platform/com/described.h"

namespace dirrobot {
namespace {

constexpr struct {
  const char16_t* column;
  Right right;
} kRightColumns[] = {{u"blist_allowed", kMayBlock},
                     {u"keyword_allowed", kMayAddKeywords},
                     {u"spam_allowed", kMayTrain},
                     {u"wlist_Allowed", kMayAllow}};

}  // namespace

HRESULT CContext::Init(const VARIANT* channels) {
  log_.Info("CContext::Init enter");
  // Cleared before anything can fail, so that each early return leaves the context not current and
  // MTAM_InitMessage3 calls Init again.
  is_current_ = false;
  if (!strings_.Open(u"m_dirrobot")) {
    log_.Error("CContext::Init: Failed to initialize scanfw API");
    return E_FAIL;
  }
  log_.Info("CContext::Init: scanfw API initialized");
  const auto configuration = com::Variant(channels[QLCHAN_CONFIGDB_CONN]).Object<_Connection>();
  if (!configuration) {
    log_.Error("CContext::Init: QLCHAN_CONFIGDB_CONN is empty!!!");
    return E_FAIL;
  }
  try {
    settings_ = ReadSettings(configuration, channels);
  } catch (const _com_error& error) {
    log_.Error("CContext::Init: Error occured during reading configuration - '%S ( hr = 0x%X )'", com::ReasonOf(error),
               error.Error());
    return E_FAIL;
  }
  log_.Info("CContext::Init leave");
  is_current_ = true;
  return S_OK;
}

Settings CContext::ReadSettings(const com::Ptr<_Connection>& configuration, const VARIANT* channels) const {
  const com::Ptr<_Recordset> users = configuration->Execute(u"select * from dirrobot_users");
  const com::Ptr<_Recordset> config = configuration->Execute(u"select * from dirrobot_config");
  const com::Ptr<_Recordset> filter = configuration->Execute(u"select * from antispam2_spamfilter");
  Settings settings;
  // With no row the address stays nobody, so the robot takes no mail at all.
  if (config->Eof()) {
    log_.Info(
        "CContext::Init: no proper configuration data available ( allowance list is empty or there is no robot "
        "address ), plugin is disabled");
    return settings;
  }
  // Read before "enable" is looked at: a robot that is off still knows its mail and can answer
  // that it is disabled, and a typed password is hashed all the same.
  settings.address = ReadAddress(*config, channels);
  settings.password = ReadPassword(*config, configuration);
  if (config->Field(u"enable").Number() == 0) {
    log_.Info("CContext::Init: plugin is disabled from configuration");
    return settings;
  }
  if (config->Field(u"robotaddress").Text().empty()) {
    log_.Error("Robot email address is zero length, plugin is disabled");
    return settings;
  }
  settings.security_level = config->Field(u"securitylevel").Number();
  settings.needs_password = config->Field(u"pwdenabled").Number() != 0;
  // The one place that can switch the robot on. ReadAllowanceList has to come after it, since it
  // may set is_disabled again and would otherwise be overwritten.
  settings.is_disabled = settings.needs_password && settings.password.empty();
  if (settings.is_disabled) log_.Alert("Password zero length, disabling the plugin");
  ReadAllowanceList(*users, &settings);
  if (filter->Eof()) {
    log_.Alert(
        "No token files specified in the configuration, usage of ADDASGOODMAIL and ADDASSPAM commands is disabled");
  } else {
    settings.token_files = {filter->Field(u"spam_tok_file").Text(), filter->Field(u"ham_tok_file").Text()};
  }
  return settings;
}

// Strangers can write to a local address, so it is never the robot's.
text::Address CContext::ReadAddress(_Recordset& config, const VARIANT* channels) const {
  const text::Address address(config.Field(u"robotaddress").Text());
  LocalDomains domains;
  domains.Read(com::Variant(channels[QLCHAN_DOMAINS_LOCALDOMAINS]).Object<_Recordset>());
  if (!domains.Has(address)) return address;
  log_.Alert("The robot address %S is in a local domain: it is an ordinary mailbox, and takes no commands",
             address.text());
  return {};
}

// One that was typed into the table gives way to its hash. It counts also when that cannot be written.
std::u16string CContext::ReadPassword(_Recordset& config, const com::Ptr<_Connection>& configuration) const {
  const std::u16string text = config.Field(u"passwd").Text();
  const std::u16string stored = passwords::StoredForm(text);
  // A text that is its own stored form is a hash already, or empty, and needs no update.
  if (stored == text) return stored;
  try {
    // The WHERE compares exactly, so a password that was changed since it was read, even in case
    // alone, is not overwritten by the hash of the old one.
    ado::NewCommand(configuration, u"UPDATE dirrobot_config SET passwd = ? WHERE passwd = ? COLLATE BINARY")
        ->Execute({com::Variant(stored), com::Variant(text)});
  } catch (const _com_error& error) {
    log_.Error("CContext::Init: failed to replace the password by its hash[0x%X]", error.Error());
  }
  return stored;
}

void CContext::ReadAllowanceList(_Recordset& users, Settings* settings) const {
  // Asked before the loop, which itself runs to Eof.
  if (settings->security_level > 0 && users.Eof()) {
    log_.Alert("User list is empty at high security level, disabling the plugin");
    settings->is_disabled = true;
  }
  for (; !users.Eof(); users.MoveNext()) {
    const std::u16string name = users.Field(u"username").Text();
    if (name.empty()) {
      log_.Error("Context::Init: allowance list contains empty user name - skipping this one...");
      continue;
    }
    // The rights are a sum of bits: blist_allowed and spam_allowed set to 1 give 1 | 4 = 5. A
    // column that is NULL counts as 0.
    DWORD rights = 0;
    for (const auto& [column, right] : kRightColumns) {
      if (users.Field(column).Number(0) != 0) rights |= right;
    }
    // Of several rows with one name the last counts; their rights are not joined.
    settings->allowance_list[name] = rights;
  }
}

}  // namespace dirrobot

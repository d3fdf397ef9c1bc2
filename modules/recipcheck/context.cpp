#include "modules/recipcheck/context.h"

#include "listrouting/list_folder.h"
#include "modules/framework/reg_config.h"
#include "mta/module.h"
#include "outside/userlocator/ldap_settings.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"

namespace recipcheck {

CRecipientCheckContext::CRecipientCheckContext() {
  log_.Info("Recipcheck plug-in logging system started");
}

HRESULT CRecipientCheckContext::InitContext(const VARIANT* channels) {
  log_.Info("InitContext (0x%X)", this);
  if (!strings_.Open(u"m_recipcheck")) {
    log_.Error("Failed to initialize common string file.");
    return E_FAIL;
  }
  log_.Info("Recipcheck Core Initializing...");
  if (!channels) {
    log_.Error("Channel is empty! Fail.");
    return E_FAIL;
  }
  const HRESULT refreshed = RefreshContext(channels);
  if (FAILED(refreshed)) log_.Error("RefreshContext Failed (0x%X)", refreshed);
  return S_OK;
}

void CRecipientCheckContext::UninitContext() {
  ldap_lookups_.Reset();
  log_.Info("UninitContext (0x%X)", this);
}

HRESULT CRecipientCheckContext::RefreshContext(const VARIANT* channels) {
  log_.Info("RefreshContext (0x%X)", this);
  is_current_ = false;
  local_domains_.Forget();
  const auto configuration = com::Variant(channels[QLCHAN_CONFIGDB_CONN]).Object<_Connection>();
  log_.Info("Loading settings.");
  if (FAILED(LoadSettings(configuration))) {
    log_.Error("RefreshContext: Database failed");
    return E_FAIL;
  }
  ReadTestFileName();
  if (const HRESULT result = SetupLDAP(configuration); FAILED(result)) {
    log_.Error("SetupLDAP failed[0x%X]", result);
    return result;
  }
  log_.Info("RefreshContext Done...");
  is_current_ = true;
  return S_OK;
}

HRESULT CRecipientCheckContext::LoadSettings(const com::Ptr<_Connection>& configuration) {
  try {
    const com::Ptr<_Recordset> row = configuration->Execute(u"SELECT * FROM recipcheck WHERE id = 1");
    const bool is_enabled = row->Field(u"enabled").Number() == 1;
    settings_.threshold = row->Field(u"threshold").Number();
    settings_.is_enabled = is_enabled;
    LoadMailingLists(configuration);
    return S_OK;
  } catch (const _com_error& error) {
    log_.Error("Error loading settings (0x%X)", error.Error());
    return error.Error();
  }
}

void CRecipientCheckContext::LoadMailingLists(const com::Ptr<_Connection>& configuration) {
  std::set<text::Address> addresses;
  for (const com::Ptr<_Recordset> rows = configuration->Execute(listroute::kAddressQuery); !rows->Eof();
       rows->MoveNext())
    addresses.emplace(rows->Field(u"address").Text());
  mailing_lists_ = std::move(addresses);
}

bool CRecipientCheckContext::IsMailingList(const text::Address& address) const {
  return mailing_lists_.contains(address);
}

void CRecipientCheckContext::ReadTestFileName() {
  sys::RegKey product;
  product.Open(sys::RegRoot::kLocalMachine, framework::OrvelRegConfig().base_path());
  settings_.test_file = product.Text(u"testrecipfile").value_or(u"");
  if (!settings_.test_file.empty()) log_.Error("Using recipient list address [%S]", settings_.test_file);
}

HRESULT CRecipientCheckContext::SetupLDAP(const com::Ptr<_Connection>& configuration) {
  com::Ptr<_Recordset> row;
  try {
    row = userlocator::QueryLdapSettings(configuration);
  } catch (const _com_error& error) {
    log_.Error("SetupLDAP: failed to query ldap settings[0x%X, %S]", error.Error(), com::ReasonOf(error));
    return error.Error();
  }
  if (!IsLdapEnabled(*row)) {
    log_.Info("SetupLDAP: LDAP is disabled");
    ldap_lookups_.Reset();
    last_connection_.clear();
    return S_OK;
  }
  log_.Info("SetupLDAP: LDAP is enabled");
  const std::u16string connection = BuildConnectionText(*row);
  HRESULT created = S_OK;
  if (!ldap_lookups_) ldap_lookups_ = com::Create<IUserLookups>(CLSID_LDAPUL, &created);
  if (FAILED(created)) {
    log_.Error("InitContext: failed to create an instance of LDAPUL[0x%X]", created);
    return created;
  }
  OpenLdap(connection);
  return S_OK;
}

bool CRecipientCheckContext::IsLdapEnabled(_Recordset& row) const {
  try {
    return row.Field(u"enabled").Number() != 0;
  } catch (const _com_error& error) {
    log_.Error("SetupLDAP: failed to determine if LDAP is enabled[0x%X, %S]", error.Error(), com::ReasonOf(error));
    return false;
  }
}

std::u16string CRecipientCheckContext::BuildConnectionText(_Recordset& row) const {
  HRESULT result = S_OK;
  const auto connection = userlocator::ConnectionTextOf(row, [&](std::u16string_view column, const _com_error& error) {
    log_.Error("SetupLDAP: failed to retrieve '%S' from database[0x%X, %S]", column, error.Error(),
               com::ReasonOf(error));
    if (column != u"server") result = error.Error();
  });
  log_.Info("SetupLDAP: connection string[%S], hr[0x%X]", connection.shown, result);
  if (FAILED(result)) log_.Error("SetupLDAP: failed to build connection string[0x%X]", result);
  return connection.text;
}

void CRecipientCheckContext::OpenLdap(const std::u16string& connection) {
  if (connection == last_connection_) {
    return log_.Info("SetupLDAP: connection string did not change, leaving connection intact...");
  }
  log_.Info("SetupLDAP: connection string changed, reopening the connection...");
  last_connection_.clear();  // the object keeps the new text also when it fails
  try {
    com::CheckDescribed(ldap_lookups_.As<IORVELDB>()->Open(0, connection.c_str()));
    last_connection_ = connection;
  } catch (const _com_error& error) {
    log_.Error("SetupLDAP: failed to open the connection to LDAP[0x%X, %S]", error.Error(), com::ReasonOf(error));
  }
}

}  // namespace recipcheck

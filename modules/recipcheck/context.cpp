#include "modules/recipcheck/context.h"

#include "listrouting/list_folder.h"
#include "modules/framework/reg_config.h"
#include "mta/module.h"
#include "platform/com/error.h"
#include "platform/smtp/neighbours.h"
#include "platform/system/product_key.h"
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
  users_.reset();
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
  settings_.has_mail_server = !smtp::ReadMailServer(sys::ProductKey() + u"\\Smtp").empty();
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
    users_.emplace(configuration);
    if (!users_->lookups()) log_.Error("The users cannot be looked up: %S", users_->failure());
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

}  // namespace recipcheck

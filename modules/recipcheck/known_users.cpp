#include "modules/recipcheck/known_users.h"

#include "outside/linkspec/linkspec.h"
#include "outside/userlocator/ldap_settings.h"
#include "platform/com/error.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace recipcheck {
namespace {

LONG Switch(_Recordset& row) {
  return row.Eof() ? 0 : row.Field(u"enabled").Number();
}

}  // namespace

KnownUsers::KnownUsers(const com::Ptr<_Connection>& config)
    : is_check_on_(Switch(*config->Execute(u"SELECT enabled FROM recipcheck WHERE id = 1")) == 1) {
  sys::RegKey settings;
  settings.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  std::u16string mode = settings.Text(u"usermode").value_or(u"ADO");
  if (Switch(*userlocator::QueryLdapSettings(config)) != 0) mode = u"AD";
  char16_t connection[4096] = u"directoryserver=ad";
  if (mode != u"AD") ULGetConStr(text::FromUtf8(sys::InstallationFolder()).c_str(), connection, std::size(connection));
  com::Ptr<IORVELDB> users;
  com::Check(ORVELULGetObject(mode.c_str(), IORVELDB::kId, users.OutVoid()));
  if (SUCCEEDED(users->Open(0, connection))) users_ = users.As<IUserLookups>();
}

std::optional<bool> KnownUsers::Has(const text::Address& address) const {
  std::vector<bool> known;
  if (!users_ || FAILED(users_->AreRecipients({&address.text(), 1}, &known))) return std::nullopt;
  return known.at(0);
}

}  // namespace recipcheck

#include "modules/recipcheck/known_users.h"

#include "outside/linkspec/linkspec.h"
#include "outside/userlocator/ldap_settings.h"
#include "platform/com/described.h"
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
  char16_t connection[4096] = u"";  // of the list; a directory reads its settings itself
  ULGetConStr(text::FromUtf8(sys::InstallationFolder()).c_str(), connection, std::size(connection));
  try {
    com::Ptr<IORVELDB> users;
    com::Check(ORVELULGetObject(mode.c_str(), IORVELDB::kId, users.OutVoid()));
    com::CheckDescribed(users->Open(0, connection));
    users_ = users.As<IUserLookups>();
  } catch (const _com_error& error) {
    failure_ = com::ReasonOf(error);
  }
}

std::optional<bool> KnownUsers::Has(const text::Address& address, std::u16string* failure) const {
  std::u16string reason = failure_;
  try {
    if (users_) {
      std::vector<bool> known;
      com::CheckDescribed(users_->AreRecipients({&address.text(), 1}, &known));
      return known.at(0);
    }
  } catch (const _com_error& error) {
    reason = com::ReasonOf(error);
  }
  if (failure) *failure = reason;
  return std::nullopt;
}

}  // namespace recipcheck

/*
 * Decides whether an address may belong to somebody here. The constructor reads the settings once
 * and, only if the check is switched on, opens the user directory and then loads the addresses of
 * the mailing lists; MayHave answers from these two. An unset users_ stands for a check that is
 * off or a directory that did not open, and then every address passes.
 */
#include "outside/attendant/known_users.h"

#include "listrouting/list_folder.h"
#include "outside/linkspec/linkspec.h"
#include "outside/userlocator/ldap_settings.h"
#include "platform/com/error.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace attendant {
namespace {

LONG Switch(_Recordset& row) {
  return row.Eof() ? 0 : row.Field(u"enabled").Number();
}

}  // namespace

KnownUsers::KnownUsers(const com::Ptr<_Connection>& config) {
  if (Switch(*config->Execute(u"SELECT enabled FROM recipcheck WHERE id = 1")) != 1) return;
  sys::RegKey settings;
  settings.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  std::u16string mode = settings.Text(u"usermode").value_or(u"");
  // A nonzero switch in the first row of LDAP settings overrides the registry's mode.
  if (Switch(*userlocator::QueryLdapSettings(config)) != 0) mode = u"AD";
  char16_t connection[4096] = u"directoryserver=ad";
  if (mode != u"AD") ULGetConStr(text::FromUtf8(sys::InstallationFolder()).c_str(), connection, std::size(connection));
  com::Check(ORVELULGetObject(mode.c_str(), IORVELDB::kId, users_.OutVoid()));
  if (FAILED(users_->Open(0, connection))) users_.Reset();  // the check lets everybody pass then, and says so
  for (const auto lists = config->Execute(listroute::kAddressQuery); !lists->Eof(); lists->MoveNext())
    mailing_lists_.insert(lists->Field(u"address").Text());
}

bool KnownUsers::MayHave(const std::u16string& address) const {
  com::Ptr<IUserEntry> user;
  // Refused is only an address for which FindUser returns S_OK without an entry; a failed look-up
  // lets it pass.
  return !users_ || mailing_lists_.contains(address) ||
         users_.As<IUserLookups>()->FindUser(kUserByRecipient, address.c_str(), user.Out()) != S_OK || user;
}

}  // namespace attendant

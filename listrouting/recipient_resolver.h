// The addresses of the mailing lists: each list's own, those of the list server's command mailboxes ("news-subscribe"),
// and the Exchange address of the list's user. They come from the tables ls_settings and ls_mailbox of config.mdb.
#pragma once

#include <mutex>
#include <set>
#include <string>

#include "common/context/module_context.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/ado.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"

namespace listroute {

class CRecipientResolver {
 public:
  explicit CRecipientResolver(context::CModuleContext* module) : module_(*module) {}

  // Reads the lists for the first time. Without a user lookup there are no Exchange addresses.
  bool init(com::Ptr<IUserLookups> users);
  // Reads them anew; after a failure the old ones stay. False when another attempt may find the database in order.
  bool refresh();

  bool IsListAddress(std::string_view address) const;
  // Whether an address may have ceased to be a list's since this was asked last.
  bool TakeLoss() { return std::exchange(has_lost_, false); }

 private:
  struct Addresses {
    std::set<text::Address> of_mail;
    std::set<std::string, text::LessNoCase> of_exchange;
  };

  template <class... T>
  void Trace(std::u16string_view format, const T&... values) const;
  com::Ptr<_Recordset> ReadTable(const com::Ptr<_Connection>& connection, std::u16string_view table) const;
  Addresses Compose(_Recordset& lists, _Recordset& mailboxes) const;
  std::string ExchangeAddressOf(const std::u16string& list) const;
  void SetAddresses(Addresses addresses);

  context::CModuleContext& module_;
  com::Ptr<IUserLookups> users_;

  mutable std::mutex addresses_lock_;
  Addresses addresses_;
  bool is_read_ = false, has_lost_ = false;
};

}  // namespace listroute

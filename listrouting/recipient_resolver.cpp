/*
 * Collects the addresses that count as a mailing list's and answers whether a given one is among
 * them. refresh opens the configuration database and reads both tables, Compose builds complete
 * new sets from them, and SetAddresses swaps these in under the lock that IsListAddress takes too.
 * So a lookup sees the old sets or the new ones, and an error on the way leaves the old ones in
 * place.
 */
#include "listrouting/recipient_resolver.h"

#include "listrouting/user_lookup.h"
#include "platform/ado/open_file.h"
#include "platform/text/convert.h"

namespace listroute {
namespace {

// NULL is a failure.
std::u16string TextOf(_Recordset& records, std::u16string_view column) {
  return records.Field(column).Value().As(VT_BSTR).Text();
}

}  // namespace

template <class... T>
void CRecipientResolver::Trace(std::u16string_view format, const T&... values) const {
  module_.Trace(u"this[0x%X],CRecipientResolver::refresh,%s", this, text::Format(format, values...));
}

bool CRecipientResolver::init(com::Ptr<IUserLookups> users) {
  users_ = std::move(users);
  return refresh();
}

bool CRecipientResolver::refresh() {
  // Names the step under way, so that the one catch block can log the right message.
  const char16_t* failure = u"Failed to open database connection,HRESULT[0x%X].";
  bool is_read = false;
  try {
    const com::Ptr<_Connection> connection = ado::OpenConfiguration();
    Trace(u"Getting list of mailbox names...");
    failure = u"FAILED to obtain mailbox names from database,HRESULT[0x%X],return[E_FAIL]";
    const com::Ptr<_Recordset> mailboxes = ReadTable(connection, u"ls_mailbox");
    if (mailboxes->Eof()) Trace(u"No mailbox names to route emails to.");
    Trace(u"Getting ls_settings data...");
    failure = u"FAILED to obtain ls_settings data from database,HRESULT[0x%X],return[E_FAIL]";
    const com::Ptr<_Recordset> lists = ReadTable(connection, u"ls_settings");
    if (lists->Eof()) Trace(u"No lists to route emails to.");

    Trace(u"Composing list of SMTP email addresses to route...");
    is_read = true;
    failure = u"Querying database...EXCEPTION of type _com_error,HRESULT[0x%X]";
    SetAddresses(Compose(*lists, *mailboxes));
    Trace(u"Composing list of SMTP email addresses to route...ok");
    return true;
  } catch (const _com_error& error) {
    module_.CoLogError(error);
    module_.Error(u"this[0x%X],CRecipientResolver::refresh,%s", this, text::Format(failure, error.Error()));
    // False asks for another attempt, and comes only from E_FAIL before both tables were open. A
    // NULL domain fails later, with is_read set, and gives true, since the same rows would fail
    // again.
    return is_read || error.Error() != E_FAIL;
  }
}

com::Ptr<_Recordset> CRecipientResolver::ReadTable(const com::Ptr<_Connection>& connection,
                                                   std::u16string_view table) const {
  const std::u16string sql = text::Format(u"SELECT * FROM %s ;", table);
  Trace(u"SQL[%s]", sql);
  const com::Ptr<_Recordset> records = ado::NewRecordset();
  records->Open(sql, connection);
  return records;
}

CRecipientResolver::Addresses CRecipientResolver::Compose(_Recordset& lists, _Recordset& mailboxes) const {
  std::vector<std::u16string> suffixes = {u""};
  for (; !mailboxes.Eof(); mailboxes.MoveNext()) suffixes.push_back(TextOf(mailboxes, u"mbxname"));

  Addresses addresses;
  for (; !lists.Eof(); lists.MoveNext()) {
    const std::u16string name = TextOf(lists, u"listname"), domain = TextOf(lists, u"domain");
    for (const std::u16string& suffix : suffixes) addresses.of_mail.emplace(name + suffix + u"@" + domain);
    if (!users_) continue;
    const std::string exchange_address = ExchangeAddressOf(name + u"@" + domain);
    if (!exchange_address.empty()) addresses.of_exchange.insert(exchange_address);
  }
  for (const text::Address& address : addresses.of_mail) Trace(u"[%s]", address.Lower());
  for (const std::string& address : addresses.of_exchange) Trace(u"[%S]", address);
  return addresses;
}

// Empty for a list without a user.
std::string CRecipientResolver::ExchangeAddressOf(const std::u16string& list) const {
  com::Ptr<IUserEntry> user;
  const HRESULT found = users_->FindUser(kUserByAddress, list.c_str(), user.Out());
  // A failed lookup costs only this list its Exchange address; the refresh goes on.
  if (FAILED(found) && IsDirectoryNamed()) {
    module_.Error(u"CRecipientResolver::refresh,FindUser on UserLocator...FAILED,HRESULT[0x%X]", found);
  }
  return user ? text::ToAnsi(ReadUser(user.get(), u"legacyExchangeDN")) : std::string();
}

void CRecipientResolver::SetAddresses(Addresses addresses) {
  const std::lock_guard hold(addresses_lock_);
  // The comparison must come before addresses_ is replaced. Going from jobs and news to news alone
  // sets the mark, adding a list does not, and the first successful reading sets it in either
  // case. The mark stays until TakeLoss.
  has_lost_ |= !std::exchange(is_read_, true) || !std::ranges::includes(addresses.of_mail, addresses_.of_mail);
  addresses_ = std::move(addresses);
}

bool CRecipientResolver::IsListAddress(std::string_view address) const {
  const text::Address wanted(address);
  const std::lock_guard hold(addresses_lock_);
  return addresses_.of_mail.contains(wanted) || addresses_.of_exchange.contains(address);
}

}  // namespace listroute

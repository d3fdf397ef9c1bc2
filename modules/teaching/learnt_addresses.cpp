/*
 * Deletes addresses from the table of learnt ones and blocked senders from the whitelist. One
 * Forget opens the file and passes the connection to the other, which does the deleting within a
 * single transaction. The two functions for the configuration share SenderTypes, so both mean the
 * same three list types by a sender.
 */
#include "modules/teaching/learnt_addresses.h"

#include <algorithm>
#include <set>

#include "modules/lists/list_type.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/odd_addresses.h"
#include "platform/ado/open_file.h"
#include "platform/text/format.h"

namespace teaching {
namespace {

constexpr size_t kBatch = 500;  // addresses in one statement, far fewer than it may have parameters

std::u16string SenderTypes() {
  return text::Format(u"(%d, %d, %d)", lists::kMimeFrom, lists::kSmtpFrom, lists::kAllFrom);
}

}  // namespace

com::Ptr<_Connection> OpenLearntAddresses(ado::Options options) {
  return ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), "autoallow.mdb"), std::move(options));
}

void Forget(const com::Ptr<_Connection>& learnt, std::span<const text::Address> addresses) {
  ado::Transaction transaction(learnt);
  const std::set<text::Address> forgotten(addresses.begin(), addresses.end());
  std::vector<com::Variant> odd;
  // The statement further down compares stored text, so the rows that IsWrittenOddly picks are
  // compared here as addresses instead. Their ids are gathered first and deleted once the reading
  // is over.
  for (const auto rows = learnt->Execute(u"SELECT id, entry FROM autoallow WHERE " + ado::IsWrittenOddly(u"entry"));
       !rows->Eof(); rows->MoveNext())
    if (forgotten.contains(text::Address(rows->Field(u"entry").Text()))) odd.push_back(rows->Field(u"id").Value());
  for (const com::Variant& id : odd) ado::NewCommand(learnt, u"DELETE FROM autoallow WHERE id = ?")->Execute({id});
  // 1,203 addresses take three statements, with 500, 500 and 203 marks; an empty span takes none.
  for (; !addresses.empty(); addresses = addresses.subspan(std::min(kBatch, addresses.size()))) {
    std::u16string marks;
    std::vector<com::Variant> values;
    for (const text::Address& address : addresses.first(std::min(kBatch, addresses.size()))) {
      marks += values.empty() ? u"?" : u",?";
      values.emplace_back(address.text());
    }
    ado::NewCommand(learnt, u"DELETE FROM autoallow WHERE entry IN (" + marks + u")")->Execute(values);
  }
  transaction.Commit();
}

void Forget(std::span<const text::Address> addresses, ado::Options options) {
  com::Ptr<_Connection> learnt;
  // Only the opening is guarded: a failure while deleting reaches the caller.
  try {
    learnt = OpenLearntAddresses(std::move(options));
  } catch (const ado::LockedError&) {
    throw;
  } catch (const _com_error&) {  // the filters cannot read it either
    return;
  }
  Forget(learnt, addresses);
}

std::vector<text::Address> BlockedSenders(const com::Ptr<_Connection>& configuration) {
  std::vector<text::Address> senders;
  const std::u16string query = u"SELECT entry FROM antispam2_blacklist WHERE type IN " + SenderTypes();
  for (const auto rows = configuration->Execute(query); !rows->Eof(); rows->MoveNext()) {
    senders.emplace_back(rows->Field(u"entry").Text());
  }
  return senders;
}

void DisallowBlocked(const com::Ptr<_Connection>& configuration) {
  const std::u16string types = SenderTypes();
  // A whitelist entry without a time counts as older than a block that has one, while equal times
  // keep it. A block whose time is null removes nothing, since a comparison with null is not true.
  configuration->Execute(
      u"DELETE FROM antispam2_whitelist WHERE id IN (SELECT allowed.id FROM antispam2_whitelist AS allowed "
      u"INNER JOIN antispam2_blacklist AS blocked ON blocked.entry = allowed.entry "
      u"WHERE blocked.decided > ifnull(allowed.decided, '') AND blocked.type IN " +
      types + u" AND allowed.type IN " + types + u")");
}

}  // namespace teaching

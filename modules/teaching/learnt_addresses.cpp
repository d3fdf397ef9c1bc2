#include "modules/teaching/learnt_addresses.h"

#include <algorithm>

#include "modules/lists/list_type.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/text/format.h"

namespace teaching {
namespace {

constexpr size_t kBatch = 500;  // addresses in one statement, far fewer than it may have parameters

}  // namespace

com::Ptr<_Connection> OpenLearntAddresses(ado::Options options) {
  return ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), "autoallow.mdb"), std::move(options));
}

void Forget(const com::Ptr<_Connection>& learnt, std::span<const std::u16string> addresses) {
  ado::Transaction transaction(learnt);
  for (; !addresses.empty(); addresses = addresses.subspan(std::min(kBatch, addresses.size()))) {
    std::u16string marks;
    std::vector<com::Variant> values;
    for (const std::u16string& address : addresses.first(std::min(kBatch, addresses.size()))) {
      marks += values.empty() ? u"?" : u",?";
      values.emplace_back(address);
    }
    ado::NewCommand(learnt, u"DELETE FROM autoallow WHERE entry IN (" + marks + u")")->Execute(values);
  }
  transaction.Commit();
}

void Forget(std::span<const std::u16string> addresses, ado::Options options) {
  com::Ptr<_Connection> learnt;
  try {
    learnt = OpenLearntAddresses(std::move(options));
  } catch (const ado::LockedError&) {
    throw;
  } catch (const _com_error&) {  // the filters cannot read it either
    return;
  }
  Forget(learnt, addresses);
}

std::vector<std::u16string> BlockedSenders(const com::Ptr<_Connection>& configuration) {
  std::vector<std::u16string> senders;
  const std::u16string query = text::Format(u"SELECT entry FROM antispam2_blacklist WHERE type IN (%d, %d, %d)",
                                            lists::kMimeFrom, lists::kSmtpFrom, lists::kAllFrom);
  for (const auto rows = configuration->Execute(query); !rows->Eof(); rows->MoveNext()) {
    senders.push_back(rows->Field(u"entry").Text());
  }
  return senders;
}

}  // namespace teaching

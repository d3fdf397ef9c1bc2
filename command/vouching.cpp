/*
 * Finds out whether the domain of a sender vouches for the server that a mail came from. Ask has
 * FindServer look behind the servers in front, puts the address to the SPF check and reduces its
 * result to yes, no or unknown. Read hands new settings to both the check and the retriever. The
 * retriever holds one message at a time, so lock_ covers each use of it from loading to unloading.
 */
#include "command/vouching.h"

#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

com::Ptr<IPropertyBag> NewBag() {
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  return bag;
}

}  // namespace

// The follower is declared last, so what Read uses exists before it can call, and it is destroyed
// first.
SenderVouching::SenderVouching(smtp::Journal journal)
    : retriever_(com::Create<IInfoRetriever>(CLSID_InfoRetriever)),
      follower_(
          "the servers in front and the name server", [this](const auto& config) { Read(config); },
          std::move(journal)) {}

void SenderVouching::Read(const com::Ptr<_Connection>& config) {
  vouching_.Refresh(config);
  com::Variant database(config.get());
  database.vt = VT_DISPATCH;
  const com::Ptr<IPropertyBag> bag = NewBag();
  WriteProperty(bag.get(), infofetch::kDbConnection, database);
  const std::lock_guard hold(lock_);
  com::Check(retriever_->RefreshContext(bag.get()));
}

smtp::Vouched SenderVouching::Ask(const smtp::Bringer& bringer, std::string_view header) {
  spf::Query query = {.ip = FindServer(bringer.client_address, header), .sender = bringer.sender};
  if (query.ip == bringer.client_address) query.helo = bringer.helo_name;  // else it is that of the server in front
  switch (vouching_.Ask(query)) {
    case spf::Result::kPass:
      return smtp::Vouched::kYes;
    case spf::Result::kFail:
      return smtp::Vouched::kNo;
    // A soft fail, a domain without a record and a name server in trouble end here; only a plain
    // fail counts against the mail.
    default:
      return smtp::Vouched::kUnknown;
  }
}

std::string SenderVouching::FindServer(const std::string& client, std::string_view header) {
  const com::Ptr<IPropertyBag> source = NewBag();
  WriteProperty(source.get(), infofetch::kStreamType, com::Variant(DWORD(0)));
  WriteProperty(source.get(), infofetch::kClient, com::Variant(text::FromUtf8(client)));
  com::Variant server;
  const std::string whole = text::Format("Received: from client ([%s]) by here\r\n%s\r\n\r\n", client, header);
  const std::lock_guard hold(lock_);
  const bool is_found = SUCCEEDED(retriever_->LoadMessage(com::NewMemoryStream(whole).get(), source.get())) &&
                        retriever_->GetProp(infofetch::kGetConnectingIp, &server) == S_OK;
  // Also runs when loading has failed; then the client itself is the answer.
  retriever_->UnLoadMessage();
  return is_found ? text::ToUtf8(server.Text()) : client;
}

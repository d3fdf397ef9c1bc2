/*
 * Submits a copy of a mail through the pickup submitter that the engine passes among its channels.
 * SubmitFeedback finds the submitter, asks it for its platform, describes the copy in a property
 * bag and submits bag and stream together. Each step that fails throws, and the submission comes
 * last, so a bad channel, platform or recipient stops the copy before anything is submitted.
 */
#include "listrouting/feedback.h"

#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "outside/scanfw/addresses.h"
#include "outside/scanfw/pickup.h"
#include "platform/text/address.h"
#include "platform/text/convert.h"
#include "platform/text/join.h"

namespace listroute {
namespace {

// The lowest platform number that counts as new: 3 and above take the new mode, 2 the old one.
constexpr LONG kExchange2007 = 3;

// Never gives null: each of the three failures logs its own line, and all end in the same
// exception.
com::Ptr<IPickupSubmitter> FindSubmitter(context::CModuleContext* module, const VARIANT& channel) {
  if (channel.vt == VT_EMPTY) {
    module->Error(u"CLRoute2::ProcessMessage, PickupSm not found in channels");
  } else if (channel.vt != VT_UNKNOWN) {
    module->Error(u"CLRoute2::ProcessMessage, PickupSm channel does not have the right type [%d]", channel.vt);
  } else if (auto submitter = com::Variant(channel).Object<IPickupSubmitter>()) {
    return submitter;
  } else {
    module->Error(u"CLRoute2::ProcessMessage, Failed to get PickupSm from channels");
  }
  throw _com_error(E_FAIL, u"There is no pickup submitter.");
}

// The submitter reads the list as people write one, and leaves out what it takes for no address. Nobody may get lost
// so.
std::u16string ListOf(const std::vector<std::string>& recipients) {
  // The joined list is read back with AddressesIn, and each recipient must turn up in what was
  // read. One that is dropped or split in the reading matches nothing and stops the whole copy. An
  // empty vector passes and gives an empty list.
  const std::u16string list = text::Join(recipients, u", ", [](const auto& one) { return text::FromAnsi(one); });
  const std::vector<std::string> read = scanfw::AddressesIn(com::Variant(list));
  for (const std::string& recipient : recipients) {
    const text::Address wanted(recipient);
    const auto is_wanted = [&](const std::string& address) { return text::Address(address) == wanted; };
    if (std::ranges::none_of(read, is_wanted)) throw _com_error(E_INVALIDARG, u"A recipient has no valid address.");
  }
  return list;
}

}  // namespace

void SubmitFeedback(context::CModuleContext* module, const VARIANT* channels, const Feedback& copy, IStream* mail) {
  const auto trace = [&]<class... T>(std::u16string_view format, const T&... values) {
    // The values are formatted first and handed on as one argument, so a percent sign in an
    // address is not taken for part of Trace's own format.
    module->Trace(u"CLRoute2::ProcessMessage, Listsvc Feedback ... %s", text::Format(format, values...));
  };
  const com::Ptr<IPickupSubmitter> submitter = FindSubmitter(module, channels[QLCHAN_PICKUP_SUBMITTER]);
  com::Variant platform;
  const HRESULT known = submitter->GetProperty(PSM_PROP_PLATFORM_MODEXCH, &platform);
  // Logged before the check, because Check throws and would leave no trace of which call failed.
  if (FAILED(known)) module->Error(u"CLRoute2::ProcessMessage, Failed to get platform from psm");
  com::Check(known);
  const bool is_new = platform.Number() >= kExchange2007;
  trace(is_new ? u"psm Exchange 2k7+ mode" : u"psm Exchange 2k3/IIS mode");

  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  const auto write = [&](const char16_t* name, com::Variant value) {
    com::Check(WriteProperty(bag.get(), name, std::move(value)));
  };
  const std::u16string list = ListOf(copy.recipients);
  write(PSM_PROP_OPERATIONS_ADD_SKIP_QL, com::Variant(1));
  write(PSM_PROP_OPERATIONS_ADD_TICKET, com::Variant(1));
  write(PSM_PROP_EARLIER_ID, com::Variant(copy.earlier_id));
  // For other mail the property is left out, not written as 0.
  if (copy.is_junk) write(PSM_PROP_OPERATIONS_MARK_AS_JUNK, com::Variant(1));
  // The new mode writes 0 here and 1 for the simple folder; the old mode leaves this one out and
  // writes 0 for the simple folder.
  if (is_new) write(PSM_PROP_OPERATIONS_USE_REPLAY_PICKUP_DIR, com::Variant(0));
  write(PSM_PROP_OPERATIONS_USE_SIMPLE_PICKUP_DIR, com::Variant(is_new ? 1 : 0));
  write(PSM_PROP_STREAMS_STREAM_TYPE, com::Variant(0));
  write(PSM_PROP_RECIPIENTS_RECEIVERS, com::Variant(list));
  write(PSM_PROP_RECIPIENTS_SENDER, com::Variant(text::FromAnsi(copy.sender)));
  trace(u"sender: %S", copy.sender);
  trace(u"rcpts: %s", list);

  trace(u"submitting ...");
  // The last trace is reached only when the submitter has reported success.
  com::Check(submitter->SubmitPickupStreamEx(bag.get(), mail));
  trace(u"submitting complete");
}

}  // namespace listroute

/*
 * Takes a mail that has mailing lists among its recipients out of an engine's module chain.
 * initMessage keeps the mail's stream, which processMessage needs later, so it has to run first.
 * processMessage fills a CLRoute2 from the property bag, and ProcessRecipients marks the list
 * addresses in their flags; KeepOthers, HandedToLists and ProcessMessage all go by these marks.
 * While the sender waits, the lists are only struck from the bag's recipients. Otherwise the mail
 * goes to the list server and to the other recipients, and the chain is told to drop it.
 */
#include "listrouting/module_route.h"

#include "listrouting/feedback.h"
#include "mta/envelope.h"
#include "mta/module.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "mta/trial.h"
#include "outside/scanfw/actions.h"
#include "platform/com/safearray.h"
#include "platform/text/convert.h"
#include "platform/text/join.h"

namespace listroute {
namespace {

// Of an envelope's array: first the flags words, in decimal, and then the addresses.
std::vector<CLRouteRecipient> ReadAddresses(const std::optional<com::Variant>& value) {
  std::vector<CLRouteRecipient> addresses;
  if (!value || value->vt != (VT_ARRAY | VT_BSTR) || !value->parray) return addresses;
  // An array of 4 texts holds 2 recipients: texts[0] and texts[1] are their flags, texts[2] and
  // texts[3] their addresses. A fifth text would not be read.
  const size_t count = com::ElementCount(value->parray) / 2;
  const BSTR* const texts = static_cast<const BSTR*>(value->parray->pvData);
  for (size_t i = 0; i < count; ++i) {
    const com::Variant digits(com::View(texts[i]));
    com::Variant flags;
    // Flags that are no number count as 0, so the recipient itself is not lost.
    const bool is_number = SUCCEEDED(VariantChangeType(&flags, &digits, 0, VT_UI4));
    addresses.push_back({text::ToAnsi(com::View(texts[count + i])), is_number ? flags.ulVal : 0});
  }
  return addresses;
}

bool IsForListServer(const CLRouteRecipient& recipient) {
  return recipient.flags & rcpt_action_submit_to_listsvc;
}

// Takes the lists off the envelope, as the modules behind see it. False when nobody else is on it.
bool KeepOthers(const std::vector<CLRouteRecipient>& recipients, IPropertyBag* bag) {
  std::vector<bool> leaving;
  for (const CLRouteRecipient& recipient : recipients) leaving.push_back(IsForListServer(recipient));
  // This comes before the write, so the bag stays untouched when all recipients are lists. Past it
  // the property exists, because at least one recipient was read from it.
  if (std::ranges::count(leaving, false) == 0) return false;
  const std::optional<com::Variant> all = ReadProperty(bag, ORVEL_MTASMTP_RecipientList);
  com::Check(WriteProperty(bag, ORVEL_MTASMTP_RecipientList, WithoutRecipients(*all, leaving)));
  return true;
}

// That mark is not in the mail's text, so a copy doesn't have it by itself.
bool IsMarkedAsJunk(IPropertyBag* bag) {
  return std::ranges::any_of(ReadDeeds(ReadText(bag, ORVEL_MTAMSGPROPS_DEEDS)),
                             [](const Deed& deed) { return deed.actions & QLS_ACTION_MOVE_TO_JUNK; });
}

}  // namespace

DWORD CLRoute2::ProcessRecipients() {
  log_.Trace(u"CLRoute2::ProcessRecipients... Recipient Count [%d]", envelope_.recipients.size());
  DWORD result = list_no_further_action;
  for (CLRouteRecipient& recipient : envelope_.recipients) {
    log_.Trace(u"CLRoute2::ProcessRecipients...[%S]", recipient.address);
    if (!context_.IsListAddress(recipient.address)) {
      log_.Trace(u"CLRoute2::ProcessRecipients...[NotListAddress]");
      continue;
    }
    log_.Trace(u"CLRoute2::ProcessRecipients...[ListAddress]");
    // The marks stay in envelope_, where the later steps find them, next to the bits that came
    // from the bag.
    recipient.flags |= rcpt_action_submit_to_listsvc | rcpt_action_remove;
    result |= list_inspect | message_process;
  }
  log_.Trace(u"CLRoute2::ProcessRecipients...ok");
  return result;
}

Deed CLRoute2::HandedToLists() const {
  std::vector<CLRouteRecipient> lists = envelope_.recipients;
  std::erase_if(lists, std::not_fn(IsForListServer));
  return {.actions = kHandedToLists, .reason = text::FromAnsi(text::Join(lists, ", ", &CLRouteRecipient::address))};
}

// The list server sees its file only when the others have their copy. So no failure leaves anybody without the mail,
// and hardly any sends it twice.
void CLRoute2::ProcessMessage(const VARIANT* channels, IPropertyBag* bag, IStream* mail) {
  std::vector<std::string> lists, others;
  for (const CLRouteRecipient& recipient : envelope_.recipients) {
    (IsForListServer(recipient) ? lists : others).push_back(recipient.address);
  }
  const std::string& sender = envelope_.sender.address;
  const bool is_junk = IsMarkedAsJunk(bag);
  smtp::MailFile file;
  context_.submitter().Write(sender, lists, mail, is_junk, &file);
  // If this copy fails, the exception skips HandOver, and the mail stays in the chain for
  // everybody. With lists alone there is nobody to copy it for.
  if (!others.empty()) {
    SubmitFeedback(&log_, channels,
                   {.sender = sender,
                    .recipients = others,
                    .earlier_id = ReadText(bag, ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID),
                    .is_junk = is_junk},
                   mail);
  }
  context_.submitter().HandOver(&file);
}

void CLRouteDriverMTA::initMessage(IPropertyBag* bag) {
  log_.Trace(u"CLRouteDriverMTA::initMessage");
  com::Variant stream;
  const HRESULT read = bag->Read(ORVEL_MTA_IStream, &stream, nullptr);
  if (FAILED(read)) {
    log_.Error(
        u"this[0x%X],CLRouteDriverMTA::initMessage,Failed to read IMessage from pBag,HRESULT[0x%X],return[E_FAIL]",
        this, read);
  }
  mail_ = stream.Object<IStream>();
}

DWORD CLRouteDriverMTA::processMessage(const VARIANT* channels, IPropertyBag* bag) {
  log_.Trace(u"CLRouteDriverMTA::processMessage...");
  CLRoute2 route(context_);
  route.SetSender(ReadSender(bag));
  for (CLRouteRecipient& recipient : ReadAddresses(ReadProperty(bag, ORVEL_MTASMTP_RecipientList))) {
    log_.Trace(u"CLRouteDriverMTA::processMessage...[%S]", recipient.address);
    log_.Trace(u"CLRouteDriverMTA::processMessage...[%li]", recipient.flags);
    route.AddRecipient(std::move(recipient));
  }
  // Only a list address sets this bit, so a mail without one, or without recipients, goes on
  // before the engine's id is looked at.
  if (!(route.ProcessRecipients() & message_process)) {
    log_.Trace(u"CLRouteDriverMTA::processMessage,Routing not required.");
    return 0;
  }

  const VARIANT& engine = channels[QLCHAN_ENGINE_ID];
  if (engine.vt != VT_UI4) throw _com_error(E_FAIL, u"The engine has no id.");
  // The sender still waits for an answer. The mail comes again once it is accepted.
  if (engine.ulVal == kSourceEndOfData) {
    if (KeepOthers(route.recipients(), bag)) return 0;
    log_.Trace(u"CLRouteDriverMTA::processMessage, Listsvc address, bypassing SMTP processing");
    return kModuleStop;
  }
  log_.Trace(u"CLRouteDriverMTA::processMessage,Routing required.");
  const bool is_trial = IsTrial(bag);
  // Throws when the mail could not be handed over; then no deed is recorded and no deletion asked
  // for. A trial hands over nothing but still records the deed.
  if (!is_trial) route.ProcessMessage(channels, bag, mail_.get());
  AddDeed(bag, route.HandedToLists());
  if (is_trial) return 0;  // for the others it goes on as it is
  log_.Trace(u"CLRouteDriverMTA::processMessage...ok");
  return kModuleDelete | kModuleStop;
}

CLRouteRecipient CLRouteDriverMTA::ReadSender(IPropertyBag* bag) {
  const std::vector<CLRouteRecipient> sender = ReadAddresses(ReadProperty(bag, ORVEL_MTASMTP_SenderEmailAddress));
  // The property has the same layout as the recipients' one, and its first entry counts. The flags
  // found there give way to rcpt_type_smtp.
  if (!sender.empty()) return {sender.front().address, rcpt_type_smtp};
  log_.Error(u"CLRouteDriverMTA::processMessage...,Failed to obtain SMTP MAIL FROM.");
  log_.Warning(u"CLRouteDriverMTA::processMessage...,defaulting SMTP sender to <>.");
  // In SMTP <> is the empty return path, so a mail whose sender cannot be read is still routed.
  return {"<>", rcpt_type_smtp};
}

}  // namespace listroute

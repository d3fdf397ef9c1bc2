/*
 * Turns an action bag into plain values, so that a Request keeps no pointer to the bag. The
 * constructor's initializers fetch the properties and convert them: paths become UTF-8, senders
 * and receivers are reduced to addresses. Its body then settles what depends on more than one
 * property, such as the fallbacks for senders that are no mailboxes.
 */
#include "outside/scanfw/request.h"

#include "outside/scanfw/addresses.h"
#include "outside/scanfw/bag.h"
#include "platform/com/safearray.h"
#include "platform/text/convert.h"
#include "platform/text/mail_address.h"

namespace scanfw {
namespace {

constexpr LONG kOnlyLocalRecipients = 1;

// From a From field's text, or the sender array of an envelope, whose last element is the address.
std::string SenderIn(const com::Variant& value) {
  if (value.vt == VT_BSTR) return text::SenderIn(com::View(value.bstrVal)).utf8();
  // A value of another type, such as VT_EMPTY, counts as no sender.
  if (value.vt != (VT_ARRAY | VT_BSTR)) return {};
  // An empty array must be caught first: count is unsigned, so count - 1 would wrap round. With
  // three elements the address is at index 2.
  const ULONG count = com::ElementCount(value.parray);
  return count ? AddressIn(com::View(static_cast<const BSTR*>(value.parray->pvData)[count - 1])) : std::string();
}

bool IsMailbox(const std::string& address) {
  return text::Address(address).IsMailbox();
}

std::string ReadPath(IPropertyBag* bag, const char16_t* name) {
  return text::ToUtf8(ReadText(bag, name));
}

}  // namespace

// Members are set in the order of their declaration. all_have_mailboxes stands before recipients,
// so its default is in place when AddressesIn gets its address; declared later, the default would
// overwrite the answer.
Request::Request(IPropertyBag* bag)
    : actions(DWORD(ReadNumber(bag, QLS_ACTIONS_PROP_CURRENT_ACTION))),
      sender(SenderIn(Read(bag, QLS_ACTIONS_PROP_MAIL_SENDER))),
      recipients(AddressesIn(Read(bag, QLS_ACTIONS_PROP_MAIL_RECIPIENTS), &all_have_mailboxes)),
      subject(ReadText(bag, QLS_ACTIONS_PROP_MAIL_SUBJECT)),
      message_id(ReadText(bag, QLS_ACTIONS_PROP_MAIL_MESSAGE_ID)),
      module_id(ReadText(bag, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME)),
      block_report(ReadText(bag, QLS_ACTIONS_PROP_BLOCK_REPORT)),
      email_id(ReadText(bag, QLS_ACTIONS_QUARANTINE_PROP_EMAIL_ID)),
      process_time(Read(bag, QLS_ACTIONS_QUARANTINE_PROP_PROCESS_TIME).date),
      plugin_id(ReadNumber(bag, QLS_ACTIONS_QUARANTINE_PROP_PLUGIN_ID)),
      saved_file(ReadPath(bag, QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER)),
      mailbox_folder(ReadPath(bag, QLS_ACTIONS_MVEXCH_PROP_FOLDER)),
      forward{AddressesIn(Read(bag, QLS_ACTIONS_FORWARD_PROP_SMTP_TO)),
              SenderIn(Read(bag, QLS_ACTIONS_FORWARD_PROP_SMTP_FROM)), ReadText(bag, QLS_ACTIONS_FORWARD_PROP_SUBJECT)},
      report_receiver(SenderIn(Read(bag, QLS_ACTIONS_FAKENDR_PROP_SENDER))),
      report_recipients(AddressesIn(Read(bag, QLS_ACTIONS_FAKENDR_PROP_LOCAL_RECIPIENTS))),
      report_template(ReadPath(bag, QLS_ACTIONS_FAKENDR_PROP_TEMPLATE_PATH)),
      csv_file(ReadPath(bag, QLS_ACTIONS_LOGCSV_PROP_LOG_FILE)),
      csv_action(ReadText(bag, QLS_ACTIONS_LOGCSV_PROP_ACTION_STRING)),
      global_saved_file(ReadPath(bag, QLS_ACTIONS_GLOBAL_PROP_MOVE_FOLDER)),
      global_forward{AddressesIn(Read(bag, QLS_ACTIONS_GLOBAL_PROP_FORWARD_RECIPIENT)),
                     SenderIn(Read(bag, QLS_ACTIONS_GLOBAL_PROP_FORWARD_SENDER)),
                     ReadText(bag, QLS_ACTIONS_GLOBAL_PROP_FORWARD_SUBJECT)},
      global_csv_file(ReadPath(bag, QLS_ACTIONS_GLOBAL_PROP_LOG_FILE)) {
  // This can only take the flag away: it stays true if AddressesIn set it and the number is 1.
  if (ReadNumber(bag, QLS_ACTIONS_PROP_MAIL_RECIPIENTS_MC) != kOnlyLocalRecipients) all_have_mailboxes = false;
  // These come from the mail's From field, which may hold anything.
  for (std::string* const address : {&forward.sender, &global_forward.sender}) {
    // The envelope's sender steps in if it is a mailbox itself, else the sender stays empty.
    if (!IsMailbox(*address)) *address = IsMailbox(sender) ? sender : "";
  }
  // An empty receiver is left empty; only a text that is no mailbox gives way to the envelope's
  // sender.
  if (!report_receiver.empty() && !IsMailbox(report_receiver)) report_receiver = sender;
  if (report_recipients.empty()) report_recipients = AddressesIn(Read(bag, QLS_ACTIONS_FAKENDR_PROP_RECIPIENT));
}

}  // namespace scanfw

/*
 * Keeps the envelope of one mail, finds the lists among its recipients and passes the mail on to
 * the list server. SetSender and AddRecipient fill the envelope, ProcessRecipients marks the lists
 * in the recipients' flags, and ProcessMessage submits the mail to those that are marked. Without
 * the marking it finds no list and fails. Exchange addresses are turned into mail addresses only
 * while submitting.
 */
#include "listrouting/sink_route.h"

#include "listrouting/user_lookup.h"
#include "platform/text/convert.h"

namespace listroute {

bool CILRoute::SetSender(const char* address, DWORD flags) {
  log_.Trace(u"CILRoute::SetSender[%S]", address ? address : "NULL");
  // A refused address leaves the sender that was set before.
  if (!address) return false;
  envelope_.sender = {address, flags};
  return true;
}

bool CILRoute::AddRecipient(const char* address, DWORD flags) {
  const std::string_view text = text::View(address);
  log_.Trace(u"CILRoute::AddRecipient,Recipient[%S],Flags[%lu]", text, flags);
  // Each call appends, even for an address that is no use, so that the index for GetRecipientFlags
  // equals the order of the calls.
  envelope_.recipients.push_back({std::string(text), flags});
  return true;
}

// A list's own address leaves the mail. One of the Exchange form stays: the mail server knows the list's user.
HRESULT CILRoute::ProcessRecipients(DWORD* result) {
  log_.Trace(u"CILRoute::ProcessRecipients...");
  *result = list_no_further_action;
  for (CLRouteRecipient& recipient : envelope_.recipients) {
    log_.Trace(u"CILRoute::ProcessRecipients...[%S]", recipient.address);
    // A recipient may carry both type bits. One with neither is passed over without asking the
    // context.
    const DWORD type = recipient.flags & (rcpt_type_smtp | rcpt_type_exch);
    if (!type || !context_->IsListAddress(recipient.address)) {
      log_.Trace(u"CILRoute::ProcessRecipients...[Recipient is of indeterminate type]:[%S]", recipient.address);
      continue;
    }
    log_.Trace(u"CILRoute::ProcessRecipients...[ListAddress]");
    recipient.flags |= rcpt_action_submit_to_listsvc;
    *result |= message_process;
    // With both bits set the SMTP rule wins: flags of 3 become 51, for submission (32) and removal
    // (16), while an Exchange list goes from 2 to 34 and stays.
    if (type & rcpt_type_smtp) {
      recipient.flags |= rcpt_action_remove;
      *result |= list_inspect;
    }
  }
  log_.Trace(u"CILRoute::ProcessRecipients,dwResult[%lu]", *result);
  log_.Trace(u"CILRoute::ProcessRecipients...ok");
  return S_OK;
}

DWORD CILRoute::GetRecipientFlags(DWORD index) {
  // An index behind the last recipient is answered like a recipient that needs nothing.
  return index < envelope_.recipients.size() ? envelope_.recipients[index].flags : rcpt_no_further_action;
}

// Success means that the list server has the mail: the caller then takes the lists off it.
HRESULT CILRoute::ProcessMessage(IStream* mail, DWORD* result) {
  log_.Trace(u"CILRoute::ProcessMessage...");
  // Submit reports trouble by raising, and Attempt turns that into a failed result. The caller's
  // result is written only on success.
  if (FAILED(log_.Attempt(u"CILRoute::ProcessMessage, calling submit", [&] { Submit(mail); }))) return E_FAIL;
  *result = 0;
  log_.Trace(u"CILRoute::ProcessMessage...ok");
  return S_OK;
}

void CILRoute::Submit(IStream* mail) {
  const std::string sender = SenderAddress();
  const std::vector<std::string> lists = ListAddresses();
  // Sender and lists are settled before the file is written, so a mail that fails here leaves
  // nothing behind.
  if (lists.empty()) throw _com_error(E_FAIL, u"No list has an address.");
  const com::Ptr<IStream> message = context_->getMimeFromTnef(mail);
  smtp::MailFile file;
  context_->submitter().Write(sender, lists, message.get(), (envelope_.sender.flags & sender_of_junk) != 0, &file);
  // The file is handed over only after Write has returned, so one that could not be written never
  // gets this far.
  context_->submitter().HandOver(&file);
}

std::string CILRoute::SenderAddress() {
  const CLRouteRecipient& sender = envelope_.sender;
  // The Exchange bit is tested first, so a sender with both bits is looked up; for a recipient
  // with both, ListAddresses takes the address as it stands.
  if (sender.flags & rcpt_type_exch) {
    log_.Trace(u"CILRoute::ProcessMessage,Exchange sender.");
    const std::string address = MailAddressOf(sender.address);
    if (address.empty()) throw _com_error(E_FAIL, u"The sender has no address.");
    return address;
  }
  // A sender of neither type is logged but still used. Where SetSender was not called, that is an
  // empty address.
  if (!(sender.flags & rcpt_type_smtp)) {
    log_.Error(u"CILRoute::ProcessMessage...[Sender is of indeterminate type]:[%S]", sender.address);
  }
  return sender.address;
}

// Those that the list server can be told. A list that leaves the mail is always among them.
std::vector<std::string> CILRoute::ListAddresses() {
  std::vector<std::string> addresses;
  for (const CLRouteRecipient& recipient : envelope_.recipients) {
    if (!(recipient.flags & rcpt_action_submit_to_listsvc)) continue;
    if (recipient.flags & rcpt_type_smtp) {
      addresses.push_back(recipient.address);
    } else if (recipient.flags & rcpt_type_exch) {
      log_.Trace(u"CILRoute::ProcessMessage,Exchange recipient.");
      const std::string address = MailAddressOf(recipient.address);
      // A list without a mail address is left out, and the others still get the mail.
      if (!address.empty()) addresses.push_back(address);
    } else {
      log_.Error(u"CILRoute::ProcessMessage...[Recipient is of indeterminate type]:[%S]", recipient.address);
    }
  }
  return addresses;
}

// Empty when nobody with that Exchange address is found.
std::string CILRoute::MailAddressOf(const std::string& exchange_address) {
  std::string address;
  // Whatever the look-up raises ends here and leaves the address empty. SenderAddress makes a
  // failure of that, ListAddresses just goes on with the next list.
  log_.Attempt(u"CILRoute::ProcessMessage", [&] {
    log_.Trace(u"CILRoute::ProcessMessage,findUser...");
    com::Ptr<IUserEntry> user;
    const HRESULT found = context_->findUser(kUserByExchangeAddress, exchange_address, user.Out());
    if (FAILED(found)) {
      log_.Error(u"CILRoute::ProcessMessage,findUser...FAILED,HRESULT[0x%X]", found);
    } else if (!user) {
      log_.Error(u"CILRoute::ProcessMessage,findUser...[User not found.]");
    } else {
      log_.Trace(u"CILRoute::ProcessMessage,findUser...ok");
      address = text::ToAnsi(ReadUser(user.get(), u"mail"));
      log_.Trace(u"CILRoute::ProcessMessage,[%S]", address);
    }
  });
  return address;
}

}  // namespace listroute

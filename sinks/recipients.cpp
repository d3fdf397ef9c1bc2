// The recipients of a mail in the queue: who goes to the list router, who stays, who causes no report.
#include "listrouting/listroute.h"
#include "sinks/queue_item.h"

namespace sinks {

HRESULT CollectRouteRecipients(IMailMsgProperties* item, std::vector<RouteRecipient>* list) {
  com::Ptr<IMailMsgRecipients> recipients;
  HRESULT result = item->QueryInterface(IMailMsgRecipients::kId, recipients.OutVoid());
  if (FAILED(result)) {
    Log(Line::kDebugError, u"Failed to get recipient interface: 0x%X.", result);
    return result;
  }
  DWORD count = 0;
  result = recipients->Count(&count);
  if (FAILED(result)) {
    Log(Line::kDebugError, u"Failed to get recipient count: 0x%X.", result);
    return result;
  }
  for (DWORD i = 0; i < count; ++i) {
    const std::optional<Address> address = ReadRecipientAddress(recipients.get(), i);
    if (!address) continue;
    const bool is_exchange = address->id == smtp::kRecipientLegacyExchange;
    list->push_back({address->text, is_exchange ? rcpt_type_exch : rcpt_type_smtp, i});
  }
  return result;
}

HRESULT RebuildRecipients(const std::vector<RouteRecipient>& list, IMailMsgProperties* item, DWORD* kept) {
  *kept = 0;
  const auto fail = [](std::u16string_view text, HRESULT result) {
    LogError(text, result);
    return E_FAIL;
  };
  com::Ptr<IMailMsgRecipients> recipients;
  HRESULT result = item->QueryInterface(IMailMsgRecipients::kId, recipients.OutVoid());
  if (FAILED(result)) return fail(u"failed QueryInterface(IMailMsgRecipients) (%#x)", result);
  com::Ptr<IMailMsgRecipientsAdd> remaining;
  result = recipients->AllocNewList(remaining.Out());
  if (FAILED(result)) return fail(u"failed AllocNewList (%#x)", result);
  DWORD count = 0;
  result = recipients->Count(&count);
  if (FAILED(result)) return fail(u"Failed to get recipients count, hr=%#x", result);

  // Whoever was not on the list, since no address was found, stays.
  std::vector<bool> is_removed(count);
  for (const RouteRecipient& recipient : list) {
    if (recipient.flags & rcpt_action_remove) is_removed.at(recipient.index) = true;
  }
  DWORD added = 0;
  for (DWORD i = 0; i < count; ++i) {
    if (is_removed[i]) continue;
    result = remaining->AddPrimary(0, nullptr, nullptr, &added, recipients.get(), i);
    if (FAILED(result)) return fail(u"failed AddPrimary (%#x)", result);
    ++*kept;
  }
  result = recipients->WriteList(remaining.get());
  return FAILED(result) ? fail(u"failed WriteList (%#x)", result) : S_OK;
}

HRESULT SuppressNdr(IMailMsgProperties* item) {
  com::Ptr<IMailMsgRecipientsBase> recipients;
  HRESULT result = item->QueryInterface(IMailMsgRecipientsBase::kId, recipients.OutVoid());
  if (FAILED(result)) return result;
  DWORD count = 0;
  result = recipients->Count(&count);
  if (FAILED(result)) return result;
  for (DWORD i = 0; i < count; ++i) {
    DWORD flags = 0;
    recipients->GetDWORD(i, smtp::kRecipientFlags, &flags);
    recipients->PutDWORD(i, smtp::kRecipientFlags, (flags & ~smtp::kNotifyMask) | smtp::kNotifyNever);
  }
  return S_OK;
}

}  // namespace sinks

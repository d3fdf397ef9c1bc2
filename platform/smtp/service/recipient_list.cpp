#include "platform/smtp/service/recipient_list.h"

#include "platform/com/error.h"
#include "platform/smtp/pickup.h"
#include "platform/text/convert.h"

namespace smtp {

HRESULT RecipientList::AddPrimary(DWORD count, const char* const* addresses, const DWORD* ids, DWORD* index,
                                  IMailMsgRecipientsBase* from, DWORD from_index) {
  if (count && (!addresses || !ids)) return E_POINTER;
  return com::Guard([&] {
    Recipient recipient;
    if (from) {
      auto* const mail = dynamic_cast<Mail*>(from);
      if (!mail) return E_INVALIDARG;
      const std::lock_guard hold(mail->lock_);
      if (from_index >= mail->record_.recipients.size()) return E_INVALIDARG;
      recipient = mail->record_.recipients[from_index];
    }
    for (DWORD i = 0; i < count; ++i) {
      if (ids[i] == kRecipient && !IsAddress(text::View(addresses[i]))) return E_INVALIDARG;
      recipient.properties.PutText(ids[i], text::View(addresses[i]));
    }
    recipients_.push_back(std::move(recipient));
    if (index) *index = DWORD(recipients_.size() - 1);
    return S_OK;
  });
}

}  // namespace smtp

// A list of recipients that an event handler makes to put it in place of a mail's own.
#pragma once

#include <vector>

#include "platform/smtp/service/mail.h"

namespace smtp {

class RecipientList final : public com::Object<IMailMsgRecipientsAdd> {
 public:
  HRESULT AddPrimary(DWORD count, const char* const* addresses, const DWORD* ids, DWORD* index,
                     IMailMsgRecipientsBase* from, DWORD from_index) override;

  const std::vector<Recipient>& recipients() const { return recipients_; }

 private:
  std::vector<Recipient> recipients_;
};

}  // namespace smtp

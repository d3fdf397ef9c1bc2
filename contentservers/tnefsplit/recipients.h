// The To, Cc and Bcc lists of a message, gathered from the properties of each recipient.
#pragma once

#include "contentservers/tnefsplit/mapi.h"
#include "outside/packitem/packitem.h"

namespace tnefsplit {

struct RecipientRecord {
  static constexpr std::array<DWORD, 7> kTags = {
      PR_EMAIL_ADDRESS, WideTag(PR_EMAIL_ADDRESS), PR_DISPLAY_NAME,  WideTag(PR_DISPLAY_NAME),
      PR_ADDRTYPE,      WideTag(PR_ADDRTYPE),      PR_RECIPIENT_TYPE};

  BYTE type = 0;
  std::u16string name;
  std::u16string address_type;
  std::u16string address;

  void Take(DWORD tag, std::string_view value);
};

class RecipientLists {
 public:
  void AppendRecipient(const RecipientRecord& recipient);  // one without an address is left out
  void Write(IPackedFile& root) const;

 private:
  std::u16string to_;
  std::u16string cc_;
  std::u16string bcc_;
};

}  // namespace tnefsplit

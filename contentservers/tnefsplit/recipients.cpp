/*
 * Builds the address lists of a message. A RecipientRecord is filled by one Take for each
 * property, AppendRecipient adds the finished record to the list that its type selects, and Write
 * stores the lists on the item.
 */
#include "contentservers/tnefsplit/recipients.h"

#include "contentservers/tnefsplit/child_items.h"
#include "contentservers/tnefsplit/message_properties.h"

namespace tnefsplit {

// Both forms of a text tag fill the same field, so the later one wins. Other tags are ignored.
void RecipientRecord::Take(DWORD tag, std::string_view value) {
  switch (tag) {
    case PR_RECIPIENT_TYPE:
      type = NumberOf<BYTE>(value);
      return;
    case PR_DISPLAY_NAME:
    case WideTag(PR_DISPLAY_NAME):
      name = TextOf(tag, value);
      return;
    case PR_ADDRTYPE:
    case WideTag(PR_ADDRTYPE):
      address_type = TextOf(tag, value);
      return;
    case PR_EMAIL_ADDRESS:
    case WideTag(PR_EMAIL_ADDRESS):
      address = TextOf(tag, value);
      return;
  }
}

void RecipientLists::AppendRecipient(const RecipientRecord& recipient) {
  constexpr BYTE kCc = 2, kBcc = 3;
  if (recipient.address.empty()) return;
  // Any type but Cc and Bcc counts as To, also the 0 of a record without a type.
  std::u16string& list = recipient.type == kCc ? cc_ : recipient.type == kBcc ? bcc_ : to_;
  if (!list.empty()) list += u',';
  list += FormatAddress(recipient.name, recipient.address_type, recipient.address);
}

void RecipientLists::Write(IPackedFile& root) const {
  if (!to_.empty()) SetProperty(root, PACKITEM_PROP_TO, to_);
  if (!cc_.empty()) SetProperty(root, PACKITEM_PROP_CC, cc_);
  if (!bcc_.empty()) SetProperty(root, PACKITEM_PROP_BCC, bcc_);
}

}  // namespace tnefsplit

/*
 * Turns MAPI properties into properties of the item. Take writes importance, subject, submit time
 * and code page at once, but only stores the parts of the sender, as they may come in any order.
 * WriteSender joins them and so has to be called after the last Take.
 */
#include "contentservers/tnefsplit/message_properties.h"

#include "contentservers/tnefsplit/child_items.h"
#include "platform/com/error.h"
#include "platform/text/date.h"
#include "platform/text/format.h"

namespace tnefsplit {

namespace {

// Low (0) gives 1, high (2) gives 2 and all else gives 0, so the results are not in the order of
// importance.
LONG ImportanceOf(BYTE value) {
  constexpr BYTE kLow = 0, kHigh = 2;
  return value == kLow ? 1 : value == kHigh ? 2 : 0;
}

// In UTC and whole seconds. A moment that has no date leaves no property.
void WriteSubmitTime(IPackedFile& root, text::FileTime time) {
  text::DateTime fields = text::FromFileTime(time);
  fields.millisecond = 0;
  const std::optional<text::OleDate> date = text::ToOleDate(fields);
  if (!date) return;
  com::Variant value(*date);
  // Set by hand so that the item gets a date, whatever type the constructor chose.
  value.vt = VT_DATE;
  com::Check(root.SetProp(PACKITEM_PROP_SUBMIT_TIME, value));
}

}  // namespace

void MessageProperties::Take(DWORD tag, std::string_view value) {
  switch (tag) {
    case PR_IMPORTANCE:
      return SetProperty(root_, PACKITEM_PROP_IMPORTANCE, ImportanceOf(NumberOf<BYTE>(value)));
    case PR_SUBJECT:
    case WideTag(PR_SUBJECT):
      return SetProperty(root_, PACKITEM_PROP_SUBJECT, TextOf(tag, value));
    case PR_CLIENT_SUBMIT_TIME:
      return WriteSubmitTime(root_, NumberOf<text::FileTime>(value));
    case PR_SENDER_NAME:
    case WideTag(PR_SENDER_NAME):
      sender_name_ = TextOf(tag, value);
      return;
    case PR_SENDER_ADDRTYPE:
    case WideTag(PR_SENDER_ADDRTYPE):
      sender_address_type_ = TextOf(tag, value);
      return;
    case PR_SENDER_EMAIL_ADDRESS:
    case WideTag(PR_SENDER_EMAIL_ADDRESS):
      sender_address_ = TextOf(tag, value);
      return;
    case PR_INTERNET_CPID:
      code_page_ = NumberOf<DWORD>(value);
      return SetProperty(root_, PACKITEM_PROP_CODE_PAGE, LONG(*code_page_));
  }
}

void MessageProperties::WriteSender() const {
  // A name or a type alone makes no sender, and the property is then not written.
  if (sender_address_.empty()) return;
  SetProperty(root_, PACKITEM_PROP_FROM, FormatAddress(sender_name_, sender_address_type_, sender_address_));
}

std::u16string FormatAddress(std::u16string_view name, std::u16string_view type, std::u16string_view address) {
  constexpr size_t kLongest = 2047;
  std::u16string text =
      type.empty() ? text::Format(u"\"%s\"<%s>", name, address) : text::Format(u"\"%s\"<%s:%s>", name, type, address);
  // The limit counts UTF-16 units and includes the quotes, brackets and type.
  text.resize(std::min(text.size(), kLongest));
  return text;
}

}  // namespace tnefsplit

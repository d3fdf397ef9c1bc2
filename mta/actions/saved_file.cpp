#include "mta/actions/saved_file.h"

#include "platform/system/clock.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/mail_address.h"

namespace {

constexpr size_t kLongestPath = 259;  // in characters
// In bytes. File systems take 255; the rest is for a number that tells equal names apart.
constexpr size_t kLongestName = 240;

// Without what is a separator or forbidden on some system that may share the folder, and never hidden.
std::u16string CleanName(std::u16string name) {
  constexpr std::u16string_view kForbidden = u"/\\:*?\"<>|";
  std::erase_if(
      name, [&](char16_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0) || kForbidden.find(c) != kForbidden.npos; });
  return name.substr(std::min(name.find_first_not_of(u'.'), name.size()));
}

}  // namespace

std::u16string BuildSaveFileName(std::u16string_view folder, const CIMessageInfo& info) {
  std::u16string path(folder);
  if (!path.empty() && !path.ends_with(u'/')) path += u'/';
  const std::u16string from = info.senders.empty() ? std::u16string() : info.senders[0],
                       address = text::SenderIn(from).text();
  const std::u16string& sender = address.empty() ? from : address;
  const std::u16string recipient = info.recipients.empty() ? u"No_Recipient_Addresses_Available" : info.recipients[0];
  const std::u16string time = text::Format(u"%.8d.eml", LONG(sys::TickCount()));
  const std::u16string name = CleanName(text::Format(u"%s_%s_%s_%s", sender, recipient, info.subject, time));
  const bool is_short = path.size() + name.size() <= kLongestPath && text::ToUtf8(name).size() <= kLongestName;
  return path + (is_short ? name : time);
}

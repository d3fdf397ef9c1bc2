// What the sinks read from a mail in the queue, and what they write back to it.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "platform/com/interfaces.h"
#include "platform/smtp/message.h"
#include "sinks/log.h"

namespace sinks {

// A text of at most so many characters. STG_E_UNKNOWN when the mail has none.
HRESULT ReadText(IMailMsgProperties* item, DWORD id, DWORD longest, std::string* text);
HRESULT ReadStringProperty(IMailMsgProperties* item, DWORD id, com::Bstr* text);  // E_FAIL when the mail has none

struct Address {
  std::string text;
  DWORD id = 0;  // of the property that it stands in
};
// The kinds of a sender's address, in the order in which they are looked for.
using AddressKinds = std::array<DWORD, 5>;
constexpr AddressKinds kExchangeAddressFirst = {smtp::kSenderLegacyExchange, smtp::kSender, smtp::kSenderOther,
                                                smtp::kSenderX400, smtp::kSenderX500};
constexpr AddressKinds kSmtpAddressFirst = {smtp::kSender, smtp::kSenderLegacyExchange, smtp::kSenderOther,
                                            smtp::kSenderX400, smtp::kSenderX500};
std::optional<Address> ReadSenderAddress(IMailMsgProperties* item, const AddressKinds& kinds);
std::optional<Address> ReadRecipientAddress(IMailMsgRecipientsBase* recipients, DWORD index);

// How a failure to find a value's place is told; both texts take its code.
struct RangeTexts {
  Line line = Line::kWarning;
  std::u16string_view no_interface = u"QI IMailMsgPropertyManagement (0x%X)";
  std::u16string_view no_range = u"Failed AllocPropIDRange (0x%X)";
};
// The id of a value that has a range of its own. `event` stands in front of the texts.
HRESULT FindFirstId(IMailMsgProperties* item, const GUID& range, DWORD count, DWORD* id, const RangeTexts& texts = {},
                    std::u16string_view event = {});

HRESULT GetUniqueEmailId(IMailMsgProperties* item, com::Bstr* id);  // makes it for the first who asks
HRESULT GetWhitelistFlag(IMailMsgProperties* item, DWORD* flag);
void CopyAlk(IMailMsgProperties* item, IPropertyBag* properties, DWORD event);

// The level only ever rises. 15 marks the mail as trusted.
HRESULT StampScl(IMailMsgProperties* item, DWORD level);
void MarkChangedContent(IMailMsgProperties* item);
void RemoveFromQueue(IMailMsgProperties* item);
void MarkScanned(IMailMsgProperties* item, HRESULT result, DWORD flags, const std::u16string& deeds);
// The filters are done with the mail, also when its event comes again.
void MarkJudged(IMailMsgProperties* item);
bool IsJudged(IMailMsgProperties* item);
bool IsJunk(IMailMsgProperties* item);  // by its level
HRESULT SuppressNdr(IMailMsgProperties* item);
// It may end scan hosts: each later event has it scanned apart at once.
void MarkSuspect(IMailMsgProperties* item);
bool IsSuspect(IMailMsgProperties* item);
DWORD CountFailure(IMailMsgProperties* item);  // of its scans; how many there were

// A recipient as the list router sees it.
struct RouteRecipient {
  std::string address;
  DWORD flags;      // of FLAGS_RECIPIENT
  DWORD index = 0;  // on the mail
};
HRESULT CollectRouteRecipients(IMailMsgProperties* item, std::vector<RouteRecipient>* list);
// Takes those off the mail that are marked for it. After a failure all recipients are still there.
HRESULT RebuildRecipients(const std::vector<RouteRecipient>& list, IMailMsgProperties* item, DWORD* kept);

}  // namespace sinks

#include "sinks/queue_item.h"

#include "mta/properties.h"
#include "platform/text/convert.h"
#include "sinks/sinks.h"

namespace sinks {
namespace {

constexpr HRESULT kTooShort = HRESULT_FROM_WIN32(ERROR_INSUFFICIENT_BUFFER);
constexpr DWORD kLongestSender = 1023;
constexpr DWORD kLongestRecipient = 4000;
constexpr DWORD kLongestAlk = 19;
constexpr DWORD kLongestQueueId = 36;

constexpr AddressKinds kRecipientAddresses = {smtp::kRecipient, smtp::kRecipientLegacyExchange, smtp::kRecipientOther,
                                              smtp::kRecipientX400, smtp::kRecipientX500};

constexpr DWORD kTrustedLevel = 15;
constexpr DWORD kTrusted = 0xFFFFFFFF;
constexpr RangeTexts kSclTexts = {Line::kDebugError, u"Failed to get IMailMsgPropertyManagement interface: 0x%X",
                                  u"Failed to Alloc Prop ID Range: 0x%X"};

void SetMark(IMailMsgProperties* item, const GUID& range) {
  DWORD id = 0;
  if (SUCCEEDED(FindFirstId(item, range, 1, &id))) item->PutDWORD(id, 1);
}

bool HasMark(IMailMsgProperties* item, const GUID& range) {
  DWORD id = 0, value = 0;
  return SUCCEEDED(FindFirstId(item, range, 1, &id)) && SUCCEEDED(item->GetDWORD(id, &value)) && value != 0;
}

}  // namespace

HRESULT ReadText(IMailMsgProperties* item, DWORD id, DWORD longest, std::string* text) {
  std::string room(longest + 1, '\0');
  const HRESULT result = item->GetStringA(id, longest + 1, room.data());
  if (SUCCEEDED(result)) *text = room.c_str();
  return result;
}

HRESULT ReadStringProperty(IMailMsgProperties* item, DWORD id, com::Bstr* text) {
  BYTE byte = 0;
  DWORD length = 0;
  HRESULT result = item->GetProperty(id, sizeof byte, &length, &byte);
  if (result == S_OK || result == STG_E_UNKNOWN) return E_FAIL;
  if (result != kTooShort) {
    LogError(u"Unknown error (0x%#x)", result);
    return E_FAIL;
  }
  std::u16string room(length / sizeof(char16_t) + 1, u'\0');
  result = item->GetStringW(id, DWORD(room.size()), room.data());
  if (FAILED(result)) {
    LogError(u"Failed to retrieve property (0x%#x)", result);
    return E_FAIL;
  }
  *text = com::Bstr(room.c_str());
  return S_OK;
}

std::optional<Address> ReadSenderAddress(IMailMsgProperties* item, const AddressKinds& kinds) {
  Address address;
  for (const DWORD id : kinds) {
    address.id = id;
    if (SUCCEEDED(ReadText(item, id, kLongestSender, &address.text))) return address;
  }
  return std::nullopt;
}

std::optional<Address> ReadRecipientAddress(IMailMsgRecipientsBase* recipients, DWORD index) {
  std::string room(kLongestRecipient + 1, '\0');
  for (const DWORD id : kRecipientAddresses) {
    if (SUCCEEDED(recipients->GetStringA(index, id, DWORD(room.size()), room.data()))) return {{room.c_str(), id}};
  }
  return std::nullopt;
}

HRESULT FindFirstId(IMailMsgProperties* item, const GUID& range, DWORD count, DWORD* id, const RangeTexts& texts,
                    std::u16string_view event) {
  com::Ptr<IMailMsgPropertyManagement> ranges;
  HRESULT result = item->QueryInterface(IMailMsgPropertyManagement::kId, ranges.OutVoid());
  if (FAILED(result)) {
    Log(texts.line, std::u16string(event).append(texts.no_interface), result);
    return result;
  }
  result = ranges->AllocPropIDRange(range, count, id);
  if (FAILED(result)) Log(texts.line, std::u16string(event).append(texts.no_range), result);
  return result;
}

HRESULT GetUniqueEmailId(IMailMsgProperties* item, com::Bstr* text) {
  DWORD id = 0;
  if (FAILED(FindFirstId(item, UniqueEmailIdRange, 1, &id))) return E_FAIL;
  if (SUCCEEDED(ReadStringProperty(item, id, text))) return S_OK;
  std::string queue_id;
  ReadText(item, smtp::kQueueId, kLongestQueueId, &queue_id);
  com::Bstr made(sys::GuidText(sys::ParseGuid(std::string_view(queue_id)).value_or(sys::NewGuid())));
  const HRESULT result = item->PutStringW(id, made.get());
  if (FAILED(result)) {
    LogError(u"Failed PutStringW (%#x)", result);
    return E_FAIL;
  }
  *text = std::move(made);
  return S_OK;
}

HRESULT GetWhitelistFlag(IMailMsgProperties* item, DWORD* flag) {
  DWORD id = 0;
  if (FAILED(FindFirstId(item, WhitelistFlagRange, 1, &id))) return E_FAIL;
  const HRESULT result = item->GetDWORD(id, flag);
  if (FAILED(result) && result != STG_E_UNKNOWN) LogWarning(u"Failed GetDWORD (0x%X)", result);
  return FAILED(result) ? E_FAIL : S_OK;
}

void CopyAlk(IMailMsgProperties* item, IPropertyBag* properties, DWORD event) {
  DWORD id = 0;
  if (FAILED(FindFirstId(item, AlkRange, 1, &id, {}, text::Format(u"[%ld] ", event)))) return;
  std::string alk;
  HRESULT result = ReadText(item, id, kLongestAlk, &alk);
  if (FAILED(result)) return LogWarning(u"[%ld] Failed GetStringA(ALK) (0x%X)", event, result);
  if (alk.empty()) return LogWarning(u"[%ld] ALK is empty", event);
  com::Variant value(text::FromAnsi(alk));
  result = properties->Write(ORVEL_MTAMSGPROPS_ALK, &value);
  if (FAILED(result)) LogWarning(u"[%ld] Failed to set MTA ALK property (0x%X)", event, result);
}

HRESULT StampScl(IMailMsgProperties* item, DWORD level) {
  DWORD id = 0, old = 0;
  HRESULT result = FindFirstId(item, SclRange, kSclRangeSize, &id, kSclTexts);
  if (FAILED(result)) return result;
  if (SUCCEEDED(item->GetDWORD(id, &old))) LogInfo(u"Old SCL Value: %ld", old);
  if (old >= level) {
    LogInfo(u"SCL not set.");
    return S_OK;
  }
  result = item->PutDWORD(id, level == kTrustedLevel ? kTrusted : level);
  if (FAILED(result)) Log(Line::kDebugError, u"Failed to set SPAM Value (0x%X)", result);
  return result;
}

void MarkChangedContent(IMailMsgProperties* item) {
  DWORD flag = 0;
  HRESULT result = item->GetBool(IMMPID_MP_SCANNED_FOR_CRLF_DOT_CRLF, &flag);
  LogInfo(u"IMMPID_MP_SCANNED_FOR_CRLF_DOT_CRLF[%d], hr[0x%X]", flag, result);
  flag = 0;
  result = item->GetBool(IMMPID_MP_FOUND_EMBEDDED_CRLF_DOT_CRLF, &flag);
  LogInfo(u"IMMPID_MP_FOUND_EMBEDDED_CRLF_DOT_CRLF[%d], hr[0x%X]", flag, result);
  result = item->PutBool(IMMPID_MP_FOUND_EMBEDDED_CRLF_DOT_CRLF, 1);
  LogInfo(u"Setting IMMPID_MP_FOUND_EMBEDDED_CRLF_DOT_CRLF to 1, hr[0x%X]", result);
}

void RemoveFromQueue(IMailMsgProperties* item) {
  item->PutDWORD(smtp::kMessageStatus, smtp::kRemoveFromQueue);
}

void MarkJudged(IMailMsgProperties* item) {
  SetMark(item, JudgedRange);
}

bool IsJudged(IMailMsgProperties* item) {
  return HasMark(item, JudgedRange);
}

void MarkSuspect(IMailMsgProperties* item) {
  SetMark(item, SuspectRange);
}

bool IsSuspect(IMailMsgProperties* item) {
  return HasMark(item, SuspectRange);
}

DWORD CountFailure(IMailMsgProperties* item) {
  DWORD id = 0, failures = 0;
  if (FAILED(FindFirstId(item, FailuresRange, 1, &id))) return 0;
  item->GetDWORD(id, &failures);
  item->PutDWORD(id, ++failures);
  return failures;
}

bool IsJunk(IMailMsgProperties* item) {
  DWORD id = 0, level = 0;
  return SUCCEEDED(FindFirstId(item, SclRange, kSclRangeSize, &id, kSclTexts)) &&
         SUCCEEDED(item->GetDWORD(id, &level)) && level >= smtp::kFirstJunkLevel && level <= smtp::kLastJunkLevel;
}

void MarkScanned(IMailMsgProperties* item, HRESULT result, DWORD flags, const std::u16string& deeds) {
  DWORD id = 0;
  if (FAILED(FindFirstId(item, ScanResultRange, 2, &id))) return;
  item->PutDWORD(id, DWORD(result));
  item->PutDWORD(id + 1, flags);
  if (SUCCEEDED(FindFirstId(item, ScanDeedsRange, 1, &id))) item->PutStringW(id, deeds.c_str());
}

}  // namespace sinks

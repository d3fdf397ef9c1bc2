/*
 * Copies a mail's envelope, Message-ID and arrival time from the mail item into a property bag,
 * and turns such a bag into a memory stream and back. BuildItemProperties goes through the
 * recipients first and then the sender, and a failure with either fails the whole build. What
 * follows them is only logged when it fails, so a mail can go on without it.
 */
#include "sinks/item_properties.h"

#include "msgobjects/valuebag/valuebag.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"
#include "scanhost/scanhost.h"
#include "sinks/queue_item.h"

namespace sinks {
namespace {

constexpr PropertyName kSenderAddressType = u"/contentsecurity/item/senderaddrtype";
constexpr PropertyName kMultipartType = u"/contentsecurity/item/multiparttype";
constexpr PropertyName kSourceClassId = u"/contentsecurity/item/sourceclassid";
constexpr PropertyName kDeliveryTime = u"/contentsecurity/item/deliverytime";
constexpr DWORD kSmtpMultipartType = 1;
constexpr DWORD kSmtpClass = 10;

constexpr DWORD kLongestAddress = 1024;

// False after a failure, which `failure` tells.
bool Put(IPropertyBag* properties, const char16_t* name, com::Variant value, std::u16string_view failure) {
  const HRESULT result = properties->Write(name, &value);
  if (FAILED(result)) LogError(failure, result);
  return SUCCEEDED(result);
}

// Joins all SMTP recipients into one text property. A recipient that yields STG_E_UNKNOWN is left
// out, while another failure gives up the whole list. *has_recipients is set only once the loop is
// through, so after an earlier failure it keeps the caller's value.
HRESULT SetRecipientsProperty(IMailMsgProperties* item, IPropertyBag* properties, bool* has_recipients) {
  com::Ptr<IMailMsgRecipientsBase> recipients;
  HRESULT result = item->QueryInterface(IMailMsgRecipientsBase::kId, recipients.OutVoid());
  if (FAILED(result)) {
    LogError(u"Failed to query IMailMsgRecipientsBase, hr=%#x", result);
    return result;
  }
  DWORD count = 0;
  result = recipients->Count(&count);
  if (FAILED(result)) {
    LogError(u"Failed to get recipients count, hr=%#x", result);
    return result;
  }
  // One buffer serves all recipients and keeps its full size of 1025, one more than the longest
  // address. It is therefore read through c_str(), up to the first null, and not as a whole
  // string.
  std::string list, address(kLongestAddress + 1, '\0');
  for (DWORD i = 0; i < count; ++i) {
    result = recipients->GetStringA(i, smtp::kRecipient, DWORD(address.size()), address.data());
    if (result == STG_E_UNKNOWN) {
      LogError(u"Not a SMTP recipient %d", i);
      continue;
    }
    if (FAILED(result)) {
      LogError(u"Failed to get recipient %d, hr=%#x", i, result);
      return result;
    }
    LogInfo(u"rec[%d]: %S", i, address.c_str());
    // Recipients a and b give "[SMTP:a];[SMTP:b];".
    list.append("[SMTP:").append(address.c_str()).append("];");
  }
  *has_recipients = !list.empty();
  // No recipients, or none with an SMTP address, is a success here. The caller has to look at
  // *has_recipients to tell it from a written list.
  if (list.empty()) return S_OK;
  LogInfo(u"setting recipients: %S", list);
  const com::Variant value(text::FromAnsi(list));
  return Put(properties, CSEC_PROP_ADDR_TO, value, u"Failed to set recipients, hr=%#x") ? S_OK : E_FAIL;
}

HRESULT SetSenderProperty(IMailMsgProperties* item, IPropertyBag* properties) {
  std::string sender;
  const HRESULT result = ReadText(item, smtp::kSender, kLongestAddress, &sender);
  if (FAILED(result)) {
    LogError(u"Failed to get smtp sender, hr=%#x", result);
    return E_FAIL;
  }
  LogInfo(u"sender: %S", sender);
  const com::Variant type(u"SMTP"), address(text::FromAnsi(sender));
  // The address is not tried when its type could not be written.
  const bool is_set = Put(properties, kSenderAddressType, type, u"Failed to set sender address type, hr=%#x") &&
                      Put(properties, CSEC_PROP_SENDER_EMAIL, address, u"Failed to set sender smtp address, hr=%#x");
  return is_set ? S_OK : E_FAIL;
}

void SetMessageId(IMailMsgProperties* item, IPropertyBag* properties) {
  std::string id;
  const HRESULT result = ReadText(item, smtp::kMessageId, kLongestAddress, &id);
  constexpr char16_t kFailed[] = u"Failed to get message id, hr=%#x";
  // A missing id is no error, so it is logged as information only. In neither case does the caller
  // hear of it.
  if (result == STG_E_UNKNOWN) return LogInfo(kFailed, result);  // the mail has none
  if (FAILED(result)) return LogError(kFailed, result);
  Put(properties, CSEC_PROP_ITEMMESSAGEID, com::Variant(text::FromAnsi(id)), u"Failed to set message id, hr=%#x");
}

void SetDeliveryTime(IMailMsgProperties* item, IPropertyBag* properties) {
  text::FileTime arrival = 0;
  DWORD length = 0;
  const HRESULT result =
      item->GetProperty(smtp::kArrivalTime, sizeof arrival, &length, reinterpret_cast<BYTE*>(&arrival));
  if (FAILED(result)) return LogError(u"Failed to get arrival time, hr=%#x", result);
  // The property holds local time, not the time as the mail item has it.
  const text::DateTime local = text::ToLocal(arrival);
  LogInfo(u"time: %lu-%lu-%lu %lu:%02lu:%02lu:%03lu", local.year, local.month, local.day, local.hour, local.minute,
          local.second, local.millisecond);
  const std::optional<text::OleDate> date = text::ToOleDate(local);
  if (!date) return LogError(u"Failed converting to variant time");
  com::Variant value(*date);
  // The variant is made from the bare date value, so its type has to be set afterwards for readers
  // to take it as a date.
  value.vt = VT_DATE;
  Put(properties, kDeliveryTime, value, u"Failed to set delivery time, hr=%#x");
}

}  // namespace

HRESULT BuildItemProperties(IMailMsgProperties* item, IPropertyBag* properties, bool* has_recipients) {
  if (FAILED(SetRecipientsProperty(item, properties, has_recipients))) return E_FAIL;
  // The bag is still untouched here, and S_OK with *has_recipients false tells the caller so.
  if (!*has_recipients) return S_OK;
  if (FAILED(SetSenderProperty(item, properties))) return E_FAIL;
  Put(properties, kMultipartType, com::Variant(kSmtpMultipartType), u"Failed to set ItemMultiPartType, hr=%#x");
  Put(properties, kSourceClassId, com::Variant(kSmtpClass), u"Failed to set ItemSourceClassId, hr=%#x");
  SetMessageId(item, properties);
  SetDeliveryTime(item, properties);
  return S_OK;
}

// After saving, the stream stands behind what was written. Whoever reads it has to go back to the
// start first, as LoadPropertiesFromStream does.
HRESULT SavePropertiesToStream(IPropertyBag* properties, com::Ptr<IStream>* stream) {
  com::Ptr<IPersistStream> saved;
  HRESULT result = properties->QueryInterface(IPersistStream::kId, saved.OutVoid());
  if (FAILED(result)) {
    LogError(u"Failed to query IPersistStream, hr=%#x", result);
    return E_FAIL;
  }
  *stream = com::NewMemoryStream();
  result = saved->Save(stream->get(), true);
  if (FAILED(result)) {
    LogError(u"Failed to saving properties to stream, hr=%#x", result);
    return E_FAIL;
  }
  return S_OK;
}

// Fills a new holder from the stream. The holder is handed out before it is loaded, so after a
// failure *properties may be set but empty or incomplete: callers must go by the result. That is
// E_FAIL for each failed step, and only the log has the original code.
HRESULT LoadPropertiesFromStream(IStream* stream, com::Ptr<IPropertyBag>* properties) {
  const auto fail = [](std::u16string_view text, HRESULT result) {
    LogError(text, result);
    return E_FAIL;
  };
  HRESULT result = CreatePropertyHolder(properties->Out());
  if (FAILED(result)) return fail(u"Failed CreatePropertyHolder(%#x)", result);
  com::Ptr<IPersistStream> saved;
  result = (*properties)->QueryInterface(IPersistStream::kId, saved.OutVoid());
  if (FAILED(result)) return fail(u"Failed QueryInterface(IPersistStream)(%#x)", result);
  // The stream may stand anywhere, for instance at its end when it has just been written.
  result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
  if (FAILED(result)) return fail(u"Failed IStream::LoaSeek (%#x)", result);
  result = saved->Load(stream);
  return FAILED(result) ? fail(u"Failed IPersistStream::Load (%#x)", result) : S_OK;
}

}  // namespace sinks

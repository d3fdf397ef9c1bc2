#include "mta/actions/verdict_record.h"

#include "datalog/datalog.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "outside/scanfw/actions.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/system/clock.h"

namespace {

// A record always names somebody.
com::Variant ReceiversOf(const CIMessageInfo& info) {
  const std::vector<std::u16string> nobody = {u" "};
  const std::vector<std::u16string>& receivers = info.recipients.empty() ? nobody : info.recipients;
  com::Variant array;
  array.parray = SafeArrayCreateVector(VT_VARIANT, 0, ULONG(receivers.size()));
  if (!array.parray) throw std::bad_alloc();
  array.vt = VT_ARRAY | VT_VARIANT;
  for (LONG i = 0; i < LONG(receivers.size()); ++i) {
    const com::Variant receiver(receivers[size_t(i)]);
    com::Check(SafeArrayPutElement(array.parray, &i, &receiver));
  }
  return array;
}

com::Variant LocalTime(const OperationLog& log) {
  const auto date = text::ToOleDate(sys::LocalTime());
  if (!date) log.Warning(u"VarDateFromUdate failed [%#X]", E_INVALIDARG);
  return com::Variant(date.value_or(0)).As(VT_DATE);
}

// The same 32 bits, whatever type of number the module chose.
com::Variant Number(const std::optional<com::Variant>& value) {
  return com::Variant(value ? value->lVal : 0);
}

}  // namespace

HRESULT LogToDatalog(const OperationLog& log, const VARIANT* channels, IPropertyBag* message, const CIMessageInfo& info,
                     DWORD actions, const std::u16string& details) {
  const com::Variant channel(channels[QLCHAN_DATALOG_LOG]);
  if (channel.vt != VT_UNKNOWN) {
    log.Error(channel.vt == VT_EMPTY ? u"DATALOG channel found empty" : u"DATALOG channel of incorrect type");
    return E_FAIL;
  }
  HRESULT result = S_OK;
  const auto record = com::Create<IDatalogPropertyBag>(CLSID_DatalogPropertyBag, &result);
  if (!record) {
    log.Error(u"Failed to create IDatalogPropertyBag [%#X]", result);
    return result;
  }
  com::Variant module_number, reason;
  const auto read = [&](const char16_t* name, std::u16string_view label, com::Variant* value) {
    result = message->Read(name, value, nullptr);
    if (FAILED(result)) log.Error(u"Property not found in propertybag: %s [%#X]", label, result);
    return SUCCEEDED(result);
  };
  if (!read(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, u"QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID", &module_number) ||
      !read(QLS_ACTIONS_PROP_DATALOG_REASON_ID, u"QLS_ACTIONS_PROP_DATALOG_REASON_ID", &reason)) {
    return result;
  }

  const auto write = [&](const char16_t* name, com::Variant value) { record->Write(name, &value); };
  write(DATALOG_PROP_ID, Number(module_number));
  write(DATALOG_AS_PROP_DATE, LocalTime(log));
  write(DATALOG_AS_PROP_FROM, com::Variant(info.senders.empty() ? std::u16string() : info.senders[0]));
  write(DATALOG_AS_PROP_TO, ReceiversOf(info));
  write(DATALOG_AS_PROP_SUBJECT, com::Variant(info.subject));
  write(DATALOG_AS_PROP_ACTION_ID, com::Variant(LONG(actions)));
  write(DATALOG_AS_PROP_ACTION_DETAILS, com::Variant(details));
  write(DATALOG_AS_PROP_REASON_ID, Number(reason));
  write(DATALOG_AS_PROP_REASON_DETAILS_ID, Number(ReadProperty(message, QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS)));
  com::Variant none;
  none.vt = VT_NULL;
  write(DATALOG_AS_PROP_NEUTRAL_LIST,
        ReadProperty(message, QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST).value_or(std::move(none)));
  write(DATALOG_AS_PROP_NEUTRAL_LIST_TYPE, Number(ReadProperty(message, QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE)));

  const auto data_log = channel.Object<IDatalogLog>();
  result = data_log ? data_log->Log(record.get()) : E_POINTER;
  if (FAILED(result)) log.Error(u"Submitting to DATALOG failed [%#X]", result);
  return result;
}

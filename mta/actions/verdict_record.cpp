/*
 * Builds the data log's record of what was done with a mail and queues it in the message's
 * worksheet. The channel's type and the module's two numbers are checked before anything is
 * written. Sender, recipients and subject come from the message info, the module's numbers and the
 * neutral list from the message's properties. Once the record is queued, the message may also be
 * flagged as counted.
 */
#include "mta/actions/verdict_record.h"

#include "datalog/datalog.h"
#include "datalog/record_values.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "mta/verdict_counted.h"
#include "mta/worksheet.h"
#include "outside/scanfw/actions.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"

namespace {

constexpr LONG kNewSenders = 9;

// A record always names somebody.
com::Variant ReceiversOf(const CIMessageInfo& info) {
  return info.recipients.empty() ? datalog::TextList({u" "}) : datalog::TextList(info.recipients);
}

// The recorder of mail that leaves will meet it, too.
bool Leaves(IPropertyBag* message, DWORD actions) {
  constexpr DWORD kKeepingActions = kCopyingActions | QLS_ACTION_DELETE | QLS_ACTION_DELAY_TRANSMISSION;
  const auto recipients = ReadProperty(message, ORVEL_MTASMTP_MC_Recipients);
  // Without the recipients property the mail does not count as leaving, nor does it if an action
  // copies, deletes or delays it.
  return !(actions & kKeepingActions) && recipients && recipients->ulVal == kNoLocalRecipients;
}

// The same 32 bits, whatever type of number the module chose.
com::Variant Number(const std::optional<com::Variant>& value) {
  // A missing value becomes 0, and a ULONG 7 is read through lVal as 7.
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
    // The variable belongs to the function around: the reads stop at the first failure, so its
    // code is still there to be returned.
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
  write(DATALOG_AS_PROP_DATE, datalog::DateOfNow());
  write(DATALOG_AS_PROP_FROM, com::Variant(info.senders.empty() ? std::u16string() : info.senders[0]));
  write(DATALOG_AS_PROP_TO, ReceiversOf(info));
  write(DATALOG_AS_PROP_SUBJECT, com::Variant(info.subject));
  // The number in the record can differ from the actions passed in, for a mail that leaves gets an
  // extra flag.
  write(DATALOG_AS_PROP_ACTION_ID,
        com::Variant(LONG(actions) | (Leaves(message, actions) ? datalog::kSentNevertheless : 0)));
  write(DATALOG_AS_PROP_ACTION_DETAILS, com::Variant(details));
  write(DATALOG_AS_PROP_REASON_ID, Number(reason));
  write(DATALOG_AS_PROP_REASON_DETAILS_ID, Number(ReadProperty(message, QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS)));
  // A missing list is written as a null value rather than left out.
  write(DATALOG_AS_PROP_NEUTRAL_LIST,
        ReadProperty(message, QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST).value_or(datalog::NullValue()));
  write(DATALOG_AS_PROP_NEUTRAL_LIST_TYPE, Number(ReadProperty(message, QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE)));

  const auto data_log = channel.Object<IDatalogLog>();
  // VT_UNKNOWN does not tell which interfaces the object has, or whether there is an object at
  // all.
  if (!data_log) {
    log.Error(u"Submitting to DATALOG failed [%#X]", E_POINTER);
    return E_POINTER;
  }
  // The log is stored beside its record, because nothing has been handed to it yet.
  Worksheet::In(message)->records.push_back({data_log, record});
  // Mail moved to the inbox and verdicts of module 9 are recorded without this flag.
  if (!(actions & QLS_ACTION_MOVE_TO_INBOX) && module_number.lVal != kNewSenders) {
    WriteProperty(message, ORVEL_ASEMSGPROPS_VERDICT_COUNTED, com::Variant(true));
  }
  return S_OK;
}

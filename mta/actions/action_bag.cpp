#include "mta/actions/action_bag.h"

#include "msgobjects/valuebag/valuebag.h"
#include "mta/actions/saved_file.h"
#include "mta/bag.h"
#include "mta/local_domains.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"

namespace {

std::u16string FirstOf(const std::vector<std::u16string>& texts) {
  return texts.empty() ? std::u16string() : texts[0];
}

com::Variant ArrayOf(const std::vector<std::u16string>& texts) {
  com::Variant array;
  array.parray = SafeArrayCreateVector(VT_BSTR, 0, ULONG(texts.size()));
  if (!array.parray) throw std::bad_alloc();
  array.vt = VT_ARRAY | VT_BSTR;
  for (LONG i = 0; i < LONG(texts.size()); ++i) {
    com::Check(SafeArrayPutElement(array.parray, &i, com::Bstr(texts[size_t(i)]).get()));
  }
  return array;
}

}  // namespace

ActionBag::ActionBag(CIMTAContext* context, IPropertyBag* message, const CIMessageInfo& info)
    : context_(context), message_(message), info_(info) {
  com::Check(CreatePropertyHolder(bag_.Out()));
}

void ActionBag::Write(const char16_t* name, com::Variant value) {
  WriteProperty(bag_.get(), name, std::move(value));
}

// What the message lacks, the bag lacks too.
void ActionBag::Copy(const char16_t* from, const char16_t* to) {
  if (auto value = ReadProperty(message_, from)) Write(to, std::move(*value));
}

void ActionBag::CopyMessageProperties() {
  Write(QLS_ACTIONS_PROP_MAIL_SENDER, com::Variant(FirstOf(info_.senders)));
  Copy(ORVEL_MTASMTP_SenderEmailAddress, QLS_ACTIONS_PROP_MAIL_SENDER);
  Copy(ORVEL_MTASMTP_RecipientList, QLS_ACTIONS_PROP_MAIL_RECIPIENTS);
  Copy(ORVEL_MTASMTP_MC_Recipients, QLS_ACTIONS_PROP_MAIL_RECIPIENTS_MC);
  Copy(QLS_ACTIONS_PROP_MAIL_ALTERNATE_RECIPIENT, QLS_ACTIONS_PROP_MAIL_ALTERNATE_RECIPIENT);
  Write(QLS_ACTIONS_PROP_MAIL_MESSAGE_ID, com::Variant(info_.message_id));
  Write(QLS_ACTIONS_PROP_MAIL_SUBJECT, com::Variant(info_.subject));
  Write(QLS_ACTIONS_QUARANTINE_PROP_EMAIL_ID, com::Variant(info_.unique_id));
  Copy(QLS_ACTIONS_PROP_BLOCK_REPORT, QLS_ACTIONS_PROP_BLOCK_REPORT);
  Copy(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME);
  Copy(ORVEL_ASEMSGPROPS_MODULE_NAME, QLS_ACTIONS_PROP_MODULE_DISPLAY_NAME);
  Copy(ORVEL_MTAMSGPROPS_ALK, QLS_ACTIONS_PROP_ALK);
  Copy(ORVEL_MTA_IStream, QLS_ACTIONS_MAIL_ISTREAM);
  Copy(ORVEL_MTA_IMimeMessage, QLS_ACTIONS_MAIL_ORVELMIME);
}

HRESULT ActionBag::DoSendToQuarantine() {
  Write(QLS_ACTIONS_QUARANTINE_PROP_PROCESS_TIME,
        com::Variant(text::ToOleDate(info_.arrival_time).value_or(0)).As(VT_DATE));
  com::Variant module_number;
  const HRESULT read = message_->Read(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, &module_number, nullptr);
  if (FAILED(read)) {
    OperationLog(context_, this, u"CMTAActions::DoSendToQuarantine")
        .Error(u"Property not found in propertybag: QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID [%#X]", read);
    return read;
  }
  Write(QLS_ACTIONS_QUARANTINE_PROP_PLUGIN_ID, com::Variant(module_number.lVal));
  return read;
}

std::u16string ActionBag::DoSaveToFolder(const std::u16string& folder) {
  std::u16string path = BuildSaveFileName(folder, info_);
  Write(QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER, com::Variant(path));
  return path;
}

void ActionBag::DoMoveToExchangeFolder(const std::u16string& folder) {
  Write(QLS_ACTIONS_MVEXCH_PROP_FOLDER, com::Variant(folder));
}

HRESULT ActionBag::DoGlobalAction(const ActionConfig& global) {
  try {
    Write(QLS_ACTIONS_PROP_GLOBAL_ACTION, com::Variant(LONG(global.actions)));
    if (global.actions & QLS_ACTION_SAVE_TO_FOLDER) {
      Write(QLS_ACTIONS_GLOBAL_PROP_MOVE_FOLDER, com::Variant(BuildSaveFileName(global.save_folder, info_)));
    } else if (global.actions & QLS_ACTION_FORWARD_EMAIL) {
      Write(QLS_ACTIONS_GLOBAL_PROP_FORWARD_RECIPIENT, com::Variant(global.forward_address));
    }
    if (global.actions & QLS_ACTION_WRITE_CSV_RECORD) {
      Write(QLS_ACTIONS_GLOBAL_PROP_LOG_FILE, com::Variant(global.csv_file));
    }
    return S_OK;
  } catch (const _com_error& error) {
    OperationLog(context_, this, u"CMTAActions::DoGlobalAction")
        .Error(u"Exception while populating global actions [%s] [%#X]", error.ErrorMessage(), error.Error());
    return error.Error();
  }
}

// The handler writes another subject when the mail has one.
void ActionBag::DoForwardEmail(const std::u16string& address) {
  std::u16string recipients;
  for (const std::u16string& recipient : info_.recipients) recipients += (recipients.empty() ? u"" : u",") + recipient;
  const std::u16string report = ReadText(bag_.get(), QLS_ACTIONS_PROP_BLOCK_REPORT);
  Write(QLS_ACTIONS_FORWARD_PROP_SUBJECT, com::Variant(recipients + u" - " + report + u" - " + info_.subject));
  Write(QLS_ACTIONS_FORWARD_PROP_SMTP_FROM, com::Variant(FirstOf(info_.senders)));
  Write(QLS_ACTIONS_FORWARD_PROP_SMTP_TO, com::Variant(address));
}

void ActionBag::DoTagSubject(const ActionConfig& config) {
  Write(QLS_ACTIONS_TAGSUBJECT_PROP_TAG_POS, com::Variant(LONG(config.is_tag_last)));
  Write(QLS_ACTIONS_TAGSUBJECT_PROP_XHEADER, com::Variant(LONG(config.is_tag_in_fields)));
  Write(QLS_ACTIONS_TAGSUBJECT_PROP_TAG_TEXT, com::Variant(config.tag));
}

void ActionBag::DoWriteCsvRecord(const std::u16string& file, const std::u16string& action) {
  Write(QLS_ACTIONS_LOGCSV_PROP_LOG_FILE, com::Variant(file));
  Write(QLS_ACTIONS_LOGCSV_PROP_ACTION_STRING, com::Variant(action));
}

void ActionBag::DoSendFakeNdr(const std::u16string& report_template, const com::Ptr<_Recordset>& local_domains) {
  Write(QLS_ACTIONS_FAKENDR_PROP_SENDER, com::Variant(FirstOf(info_.senders)));
  Write(QLS_ACTIONS_FAKENDR_PROP_RECIPIENT, com::Variant(FirstOf(info_.recipients)));
  Write(QLS_ACTIONS_FAKENDR_PROP_TEMPLATE_PATH, com::Variant(report_template));

  LocalDomains domains;
  try {
    domains.Read(local_domains);
  } catch (const _com_error& error) {
    OperationLog(context_, this, u"CMTAActions::DoSendFakeNdr")
        .Warning(u"Cannot read the local domains [%s] [%#X]", error.ErrorMessage(), error.Error());
  }
  std::vector<std::u16string> local;
  std::copy_if(info_.recipients.begin(), info_.recipients.end(), std::back_inserter(local),
               [&](const std::u16string& recipient) { return domains.Has(text::Address(recipient)); });
  Write(QLS_ACTIONS_FAKENDR_PROP_LOCAL_RECIPIENTS, ArrayOf(local));
}

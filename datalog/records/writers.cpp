/*
 * Maps an instance and a record kind to the properties that such a record brings, the table for
 * them and the function that writes its rows. FindWriter picks the entry, and WriteRecord goes
 * through it: the Record reads and checks the bag by the property list, then the entry's function
 * makes the rows. A property with a column belongs to the main rows; one without is left to that
 * function.
 */
#include "datalog/records/writers.h"

#include "datalog/record_values.h"
#include "datalog/records/record.h"

namespace datalog {
namespace {

using enum Property::Use;
using Properties = std::vector<Property>;

constexpr Property kRecordDate = {u"Date", kDate, u"date"};
constexpr Property kFullSubject = {u"Subject", kSubject, u"full_subject"};

// To, NeutralListType and NeutralList have no column, since WriteVerdict takes them apart itself.
// The kCount entries must be a VT_I4, for it reads the lVal of three of them directly.
const Properties kVerdict = {
    kRecordDate,
    {u"From", kText, u"mfrom"},
    {u"To"},
    {u"Subject", kText, u"subject"},
    {u"ActionID", kAsRead, u"action_id"},
    {u"ActionDetails", kLongText, u"action_details"},
    {u"ReasonID", kCount, u"reason_id"},
    {u"ReasonDetailsID", kCount, u"reason_details_id"},
    {u"NeutralListType", kCount},
    {u"NeutralList"},
};

// Received and sent mail share this list and differ in their table and function.
const Properties kMail = {
    kRecordDate,      {u"From", kText, u"mfrom"},
    {u"To"},          {u"Size", kAsRead, u"size"},
    kFullSubject,     {u"AttachCount", kCount, u"attach_count"},
    {u"Attachments"},
};

const Properties kArchivedMail = {
    kRecordDate,
    {u"From", kText, u"mfrom"},
    {u"To"},
    {u"Priority", kAsRead, u"priority"},
    {u"Size", kAsRead, u"size"},
    kFullSubject,
    {u"AttachCount", kCount, u"attach_count"},
    {u"Attachments"},
    {u"Body"},
    {u"BodyType"},
};

const Properties kReceivedFax = {
    kRecordDate,
    kFullSubject,
    {u"Remote_ID", kText, u"remote_id"},
    {u"Result", kText, u"result"},
    {u"Info", kText, u"info"},
    {u"DTMF_DID", kText, u"dtmf_did"},
    {u"Call_Duration", kAsRead, u"call_duration"},
    {u"Pages_Transferred", kAsRead, u"pages_transferred"},
    {u"Line", kAsRead, u"line"},
    {u"Attach_Count", kCount, u"attach_count"},
    {u"Routed_To"},
    {u"Attachments"},
};

// Pages_Transferred must be a VT_I4 here, while a received fax leaves its conversion to the
// column.
const Properties kSentFax = {
    kRecordDate,
    {u"Sender_Email", kText, u"sender_email"},
    {u"Sender_Name", kText, u"sender_name"},
    {u"Recipient_Name", kText, u"recipient_name"},
    {u"Recipient_Company", kText, u"recipient_company"},
    {u"Recipient_Number", kText, u"recipient_number"},
    kFullSubject,
    {u"Billing_Code", kText, u"billing_code"},
    {u"Remote_ID", kText, u"remote_id"},
    {u"Result", kText, u"result"},
    {u"Info", kText, u"info"},
    {u"Call_Duration", kAsRead, u"call_duration"},
    {u"Total_Pages", kCount, u"total_pages"},
    {u"Pages_Transferred", kCount, u"pages_transferred"},
    {u"Line", kAsRead, u"line"},
    {u"Attach_Count", kCount, u"attach_count"},
    {u"Attachments"},
};

const Properties kSms = {
    kRecordDate,
    {u"Sender", kText, u"sender"},
    {u"Recipients"},
    {u"Status", kText, u"status"},
    {u"Total_Characters", kAsRead, u"total_characters"},
    {u"Total_Messages", kAsRead, u"total_messages"},
    {u"Message_Text", kLongText, u"message_text"},
    {u"Details", kText, u"details"},
};

// The caller brings CleanSubject itself, so FullSubject is a plain kText and derives no second
// column. Attachments2 may be missing and is NULL then.
const Properties kArchive = {
    kRecordDate,
    {u"ThreadIndex", kText},
    {u"Emails"},
    {u"Priority", kAsRead, u"priority"},
    {u"Size", kAsRead, u"size"},
    {u"FullSubject", kText, u"full_subject"},
    {u"CleanSubject", kText, u"clean_subject"},
    {u"AttachCount", kCount, u"attach_count"},
    {u"Attachments"},
    {u"Attachments2", kOptional},
    {u"Body"},
    {u"BodyType"},
    {u"InternetHeaders"},
    {u"Encrypted", kAsRead, u"encrypted"},
    {u"Signed", kAsRead, u"signed"},
};

const Properties kVirusScan = {
    kRecordDate,
    {u"Plugin", kAsRead, u"plugin"},
    {u"Sender", kText, u"sender"},
    {u"Recipients"},
    {u"TopThreat", kAsRead, u"topthreat"},
    {u"MailDirection", kAsRead, u"direction"},
    {u"Hash", kAsRead, u"hash"},
};

// WriteScan serves this shorter list as well as kVirusScan, so Plugin and TopThreat are there only
// for the latter.
const Properties kEngineScan = {
    kRecordDate,
    {u"Sender", kText, u"sender"},
    {u"Recipients"},
    {u"MailDirection", kAsRead, u"direction"},
    {u"Hash", kAsRead, u"hash"},
};

// A kind has a meaning only together with its instance: kind 1 is a verdict for one and a received
// fax for another. The first entry that fits wins, so ranges within one instance must not overlap.
const Writer kWriters[] = {
    {kMailInstance, 1, 12, u"LogAS", u"AS", u"log_as", kVerdict, WriteVerdict},
    {kMailInstance, kReceivedMailRecord, kReceivedMailRecord, u"LogRL", u"RL", u"log_in", kMail, WriteReceivedMail},
    {kMailInstance, kSentMailRecord, kSentMailRecord, u"LogSL", u"SL", u"log_out", kMail, WriteSentMail},
    {kMailInstance, 40, 40, u"LogAI", u"AI", u"arc_in", kArchivedMail, WriteArchivedInbound},
    {kMailInstance, 41, 41, u"LogAO", u"AO", u"arc_out", kArchivedMail, WriteArchivedOutbound},
    {kFaxInstance, 1, 1, u"LogFaxIn", u"FAXIN", u"tl_faxin", kReceivedFax, WriteReceivedFax},
    {kFaxInstance, 10, 10, u"LogFaxOut", u"FAXOUT", u"tl_faxout", kSentFax, WriteSentFax},
    {kSmsInstance, 20, 20, u"LogSMSIn", u"SMSIN", u"tl_smsin", kSms, WriteSms},
    {kSmsInstance, 30, 30, u"LogSMSOut", u"SMSOUT", u"tl_smsout", kSms, WriteSms},
    {kArchiveInstance, 1, 1, u"LogArchiver", u"ARC", u"arc", kArchive, WriteArchive},
    {kVirusScanInstance, 1, 1, u"LogSentrelQASLogging", u"QAS_LOGGING", u"sentrel_qas_logging", kVirusScan, WriteScan},
    {kScanEngineInstance, 1, 1, u"LogSentrelSCANENGINELogging", u"SCANENGINE_LOGGING", u"sentrel_scanengine_logging",
     kEngineScan, WriteScan},
};

}  // namespace

// Both ends of a range count. Kind 5 of the mail instance finds the verdicts, while kind 5 of the
// fax instance, which has only 1 and 10, gives null. The result points into the static table and
// stays valid.
const Writer* FindWriter(LONG instance, LONG kind) {
  for (const Writer& writer : kWriters) {
    if (writer.instance == instance && kind >= writer.first_kind && kind <= writer.last_kind) return &writer;
  }
  return nullptr;
}

bool WriteRecord(LogEngine& engine, const Writer& writer, LONG kind, IDatalogPropertyBag& bag) {
  const CDatalogLogContext& log = engine.log();
  log.Info(u"%s called", writer.name);
  try {
    // The constructor already reads and checks the properties, so it stands inside the try and a
    // bad property ends like a failed write.
    Record record(engine, writer, kind, bag);
    writer.write(record);
  } catch (const Failure&) {
    return false;
  } catch (const _com_error& error) {
    // An error of COM or the database can arrive here without a word in the log, unlike a Failure,
    // which is logged when it is thrown.
    log.LogComError(error);
    return false;
  }
  log.Info(u"%s succeeded", writer.name);
  return true;
}

}  // namespace datalog

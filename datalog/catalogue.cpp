#include "datalog/catalogue.h"

namespace datalog {
namespace {

using enum ColumnType;
using Columns = std::vector<Column>;
using Indexes = std::vector<Index>;

Column Text(const char16_t* name) {
  return {name, kText, Copy::kText};
}
Column Integer(const char16_t* name, unsigned flags = 0) {
  return {name, kInteger, Copy::kValue, flags};
}
Column Flag(const char16_t* name) {
  return {name, kFlag, Copy::kValue, kZeroOnServer};
}

constexpr Column kId = {u"id", kDouble, Copy::kValue, kNotNull};
constexpr Column kArchiveId = {u"id", kDouble, Copy::kValue, kNotNull | kZeroOnServer};
constexpr Column kRecordDate = {u"date", kDate, Copy::kValue, kNotNull};
constexpr Column kBody = {u"body", kBytes, Copy::kBodyPieces};
constexpr Column kVersionOfRow = {u"ts", kRowVersion, Copy::kNothing, kServerOnly};

constexpr Index kById = {"idx_id", "id"};
constexpr Index kByDate = {"idx_date", "date"};
constexpr Index kByRecipient = {"idx_mto", "mto"};
constexpr Index kIdAsKey = {"idx_id", "id", true};

Table WithIndexes(Table table, const Indexes& indexes) {
  table.file_indexes.insert(table.file_indexes.begin(), indexes.begin(), indexes.end());
  table.server_indexes.insert(table.server_indexes.begin(), indexes.begin(), indexes.end());
  return table;
}

// A digest asks for one user's rows of a few days, with the expressions that the providers make of its RTRIM and LIKE.
Table WithDigestIndex(Table table) {
  table.file_indexes.push_back({"idx_digest", "rtrim(mto) COLLATE NOCASE, date"});
  table.server_indexes.push_back({"idx_digest", "lower(rtrim(mto)), date"});
  return table;
}

enum class Mail { kReceived, kSent, kArchivedInbound, kArchivedOutbound };

Table MailTable(const char16_t* name, const char16_t* word, const char16_t* recordset, Mail mail) {
  const bool is_archived = mail == Mail::kArchivedInbound || mail == Mail::kArchivedOutbound;
  Columns columns = {
      kRecordDate,           Text(u"mfrom"),         Text(u"domains"),         Text(u"mto"), Integer(u"size"),
      Text(u"full_subject"), Text(u"clean_subject"), Integer(u"attach_count"), kId};
  if (mail == Mail::kSent || mail == Mail::kArchivedOutbound) std::swap(columns[2], columns[3]);
  if (is_archived) columns.insert(columns.begin() + 4, Integer(u"priority"));
  Indexes indexes = {kById, {"idx_mfrom", "mfrom"}, kByRecipient, kByDate};
  if (!is_archived) indexes.insert(indexes.end() - 1, {"idx_domains", "domains"});
  return WithIndexes(
      {name, word, recordset, columns, {{"idx_clean_subject", "clean_subject"}}, {{"idx_csubject", "clean_subject"}}},
      indexes);
}

Columns AttachmentColumns(Copy content) {
  Columns columns = {kId, Text(u"filename"), Integer(u"attsize"), Integer(u"attid", kNotNull)};
  if (content != Copy::kNothing) columns.insert(columns.begin() + 2, {u"attdata", kBytes, content});
  return columns;
}

Table AttachmentTable(const char16_t* name, const char16_t* word, const char16_t* recordset, Copy content) {
  return WithIndexes({name, word, recordset, AttachmentColumns(content)}, {kById, {"idx_attid", "attid"}});
}

Table BodyTable(const char16_t* name, const char16_t* word, const char16_t* recordset) {
  return WithIndexes({name, word, recordset, {kId, kBody, Integer(u"type", kNotNull)}}, {kById});
}

std::vector<Table> ReportTables() {
  const Table verdicts = {
      u"log_as", u"LOG_AS", u"m_pRSLogAS",
      Columns{kRecordDate, Integer(u"module_id", kNotNull), Text(u"mfrom"), Text(u"mto"), Text(u"subject"),
              Integer(u"action_id", kNotNull), Column{u"action_details", kLongText, Copy::kText},
              Integer(u"reason_id", kNotNull), Integer(u"reason_details_id"), kId}};
  const Table entries = {u"log_as_neutral", u"LOG_AS_NEUTRAL", u"m_pRSLogASNeutral",
                         Columns{kRecordDate, Text(u"entry"), Integer(u"type", kNotNull), kId}};
  return {WithDigestIndex(MailTable(u"log_in", u"LOG_IN", u"m_pRSLogIn", Mail::kReceived)),
          AttachmentTable(u"log_in_att", u"LOG_IN_ATT", u"m_pRSLogInAtt", Copy::kNothing),
          MailTable(u"log_out", u"LOG_OUT", u"m_pRSLogOut", Mail::kSent),
          AttachmentTable(u"log_out_att", u"LOG_OUT_ATT", u"m_pRSLogOutAtt", Copy::kNothing),
          WithDigestIndex(WithIndexes(verdicts, {kById, kByRecipient, kByDate, {"idx_subject", "subject"}})),
          WithIndexes(entries, {kByDate, kById})};
}

std::vector<Table> InboundTables() {
  return {MailTable(u"arc_in", u"ARC_IN", u"m_pRSArcIn", Mail::kArchivedInbound),
          AttachmentTable(u"arc_in_att", u"ARC_IN_ATT", u"m_pRSArcInAtt", Copy::kAttachmentPieces),
          BodyTable(u"arc_in_bodies", u"ARC_IN_BODIES", u"m_pRSArcInBody")};
}

std::vector<Table> OutboundTables() {
  return {MailTable(u"arc_out", u"ARC_OUT", u"m_pRSArcOut", Mail::kArchivedOutbound),
          AttachmentTable(u"arc_out_att", u"ARC_OUT_ATT", u"m_pRSArcOutAtt", Copy::kAttachmentPieces),
          BodyTable(u"arc_out_bodies", u"ARC_OUT_BODIES", u"m_pRSArcOutBody")};
}

std::vector<Table> FaxTables() {
  return {{u"tl_faxin", u"FAXIN", u"m_pRSFaxIn",
           Columns{kRecordDate, Text(u"routed_to"), Text(u"full_subject"), Text(u"clean_subject"), Text(u"remote_id"),
                   Text(u"result"), Text(u"info"), Text(u"dtmf_did"), Integer(u"call_duration"),
                   Integer(u"pages_transferred"), Integer(u"line"), Integer(u"attach_count"), kId}},
          {u"tl_faxin_att", u"FAXIN_ATT", u"m_pRSFaxInAtt", AttachmentColumns(Copy::kValue)},
          {u"tl_faxout", u"FAXOUT", u"m_pRSFaxOut",
           Columns{kRecordDate, Text(u"sender_email"), Text(u"sender_name"), Text(u"recipient_name"),
                   Text(u"recipient_company"), Text(u"recipient_number"), Text(u"full_subject"), Text(u"clean_subject"),
                   Text(u"billing_code"), Text(u"remote_id"), Text(u"result"), Text(u"info"), Integer(u"call_duration"),
                   Integer(u"total_pages"), Integer(u"pages_transferred"), Integer(u"line"), Integer(u"attach_count"),
                   kId}},
          {u"tl_faxout_att", u"FAXOUT_ATT", u"m_pRSFaxOutAtt", AttachmentColumns(Copy::kValue)}};
}

std::vector<Table> SmsTables() {
  const Columns columns = {kRecordDate,
                           Text(u"sender"),
                           Text(u"recipients"),
                           Text(u"status"),
                           Integer(u"total_characters"),
                           Integer(u"total_messages"),
                           {u"message_text", kLongText, Copy::kValue},
                           Text(u"details"),
                           kId};
  return {{u"tl_smsin", u"SMSIN", u"m_pRSSMSIn", columns}, {u"tl_smsout", u"SMSOUT", u"m_pRSSMSOut", columns}};
}

std::vector<Table> ArchiveTables() {
  return {
      {u"arc", u"ARC", u"m_pRSArc",
       Columns{kArchiveId, Column{u"thread_id", kThreadId, Copy::kNothing},
               Column{u"parent_id", kDouble, Copy::kNothing}, Column{u"thread_index", kLongText, Copy::kText},
               kRecordDate, Integer(u"priority", kZeroOnServer), Integer(u"size", kZeroOnServer), Text(u"full_subject"),
               Text(u"clean_subject"), Integer(u"attach_count", kZeroOnServer), Flag(u"encrypted"), Flag(u"signed"),
               Column{u"recipients", kPlainText, Copy::kText254}, kVersionOfRow},
       Indexes{kIdAsKey, {"idx_thread_id", "thread_id"}},
       Indexes{kIdAsKey,
               {"ci_threadid", "thread_id"},
               {"nci_threadid_date_cleansubject", "thread_id, date, clean_subject"},
               {"nci_threadid_id", "thread_id, id"}}},
      {u"arc_add", u"ARC_ADD", u"m_pRSArcAdd",
       Columns{kId, Text(u"email"), Column{u"type", kByte, Copy::kValue, kZeroOnServer}, Flag(u"islocal")},
       Indexes{kById, {"idx_email", "email"}},
       Indexes{{"ci_email", "email"},
               {"nci_id", "id"},
               {"nci_id_type_email", "id, type, email"},
               {"nci_type_id", "type, id"}}},
      WithIndexes({u"arc_att", u"ARC_ATT", u"m_pRSArcAtt",
                   Columns{kArchiveId, Text(u"filename"), Column{u"attdata", kBytes, Copy::kAttachmentPieces},
                           Integer(u"attsize", kZeroOnServer), Integer(u"attid", kNotNull | kZeroOnServer),
                           Flag(u"compressed")}},
                  {{"idx_id", "id, attid", true}}),
      WithIndexes({u"arc_bodies", u"ARC_BODIES", u"m_pRSArcBody",
                   Columns{kArchiveId, kBody, Integer(u"type", kNotNull),
                           Column{u"texttype", kPlainText, Copy::kTextType, kServerOnly}, kVersionOfRow}},
                  {kIdAsKey}),
      WithIndexes({u"arc_headers", u"ARC_HEADERS", u"m_pRSArcHeaders",
                   Columns{kId, Column{u"internet_headers", kLongPlainText, Copy::kText}}},
                  {kIdAsKey}),
      {u"maintenance_threads", u"MAINTENANCE_THREADS", nullptr,
       Columns{Column{u"thread_id", kInteger, Copy::kNothing, kNotNull | kServerOnly}}}};
}

Table VirusScanTable() {
  return {u"sentrel_qas_logging",
          u"QAS_LOGGING",
          u"m_pRSSentrelQASLogging",
          Columns{kRecordDate, Integer(u"plugin", kZeroOnServer), Text(u"sender"), Text(u"recipient"), Flag(u"local"),
                  Integer(u"direction", kZeroOnServer), Flag(u"topthreat"), Integer(u"hash", kZeroOnServer), kId},
          Indexes{kByDate, {"idx_plugin", "plugin"}, {"idx_sender", "sender"}, {"idx_recipient", "recipient"}, kById},
          Indexes{{"nci_date", "date"},
                  {"nci_plugin", "plugin"},
                  {"nci_sender", "sender"},
                  {"nci_recipient", "recipient"},
                  {"nci_id", "id"}}};
}

Table ScanEngineTable() {
  return {u"sentrel_scanengine_logging",
          u"SCANENGINE_LOGGING",
          u"m_pRSSentrelSCANENGINELogging",
          Columns{kRecordDate, Text(u"sender"), Text(u"recipient"), Flag(u"local"),
                  Integer(u"direction", kZeroOnServer), Integer(u"hash", kZeroOnServer), kId},
          Indexes{kByDate, {"idx_sender", "sender"}, {"idx_recipient", "recipient"}, kById},
          Indexes{{"nci_date", "date"}, {"nci_sender", "sender"}, {"nci_recipient", "recipient"}, {"nci_id", "id"}}};
}

}  // namespace

std::span<const Group> Groups() {
  constexpr const char16_t* kScanIdentity = u"930505D2-6671-4725-8032-3131AFF17674";
  static const Group groups[] = {
      {kMailInstance, 1, u"2EA627E0-CE21-4aa1-BEC5-3279901CCA5D", 0, ReportTables()},
      {kMailInstance, 2, u"C2740E35-19B9-4d5c-8C63-7CBA1A878925", 0, InboundTables()},
      {kMailInstance, 3, u"E78FC5CC-A7FA-4f01-B4D2-1115B2AC50FC", 0, OutboundTables()},
      {kFaxInstance, 1, u"9E1813B6-44B1-4123-845C-899F21931C00", 0, FaxTables()},
      {kSmsInstance, 1, u"BA1CEC60-B150-4c62-9AA4-BF54C63C365E", 0, SmsTables()},
      {kArchiveInstance, 1, u"0526523C-8E06-44ae-906A-790F2BD7D4ED", 8, ArchiveTables()},
      {kVirusScanInstance, 1, kScanIdentity, 0, {VirusScanTable()}},
      {kScanEngineInstance, 1, kScanIdentity, 0, {ScanEngineTable()}},
  };
  return groups;
}

const Group* FindGroup(LONG instance, LONG database_id) {
  for (const Group& group : Groups()) {
    if (group.instance == instance && group.database_id == database_id) return &group;
  }
  return nullptr;
}

const Table& VersionTable() {
  static const Table table = {
      u"orvel_datalog_db_version", u"VERSION_INFO", nullptr,
      Columns{{u"id", kText, Copy::kNothing, kNotNull}, {u"version", kInteger, Copy::kNothing, kNotNull}}};
  return table;
}

}  // namespace datalog

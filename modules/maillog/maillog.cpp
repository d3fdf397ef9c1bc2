// The mail recorder: a content module that gives no verdict, but writes into the data log what is received and what is
// sent. The reports add its received mail to the verdicts, so it leaves out a mail that has one.
#include "datalog/datalog.h"
#include "datalog/record_values.h"
#include "mime/mimeobj/part_size.h"
#include "modules/framework/module_context.h"
#include "mta/bag.h"
#include "mta/local_domains.h"
#include "mta/mail_parts.h"
#include "mta/mta.h"
#include "mta/verdict_counted.h"
#include "mta/worksheet.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"

namespace maillog {
namespace {

using Attachments = std::vector<std::vector<com::Variant>>;  // of each its name and its size

// The field is a signed 32-bit number, so larger sizes stop at its maximum: 3 GiB is recorded as
// 2147483647, where a plain cast would give a negative number.
com::Variant SizeValue(ULONGLONG size) {
  return com::Variant(LONG(std::min<ULONGLONG>(size, INT32_MAX)));
}

// Goes down the tree of parts and lists, in the mail's order, the leaves that have a file name. A
// part with children is not listed itself, even if it has a name, and neither is a leaf without
// one, such as the usual text of a mail.
void FindAttachments(const com::Ptr<IMimeEntity>& part, Attachments* found) {
  const std::vector<com::Ptr<IMimeEntity>> children = Children(part.get());
  for (const com::Ptr<IMimeEntity>& child : children) FindAttachments(child, found);
  if (!children.empty()) return;
  com::Bstr name;
  com::Check(part->get_FileName(name.Out()));
  if (!name.view().empty())
    found->push_back({com::Variant(name.view()), SizeValue(part.As<IPartSize>()->SizeInMail())});
}

ULONGLONG SizeOfMail(IPropertyBag* bag) {
  ULONGLONG size = 0;
  const com::Ptr<IStream> mail = ReadProperty(bag, ORVEL_MTA_IStream).value_or(com::Variant()).Object<IStream>();
  com::Check(com::SizeOf(&*mail, &size));
  return size;
}

// CustomInit() settles the direction of the mail and the log, and RefreshConfig() then decides
// whether there is anything to do. While `is_enabled_` is false, SkipsMessage() keeps mails away,
// so Record() can count on a log.
class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT* channels) override;
  bool RefreshConfig() override;
  bool SkipsMessage() override { return !is_enabled_; }
  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict*) override;

 private:
  std::vector<std::u16string> Recipients();
  void Record(IPropertyBag* bag, const std::vector<std::u16string>& recipients);

  com::Ptr<IDatalogLog> data_log_;  // an engine that has none has said why
  bool is_outbound_ = false;
  bool is_enabled_ = false;
  LocalDomains local_domains_;
};

void Context::CustomInit(VARIANT* channels) {
  const DWORD source = channels[QLCHAN_ENGINE_ID].ulVal;
  is_outbound_ = source == kSourceOutbound;
  // In an engine with any other source `data_log_` stays empty, which keeps the module disabled
  // for good.
  if (is_outbound_ || source == kSourceSubmission) {
    data_log_ = com::Variant(channels[QLCHAN_DATALOG_LOG]).Object<IDatalogLog>();
  }
}

bool Context::RefreshConfig() {
  // Recording is on unless the registry says otherwise: a missing value counts as 0. The log is
  // asked for first, so no setting can enable a module that has none.
  is_enabled_ = data_log_ && reg_config().ReadNumber(u"ASDATALOG_LogDisable").value_or(0) == 0;
  local_domains_.Read(db_config().Query(u"SELECT * FROM domain_list"));
  return true;
}

bool Context::ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict*) {
  // Only for received mail does a counted verdict stand in for the record. Mail that leaves is
  // recorded even if it has one.
  if (!is_outbound_ && IsTrue(bag, ORVEL_ASEMSGPROPS_VERDICT_COUNTED)) {
    LogInfo(*this, u"The mail is on record by its verdict");
  } else if (const std::vector<std::u16string> recipients = Recipients(); !recipients.empty()) {
    Record(bag, recipients);
  }
  return false;
}

// The installation's own for received mail, the others for mail that leaves.
std::vector<std::u16string> Context::Recipients() {
  std::vector<std::u16string> recipients;
  for (const text::Address& recipient : message().SmtpRecipients()) {
    if (local_domains_.Has(recipient) != is_outbound_) recipients.push_back(recipient.Lower());
  }
  return recipients;
}

// Fills one record for the whole mail, however many recipients it has. Each step that fails
// throws, and as the record is handed over only at the end, no half-filled one gets out.
void Context::Record(IPropertyBag* bag, const std::vector<std::u16string>& recipients) {
  Attachments attachments;
  FindAttachments(message().MimeMessage(), &attachments);

  const auto record = com::Create<IDatalogPropertyBag>(CLSID_DatalogPropertyBag);
  com::Variant kind(is_outbound_ ? datalog::kSentMailRecord : datalog::kReceivedMailRecord);
  com::Check(record->Write(DATALOG_PROP_ID, &kind));
  // The same fields exist for both directions and differ in their prefix. The value is taken as a
  // copy because Write() wants the address of a variant.
  const auto write = [&](const char16_t* field, com::Variant value) {
    com::Check(record->Write(datalog::PropertyOf(is_outbound_ ? u"SL" : u"RL", field).c_str(), &value));
  };
  write(u"Date", datalog::DateOfNow());
  write(u"From", com::Variant(message().SmtpSender()->Lower()));
  write(u"To", datalog::TextList(recipients));
  write(u"Size", SizeValue(SizeOfMail(bag)));
  write(u"Subject", com::Variant(*message().Subject()));
  write(u"AttachCount", com::Variant(LONG(attachments.size())));
  write(u"Attachments", datalog::EntryList(attachments));

  // Nothing is written to the log here: the record waits in the mail's worksheet, together with
  // the log that it is meant for.
  Worksheet::In(bag)->records.push_back({data_log_, record});
  LogInfo(*this, u"Recorded for %u recipient(s), with %u attachment(s)", recipients.size(), attachments.size());
}

}  // namespace
}  // namespace maillog

const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "maillog",
    .display_name = u"Mail Recorder",
    .mark = {.for_hits_only = true},
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<maillog::Context>(module);
}

/*
 * Tells a command mail from ordinary mail, and takes the robot off the envelope of a mail that has
 * other recipients. Recognize goes through its tests in turn and gives up at the first that fails:
 * recipients that are not all local, readable properties, one and the same sender in the envelope
 * and the From field, and the robot's address in both the envelope and the To field. What it
 * returns carries the message, the agreed sender and whether others are to receive the mail.
 */
#include "modules/dirrobot/recognition.h"

#include "modules/framework/message_wrapper.h"
#include "mta/bag.h"
#include "mta/envelope.h"
#include "mta/mail_parts.h"
#include "mta/properties.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/mail_address.h"

namespace dirrobot {
namespace {

using Log = logging::ComponentLog;

bool Read(const Log& log, IPropertyBag* bag, const char16_t* property, const char* name, com::Variant* value) {
  const HRESULT result = bag->Read(property, value->Out(), nullptr);
  if (FAILED(result)) log.Error("CMessageProcessor::Process: Failed to read %s with hr = 0x%X", name, result);
  return SUCCEEDED(result);
}

bool Has(const std::vector<text::Address>& addresses, const text::Address& wanted) {
  // An empty address matches nothing, so a robot without an address recognizes no mail, even if a
  // list has an empty entry.
  return !wanted.empty() && std::ranges::find(addresses, wanted) != addresses.end();
}

// Nobody unless the envelope and the From field agree.
text::Address SenderOf(const Log& log, const text::Address& smtp_sender, IMimeEntity* mime) {
  const auto leave = [&](const char* line) { return log.Info(line), text::Address(); };
  log.Info("CMessageProcessor::Process: extracting SMTP sender...");
  // Bounces end here, as they are sent with an empty envelope sender.
  if (smtp_sender.empty())
    return leave("CMessageProcessor::Process: failed to extract SMTP sender address, exiting...");
  log.Info("CMessageProcessor::Process: extracting SMTP sender...ok");
  log.Info("CMessageProcessor::Process: extracting MIME sender...");
  const std::u16string from = FirstAddressText(mime, "From");
  if (from.empty()) return leave("MIME sender is empty, exiting...");
  const text::Address mime_sender = text::SenderIn(from);
  log.Info("CMessageProcessor::Process: extracting MIME sender...ok");
  if (smtp_sender != mime_sender) {
    return leave("CMessageProcessor::Process: SMTP sender doesn't match MIME sender, exiting...");
  }
  log.Info("CMessageProcessor::Process: MIME sender match SMTP sender, proceed with processing...");
  return mime_sender;
}

bool IsInToField(IMimeEntity* mime, const text::Address& address) {
  com::Ptr<IHeaderCollection> fields;
  com::Check(mime->GetHeader("To", fields.Out()));
  com::Ptr<IHeaderField> field;
  // A mail may have several To fields, which are asked for by index until none comes back. With
  // the robot only in Cc, the mail is not taken for a command mail.
  for (LONG i = 0; fields && (com::Check(fields->get_Item(i, field.Out())), field); ++i) {
    if (Has(text::AddressesIn(AddressText(field.get())), address)) return true;
  }
  return false;
}

}  // namespace

std::optional<CommandMail> Recognize(const CContext& context, IPropertyBag* bag) {
  const Log& log = context.log();
  const auto leave = [&](const char* line) { return log.Info(line), std::nullopt; };
  com::Variant value;
  if (!Read(log, bag, ORVEL_MTASMTP_MC_Recipients, "MTASMTP_MC_Recipients", &value)) return std::nullopt;
  if (DWORD(value.Number()) == kOnlyLocalRecipients) {
    return leave("CMessageProcessor::Process: recipient list contains only local recipients, exiting...");
  }
  // The first two values are overwritten at once; reading them only makes sure that they can be
  // read before the envelope is used. The MIME message has to come last, since value is taken for
  // it right below and again in the result.
  if (!Read(log, bag, ORVEL_MTASMTP_RecipientList, "MTASMTP_RecipientList", &value) ||
      !Read(log, bag, ORVEL_MTASMTP_SenderEmailAddress, "MTASMTP_SenderEmailAddress", &value) ||
      !Read(log, bag, ORVEL_MTA_IMimeMessage, "MTA_IMessage", &value)) {
    return std::nullopt;
  }
  const com::Ptr<IMimeEntity> mime = value.Object<IMimeEntity>();
  framework::CMessageWrapper envelope;
  envelope.SetPropertyBag(bag);
  const text::Address sender = SenderOf(log, *envelope.SmtpSender(), &*mime);
  if (sender.empty()) return std::nullopt;

  const text::Address& robot = context.settings().address;
  if (!Has(envelope.SmtpRecipients(), robot)) {
    return leave("CMessageProcessor::Process: email recipient list doesn't contain robot address, exiting...");
  }
  log.Info("CMessageProcessor::Process: found robot address in SMTP recipient list");
  if (!IsInToField(mime.get(), robot)) {
    return leave("CMessageProcessor::Process: MIME To field doesn't contain robot address, exiting...");
  }
  log.Info(
      "CMessageProcessor::Process: both SMTP and MIME headers contain robot address, starting processing the "
      "message...");
  // The robot is known to be among the recipients. With one other the count is 2, and Process then
  // leaves out kModuleDelete for the other's sake.
  return CommandMail{value.Object<IMimeMessage>(), sender, envelope.SmtpRecipients().size() > 1};
}

void TakeRobotOffEnvelope(const CContext& context, IPropertyBag* bag) {
  framework::CMessageWrapper envelope;
  envelope.SetPropertyBag(bag);
  std::vector<bool> leaving;
  for (const text::Address& address : envelope.SmtpRecipients()) {
    // Every recipient gets a flag, not just the robot, because WithoutRecipients is told by
    // position who leaves: the robot as second of three gives false, true, false.
    leaving.push_back(address == context.settings().address);
  }
  const std::optional<com::Variant> all = ReadProperty(bag, ORVEL_MTASMTP_RecipientList);
  com::Check(WriteProperty(bag, ORVEL_MTASMTP_RecipientList, WithoutRecipients(*all, leaving)));
}

}  // namespace dirrobot

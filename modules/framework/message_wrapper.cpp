/*
 * Reads the parts of a message on first request and keeps them in two groups, one belonging to the
 * property bag and one to the mail. Setting a bag or a mail replaces its whole group, so a kept
 * value can't outlive the object it was read from, and the other group stays as it is. Parsed
 * address fields also go through a worksheet found by way of the bag, which lets the same text be
 * parsed once.
 */
#include "modules/framework/message_wrapper.h"

#include "modules/framework/connecting_ip.h"
#include "modules/framework/exception.h"
#include "mta/envelope.h"
#include "mta/mail_parts.h"
#include "mta/properties.h"
#include "mta/worksheet.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/mail_address.h"

namespace framework {
namespace {

// The field's text is the key, so equal fields share one result. Without a sheet, or when the
// field is longer than kLongestInput, the same parse runs afresh and nothing is stored; a field of
// exactly that length still goes to the sheet.
text::Address SenderIn(const std::u16string& field, const com::Ptr<Worksheet>& sheet) {
  const auto parse = [&] { return text::SenderIn(field); };
  if (!sheet || field.size() > Worksheet::kLongestInput) return parse();
  return WorkOutOnce(&sheet->sender_by_field, field, parse);
}

// Works like SenderIn but stores in a map of its own, because the same text gives one sender there
// and a set of addresses here. The set drops duplicates and the order of the field.
std::set<text::Address> AddressesIn(const std::u16string& field, const com::Ptr<Worksheet>& sheet) {
  const auto parse = [&] {
    const std::vector<text::Address> addresses = text::AddressesIn(field);
    return std::set(addresses.begin(), addresses.end());
  };
  if (!sheet || field.size() > Worksheet::kLongestInput) return parse();
  return WorkOutOnce(&sheet->addresses_by_field, field, parse);
}

}  // namespace

void CMessageWrapper::SetMimeMessage(IUnknown* message) {
  // The reset has to come first: it drops the sender, subject, recipients and bodies of the mail
  // before, and would drop the new mail too if it came second.
  mail_ = {};
  mail_.message = message;
}

void CMessageWrapper::SetPropertyBag(IPropertyBag* bag) {
  envelope_ = {};
  envelope_.bag = bag;
}

void CMessageWrapper::Clear() {
  mail_ = {};
  envelope_ = {};
}

const std::vector<text::Address>& CMessageWrapper::SmtpRecipients() {
  static const std::vector<text::Address> kNone;
  constexpr char16_t kFunction[] = u"CMessageWrapper::SmtpRecipients";
  if (!envelope_.bag) return kNone;
  // An optional that holds an empty list counts as read, so a message without recipients isn't
  // read again.
  if (envelope_.recipients) return *envelope_.recipients;

  com::Variant list;
  const HRESULT read = envelope_.bag->Read(ORVEL_MTASMTP_RecipientList, &list, nullptr);
  if (FAILED(read)) throw HResultException(read, kFunction);
  std::vector<text::Address> recipients;
  const HRESULT result = ReadRecipients(list, &recipients);
  if (FAILED(result)) throw HResultException(u"Failed to get upper bounds of recipients list", result, kFunction);
  // Stored only after both steps succeeded; after an exception the next call starts again from the
  // bag.
  return envelope_.recipients.emplace(std::move(recipients));
}

const text::Address* CMessageWrapper::SmtpSender() {
  static const text::Address kNobody;
  constexpr char16_t kFunction[] = u"CMessageWrapper::SmtpSender";
  if (!envelope_.bag) return nullptr;
  if (envelope_.sender) return &*envelope_.sender;

  com::Variant pair;
  const HRESULT read = envelope_.bag->Read(ORVEL_MTASMTP_SenderEmailAddress, &pair, nullptr);
  if (FAILED(read)) throw HResultException(u"Failed to read sender email address property", read, kFunction);
  // An empty property yields an empty address, while null means that there is no bag. This answer
  // isn't stored, so the next call reads the property again.
  if (pair.vt == VT_EMPTY) return &kNobody;
  text::Address sender;
  const HRESULT result = ReadSender(pair, &sender);
  if (FAILED(result)) throw HResultException(result, kFunction);
  return &envelope_.sender.emplace(std::move(sender));
}

const std::u16string* CMessageWrapper::HeloDomain() {
  static const std::u16string kNone;
  if (!envelope_.bag) return nullptr;
  com::Variant domain;
  if (!envelope_.helo_domain) {
    // A failed read gives "" for this call only. Nothing is stored, and a later call finds the
    // domain if the property has been written by then.
    if (FAILED(envelope_.bag->Read(ORVEL_MTAMSGPROPS_HELO_DOMAIN, &domain, nullptr))) return &kNone;
    envelope_.helo_domain = domain.Text();
  }
  return &*envelope_.helo_domain;
}

const std::u16string* CMessageWrapper::ConnectingIP() {
  if (!envelope_.bag) return nullptr;
  if (!envelope_.connecting_ip) envelope_.connecting_ip = ExtractConnectingIPW(envelope_.bag.get());
  // The pointer leads into envelope_ and holds until the next SetPropertyBag or Clear.
  return &*envelope_.connecting_ip;
}

// Having no mail and having one without the interface both give null; other failures become COM
// errors. The caller owns the reference that QueryInterface added, which is why MimeMessage adopts
// the pointer instead of adding another.
void* CMessageWrapper::QueryMessage(const IID& id) const {
  void* object = nullptr;
  const HRESULT result = mail_.message ? mail_.message->QueryInterface(id, &object) : E_NOINTERFACE;
  if (result != E_NOINTERFACE) com::Check(result);
  return object;
}

const text::Address* CMessageWrapper::MimeFrom() {
  if (!mail_.message) return nullptr;
  if (!mail_.from) mail_.from = SenderIn(FirstAddressText(&*MimeMessage(), "From"), Worksheet::In(bag()));
  return &*mail_.from;
}

const std::u16string* CMessageWrapper::Subject() {
  if (!mail_.message) return nullptr;
  // A mail without a subject is stored as "", so the missing header isn't looked for again.
  if (!mail_.subject) mail_.subject = FirstHeader(&*MimeMessage(), "Subject").value_or(u"");
  return &*mail_.subject;
}

std::vector<text::Address> CMessageWrapper::MimeRecipients() {
  if (!mail_.message) return {};
  if (!mail_.recipients) ParseMimeAddresses();
  return {mail_.recipients->begin(), mail_.recipients->end()};
}

bool CMessageWrapper::IsDeliveryStatusReport() const {
  const auto mail = MimeMessage();
  if (!mail) com::RaiseNullPointer();
  return IsDeliveryReport(mail.get());
}

com::Ptr<IMimeEntity> CMessageWrapper::EmbeddedMessage() const {
  com::Variant returned;
  // A property that can't be read counts as no embedded mail, not as an error.
  if (!envelope_.bag || FAILED(envelope_.bag->Read(ORVEL_MTA_EmbeddedMimeMessage, &returned, nullptr))) return {};
  return returned.Object<IMimeEntity>();
}

void CMessageWrapper::ParseMimeAddresses() {
  std::set<text::Address> addresses;
  const auto mail = MimeMessage();
  for (const char* name : {"To", "Cc", "Bcc"}) {
    // merge takes over only addresses that aren't in the set yet: one that stands in both To and
    // Cc is kept once.
    addresses.merge(AddressesIn(FirstAddressText(&*mail, name), Worksheet::In(bag())));
  }
  mail_.recipients = std::move(addresses);
}

const CMessageWrapper::Bodies& CMessageWrapper::FindBodies() {
  if (mail_.bodies) return *mail_.bodies;
  Bodies found;
  const auto mail = MimeMessage<IMimeMessage>();
  // Without a mail the loop runs over an empty list, and the empty result is kept like any other
  // until the next SetMimeMessage or Clear.
  for (ShownText& text : mail ? ShownTexts(mail.get(), Worksheet::In(bag()).get()) : std::vector<ShownText>()) {
    (text.is_page ? found.pages : found.texts).push_back(std::move(text.part));
  }
  return mail_.bodies.emplace(std::move(found));
}

CMessageWrapper MessageIn(IPropertyBag* bag) {
  CMessageWrapper message;
  com::Variant mail;
  com::Check(bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr));
  message.SetPropertyBag(bag);
  message.SetMimeMessage(mail.Object<IUnknown>().get());
  return message;
}

}  // namespace framework

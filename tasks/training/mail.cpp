#include "tasks/training/mail.h"

#include "mta/mail_parts.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"

namespace training {
namespace {

// Of all fields with the name, as one list.
std::u16string RecipientsIn(IMimeEntity* header, const char* name) {
  com::Ptr<IHeaderCollection> fields;
  com::Check(header->GetHeader(name, fields.Out()));
  LONG count = 0;
  if (fields) com::Check(fields->get_Length(&count));
  std::u16string recipients;
  for (LONG i = 0; i < count; ++i) {
    com::Ptr<IHeaderField> field;
    com::Check(fields->get_Item(i, field.Out()));
    recipients += (i > 0 ? u", " : u"") + AddressText(field.get());
  }
  return recipients;
}

// The library would take a multipart without its parts for text, and change its Content-Type. So that field goes by
// another name. A mail may also end in the middle of its header.
std::string AsMailOfItsOwn(std::string_view header) {
  const std::string small = '\n' + text::ToLowerAscii(header);
  std::string mail;
  size_t taken = 0;
  for (size_t at = 0; (at = small.find("\ncontent-type", at)) != small.npos; taken = at++) {
    mail.append(header, taken, at - taken).append("Declared-");
  }
  return mail.append(header, taken).append("\r\n\r\n");
}

}  // namespace

MailFields ReadFields(const MimeLibrary& mime, std::string_view header) {
  const com::Ptr<IMimeMessage> message = mime.NewMessage();
  com::Check(message->Load(com::NewMemoryStream(AsMailOfItsOwn(header)).get()));
  const com::Ptr<IMimeEntity> entity = message.As<IMimeEntity>();
  const auto first = [&](const char* name) { return FirstHeader(entity.get(), name).value_or(u""); };
  return {.from = FirstAddressText(entity.get(), "from"),
          .to = RecipientsIn(entity.get(), "to"),
          .cc = RecipientsIn(entity.get(), "cc"),
          .subject = first("subject"),
          .is_report =
              text::ToLowerAscii(first("declared-content-type")).find(u"multipart/report") != std::u16string::npos};
}

}  // namespace training

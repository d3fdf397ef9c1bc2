/*
 * Builds a plain text mail and submits it through the pickup submitter. The constructor creates
 * the submitter and initializes it with the registry root, so an existing Notifier is ready to
 * send. Send has ComposeMail make the complete mail in memory, and hands it over with a property
 * bag that holds sender, receiver and options. Failed steps leave as _com_errors, and nothing is
 * retried.
 */
#include "update/frame/notifier.h"

#include "mime/mimeobj/library.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/bare_guid.h"
#include "platform/system/clock.h"
#include "platform/system/machine.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/mail_date.h"

namespace update {
namespace {

// The line length that the mail standard recommends, without the line break.
constexpr size_t kLongestPlainLine = 78;

void RequireStep(HRESULT result, const char16_t* step) {
  if (FAILED(result)) throw _com_error(result, text::Format(u"Failed %s (%#x)", step, result));
}

std::u16string OneLine(std::u16string value) {
  // A line break in a value would end the header and start another. "Update\r\nfailed" becomes one
  // line with two blanks between the words.
  std::ranges::replace_if(
      value, [](char16_t c) { return c < u' '; }, u' ');
  return value;
}

// Each kind of line break becomes that of mail, and the last line gets one.
std::string WithMailLines(std::string_view body) {
  // From "a\r\n\nb" come three lines, "a", an empty one and "b", each with "\r\n". An empty body
  // stays empty.
  std::string lines;
  for (size_t end; !body.empty(); body.remove_prefix(end)) {
    end = std::min(body.find_first_of("\r\n"), body.size());
    lines.append(body.substr(0, end)).append("\r\n");
    // Skips the break, two characters for "\r\n" and one for a lone "\r" or "\n". After a last
    // line without a break there is nothing to skip, and the limit keeps remove_prefix within the
    // text.
    end = std::min(end + (body.substr(end).starts_with("\r\n") ? 2 : 1), body.size());
  }
  return lines;
}

bool IsAsciiInShortLines(std::string_view lines) {
  size_t length = 0;
  // Read as BYTE, so that the bytes of UTF-8 characters beyond ASCII are above 127 and not
  // negative.
  for (const BYTE c : lines) {
    length = c == '\r' || c == '\n' ? 0 : length + 1;
    // A line of 78 bytes passes and one of 79 does not. A zero byte fails as well, since 7bit does
    // not allow it.
    if (c == 0 || c > 127 || length > kLongestPlainLine) return false;
  }
  return true;
}

std::u16string NewMessageId() {
  return text::Format(u"<%s@%s>", sys::BareGuidText(sys::NewGuid()), sys::ComputerName());
}

com::Ptr<IPropertyBag> NewHolder() {
  com::Ptr<IPropertyBag> holder;
  RequireStep(CreatePropertyHolder(holder.Out()), u"CreatePropertyHolder");
  return holder;
}

}  // namespace

std::string ComposeMail(const std::u16string& address, const std::u16string& subject, const std::u16string& body) {
  // Needed before the headers, because the transfer encoding depends on the finished lines.
  const std::string lines = WithMailLines(text::ToUtf8(body));
  const std::pair<const char*, std::u16string> fields[] = {
      {"To", address},
      {"From", address},
      {"Subject", subject},
      {"Content-type", u"text/plain; charset=\"utf-8\""},
      {"Content-Transfer-Encoding", IsAsciiInShortLines(lines) ? u"7bit" : u"quoted-printable"},
      {"Date", text::FromUtf8(text::MailDate(sys::Now()))},
      {"Message-ID", NewMessageId()},
      {"Auto-Submitted", u"auto-generated"},  // else an administrator elsewhere would become a learnt address
      {"MIME-Version", u"1.0"}};

  const MimeLibrary library;
  const com::Ptr<IMimeMessage> message = library.NewMessage();
  const com::Ptr<IMimeEntity> entity = message.As<IMimeEntity>();
  for (const auto& [name, value] : fields) com::Check(entity->SetHeader(name, OneLine(value).c_str()));
  com::Ptr<IUnknown> data;
  com::Check(entity->GetData(data.Out()));
  // The lines go in unencoded. Turning them into quoted-printable is left to the MIME library,
  // which has the encoding from the header set above.
  com::Check(com::WriteAll(data.As<IStream>().get(), lines));

  const com::Ptr<IStream> saved = com::NewMemoryStream();
  com::Check(message->Save(saved.get(), VARIANT_FALSE));
  std::string mail;
  com::Check(com::ReadAll(saved.get(), &mail));
  return mail;
}

Notifier::Notifier(const std::u16string& registry_root) {
  HRESULT created = S_OK;
  submitter_ = com::Create<IPickupSubmitter>(CLSID_PickupSubmitter, &created);
  RequireStep(created, u"CoCreateInstance(CLSID_PickupSubmitter)");
  // The submitter takes its settings from a property bag, and this one is needed for Init only.
  const com::Ptr<IPropertyBag> holder = NewHolder();
  RequireStep(WriteProperty(holder.get(), PSM_PROP_CONFIG_REG_ROOT, com::Variant(registry_root)),
              u"IPropertyBag::Write(PSM_PROP_CONFIG_REG_ROOT)");
  RequireStep(submitter_->Init(holder.get()), u"IPickupSubmitter::Init");
}

void Notifier::Send(const std::u16string& address, const std::u16string& subject, const std::u16string& body,
                    std::span<const SubmissionOption> options) const {
  // Checked first, so that no mail is composed that could go nowhere.
  if (address.empty()) throw _com_error(E_INVALIDARG, u"No administrator address is set");
  const com::Ptr<IStream> mail = com::NewMemoryStream(ComposeMail(address, subject, body));
  // A new bag for each mail, so that the options of one do not reach the next.
  const com::Ptr<IPropertyBag> holder = NewHolder();
  const auto write = [&](const char16_t* name, const com::Variant& value) {
    RequireStep(WriteProperty(holder.get(), name, value), u"IPropertyBag::Write");
  };
  write(PSM_PROP_RECIPIENTS_SENDER, com::Variant(address));
  write(PSM_PROP_RECIPIENTS_RECEIVERS, com::Variant(address));
  for (const SubmissionOption& option : options) write(option.name, com::Variant(option.value));
  RequireStep(submitter_->SubmitPickupStreamEx(holder.get(), mail.get()), u"IPickupSubmitter::SubmitPickupStreamEx");
}

}  // namespace update

/*
 * Turns an error message and the quoted command mail into a MIME mail and hands it to the pickup
 * submitter. SendReply drives it: it checks the recipient and the MIME channel, has Compose build
 * the mail around the one body that ContentOf chooses, saves that to a work file, and passes the
 * file to SubmitToPickup together with the command mail's bag. COM errors thrown on the way are
 * caught and logged there, while SubmitToPickup logs failed results itself and returns.
 */
#include "modules/dirrobot/reply.h"

#include "modules/dirrobot/password_mask.h"
#include "modules/framework/body_text.h"
#include "modules/framework/text.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/mail_parts.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/pickup.h"
#include "platform/com/described.h"
#include "platform/com/stream.h"
#include "platform/system/clock.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/text/mail_date.h"

namespace dirrobot {
namespace {

// From this platform number on, SubmitToPickup also writes the replay and ticket switches.
constexpr LONG kFirstPlatformWithTickets = 3;

struct Content {
  const char* type;
  std::u16string text;
};

// Escapes the characters that could begin or end a tag or begin an entity. Quotation marks stay as
// they are, so the result fits between tags but not within an attribute.
std::u16string AsHtml(std::u16string_view text) {
  std::u16string html;
  for (const char16_t c : text) {
    html += c == u'&' ? u"&amp;" : c == u'<' ? u"&lt;" : c == u'>' ? u"&gt;" : std::u16string_view(&c, 1);
  }
  return html;
}

// In HTML a password cannot be told from the markup around and within it.
Content ContentOf(const CContext& context, const Reply& reply) {
  const std::u16string delimiter = context.strings().Text(u"ids_msgdelimiter");
  const auto& [text, html] = reply.quoted;
  // The HTML is searched as it stands and once more as text, since tags within a word can hide it
  // from the first search.
  if (html.empty() || MentionsPassword(text) || MentionsPassword(html) ||
      MentionsPassword(ConvertHtmlToText(context.log(), html))) {
    // The HTML is dropped here, even if it alone mentions a password, and the plain text is masked
    // in any case.
    return {"text/plain; charset=\"utf-8\"", framework::WithCrLf(delimiter + reply.message + MaskPasswords(text))};
  }
  // The message is plain text and must be escaped; the quoted HTML goes in unescaped, or its tags
  // would show as text.
  return {"text/html; charset=\"utf-8\"",
          framework::WithCrLf(delimiter + u"<P>" + AsHtml(reply.message) + u"<P>" + html)};
}

com::Ptr<IMimeMessage> Compose(const CContext& context, DWORD library, const Reply& reply, const std::u16string& id) {
  com::Ptr<IMimeMessage> mail;
  com::Check(CreateMimeMessage(library, mail.Out()));
  const com::Ptr<IMimeEntity> root = mail.As<IMimeEntity>();
  // The id loses its first and last character, so {1-2} gives <1-2@host>; it must be longer than
  // two characters. Auto-Submitted marks the mail as an automatic answer, which well-behaved
  // responders do not answer in turn.
  const std::pair<const char*, std::u16string> fields[] = {
      {"From", context.settings().address.text()},
      {"To", reply.recipient.text()},
      {"Subject", context.strings().Text(u"ids_rcmderror")},
      {"Date", text::FromUtf8(text::MailDate(sys::Now()))},
      {"Message-ID", text::Format(u"<%s@%S>", id.substr(1, id.size() - 2), sys::HostName())},
      {"Auto-Submitted", u"auto-replied"},
      {"MIME-Version", u"1.0"},
      {"Content-Type", u"multipart/alternative"},
  };
  for (const auto& [name, value] : fields) com::Check(root->SetHeader(name, value.c_str()));
  context.log().Info("NotifyUser: To = %S, From = %S", reply.recipient.text(), context.settings().address.text());

  const Content content = ContentOf(context, reply);
  com::Ptr<IMimeEntity> part;
  com::Check(root->AddBodyPart(content.type, part.Out()));
  // Lets the UTF-8 text travel as ASCII in short lines, whatever the quoted mail contains.
  com::Check(part->SetHeader("Content-Transfer-Encoding", u"quoted-printable"));
  const com::Ptr<IStream> stream = DataOf(part.get());
  // Both types that ContentOf returns name UTF-8, so the text must be converted to just that.
  com::Check(com::WriteAll(&*stream, text::ToUtf8(content.text)));
  com::Check(stream->Commit(0));
  return mail;
}

void SubmitToPickup(const CContext& context, IPickupSubmitter& submitter, IPropertyBag* command_mail,
                    const text::Address& recipient, IStream* mail) {
  com::Ptr<IPropertyBag> bag;
  if (const HRESULT result = CreatePropertyHolder(bag.Out()); FAILED(result)) {
    return context.log().Error("SubmitToPickup: failed to create PropertyBag[0x%X]", result);
  }
  const auto write = [&](const char16_t* name, auto value) { WriteProperty(bag.get(), name, com::Variant(value)); };
  // The key goes into the new bag under another name; a command mail without one leaves the
  // property unset.
  if (const auto key = ReadProperty(command_mail, ORVEL_MTAMSGPROPS_ALK)) write(PSM_PROP_OPERATIONS_USE_ALK, *key);
  com::Variant platform;
  if (const HRESULT result = submitter.GetProperty(PSM_PROP_PLATFORM_MODEXCH, &platform); FAILED(result)) {
    return context.log().Error("SubmitToPickup: failed to retrieve platform version from PSM[0x%X]", result);
  }
  // Platform 2 thus gets 0 and nothing more, platform 3 gets 1 and the two switches below as 0.
  const bool has_tickets = platform.Number() >= kFirstPlatformWithTickets;
  write(PSM_PROP_OPERATIONS_USE_SIMPLE_PICKUP_DIR, LONG(has_tickets));
  if (has_tickets) {
    write(PSM_PROP_OPERATIONS_USE_REPLAY_PICKUP_DIR, LONG(0));
    write(PSM_PROP_OPERATIONS_ADD_TICKET, LONG(0));
  }
  write(PSM_PROP_STREAMS_STREAM_TYPE, LONG(0));
  // The envelope names the same two addresses as the To and From fields that Compose wrote.
  write(PSM_PROP_RECIPIENTS_RECEIVERS, recipient.text());
  write(PSM_PROP_RECIPIENTS_SENDER, context.settings().address.text());
  if (const HRESULT result = submitter.SubmitPickupStreamEx(bag.get(), mail); FAILED(result)) {
    context.log().Error("SubmitToPickup: PSM failed[0x%X]", result);
  }
}

}  // namespace

void SendReply(const CContext& context, const VARIANT* channels, IPropertyBag* bag, const Reply& reply) {
  // Refuses 0x00 to 0x1F and 0x7F to 0x9F. A line break in the address would end the To field and
  // make a field of what follows.
  if (std::ranges::any_of(reply.recipient.text(), [](char16_t c) { return c < u' ' || (c >= 0x7F && c < 0xA0); })) {
    return context.log().Alert("NotifyUser: the recipient has a control character, ignoring");
  }
  const VARIANT& library = channels[QLCHAN_ORVELMIME_CONTEXT];
  // ulVal means nothing in an empty variant, so this has to come before Compose.
  if (library.vt == VT_EMPTY) return context.log().Error("NotifyUser: mime context channel is empty");
  try {
    // Names the work file and goes into the Message-ID, so that one can be traced to the other.
    const std::u16string id = sys::GuidText(sys::NewGuid());
    const com::Ptr<IMimeMessage> mail = Compose(context, library.ulVal, reply, id);
    sys::MakeFolder(sys::TempFolder());  // it may be there
    const com::Ptr<IStream> file = framework::OpenWorkFile(sys::JoinPath(sys::TempFolder(), text::ToUtf8(id)));
    // Thrown so that it ends in the handler below, like the other failures.
    if (!file) throw _com_error(E_FAIL, u"No temporary file can be made");
    com::Check(mail->Save(file.get(), VARIANT_FALSE));
    const auto submitter = com::Variant(channels[QLCHAN_PICKUP_SUBMITTER]).Object<IPickupSubmitter>();
    SubmitToPickup(context, *submitter, bag, reply.recipient, file.get());
  } catch (const _com_error& error) {
    context.log().Error("CMessageProcessor::Process: exception occured while notifying user ( %S, hr = 0x%X )",
                        com::ReasonOf(error), error.Error());
  }
}

}  // namespace dirrobot

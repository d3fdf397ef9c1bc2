/*
 * Edits the mail for the action handler, with a property bag as the only way in and out.
 * Act_FrwdToEmail builds the subject of a forwarded copy and leaves it in the bag without touching
 * the mail. add_lb_x_header changes the mail object in memory, and SaveIMessageToStream writes
 * that object into the message's stream, so a header must be set before the save to be in it.
 * Failures are traced and returned, and it is up to the caller what becomes of the mail.
 */
#include "mta/actions/mail_edits.h"

#include "mta/actions/debug_trace.h"
#include "mta/bag.h"
#include "mta/mail_parts.h"
#include "mta/save_message.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"

namespace ACTIONSLIB {
namespace {

// The receivers of an envelope. Their addresses follow the flags of all of them.
std::u16string JoinAddresses(const com::Variant& receivers) {
  std::u16string joined;
  // Anything but an array of strings gives an empty text, also the empty variant that
  // ForwardPrefix passes when the bag has no recipients.
  if (receivers.vt != (VT_ARRAY | VT_BSTR) || !receivers.parray) return joined;
  const ULONG count = com::ElementCount(receivers.parray);
  const BSTR* const texts = static_cast<const BSTR*>(receivers.parray->pvData);
  // With two dimensions the first half of the elements are flags. For two recipients there are
  // four elements and the loop starts at 2, giving "bob@localhost, cy@localhost"; a plain list
  // starts at 0.
  for (ULONG i = receivers.parray->cDims == 2 ? count / 2 : 0; i < count; ++i) {
    if (!joined.empty()) joined += u", ";
    joined += com::View(texts[i]);
  }
  return joined;
}

// An alternate recipient stands in for the whole list. The dash is added even when there are no
// names, so the subject then begins with " - ".
std::u16string ForwardPrefix(IPropertyBag* bag) {
  if (const auto alternate = ReadProperty(bag, QLS_ACTIONS_PROP_MAIL_ALTERNATE_RECIPIENT)) {
    DebugTrace(u"[ACTIONSLIB::Act_FrwdToEmail] Alternate recipient found");
    return alternate->Text() + u" - ";
  }
  return JoinAddresses(ReadProperty(bag, QLS_ACTIONS_PROP_MAIL_RECIPIENTS).value_or(com::Variant())) + u" - ";
}

}  // namespace

HRESULT Act_FrwdToEmail(IPropertyBag* bag, bool is_global) {
  // A bag without the mail is an error of the caller. An object that isn't a mail, or a mail
  // without a subject, is none: the function returns S_OK and writes no subject.
  const auto object = ReadProperty(bag, QLS_ACTIONS_MAIL_ORVELMIME);
  if (!object) {
    DebugTrace(u"[ACTIONSLIB::Act_FrwdToEmail] error reading: QLS_ACTIONS_MAIL_ORVELMIME");
    return E_INVALIDARG;
  }
  const auto mail = object->Object<IMimeEntity>();
  if (!mail) {
    DebugTrace(u"[ACTIONSLIB::Act_FrwdToEmail] Failed to QueryInterface for IMimeEntity [%#X]", E_NOINTERFACE);
    return S_OK;
  }
  const auto subject = FirstHeader(mail.get(), "Subject");
  if (!subject) return S_OK;
  const com::Variant forwarded(ForwardPrefix(bag) + *subject);
  // The global action has properties of its own, so that both kinds of forwarding can lie in one
  // bag with different values. Only the global one also notes the sender, and a missing sender is
  // no failure.
  if (!is_global) return WriteProperty(bag, QLS_ACTIONS_FORWARD_PROP_SUBJECT, forwarded);
  WriteProperty(bag, QLS_ACTIONS_GLOBAL_PROP_FORWARD_SUBJECT, forwarded);
  const auto sender = ReadProperty(bag, QLS_ACTIONS_PROP_MAIL_SENDER);
  return sender ? WriteProperty(bag, QLS_ACTIONS_GLOBAL_PROP_FORWARD_SENDER, *sender) : S_OK;
}

bool add_lb_x_header(IPropertyBag* bag) {
  const auto object = ReadProperty(bag, QLS_ACTIONS_MAIL_ORVELMIME);
  if (!object) {
    DebugTrace(u"[ACTIONSLIB::add_lb_x_header] Error reading: QLS_ACTIONS_MAIL_ORVELMIME");
    return false;
  }
  try {
    // A failing result is thrown by Check and turned into false below, so such an error doesn't
    // leave this function.
    com::Check(object->Object<IMimeEntity>()->SetHeader("X-ORVELQL-LBSPAM", u"SPAM"));
    DebugTrace(u"[ACTIONSLIB::add_lb_x_header] LB X-header added successfully");
    return true;
  } catch (const _com_error& error) {
    DebugTrace(u"[ACTIONSLIB::add_lb_x_header] Error adding LB X-header - %s [%#X]", error.ErrorMessage(),
               error.Error());
    return false;
  }
}

HRESULT SaveIMessageToStream(IPropertyBag* bag) {
  const auto stream = ReadProperty(bag, QLS_ACTIONS_MAIL_ISTREAM);
  const auto message = ReadProperty(bag, QLS_ACTIONS_MAIL_ORVELMIME);
  if (!stream || !message) {
    // If both are missing, the stream is the one named.
    DebugTrace(u"[ACTIONSLIB::SaveIMessageToStream] error reading: %s",
               stream ? u"QLS_ACTIONS_MAIL_ORVELMIME" : u"QLS_ACTIONS_MAIL_ISTREAM");
    return E_INVALIDARG;
  }
  const HRESULT saved = SaveMessage(message->Object<IMimeMessage>().get(), stream->Object<IStream>().get());
  if (FAILED(saved)) {
    DebugTrace(u"[ACTIONSLIB::SaveIMessageToStream] ERROR: Saving IMimeMessage failed [%#X]", saved);
    // The caller sees one code for whatever went wrong in saving; the real one is only in the
    // trace.
    return E_FAIL;
  }
  DebugTrace(u"[ACTIONSLIB::SaveIMessageToStream] IMimeMessage saved successfully [%#X]", saved);
  return S_OK;
}

}  // namespace ACTIONSLIB

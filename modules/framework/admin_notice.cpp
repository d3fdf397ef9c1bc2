/*
 * Builds a plain text mail and hands it to the mail system's pickup. Send takes two things from
 * the channels: the MIME context, with which Compose creates the message, and the submitter that
 * accepts the finished stream. The options for delivery travel beside the mail in a property bag
 * of their own. Each step is checked before the next, so a notice that could not be completed is
 * not submitted.
 */
#include "modules/framework/admin_notice.h"

#include "mime/mimeobj/mimeobj.h"
#include "modules/framework/text.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/pickup.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

namespace framework {
namespace {

// The context has to be a VT_UI4 other than 0; anything else fails before a message is created.
com::Ptr<IStream> Compose(const AdminNotice& notice, const VARIANT& mime_context) {
  if (mime_context.vt != VT_UI4 || mime_context.ulVal == 0) throw _com_error(E_FAIL);
  com::Ptr<IMimeMessage> message;
  com::Check(CreateMimeMessage(mime_context.ulVal, message.Out()));
  // A second interface of the same message: the headers and the body set through it are what Save
  // writes below.
  const com::Ptr<IMimeEntity> entity = message.As<IMimeEntity>();
  // The pointers borrow from the notice, which outlives their use here.
  const std::pair<const char*, const char16_t*> fields[] = {{"To", notice.address.c_str()},
                                                            {"From", notice.address.c_str()},
                                                            {"Subject", notice.subject.c_str()},
                                                            {"MIME-Version", u"1.0"},
                                                            {"Content-type", u"text/plain; charset=\"utf-8\""},
                                                            {"Content-Transfer-Encoding", notice.encoding}};
  for (const auto& [name, value] : fields) com::Check(entity->SetHeader(name, value));
  com::Ptr<IUnknown> body;
  com::Check(entity->GetData(body.Out()));
  // The line ends are made CRLF while the text is still UTF-16, and the bytes are UTF-8 because
  // the Content-type above promises that.
  com::Check(com::WriteAll(&*body.As<IStream>(), text::ToUtf8(framework::WithCrLf(notice.body))));

  com::Ptr<IStream> mail = com::NewMemoryStream();
  com::Check(message->Save(mail.get(), VARIANT_FALSE));
  return mail;
}

}  // namespace

void Send(const AdminNotice& notice, IPropertyBag* bag, const VARIANT* channels) {
  const com::Ptr<IStream> mail = Compose(notice, channels[QLCHAN_ORVELMIME_CONTEXT]);
  const auto submitter = com::Variant(channels[QLCHAN_PICKUP_SUBMITTER]).Object<IPickupSubmitter>();
  if (!submitter) throw _com_error(E_FAIL);

  // Were the notice scanned, it would count as a mail whose links gave no trouble, and end the pause that it tells of.
  const std::pair<const char16_t*, com::Variant> options[] = {
      {PSM_PROP_OPERATIONS_ADD_SKIP_QL, com::Variant(1)},
      {PSM_PROP_RECIPIENTS_RECEIVERS, com::Variant(notice.address)},
      {PSM_PROP_RECIPIENTS_SENDER, com::Variant(notice.address)},
      {PSM_PROP_OPERATIONS_USE_ALK, ReadProperty(bag, ORVEL_MTAMSGPROPS_ALK).value_or(com::Variant(u""))}};
  // A fresh bag, so that the options apply to the notice and not to the message in work, whose bag
  // is only read.
  com::Ptr<IPropertyBag> submission;
  com::Check(CreatePropertyHolder(submission.Out()));
  // A failed write stops the submission, so the notice never goes out without the option that
  // keeps it from being scanned.
  for (const auto& [name, value] : options) com::Check(WriteProperty(submission.get(), name, value));
  com::Check(submitter->SubmitPickupStreamEx(submission.get(), mail.get()));
}

}  // namespace framework

#include "modules/dnsfailsafe/notice.h"

#include "modules/framework/text.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/pickup.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

namespace dnsfailsafe {
namespace {

constexpr char16_t kProduct[] = u"Quillon";

struct Notice {
  std::u16string address;  // from and to
  const char16_t* encoding;
  std::u16string subject = {};
  std::u16string body = {};
};

com::Ptr<IStream> Compose(const Notice& notice, const VARIANT& mime_context) {
  if (mime_context.vt != VT_UI4 || mime_context.ulVal == 0) throw _com_error(E_FAIL);
  com::Ptr<IMimeMessage> message;
  com::Check(CreateMimeMessage(mime_context.ulVal, message.Out()));
  const com::Ptr<IMimeEntity> entity = message.As<IMimeEntity>();
  const std::pair<const char*, const char16_t*> fields[] = {{"To", notice.address.c_str()},
                                                            {"From", notice.address.c_str()},
                                                            {"Subject", notice.subject.c_str()},
                                                            {"MIME-Version", u"1.0"},
                                                            {"Content-type", u"text/plain; charset=\"utf-8\""},
                                                            {"Content-Transfer-Encoding", notice.encoding}};
  for (const auto& [name, value] : fields) com::Check(entity->SetHeader(name, value));
  com::Ptr<IUnknown> body;
  com::Check(entity->GetData(body.Out()));
  com::Check(com::WriteAll(&*body.As<IStream>(), text::ToUtf8(framework::WithCrLf(notice.body))));

  com::Ptr<IStream> mail = com::NewMemoryStream();
  com::Check(message->Save(mail.get(), VARIANT_FALSE));
  return mail;
}

void SendNotification(const Notice& notice, const VARIANT* channels, const com::Variant& alk) {
  const com::Ptr<IStream> mail = Compose(notice, channels[QLCHAN_ORVELMIME_CONTEXT]);
  const auto submitter = com::Variant(channels[QLCHAN_PICKUP_SUBMITTER]).Object<IPickupSubmitter>();
  if (!submitter) throw _com_error(E_FAIL);

  // Were the notice scanned, it would count as a mail whose links gave no trouble, and end the pause that it tells of.
  const std::pair<const char16_t*, com::Variant> options[] = {
      {PSM_PROP_OPERATIONS_ADD_SKIP_QL, com::Variant(1)},
      {PSM_PROP_RECIPIENTS_RECEIVERS, com::Variant(notice.address)},
      {PSM_PROP_RECIPIENTS_SENDER, com::Variant(notice.address)},
      {PSM_PROP_OPERATIONS_USE_ALK, alk}};
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  for (const auto& [name, value] : options) com::Check(WriteProperty(bag.get(), name, value));
  com::Check(submitter->SubmitPickupStreamEx(bag.get(), mail.get()));
}

}  // namespace

void DoAdminNotification(framework::CModuleContext& context, const NoticeForm& form, IPropertyBag* bag,
                         const VARIANT* channels) {
  const HRESULT result = com::Guard([&] {
    Notice notice = {context.db_config().admin_email(), form.encoding};
    context.module().LoadReportString(&notice.subject, form.section, u"ids_dnsnotifysubject", kProduct);
    context.module().LoadReportString(&notice.body, form.section, u"ids_dnsnotifybody", kProduct, kProduct);
    if (form.needs_texts && (notice.subject.empty() || notice.body.empty())) return E_FAIL;
    SendNotification(notice, channels, ReadProperty(bag, ORVEL_MTAMSGPROPS_ALK).value_or(com::Variant(u"")));
    return S_OK;
  });
  if (FAILED(result)) LogWarning(context, u"Failed to send Notification email");
}

}  // namespace dnsfailsafe

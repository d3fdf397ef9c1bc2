/*
 * Builds the administrator's notice from a module's string table and sends it; errors end in a
 * logged warning, so the mail in work goes on.
 */
#include "modules/dnsfailsafe/notice.h"

#include "modules/framework/admin_notice.h"

namespace dnsfailsafe {
namespace {

constexpr char16_t kProduct[] = u"Quillon";

}  // namespace

void DoAdminNotification(framework::CModuleContext& context, const NoticeForm& form, IPropertyBag* bag,
                         const VARIANT* channels) {
  const HRESULT result = com::Guard([&] {
    framework::AdminNotice notice = {.address = context.db_config().admin_email(), .encoding = form.encoding};
    context.module().LoadReportString(&notice.subject, form.section, u"ids_dnsnotifysubject", kProduct);
    context.module().LoadReportString(&notice.body, form.section, u"ids_dnsnotifybody", kProduct, kProduct);
    // Gives up before sending, and ends in the same warning as an exception. Forms that do not
    // need their texts go out even with an empty subject or body.
    if (form.needs_texts && (notice.subject.empty() || notice.body.empty())) return E_FAIL;
    framework::Send(notice, bag, channels);
    return S_OK;
  });
  if (FAILED(result)) LogWarning(context, u"Failed to send Notification email");
}

}  // namespace dnsfailsafe

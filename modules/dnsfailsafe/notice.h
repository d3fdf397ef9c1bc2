// The mail that tells the administrator that a module has stopped asking its block lists.
#pragma once

#include "modules/framework/module_context.h"

namespace dnsfailsafe {

struct NoticeForm {
  const char16_t* section;   // the string table with subject and body
  const char16_t* encoding;  // of the body
  bool needs_texts;          // or else it is sent without those that are missing
};

// The bag is that of the message in work. A failure is logged.
void DoAdminNotification(framework::CModuleContext& context, const NoticeForm& form, IPropertyBag* bag,
                         const VARIANT* channels);

}  // namespace dnsfailsafe

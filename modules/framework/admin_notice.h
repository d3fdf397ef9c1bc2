// A mail from a module to the administrator. Link `admin_notice`.
#pragma once

#include <string>

#include "platform/com/interfaces.h"

namespace framework {

struct AdminNotice {
  std::u16string address;  // from and to
  std::u16string subject = {};
  std::u16string body = {};
  const char16_t* encoding = u"quoted-printable";
};

// The bag is that of the message in work. A failure is raised as a _com_error.
void Send(const AdminNotice& notice, IPropertyBag* bag, const VARIANT* channels);

}  // namespace framework

// Mails as Outlook and Exchange send them, and an installation that can convert them.
#pragma once

#include <string>
#include <string_view>

#include "contentservers/tnefsplit/testing/message.h"
#include "contentservers/tnefsplit/testing/unpack.h"
#include "msgobjects/tnefconv/tnefconv.h"

namespace tnefconv_testing {

class ConverterInstallation : public outlook::PluginInstallation {
 public:
  ConverterInstallation();

  // In the product's Config key, for converters that are built afterwards.
  static void Set(std::u16string_view name, DWORD value);
};

// The TNEF stream is the mail's whole content.
std::string TnefMail(std::string_view tnef);
// It is one part among others, which stand in front of it and bring their own headers.
std::string TnefMailBeside(std::string_view parts, std::string_view tnef);

struct Converted {
  HRESULT result;
  std::string mail;
};
Converted Convert(tnefconv::CTnefconv& converter, std::string_view mail);

}  // namespace tnefconv_testing

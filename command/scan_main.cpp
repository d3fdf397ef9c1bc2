// ./quillon scan: the file with the mail stays as it is.
#include <cstdio>

#include "command/scan.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/text/format.h"

int main(int count, char** arguments) {
  if (count != 2) {
    std::fputs("usage: quillon-scan MAIL.eml\n", stderr);
    return 2;
  }
  const auto content = sys::ReadWholeFile(arguments[1]);
  if (!content) {
    std::fputs(text::Format("%s cannot be read: %S\n", arguments[1], sys::ErrorText(sys::LastError())).c_str(), stderr);
    return 1;
  }
  try {
    return ScanMail(*content);
  } catch (const _com_error& error) {
    std::fputs(text::Format("The mail could not be scanned: %S\n", error.ErrorMessage()).c_str(), stderr);
    return 1;
  }
}

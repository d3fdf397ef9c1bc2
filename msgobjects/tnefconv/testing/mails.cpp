/*
 * Builds mails around a given TNEF stream and runs them through a converter in memory. Both mail
 * builders start with the same header and end with the same base64 part; they differ in whether
 * that part is the whole body or the last of a multipart.
 */
#include "msgobjects/tnefconv/testing/mails.h"

#include "mime/encoded_words.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"

namespace tnefconv_testing {
namespace {

// No blank line ends this header, since each builder still adds its own Content-Type field.
constexpr char kHeader[] =
    "Received: from a by b\r\n"
    "Subject: =?utf-8?B?R3LDvMOfZQ==?=\r\n"
    "From: Ann <ann@example.com>\r\n"
    "To: bob@example.com\r\n"
    "Date: Sat, 26 Dec 2026 08:00:00 +0000\r\n"
    "Message-ID: <1@example.com>\r\n"
    "MIME-Version: 1.0\r\n";

std::string TnefPart(std::string_view tnef) {
  // 57 bytes become 76 base64 characters, the longest encoded line that MIME allows.
  constexpr size_t kLine = 57;
  std::string part =
      "Content-Type: application/ms-tnef; name=\"winmail.dat\"\r\n"
      "Content-Transfer-Encoding: base64\r\n\r\n";
  // The minimum keeps the last step within the view: 100 bytes are taken as 57 and 43. An empty
  // stream leaves the part without content.
  for (; !tnef.empty(); tnef.remove_prefix(std::min(tnef.size(), kLine))) {
    part += mime::Base64EncodeString(tnef.substr(0, kLine)) + "\r\n";
  }
  return part;
}

}  // namespace

ConverterInstallation::ConverterInstallation() {
  com::Check(sys::Module::Load("textconverters.dll").Find<HRESULT()>("DllRegisterServer")());
}

void ConverterInstallation::Set(std::u16string_view name, DWORD value) {
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  key.SetNumber(name, value);
}

std::string TnefMail(std::string_view tnef) {
  return kHeader + TnefPart(tnef);
}

std::string TnefMailBeside(std::string_view parts, std::string_view tnef) {
  // Only the delimiter before the TNEF part is added, so the given parts must bring their own
  // "--b" lines.
  return kHeader + std::string("Content-Type: multipart/mixed; boundary=b\r\n\r\n") + std::string(parts) +
         "\r\n--b\r\n" + TnefPart(tnef) + "--b--\r\n";
}

Converted Convert(tnefconv::CTnefconv& converter, std::string_view mail) {
  const com::Ptr<IStream> source = com::NewMemoryStream(mail), target = com::NewMemoryStream();
  Converted converted;
  // The result is stored rather than checked, so a test can examine a failed conversion together
  // with whatever was written.
  converted.result = converter.Convert(source.get(), target.get());
  com::Check(com::ReadAll(target.get(), &converted.mail));
  return converted;
}

}  // namespace tnefconv_testing

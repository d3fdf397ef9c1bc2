#include "platform/smtp/pickup.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/smtp/mail_file.h"
#include "platform/system/error.h"
#include "platform/system/guid.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace smtp {
namespace {

// Who may write here sends unscanned mail, so it is the installation's owner and group only.
bool MakePickupFolder() {
  const std::string folder = PickupFolder();
  if (sys::FolderExists(folder)) return true;
  return sys::MakeLastingFolder(folder) && (chmod(folder.c_str(), 0770) == 0 || sys::FailWithErrno(folder));
}

}  // namespace

bool IsAddress(std::string_view address) {
  const auto is_control = [](char c) { return BYTE(c) < 0x20 || c == 0x7F; };
  return !address.empty() && address.size() <= kLongestAddress &&
         std::none_of(address.begin(), address.end(), is_control);
}

std::string PickupFolder() {
  return sys::JoinPath(sys::InstallationFolder(), "pickup");
}

HRESULT PutIntoPickupFolder(const Envelope& envelope, IStream* message, std::string_view name_prefix) {
  const std::string sender = envelope.sender.empty() ? "<>" : envelope.sender;
  if (!IsAddress(sender) || envelope.receivers.empty()) return E_INVALIDARG;
  std::string head = "x-sender:" + sender + "\r\n";
  for (const std::string& receiver : envelope.receivers) {
    if (!IsAddress(receiver)) return E_INVALIDARG;
    head += "x-receiver:" + receiver + "\r\n";
  }
  head += "x-orvel-smtp: end\r\n";

  if (!MakePickupFolder()) return HRESULT_FROM_WIN32(sys::LastError());
  MailFile file;
  const HRESULT result = file.Write(PickupFolder(), sys::kGroupFile, head, message);
  if (FAILED(result)) return result;
  const std::string name = text::ToUtf8(sys::GuidText(sys::NewGuid())).substr(1, 36) + ".eml";
  return file.TakePlace(sys::JoinPath(PickupFolder(), std::string(name_prefix) + name));
}

}  // namespace smtp

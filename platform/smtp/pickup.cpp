/*
 * Writes a mail with its envelope as one file into the pickup folder. The addresses are checked
 * first, then the folder is made if need be, then envelope and message go into a file that gets
 * its final name only as the last step. The envelope is lines of text, so a line break within a
 * value would start a field of its own; addresses with one are refused, other texts are changed.
 */
#include "platform/smtp/pickup.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/smtp/mail_file.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"

namespace smtp {
namespace {

bool IsControl(char c) {
  // Where char is signed, the bytes of UTF-8 letters are negative; without the cast, 0xC3 would
  // count as a control character.
  return BYTE(c) < 0x20 || c == 0x7F;
}

std::string OnOneLine(std::string text) {
  std::replace_if(text.begin(), text.end(), IsControl, '_');
  return text;
}

}  // namespace

bool IsAddress(std::string_view address) {
  return !address.empty() && address.size() <= kLongestAddress &&
         std::none_of(address.begin(), address.end(), IsControl);
}

std::string PickupFolder() {
  return sys::JoinPath(sys::InstallationFolder(), "pickup");
}

bool MakePickupFolder() {
  const std::string folder = PickupFolder();
  // A folder that exists keeps the mode it has; the group's rights are added only to a new one.
  if (sys::FolderExists(folder)) return true;
  struct stat made;
  if (!sys::MakeLastingFolder(folder)) return false;
  return (stat(folder.c_str(), &made) == 0 && chmod(folder.c_str(), made.st_mode | S_IRWXG) == 0) ||
         sys::FailWithErrno(folder);
}

std::string BadMailFolder() {
  return sys::JoinPath(sys::InstallationFolder(), "badmail");
}

// Sender and receivers are written as they are, so a caller has to check them with IsAddress
// first. The folder and the earlier id are put on one line here.
std::string EnvelopeText(const Envelope& envelope) {
  std::string text = "x-sender:" + (envelope.sender.empty() ? "<>" : envelope.sender) + "\r\n";
  for (const std::string& receiver : envelope.receivers) text += "x-receiver:" + receiver + "\r\n";
  if (!envelope.mailbox_folder.empty()) text += "x-orvel-folder:" + OnOneLine(envelope.mailbox_folder) + "\r\n";
  if (envelope.is_junk) text += "x-orvel-junk:yes\r\n";
  if (envelope.is_unwanted) text += "x-orvel-unwanted:yes\r\n";
  if (!envelope.earlier_id.empty()) text += "x-orvel-earlier:" + OnOneLine(envelope.earlier_id) + "\r\n";
  if (envelope.is_report) text += "x-orvel-report:yes\r\n";
  return text += "x-orvel-smtp: end\r\n";
}

HRESULT PutIntoPickupFolder(const Envelope& envelope, IStream* message, std::string_view name_prefix) {
  // The null sender may be empty, which IsAddress refuses, so it is checked in its written form.
  const std::string sender = envelope.sender.empty() ? "<>" : envelope.sender;
  const bool is_valid = IsAddress(sender) && !envelope.receivers.empty() &&
                        std::all_of(envelope.receivers.begin(), envelope.receivers.end(), IsAddress);
  if (!is_valid) return E_INVALIDARG;
  if (!MakePickupFolder()) return HRESULT_FROM_WIN32(sys::LastError());
  MailFile file;
  const HRESULT result = file.Write(PickupFolder(), sys::kGroupFile, EnvelopeText(envelope), message);
  // On a failure the file doesn't get its final name, so no partial mail appears under it.
  if (FAILED(result)) return result;
  return file.TakePlace(sys::JoinPath(PickupFolder(), std::string(name_prefix) + NewFileName() + ".eml"));
}

}  // namespace smtp

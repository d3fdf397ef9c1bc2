/*
 * Builds a file name from a prefix and a Message-ID, and writes one mail to such a file. The
 * envelope goes first and the content follows through the same stream, so the order of the two
 * writes is the layout of the file. Each failed step is logged and ends in false, and a file that
 * was begun is left as it is.
 */
#include "sinks/archive.h"

#include "platform/com/stream.h"
#include "platform/system/clock.h"
#include "platform/text/convert.h"
#include "sinks/mail_stream.h"

namespace sinks {
namespace {

constexpr size_t kLongestFileName = 255;
constexpr std::string_view kExtension = "].txt";
constexpr size_t kNumberRoom = 11;  // ".4294967295"

void SanitizeFileName(std::u16string* name) {
  constexpr std::u16string_view kRefused = u"\\/:*?\"<>|";
  for (char16_t& unit : *name) {
    // "a/b" becomes "a_b"; a slash left in would lead into another folder.
    if (kRefused.find(unit) != kRefused.npos) unit = u'_';
  }
  // Two such mails in one tick get the same name, and OpenNewFile then numbers the second.
  if (name->empty()) *name = text::Format(u"%lu", sys::TickCount());
}

// Nobody else may read other people's mail.
HRESULT OpenNewFile(const std::string& path, com::Ptr<IStream>* file) {
  // Creating only a new file joins the test and the creation in one step, so two threads cannot
  // take the same name.
  const sys::OpenOptions options = {
      .disposition = sys::Disposition::kCreateNew, .read = false, .write = true, .share = false};
  HRESULT result = com::OpenFileStream(path, options, file);
  // Tries "path.1", "path.2" and so on. An error other than an existing file ends the loop and is
  // returned.
  for (DWORD number = 1; result == HRESULT_FROM_WIN32(ERROR_FILE_EXISTS); ++number) {
    result = com::OpenFileStream(text::Format("%s.%lu", path, number), options, file);
  }
  return result;
}

std::string EnvelopeOf(IMailMsgProperties* item, const AddressKinds& sender_kinds) {
  std::string lines;
  const std::optional<Address> sender = ReadSenderAddress(item, sender_kinds);
  if (sender && sender->text != "<>") lines += "x-sender:" + sender->text + "\r\n";
  const auto recipients = com::Ptr<IMailMsgProperties>(item).As<IMailMsgRecipientsBase>();
  DWORD count = 0;
  if (recipients) recipients->Count(&count);
  for (DWORD i = 0; i < count; ++i) {
    const std::optional<Address> address = ReadRecipientAddress(recipients.get(), i);
    if (address) lines += "x-receiver:" + address->text + "\r\n";
  }
  return lines += "x-orvel-smtp: end\r\n";
}

}  // namespace

std::string ArchiveName(std::string_view prefix, std::u16string_view message_id) {
  std::u16string name(message_id);
  SanitizeFileName(&name);
  std::string id = text::ToUtf8(name);
  // Counted in bytes of UTF-8. The prefix "IB" leaves 255 - 2 - 1 - 5 - 11 = 236 for the ID. The
  // subtraction is unsigned, so the prefix must be short.
  const size_t room = kLongestFileName - prefix.size() - 1 - kExtension.size() - kNumberRoom;
  if (id.size() > room) {
    // The byte at the end is the first to be cut. If a character of two bytes starts at 235, byte
    // 236 continues it, so the cut moves back to 235.
    size_t end = room;
    while (end > 0 && (id[end] & 0xC0) == 0x80) --end;  // at a whole character
    id.resize(end);
  }
  return std::string(prefix).append("[").append(id).append(kExtension);
}

bool ArchiveMessage(IMailMsgProperties* item, const AddressKinds& sender_kinds, const std::string& path) {
  com::Ptr<IStream> file;
  HRESULT result = OpenNewFile(path, &file);
  if (FAILED(result)) {
    LogError(u"Failed pStreamOnFile::Init(%S) (%#x)", path, result);
    return false;
  }
  LogInfo(u"Saving mail to disk [%S]", path);
  result = com::WriteAll(file.get(), EnvelopeOf(item, sender_kinds));
  if (FAILED(result)) {
    LogError(u"Failed pStreamOnFile::Write (%#x)", result);
    return false;
  }
  const com::Ptr<IStream> content = com::Make<CMailMsgStream>(item);
  ULONGLONG size = 0, read = 0, written = 0;
  result = com::SizeOf(content.get(), &size);
  if (SUCCEEDED(result)) result = content->CopyTo(file.get(), size, &read, &written);
  // A copy can succeed and still be short, so the count is compared too.
  if (FAILED(result) || written != size) {
    LogError(u"Failed pStreamOnFile::Write (%#x) r=%ul w=%ul", result, read, written);
    return false;
  }
  return true;
}

}  // namespace sinks

/*
 * Passes mail to the list server as files that begin with envelope lines, one for the sender and
 * one for each list. Write puts these lines and the mail into a MailFile, and HandOver then gives
 * that file its name in the incoming folder, so the two are called in this order with the same
 * file. GiveBack goes the other way: it reads the envelopes of waiting files and moves those with
 * a receiver that is no list to the pickup folder.
 */
#include "listrouting/list_server.h"

#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "listrouting/list_folder.h"
#include "platform/com/stream.h"
#include "platform/smtp/message.h"
#include "platform/smtp/pickup.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/starts.h"

namespace listroute {
namespace {

// A line end would add receivers, or text of the sender's.
std::string Line(std::string_view name, const std::string& address) {
  // The length is given because the null would otherwise end the set after "\r\n".
  if (address.find_first_of(std::string_view("\r\n\0", 3)) != address.npos) {
    throw _com_error(E_INVALIDARG, u"An address holds a line end.");
  }
  return text::Format("%s:%s\r\n", name, address);
}

// Lines of the mail that would pass for more of the envelope. A mail that came by SMTP begins with another field.
bool BeginsLikeEnvelope(IStream* mail) {
  // Ten bytes are just enough for "x-receiver". A shorter mail fills fewer, and `name` covers only
  // those that were read.
  char start[10] = {};
  ULONG size = 0;
  com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
  com::Check(mail->Read(start, sizeof(start), &size));
  const std::string_view name(start, size);
  return text::StartsNoCaseAscii(name, "x-sender") || text::StartsNoCaseAscii(name, "x-receiver");
}

// Stops at the first line that is no envelope line, so nothing in the mail itself counts as a
// receiver. A file that cannot be opened gives an empty result.
std::vector<std::string> ReceiversIn(const std::string& path) {
  constexpr std::string_view kReceiver = "x-receiver:";
  std::vector<std::string> receivers;
  std::ifstream file(path, std::ios::binary);
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with(kReceiver))
      receivers.emplace_back(text::Trim(std::string_view(line).substr(kReceiver.size())));
    else if (!line.starts_with("x-sender:"))
      break;
  }
  return receivers;
}

}  // namespace

// incoming_ is built from module_, so module_ has to stay declared before it.
CListsvcSubmitter::CListsvcSubmitter(context::CModuleContext* module)
    : module_(*module), incoming_(sys::JoinPath(text::ToUtf8(module_.Text(MCXPROP_MODULEDIR)), kIncomingFolder)) {
  module_.Trace(u"CListsvcSubmitter::init,Listsvc Incoming Dir[%S]", incoming_);
}

void CListsvcSubmitter::Write(const std::string& sender, const std::vector<std::string>& lists, IStream* mail,
                              bool is_junk, smtp::MailFile* file) {
  module_.Trace(u"CLRouteContext::submit");
  if (!mail) throw _com_error(E_POINTER, u"The mail has no stream.");
  ULONGLONG size = 0;
  com::Check(com::SizeOf(mail, &size));
  module_.Trace(u"Source stream size: %d", size);

  std::string head = Line("x-sender", sender);
  for (const std::string& list : lists) head += Line("x-receiver", list);
  // The junk field already separates the envelope from the mail. Other mail gets a line in between
  // only when its own first line could be read as envelope.
  if (is_junk) {
    head += smtp::kJunkField;
  } else if (BeginsLikeEnvelope(mail)) {
    head += "Comments: The envelope ends here.\r\n";
  }
  const HRESULT result = file->Write(incoming_, sys::kGroupFile, head, mail);
  if (FAILED(result)) module_.Error(u"Failed to copy original stream to file stream [0x%x]", result);
  com::Check(result);
  module_.Trace(u"Data copied to destination stream ...");
}

void CListsvcSubmitter::HandOver(smtp::MailFile* file) {
  constexpr HRESULT kNameIsTaken = HRESULT_FROM_WIN32(ERROR_ALREADY_EXISTS);
  HRESULT result;
  // files_ starts at 0 in each submitter, so a name can already belong to a file left from
  // earlier. Each turn takes the next number; any other failure ends the loop and throws.
  do {
    const std::string path = NextFile();
    module_.Trace(u"File: %S", path);
    result = file->TakePlace(path);
  } while (result == kNameIsTaken);
  com::Check(result);
}

void CListsvcSubmitter::GiveBack(const std::function<bool(std::string_view address)>& is_list) const {
  // A folder that cannot be listed counts as empty.
  for (const sys::FoundFile& file : sys::FindFiles(incoming_, "*.emx").value_or(std::vector<sys::FoundFile>())) {
    const std::string path = sys::JoinPath(incoming_, file.name);
    const std::vector<std::string> receivers = ReceiversIn(path);
    // all_of is true for no receivers, so a file without any stays where it is, and front() below
    // always has an element.
    if (std::ranges::all_of(receivers, is_list)) continue;
    // A failed move throws nothing: the file is traced as kept, and the loop goes on to the next.
    const bool is_moved = sys::MoveFile(path, sys::JoinPath(smtp::PickupFolder(), file.name), false);
    module_.Trace(u"Mail for %S, which is no list any more: %s", receivers.front(), is_moved ? u"given back" : u"kept");
  }
}

std::string CListsvcSubmitter::NextFile() {
  const DWORD address = DWORD(reinterpret_cast<uintptr_t>(this));
  // The atomic counter gives concurrent calls different names; the first is 000000000000001. The
  // address is cut to its lower 32 bits, which is enough for a part of a name.
  return sys::JoinPath(incoming_, text::Format("%x_%x_%x_%015lu.emx", getpid(), gettid(), address, ++files_));
}

}  // namespace listroute

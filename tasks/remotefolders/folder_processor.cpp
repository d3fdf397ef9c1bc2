#include "tasks/remotefolders/folder_processor.h"

#include <thread>

#include "platform/com/stream.h"
#include "platform/net/mailbox_name.h"

namespace remotefolders {
namespace {

using training::Fate;
using training::FolderPair;

constexpr DWORD kMessagesBetweenYields = 15;
constexpr int kMostHangUps = 100;  // in a pass

}  // namespace

// A superior name that the server makes by itself may be one that cannot be selected, so both are created.
HRESULT CFolderProcessor::CreateFolder(std::span<const std::u16string, 3> names, FolderPair* pair) {
  pair->folder =
      shared_.prefix + net::EncodeMailboxName(names[0]) + shared_.delimiter + net::EncodeMailboxName(names[1]);
  pair->processed = pair->folder + shared_.delimiter + net::EncodeMailboxName(names[2]);
  for (const std::string& mailbox : {pair->folder, pair->processed}) {
    try {
      client_.CreateMailbox(mailbox);
    } catch (const net::ImapError& error) {
      log_.Warning("CreateFolder: CreateMailbox[%s][%d][%s]", mailbox, error.code(), error.what());
      if (IsLost()) return E_FAIL;
    }
  }
  return S_OK;
}

HRESULT CFolderProcessor::ProcessFolder(const FolderPair& pair, const training::ItemHandler& handler) {
  log_.Info("ProcessFolder: >>");
  DWORD count = 0;
  const auto select = [&] { count = client_.Select(pair.folder); };
  if (!Succeeds(log_, select, "ProcessFolder: failed to select folder[%s][%d][%s]", pair.folder)) return E_FAIL;

  log_.Info("ProcessFolder: starting enumeration[%ld]...", count);
  const DWORD progress_step = std::max<DWORD>(count / 4, 1);
  for (DWORD message = 0; message++ < count && !sys::WaitFor(stop_, 0);) {
    if (message % progress_step == 0) log_.Info("ProcessFolder: %ld messages processed so far...", message);
    if (message % kMessagesBetweenYields == 0) std::this_thread::yield();
    const Fate fate = IsThere(message) ? Handle(message, handler) : Fate::kStays;
    if (fate == Fate::kStaysWithTheRest) break;
    // The others would be learnt now, stay too, and be learnt again in the next pass.
    if (fate == Fate::kMoves && !Move(message, pair)) break;
    if (IsLost() && !GoOnBehind(&message, &count, pair.folder)) break;
  }
  log_.Info("ProcessFolder: finished enumeration");

  const auto close = [&] { client_.CloseMailbox(); };
  if (!IsLost()) Succeeds(log_, close, "ProcessFolder: failed to close folder[%s], err[%d][%s]", pair.folder);
  log_.Info("ProcessFolder: <<");
  return S_OK;
}

// A server may hang up at one mail, and does so each time that it is asked for it. That mail stays, and must not keep
// those behind it from their turn in every pass.
bool CFolderProcessor::GoOnBehind(DWORD* message, DWORD* count, const std::string& folder) {
  if (!client_.has_server_hung_up() || ++hang_ups_ > kMostHangUps || sys::WaitFor(stop_, 0)) return false;
  log_.Warning("ProcessFolder: the server has hung up at message[%ld], going on behind it", *message);
  *message = client_.PresentNumber(*message).value_or(*message);
  const auto select = [&] {
    connect_();
    *count = client_.Select(folder);
  };
  return Succeeds(log_, select, "ProcessFolder: failed to select folder[%s][%d][%s]", folder);
}

Fate CFolderProcessor::Handle(DWORD message, const training::ItemHandler& handler) {
  training::Mail mail;
  net::ImapMessageInfo info = {};
  const auto fetch = [&] { info = client_.FetchInfo(message); };
  const bool is_known = Succeeds(log_, fetch, "ProcessFolder: failed to fetch message info[%d][%s]");
  if (!IsThere(message) || info.is_deleted) return Fate::kStays;
  return training::HandleOnce(log_, info.fields, [&] {
    if (is_known) mail.fields = training::ReadFields(mime_, info.fields);
    if (mail.fields.is_report) {
      log_.Info("ProcessFolder: NDR found[%ld]", message);
      return Fate::kStays;
    }
    mail.open_content = std::bind_front(&CFolderProcessor::FetchContent, this, message);
    return handler(mail);
  });
}

HRESULT CFolderProcessor::FetchContent(DWORD message, const std::string& handler, com::Ptr<IStream>* content) {
  std::string bytes;
  const auto fetch_header = [&] { bytes = client_.FetchHeader(message); };
  const auto fetch_text = [&] { bytes += client_.FetchText(message); };
  if (!Succeeds(log_, fetch_header, handler + ": failed to fetch message headers[%d][%s]") ||
      !Succeeds(log_, fetch_text, handler + ": failed to fetch message text[%d][%s]")) {
    return E_FAIL;
  }
  *content = com::NewMemoryStream(bytes);
  return S_OK;
}

// False when the processed folder does not take it. Only a message that has its copy is marked. Each answer may tell
// that another session has removed it.
bool CFolderProcessor::Move(DWORD message, const FolderPair& pair) {
  const auto copy = [&] { client_.Copy(message, pair.processed); };
  const auto mark = [&] { client_.MarkAsDeleted(message); };
  constexpr char kNotCopied[] = "ProcessFolder: failed to copy message[%ld] to folder[%s], err[%d][%s]";
  constexpr char kNotMarked[] = "ProcessFolder: failed to mark message[%ld] for deletion from folder[%s], err[%d][%s]";
  if (!IsThere(message)) return true;
  if (!Succeeds(log_, copy, kNotCopied, message, pair.processed)) return IsLost();
  if (IsThere(message)) Succeeds(log_, mark, kNotMarked, message, pair.folder);
  return true;
}

}  // namespace remotefolders

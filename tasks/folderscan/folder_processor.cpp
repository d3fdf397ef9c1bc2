/*
 * Creates the training folders in a public store and passes the mails in them to a training
 * handler, moving each one that was dealt with to the processed folder. CreateFolder builds the
 * URLs and fills the pair that ProcessFolder then needs. Walk opens both folders, lists the items
 * and lets Handle decide the fate of each; mails that stay are met again in the next pass. The
 * stop event is looked at between items, so a mail once begun is finished and moved.
 */
#include "tasks/folderscan/folder_processor.h"

#include <thread>

#include "platform/system/guid.h"
#include "platform/text/escape.h"

namespace folderscan {
namespace {

using training::Attempt;
using training::Fate;
using training::FolderPair;

constexpr size_t kItemsBetweenYields = 16;
// Only logged; the items themselves come from ListItems.
constexpr char kQueryLine[] =
    R"(ProcessFolder: query[select * from "%s" where ("PR_MESSAGE_CLASS" = 'IPM.Note' OR "PR_MESSAGE_CLASS"='IPM.Post'))"
    R"( AND "DAV:isfolder"=false])";

// Encodes control characters, bytes beyond ASCII and the percent sign, but leaves spaces: "50% ü"
// becomes "50%25 %C3%BC".
std::string EscapeUrlText(std::string_view utf8) {
  return text::PercentEncodedUnless(utf8, [](BYTE c) { return c >= ' ' && c < 0x7F && c != '%'; });
}

}  // namespace

// Each attempt fills the pair anew, so after a fallback it names the URLs that worked, and
// ProcessFolder uses the same host.
HRESULT CFolderProcessor::CreateFolder(std::span<const std::u16string, 3> names, FolderPair* pair) {
  HRESULT result = EnsurePathExists(urls_.base, names, pair);
  if (FAILED(result) && !urls_.fallback.empty()) {
    log_.Warning("CreateFolder: failed to use FQDN name[0x%X], using DNS name", result);
    result = EnsurePathExists(urls_.fallback, names, pair);
  }
  if (FAILED(result)) log_.Error("CreateFolder: failed to create folder[0x%X]", result);
  return result;
}

HRESULT CFolderProcessor::EnsurePathExists(const std::string& base, std::span<const std::u16string> names,
                                           FolderPair* pair) {
  std::vector<std::string> urls;
  for (const std::u16string& name : names) {
    // Each URL extends the one before: base/A, base/A/B, base/A/B/C. The last two become the
    // folder and its processed folder, so at least two names are needed.
    urls.push_back((urls.empty() ? base : urls.back()) + '/' + EscapeUrlText(text::ToUtf8(name)));
  }
  *pair = {urls.end()[-2], urls.back()};
  log_.Info("CreateFolder: full path[%s]", pair->processed);
  try {
    // Outermost first, as a folder needs its parent.
    for (const std::string& url : urls) smtp::CreatePublicFolder(url + '/');
    return S_OK;
  } catch (const _com_error& error) {
    log_.Info("EnsurePathExists: saving result[0x%X, %S]", error.Error(), com::ReasonOf(error));
    return error.Error();
  }
}

HRESULT CFolderProcessor::ProcessFolder(const FolderPair& pair, const training::ItemHandler& handler) {
  log_.Info("ProcessFolder: >>");
  log_.Info(kQueryLine, pair.folder);
  const HRESULT result = Walk(pair, handler);
  log_.Info("ProcessFolder: <<");
  return result;
}

HRESULT CFolderProcessor::Walk(const FolderPair& pair, const training::ItemHandler& handler) {
  log_.Info("ProcessFolder: opening url...");
  // Both are opened before any mail is handled, so nothing is learnt while the processed folder
  // cannot be reached.
  std::optional<smtp::PublicFolder> folder, processed;
  HRESULT result = Attempt(log_, "ProcessFolder: failed to open url[0x%X, %s]", [&] {
    folder.emplace(pair.folder);
    processed.emplace(pair.processed);
  });
  if (FAILED(result)) return result;

  log_.Info("ProcessFolder: executing query...");
  std::vector<std::string> items;
  // The names are listed in full beforehand, so moving items does not disturb the loop.
  result = Attempt(log_, "ProcessFolder: failed to execute query[0x%X, %s]", [&] { items = folder->ListItems(); });
  if (FAILED(result)) return result;

  log_.Info("ProcessFolder: starting enumeration...");
  log_.Info(items.empty() ? "ProcessFolder: no items to enumerate" : "ProcessFolder: there are items to enumerate...");
  bool has_moved = false;
  for (size_t i = 0; i < items.size() && !sys::WaitFor(stop_, 0); ++i) {
    if ((i + 1) % kItemsBetweenYields == 0) std::this_thread::yield();
    const Fate fate = training::HandleOnce(log_, items[i], [&] { return Handle(*folder, items[i], handler); });
    if (fate == Fate::kStaysWithTheRest) break;
    if (fate == Fate::kStays) continue;
    const HRESULT moved = Attempt(log_, "ProcessFolder: failed to move record[0x%X, %s]", [&] {
      // A fresh GUID as the name keeps items of equal names from clashing in the processed folder.
      has_moved |= folder->MoveItem(items[i], *processed, text::ToUtf8(sys::GuidText(sys::NewGuid())) + ".eml");
    });
    // The others would be learnt now, stay too, and be learnt again in the next pass.
    if (FAILED(moved)) break;
  }
  // Also reached after a break, so that the moves made until then are flushed.
  if (has_moved) {
    Attempt(log_, "ProcessFolder: failed to flush folders[0x%X, %s]", [&] {
      processed->Flush();
      folder->Flush();
    });
  }
  log_.Info("ProcessFolder: finished enumeration");
  return S_OK;
}

Fate CFolderProcessor::Handle(smtp::PublicFolder& folder, const std::string& name,
                              const training::ItemHandler& handler) {
  std::optional<smtp::PublicItem> item;
  training::Mail mail;
  const HRESULT opened = Attempt(log_, "ProcessFolder: failed to open record[0x%X, %s]", [&] {
    item = folder.OpenItem(name);
    if (item) mail.fields = training::ReadFields(mime_, item->Header());
  });
  // An item that is gone or cannot be opened stays, and so does a delivery report; the walk goes
  // on with the next.
  if (FAILED(opened) || !item || mail.fields.is_report) return Fate::kStays;

  // The content is fetched only if the handler asks for it. The callback refers to the local item,
  // so it must not be kept beyond the handler's call.
  mail.open_content = [&](const std::string& handler_name, com::Ptr<IStream>* content) {
    Attempt(log_, handler_name + ": failed to extract the stream[0x%X, %s]", [&] { *content = item->Content(); });
    return S_OK;
  };
  return handler(mail);
}

}  // namespace folderscan

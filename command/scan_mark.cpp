/*
 * Reads the notes that a scan left in a mail's properties, and puts them into words. One range of
 * properties holds the scan's result and, in the next id, its flags; another holds a single string
 * with the deeds. ForgetScan resets them before an event, so ReadScanMark afterwards finds either
 * a new result or none. Some entries among the deeds are no filter's work but marks with a text of
 * their own; ReasonOf picks these out, and ReadScanMark removes them from the list. Describe and
 * WhyNotScanned then make the sentences for people.
 */
#include "command/scan_mark.h"

#include <arpa/inet.h>

#include "command/installation_check.h"
#include "command/product.h"
#include "outside/scanfw/actions.h"
#include "platform/com/local_server.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/text/format.h"
#include "scanhost/scanhost.h"
#include "sinks/sinks.h"

namespace {

// Stands in the result's place while there is no scan, so a scan must not report S_FALSE as its
// own result.
constexpr DWORD kNoScan = DWORD(S_FALSE);

// Nobody acts on the others.
DWORD FlagsThatCount(EngineId source) {
  // For example, kScanReject counts while the sender waits but is masked out after acceptance,
  // when nobody can refuse the mail any more. An unknown source keeps no flags.
  switch (source) {
    case kSourceEndOfData:
      return kScanReject | kScanDelay;
    case kSourceSubmission:
      return kScanDelete | kScanModified | kScanHasSpamLevel | kScanNoNdr;
    case kSourceOutbound:
      return kScanModified | kScanNoNdr;
  }
  return 0;
}

// In UTF-16 units, so the buffer in DeedsOn takes 16,000 bytes of the stack.
constexpr DWORD kLongestDeeds = 8000;

// What each action is called for the mail of each source; nothing where it has no effect.
constexpr struct ActionWords {
  // One bit of several is enough for the word, and both together still give it once: a tagged
  // subject with a block report is just "tagged". The order of the entries is the order of the
  // words in a sentence.
  DWORD actions;
  std::string_view waiting, accepted, leaving;

  std::string_view For(EngineId source) const {
    return source == kSourceEndOfData ? waiting : source == kSourceSubmission ? accepted : leaving;
  }
} kActionWords[] = {
    {kNotJudged, "not judged", "not judged", "not judged"},
    {kLeftUnchanged, "", "", "left unchanged"},
    {kNotRecorded, "not recorded", "not recorded", "not recorded"},
    {QLS_ACTION_WHITELISTED, "allowed", "allowed", "allowed"},
    {QLS_ACTION_DELETE, "refused", "deleted", ""},
    {QLS_ACTION_DELAY_TRANSMISSION, "delayed", "", ""},
    {QLS_ACTION_TAG_SUBJECT | QLS_ACTION_ADD_BLOCK_REPORT, "", "tagged", "tagged"},
    {QLS_ACTION_MOVE_TO_QUARANTINE, "", "quarantined", "copied to the quarantine"},
    {QLS_ACTION_SAVE_TO_FOLDER, "", "saved", "saved"},
    {QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER, "", "moved", "copied to a mailbox folder"},
    {QLS_ACTION_FORWARD_EMAIL, "", "forwarded", "forwarded"},
    {QLS_ACTION_MOVE_TO_JUNK, "", "marked as junk", ""},
};

// 0 when the mail has no place for the range.
DWORD FirstId(IMailMsgProperties* mail, const GUID& range = ScanResultRange, DWORD count = 2) {
  // Callers ask anew each time and keep no id, so they rely on getting the same ids for the same
  // GUID on one mail.
  com::Ptr<IMailMsgPropertyManagement> ranges;
  mail->QueryInterface(IMailMsgPropertyManagement::kId, ranges.OutVoid());
  DWORD id = 0;
  return ranges && SUCCEEDED(ranges->AllocPropIDRange(range, count, &id)) ? id : 0;
}

std::vector<Deed> DeedsOn(IMailMsgProperties* mail) {
  char16_t lines[kLongestDeeds];
  if (FAILED(mail->GetStringW(FirstId(mail, ScanDeedsRange, 1), kLongestDeeds, lines))) return {};
  return ReadDeeds(lines);
}

// Of what is no filter's deed.
std::string ReasonOf(DeedMark mark, IMailMsgProperties* mail) {
  // Compares the whole value and not single bits, for a mark stands alone in its entry. The first
  // match wins.
  for (const Deed& deed : DeedsOn(mail)) {
    if (deed.actions == mark) return text::ToUtf8(deed.reason);
  }
  return "";
}

// "saved, moved and forwarded"
std::string NamesOf(DWORD actions, EngineId source, std::string_view last) {
  std::vector<std::string_view> words;
  for (const ActionWords& entry : kActionWords) {
    // An action without a word for this source is left out here, as QLS_ACTION_DELETE is for
    // leaving mail.
    if (actions & entry.actions && !entry.For(source).empty()) words.push_back(entry.For(source));
  }
  std::string names;
  for (size_t i = 0; i < words.size(); ++i) {
    // With three words, i = 1 gives ", " because 2 < 3, and i = 2 gives the last joint, such as "
    // and ". With two words there is only that joint, and with one none.
    if (i > 0) names.append(i + 1 < words.size() ? ", " : text::Format(" %s ", last));
    names.append(words[i]);
  }
  return names;
}

// As clients stand in the journal: 2001:db8::1, and not with all its zeros.
std::string ShortAddress(const std::string& address) {
  in6_addr bytes;
  char text[INET6_ADDRSTRLEN];
  // Only a valid IPv6 address gives 1. An IPv4 address, a name or an empty text is returned
  // unchanged, while 2001:db8:0:0:0:0:0:1 becomes 2001:db8::1.
  const bool is_v6 = inet_pton(AF_INET6, address.c_str(), &bytes) == 1;
  return is_v6 ? inet_ntop(AF_INET6, &bytes, text, sizeof text) : address;
}

}  // namespace

void ForgetScan(IMailMsgProperties* mail) {
  const DWORD id = FirstId(mail);
  // The old flags may stay in the next id, for ReadScanMark doesn't look at them while the result
  // is kNoScan.
  if (id) mail->PutDWORD(id, kNoScan);
  if (const DWORD deeds = FirstId(mail, ScanDeedsRange, 1)) mail->PutStringW(deeds, u"");
}

std::string ListsOf(IMailMsgProperties* mail) {
  return ReasonOf(kHandedToLists, mail);
}

std::optional<ScanMark> ReadScanMark(IMailMsgProperties* mail, EngineId source) {
  const DWORD id = FirstId(mail);
  DWORD result = kNoScan, flags = 0;
  if (id == 0 || FAILED(mail->GetDWORD(id, &result)) || result == kNoScan) return std::nullopt;
  mail->GetDWORD(id + 1, &flags);
  ScanMark scan = {HRESULT(result), flags & FlagsThatCount(source), DeedsOn(mail),
                   ShortAddress(ReasonOf(kSentBy, mail)), ReasonOf(kNotObeyed, mail)};
  // Their texts are in the mark's own fields by now, or are read by ListsOf. Left in the list,
  // they would be described as the work of filters.
  std::erase_if(scan.deeds, [](const Deed& deed) {
    return deed.actions == kHandedToLists || deed.actions == kSentBy || deed.actions == kNotObeyed;
  });
  return scan;
}

std::string Describe(const Deed& deed, EngineId source) {
  const std::string done = NamesOf(deed.actions, source, "and"), failed = NamesOf(deed.failed, source, "or");
  // A deed whose actions have no word for this source, or that has none at all, is still told, as
  // "noticed by" its filter.
  const std::string text = text::Format(deed.reason.empty() ? "%s by %S" : "%s by %S (%S)",
                                        done.empty() ? "noticed" : done, deed.filter, deed.reason);
  return failed.empty() ? text : text + ", but could not be " + failed;
}

// What is certain comes first: a file may be locked only because somebody writes a setting at this moment.
std::string WhyNotScanned(EngineId source, HRESULT result) {
  // These results name their cause themselves, so they are answered before the machine is searched
  // for one.
  if (result == E_PENDING) return "others that take much processor time are scanned first";
  if (result == RPC_S_CALL_FAILED || result == RPC_S_CALL_FAILED_DNE || result == RPC_S_CALL_CANCELLED ||
      result == RPC_S_CALL_CRASHED) {
    return "the scan host ended while it was at work";
  }
  if (result == RPC_S_CALL_OVERDRAWN) return "it would take far more processor time than mail of its size";
  if (result == kUnreadableMail) return "no program could read it as its sender has made it";
  const std::string program = sys::JoinPath(sys::ProgramFolder(), "scanhost");
  if (!sys::FileExists(program)) return "the program " + program + " is missing";
  const std::string unusable = FindUnusableFile(0);  // other mail waits
  if (!unusable.empty()) return unusable;
  if (!HasFilters(source)) return "no filter is configured for it";
  if (!sys::HasRoomFor(0, sys::TempFolder())) return "there is hardly any room left in " + sys::TempFolder();
  // Comes after the checks of files, settings and room, so that a more exact cause is named first
  // when one is found.
  if (result == RPC_S_SERVER_UNAVAILABLE) return "the program " + program + " does not start";
  return text::Format("the engine reports \"%S\"; more stands in the log files in %s", sys::ErrorText(DWORD(result)),
                      sys::LogFolder());
}

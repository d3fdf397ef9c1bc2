// What the filters did with a mail, for those who tell people. It travels as a text: a line for each deed, with the
// actions, those that failed, the filter and its reason between tabs.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "mta/bag.h"
#include "outside/scanfw/actions.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

// VT_BSTR, in the message's property holder and in the properties that the scan host gives back. Absent without a deed.
constexpr PropertyName ORVEL_MTAMSGPROPS_DEEDS = u"/quillon/mta/msgprops/deeds";

// VT_BSTR, from a module that could not judge the message: why.
constexpr PropertyName ORVEL_MTAMSGPROPS_NOT_JUDGED = u"/quillon/mta/msgprops/notjudged";

constexpr char16_t kRecipientCheckId[] = u"recipchk";  // its key in the table `actions`

// Beside the actions.
enum DeedMark : DWORD {
  kNotJudged = 0x80000000,         // the filter could not judge the mail, and did nothing
  kUnknownRecipient = 0x40000000,  // nobody has the address that the mail is for
  kHandedToLists = 0x20000000,     // no filter's deed: the list server has the mail, for the lists in the reason
  kOnlyObjected = 0x10000000,      // in a trial: the filter objects too, though an earlier one has stopped the mail
  kLeftUnchanged = 0x04000000,     // the mail was to be changed, but programs may not read it alike
  kSentBy = 0x08000000,            // no filter's deed: the server that they judged, in the reason, and not the client
  kNotObeyed = 0x01000000,         // no objection: the robot has not done what the mail asks for
  kNotRecorded = 0x02000000,       // no filter's deed: the data log took no record of the mail
};

struct Deed {
  DWORD actions = 0;  // bits of QLS_ACTION, those that were carried out, and of DeedMark
  DWORD failed = 0;   // those that failed
  std::u16string filter = {};
  std::u16string reason = {};  // may be empty, and may quote the mail
};

inline std::u16string DeedLine(const Deed& deed) {
  constexpr size_t kLongestText = 300;
  const auto field = [&](const std::u16string& whole) {
    std::u16string text = whole.substr(0, kLongestText);
    std::replace_if(
        text.begin(), text.end(), [](char16_t c) { return c < u' '; }, u' ');
    return text;
  };
  return text::Format(u"%lu\t%lu\t%s\t%s\n", deed.actions, deed.failed, field(deed.filter), field(deed.reason));
}

inline std::vector<Deed> ReadDeeds(std::u16string_view lines) {
  const auto take = [&](char16_t end) {
    const std::u16string field(lines.substr(0, lines.find(end)));
    lines.remove_prefix(std::min(field.size() + 1, lines.size()));
    return field;
  };
  const auto take_actions = [&] { return DWORD(std::atol(text::ToUtf8(take(u'\t')).c_str())); };
  std::vector<Deed> deeds;
  while (!lines.empty()) deeds.push_back({take_actions(), take_actions(), take(u'\t'), take(u'\n')});
  return deeds;
}

// Whether a filter has something against the mail, whatever was then done with it. An allow list has not, nor has a
// filter that merely leaves the mail in the inbox.
inline bool HasObjection(const std::vector<Deed>& deeds) {
  constexpr DWORD kOthers =
      kNotJudged | kHandedToLists | kLeftUnchanged | kSentBy | kNotObeyed | kNotRecorded | QLS_ACTION_WHITELISTED;
  return std::ranges::any_of(
      deeds, [](const Deed& deed) { return !(deed.actions & kOthers) && deed.actions != QLS_ACTION_MOVE_TO_INBOX; });
}

// Whether the mail would go on as if the filters had found nothing: they could not write what was to mark it.
inline bool LacksMarks(const std::vector<Deed>& deeds) {
  constexpr DWORD kMarks = QLS_ACTION_TAG_SUBJECT | QLS_ACTION_ADD_BLOCK_REPORT;
  return std::ranges::any_of(deeds, [](const Deed& deed) { return deed.failed & kMarks; });
}

inline void AddDeed(IPropertyBag* bag, const Deed& deed) {
  WriteProperty(bag, ORVEL_MTAMSGPROPS_DEEDS, com::Variant(ReadText(bag, ORVEL_MTAMSGPROPS_DEEDS) + DeedLine(deed)));
}

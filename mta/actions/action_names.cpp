#include "mta/actions/action_names.h"

namespace {

// In the order in which people read them.
constexpr struct {
  QLS_ACTION action;
  std::u16string_view name;
  std::u16string_view text;
} kActions[] = {
    {QLS_ACTION_DELETE, u"QLS_ACTION_DELETE", u"Delete"},
    {QLS_ACTION_MOVE_TO_INBOX, u"QLS_ACTION_MOVE_TO_INBOX", u"Move to Inbox"},
    {QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER, u"QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER", u"Move to Exchange Folder"},
    {QLS_ACTION_MOVE_TO_JUNK, u"QLS_ACTION_MOVE_TO_JUNK", u"Move to Junk Folder"},
    {QLS_ACTION_SAVE_TO_FOLDER, u"QLS_ACTION_SAVE_TO_FOLDER", u"Save to Folder <@1>"},
    {QLS_ACTION_FORWARD_EMAIL, u"QLS_ACTION_FORWARD_EMAIL", u"Forward to Email"},
    {QLS_ACTION_TAG_SUBJECT, u"QLS_ACTION_TAG_SUBJECT", u"Tag Subject"},
    {QLS_ACTION_ADD_BLOCK_REPORT, u"QLS_ACTION_ADD_BLOCK_REPORT", u"Add Block Reason"},
    {QLS_ACTION_WHITELISTED, u"QLS_ACTION_WHITELISTED", u"Whitelisted"},
    {QLS_ACTION_MOVE_TO_QUARANTINE, u"QLS_ACTION_MOVE_TO_QUARANTINE", u"Quarantined"},
    {QLS_ACTION_SEND_FAKE_NDR, u"QLS_ACTION_SEND_FAKE_NDR", u"Send Fake NDR"},
    {QLS_ACTION_WRITE_CSV_RECORD, u"QLS_ACTION_WRITE_CSV_RECORD", u""},
    {QLS_ACTION_DELAY_TRANSMISSION, u"QLS_ACTION_DELAY_TRANSMISSION", u""},
};

}  // namespace

std::u16string_view NameOf(QLS_ACTION action) {
  return std::find_if(std::begin(kActions), std::end(kActions), [&](const auto& a) { return a.action == action; })
      ->name;
}

std::u16string BuildActionText(DWORD actions) {
  std::u16string text;
  for (const auto& entry : kActions) {
    if (!(actions & entry.action) || entry.text.empty()) continue;
    if (!text.empty()) text += u'|';
    text += entry.text;
  }
  return text;
}

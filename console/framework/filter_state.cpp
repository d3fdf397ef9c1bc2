/*
 * Finds out whether a filter is on by asking config.mdb for rows that exist only while it is, and
 * puts that into words together with the actions set for it. FilterState looks the module key up
 * in kSwitches, ReadState runs the query and reads the filter's row of `actions`, and NamesOf
 * turns the flags into a list. A failure on the way is logged and gives an empty text.
 */
#include "console/framework/filter_state.h"

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "modules/hdrcheck/switches.h"
#include "outside/scanfw/actions.h"
#include "platform/ui/resources.h"

namespace console {
namespace {

constexpr int kOff = 20270, kOn = 20271, kOnWith = 20272, kRefused = 20273;

// Joins the columns of all header checks, as in "a <> 0 OR b <> 0", so one of them is enough. The
// columns are named without their tables, so a name may occur in only one of the two.
std::u16string RowsWithAHeaderCheck() {
  std::u16string conditions;
  for (const hdrcheck::Switch& one : hdrcheck::kSwitches)
    conditions += text::Format(u"%s%s <> 0", conditions.empty() ? u"" : u" OR ", one.column);
  return u"antispam2, edt WHERE " + conditions;
}

// The rows of config.mdb that there are only while the filter is on.
struct Switches {
  std::u16string_view module_key;
  std::u16string rows;
};
const Switches kSwitches[] = {
    {u"spamscore", u"edt WHERE spamscore = 1"},
    {u"phishcheck", u"edt WHERE phishcheck <> 0 AND (blocklist <> 0 OR phishing_keywords <> 0)"},
    {u"recipchk", u"recipcheck WHERE id = 1 AND enabled = 1"},
    {u"blacklist", u"antispam2 WHERE checkblacklist <> 0"},
    {u"dnsbl", u"antispam2, edt WHERE checkopenrelay <> 0 OR dynipcheck_enabled <> 0"},
    {u"surbl", u"edt WHERE surbl <> 0"},
    {u"spf", u"spfmain WHERE id = 1 AND rejlevel <> 0"},
    {u"greylisting", u"edt WHERE greylist = 1"},
    {u"antispam2", RowsWithAHeaderCheck()},
    {u"antispam1", u"antispam WHERE chkbody = 1 OR chksubject = 1"},
    {u"bayesmod", u"antispam2_spamfilter WHERE enable = 1"},
    {u"firstsender", u"edt WHERE firstsender = 1"},
};

// In the order in which they are named. The first two exclude the others.
constexpr std::pair<QLS_ACTION, int> kDeeds[] = {
    {QLS_ACTION_MOVE_TO_QUARANTINE, 20274},      {QLS_ACTION_DELETE, 20275},
    {QLS_ACTION_DELAY_TRANSMISSION, 20276},      {QLS_ACTION_MOVE_TO_JUNK, 20277},
    {QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER, 20278}, {QLS_ACTION_SAVE_TO_FOLDER, 20279},
    {QLS_ACTION_FORWARD_EMAIL, 20280},           {QLS_ACTION_TAG_SUBJECT, 20281},
};

std::u16string NamesOf(DWORD actions) {
  std::u16string names;
  for (const auto& [action, name] : kDeeds) {
    if (!(actions & action)) continue;
    names += (names.empty() ? u"" : u", ") + ui::Text(name);
    // Stops here because nothing else happens to such a mail: with a tag set as well, only the
    // quarantine is named.
    if (action == QLS_ACTION_MOVE_TO_QUARANTINE || action == QLS_ACTION_DELETE) break;
  }
  return names;
}

std::u16string ReadState(const Switches& filter) {
  // A query over two tables pairs their rows, so it also finds nothing when one of them is empty.
  if (OpenConfig(text::Format(u"SELECT 1 FROM %s", filter.rows))->Eof()) return ui::Text(kOff);
  // Answered before `actions` is read, so what is set there does not show for this filter.
  if (filter.module_key == u"recipchk") return ui::Text(kRefused);
  const auto row =
      ExecuteConfig(u"SELECT actionsflag FROM actions WHERE stringid = ?", {com::Variant(filter.module_key)});
  // A missing row and an empty field both count as no actions, which leaves the plain text for
  // "on".
  const std::u16string names = row->Eof() ? u"" : NamesOf(DWORD(row->Field(u"actionsflag").Number(0)));
  return names.empty() ? ui::Text(kOn) : ui::Text(kOnWith, names);
}

}  // namespace

std::u16string FilterState(std::u16string_view module_key) {
  const auto* const filter = std::ranges::find(kSwitches, module_key, &Switches::module_key);
  // An unknown key gives an empty text too, but without an entry in the log.
  if (filter == std::end(kSwitches)) return {};
  std::u16string state;
  // The blank separates the state from the text that follows. It is added in the same assignment,
  // so after a failure not even a blank is left.
  const std::optional<Failure> failure = FailureOf([&] { state = ReadState(*filter) + u" "; });
  if (failure) g_consoleSettings.Log(kError, u"Failed to read the state of %s (0x%X)", module_key, failure->code);
  return state;
}

}  // namespace console

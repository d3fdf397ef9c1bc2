// The pages on which a filter, and the whitelists, are given a log file.
#include "console/antispam/action_page.h"

namespace console {
namespace {

constexpr LogTexts kFilterLogTexts = {
    .load_failed = u"CPageAntispamActions2::LoadSettings Error loading settings (0x%X)",
    .save_failed = u"CPageAntispamActions2::Error Actions page updating action record (0x%X)"};
constexpr LogTexts kWhitelistLogTexts = {
    .load_failed = u"CPageAntispamActions5::LoadSettings Error loading settings (0x%X)",
    .save_failed = u"CPageAntispamActions5::Error Actions page updating action record (0x%X)"};

class CPageAntispamActions2 final : public ActionPage {
 public:
  explicit CPageAntispamActions2(CFilterNode& filter) : ActionPage(10026, kFilterLogTexts), filter_(filter) {
    // Each tick stands for one flag of the filter's actions, while the name of the log file is
    // bound to a text column of its own.
    BindActions(filter.module_key(), filter.m_actionFlags,
                {{kLog, QLS_ACTION_WRITE_CSV_RECORD}, {kFakeReport, QLS_ACTION_SEND_FAKE_NDR}},
                {column::Text(kFile, u"logfile")});
    BindLogFile(kLog, kFile, kBrowse);
  }

 private:
  enum { kLog = 1002, kFile = 1034, kBrowse = 1133, kFakeReport = 1050, kSenderWaits = 1051 };

  // Fits the one page to the filter it was opened for. The report is shown only if the registry
  // value is there and not 0, and the filter is not in limited mode; a missing value counts as 0
  // and hides it.
  void LookAround() override {
    const bool is_offered = g_consoleSettings.ReadRegDword(u"config", u"ShowSendNDRAction").value_or(0) != 0;
    Button(kFakeReport).Show(is_offered && !filter_.limited_mode());
    // What fails SPF has a forged sender: the report would go to a stranger.
    Button(kFakeReport).Enable(filter_.module_key() != std::u16string_view(u"spf"));
    // Shown here only for a filter that has no first action page.
    Item(kSenderWaits).Show(!filter_.HasFirstActionPage());
  }

  // Only a reference, so the filter's node must outlive the page.
  const CFilterNode& filter_;
};

class CPageAntispamActions5 final : public ActionPage {
 public:
  explicit CPageAntispamActions5(CFilterNode& whitelists) : ActionPage(1191, kWhitelistLogTexts) {
    // The whitelists get the log file as the filters do, but no report to the sender; in its place
    // comes a tick for the xheaderreason column.
    BindActions(whitelists.module_key(), whitelists.m_actionFlags, {{kLog, QLS_ACTION_WRITE_CSV_RECORD}},
                {column::TickAtOne(kReasonInHeader, u"xheaderreason"), column::Text(kFile, u"logfile")});
    BindLogFile(kLog, kFile, kBrowse);
  }

 private:
  enum { kLog = 1237, kFile = 1241, kBrowse = 1242, kReasonInHeader = 1459 };
};

// One class serves all the sheets in kFilterSheets as their second action tab, whereas the
// whitelists' page stands on the first.
const PagePlace kFilterPlace(kFilterSheets, kSecondActionTab, MakeActionPage<CPageAntispamActions2>);
const PagePlace kWhitelistPlace(SheetId::kWhitelist, kFirstActionTab, MakeActionPage<CPageAntispamActions5>);

}  // namespace
}  // namespace console

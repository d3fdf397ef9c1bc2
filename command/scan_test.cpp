/*
 * Puts one mail through ScanMail under a series of module verdicts and compares the return value
 * and the printed text with what each verdict must yield. For each case the loop first writes the
 * action flags into config.mdb, then lets a short-lived TestEngine set the module list, and only
 * then scans. The cases share the database and the list, so each overwrites what the one before it
 * left. At the end the list is emptied, to see what is said when there is nothing to scan with.
 */
#include "command/scan.h"

#include <gmock/gmock.h>

#include "mta/module.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"
#include "outside/scanfw/actions.h"
#include "platform/ado/ado.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using namespace mta_testing;

TEST(ScanTest, SaysWhatBecameOfTheMail) {
  constexpr char kMail[] =
      "From: Ann <ann@example.com>\r\nTo: \"Smith, Bob\" <bob@localhost>, cy@localhost\r\nSubject: "
      "hello\r\n\r\nbody\r\n";
  // The module name given here is the stringid of the row that the loop updates, while the
  // expected texts name the module by its own name, "any".
  const std::vector<std::pair<const char16_t*, com::Variant>> verdict = {
      {QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(u"spf")},
      {QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(u"not permitted")},
      {QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, com::Variant(LONG(2))}};
  auto trust = verdict;
  // With this one property more, the same stop and the same report must read as "trusts" instead
  // of "objects to".
  trust.push_back({ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(LONG(-1))});
  const struct {
    TestModule module;
    DWORD actions;
    int result;
    const char* text;
  } cases[] = {
      {{.name = "any"}, 0, 0, "No module objects to this mail.\nIt is delivered.\n"},
      {{.name = "any", .result = kModuleStop | kModuleDelete},
       0,
       0,
       "No module objects to this mail.\nA module has taken it over, as happens with mail for mailing lists.\n"},
      {{.name = "any", .fails = ModuleStep::kProcessMessage},
       0,
       1,
       "The mail could not be scanned: \"any\" failed. It is delivered as it came.\n"},
      {{.name = "any", .result = kModuleStop, .properties = verdict},
       QLS_ACTION_TAG_SUBJECT,
       0,
       "The module \"any\" objects to this mail: not permitted\n"
       "It is delivered with the subject \"[SPAM] - hello\".\n"},
      {{.name = "any", .result = kModuleStop, .properties = verdict},
       QLS_ACTION_MOVE_TO_QUARANTINE,
       0,
       "The module \"any\" objects to this mail: not permitted\n"
       "It was put into the quarantine.\nIts recipients do not get it.\n"},
      {{.name = "any", .result = kModuleStop, .properties = verdict},
       QLS_ACTION_MOVE_TO_JUNK,
       0,
       "The module \"any\" objects to this mail: not permitted\nIt is delivered into the folder for junk.\n"},
      {{.name = "any", .result = kModuleStop, .properties = trust},
       0,
       0,
       "The module \"any\" trusts this mail: not permitted\nIt is delivered.\n"},
  };
  const EngineInstallation installation;
  const auto connection = ado::NewConnection();
  connection->Open(u"Data Source=" + text::FromUtf8(sys::JoinPath(installation.folder(), "config.mdb")));
  for (const auto& c : cases) {
    connection->Execute(text::Format(u"UPDATE actions SET actionsflag = %lu WHERE stringid = 'spf'", c.actions));
    { TestEngine makes_the_list({c.module}); }
    // Capturing starts after the TestEngine is gone, so that only the output of ScanMail is
    // compared.
    testing::internal::CaptureStdout();
    EXPECT_EQ(ScanMail(kMail), c.result);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), c.text);
  }
  { TestEngine clears_the_list({}); }
  testing::internal::CaptureStdout();
  // An empty list must give 1, as a failed module does, for in both cases the mail was not
  // scanned.
  EXPECT_EQ(ScanMail(kMail), 1);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Engine 1 has no modules yet, so the mail was not scanned.\n");
}

}  // namespace

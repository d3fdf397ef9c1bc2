/*
 * Fills an installation's config.mdb so that the filter antispam1 and the global settings have
 * addresses and log files of their own. Tests then change single options through Configure or
 * ChooseActions and put Filter into an engine; its verdict names antispam1 and so leads to that
 * row.
 */
#include "mta/actions/testing/scene.h"

#include "mta/module.h"
#include "outside/scanfw/actions.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace mta_testing {

ActionScene::ActionScene() {
  const std::string saved = sys::JoinPath(folder(), "saved");
  sys::MakeFolder(saved);
  const std::u16string path = text::FromUtf8(saved);
  Configure(
      text::Format(u"UPDATE actions SET movetofolder = '%s', movetoexchangefolder = 'Spam\\Old', "
                   u"forwardtoemail = 'admin@example.com', logfile = '%s/filter.csv', tagtext = 'SPAM' "
                   u"WHERE stringid = 'antispam1'",
                   path, path));
  // An address and a log file unlike the filter's let a test tell which of the two rows was at
  // work.
  Configure(
      text::Format(u"UPDATE actions SET actionsflag = 0x48, forwardtoemail = 'global@example.com', "
                   u"logfile = '%s/global.csv' WHERE stringid = 'global'",
                   path));
}

void ActionScene::Configure(std::u16string_view statement) const {
  ado::OpenFile(sys::JoinPath(folder(), "config.mdb"))->Execute(statement);
}

void ActionScene::ChooseActions(DWORD actions) const {
  // The global row keeps its own actions, 0x48 unless a test changes them.
  Configure(text::Format(u"UPDATE actions SET actionsflag = %lu WHERE stringid = 'antispam1'", actions));
}

TestModule ActionScene::Filter() {
  // The module's name has to stay in front, for a test replaces the first property to choose
  // another row.
  return {.name = "Filter",
          .result = kModuleStop,
          .properties = {{QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(u"antispam1")},
                         {QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(u"listed")},
                         {QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, com::Variant(LONG(2))},
                         {QLS_ACTIONS_PROP_DATALOG_REASON_ID, com::Variant(ULONG(7))}}};
}

}  // namespace mta_testing

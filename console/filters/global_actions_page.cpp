// The page with what is done besides whenever any filter moves a mail into a folder of a mailbox.
#include "console/antispam/action_page.h"
#include "console/framework/page_conditions.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading global actions record (0x%X)",
                                .save_failed = u"Error saving global actions record (0x%X)"};

// Four actions share one flag mask: each tick box stands for one QLS_ACTION bit, while the folder,
// address and log file are stored in columns of their own. The bindings in the constructor tie
// each of those fields to the tick that needs it.
class CPageGlobalActions final : public ActionPage {
 public:
  CPageGlobalActions() : ActionPage(10052, kLogTexts) {
    BindActions(u"global", mask_,
                {{kDelete, QLS_ACTION_DELETE},
                 {kSave, QLS_ACTION_SAVE_TO_FOLDER},
                 {kForward, QLS_ACTION_FORWARD_EMAIL},
                 {kLog, QLS_ACTION_WRITE_CSV_RECORD}},
                {column::Text(kFolder, u"movetofolder"), column::Trimmed(kAddress, u"forwardtoemail"),
                 column::Text(kFile, u"logfile")});
    BindFolder(kSave, kFolder, kBrowseFolder);
    BindAddress(kForward, kAddress);
    BindLogFile(kLog, kFile, kBrowseFile);
  }

 private:
  enum {
    kDelete = 1052,
    kSave = 4004,
    kFolder = 4005,
    kBrowseFolder = 4006,
    kForward = 1045,
    kAddress = 4007,
    kSavedInstead = 4008,
    kLog = 1002,
    kFile = 1034,
    kBrowseFile = 1133,
  };

  // Saving and forwarding can be ticked together, and only then is the extra item shown. The base
  // class's update runs first, so this adds to its work without replacing it.
  void UpdateControls() override {
    ActionPage::UpdateControls();
    Item(kSavedInstead).Show(Button(kSave).checked() && Button(kForward).checked());
  }

  ActionFlags mask_;
};

const PagePlace kPlace(SheetId::kAntiSpamSettings, 5, MakePageIf<CPageGlobalActions, HasGlobalActions>);

}  // namespace
}  // namespace console

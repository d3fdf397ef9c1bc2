// The top of the tree. It opens what all nodes and pages share, and finds out beside which mail server the suite works.
#include <atomic>

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "console/common/user_directory.h"
#include "console/framework/nodes.h"
#include "console/framework/service_check.h"
#include "console/framework/snapin_ids.h"
#include "console/framework/web_nodes.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/registry.h"
#include "platform/system/threads.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr NodeValues kRoot = {.type = CLSID_Snapin, .icon = 1065, .description = 20205};
constexpr int kNoDatabase = 107, kLockedQuestion = 20290;

// By the value of modexch.
constexpr const char16_t* kPlatforms[] = {u"IIS", u"Exchange2000", u"Exchange2003", u"Exchange2007", u"Exchange2010"};
constexpr LONG kExchange2007 = 3, kExchange2010 = 4;

// Logs a failure by a format that takes its code.
bool Try(const char16_t* log_format, const std::function<void()>& work) {
  const std::optional<Failure> failure = FailureOf(work);
  if (failure) g_consoleSettings.Log(kError, log_format, failure->code);
  return !failure;
}

// Each field is read in a Try of its own, so a failure with one does not keep the other from being
// read. Settings that cannot be read keep their values.
void ReadExchangeEnvironment(CConsoleSettings& settings) {
  com::Ptr<_Recordset> row;
  if (!Try(u"Failed to open T_EXCHENV recordset (0x%X)", [&] { row = OpenConfig(u"SELECT * FROM tb_exchenv"); }))
    return;
  Try(u"ERROR: Failed to read F_EXCHENV_MODEXCH (0x%X)", [&] {
    const LONG mode = row->Field(u"modexch").Number();
    // The cast turns a negative number into a huge one, so one comparison covers both ends: 0 to 4
    // have a name, -1 and 9 are logged as errors.
    if (size_t(mode) < std::size(kPlatforms))
      settings.Log(kInfo, u"T_EXCHENV - Installed on %s", kPlatforms[mode]);
    else
      settings.Log(kError, u"T_EXCHENV - No valid F_EXCHENV_MODEXCH value");
    // Set for an invalid mode too, which then counts as neither of the two.
    settings.m_isExchange2007 = mode == kExchange2007;
    settings.m_isExchange2010 = mode == kExchange2010;
  });
  Try(u"ERROR: Failed to read F_EXCHENV_ISMAILBOXSERVER (0x%X)", [&] {
    // Any number but 0 means yes, so both 1 and -1 do.
    settings.m_isMailboxServer = row->Field(u"ismailboxserver").Number() != 0;
    settings.Log(kInfo, u"T_EXCHENV - ISMAILBOXSERVER %s", settings.m_isMailboxServer ? u"True" : u"False");
  });
}

// Has the windows follow when somebody else writes to the configuration database, the list of users or the registry:
// another console, the robot, SQL, quillon-setup.
class ConfigWatch {
 public:
  // Compares the latest write time of three files with the one last seen. The timer only looks;
  // the refresh itself is posted to the loop.
  explicit ConfigWatch(std::function<HRESULT()> refresh) {
    const auto time = [folder = sys::InstallationFolder()] {
      const auto time_of = [&](const char* file) {
        // A missing file counts as 0 and so never decides the maximum while another exists.
        return sys::LastWriteTime(sys::JoinPath(folder, file)).value_or(0);
      };
      return std::max({time_of(sys::kConfigDatabase), time_of("userlist.mdb"), time_of(sys::kRegistryFile)});
    };
    const auto seen = std::make_shared<std::atomic<text::FileTime>>(time());
    const auto look = [=, alive = std::weak_ptr(alive_)] {
      const text::FileTime written = time();
      if (written == *seen) return;
      ui::Loop::Post([=] {
        // Asked again here, because several looks may have posted before the first is run, and the
        // watch may have gone meanwhile. The time is marked as seen only after a successful
        // refresh; otherwise a later look tries again. Since it was taken before the refresh, a
        // write during the refresh is noticed as well.
        if (!alive.expired() && written != *seen && refresh() == S_OK) *seen = written;
      });
    };
    timers_.Add(look, kLookMilliseconds, kLookMilliseconds);
  }

 private:
  static constexpr DWORD kLookMilliseconds = 1000;

  const std::shared_ptr<int> alive_ = std::make_shared<int>();
  // Declared last and so destroyed first, while alive_ still exists.
  sys::TimerQueue timers_;
};

// Owns the life of the shared connections: CreateChildren opens them, and the destructor lets them
// go after the background work has finished.
class CRootNode final : public CSnapinNode {
 public:
  CRootNode() : CSnapinNode(kRoot) {}
  ~CRootNode() override {
    sys::FinishWork();  // a page may be having a user looked up
    g_spUserDirectory.Reset();
    g_spConfigConnection.Reset();
  }

  HRESULT OnRemoveChildren() override {
    // The watch goes before the children do. A refresh it has already posted finds alive_ expired
    // and does nothing; CreateChildren starts a new watch.
    config_watch_.reset();
    return CSnapinNode::OnRemoveChildren();
  }

  HRESULT OnShow(const ResultView& view) override {
    // The first showing goes to the start page instead. The pointer is cleared before Select, so
    // the next time the root shows its own pane.
    if (home_page_) return std::exchange(home_page_, nullptr)->Select(), S_OK;
    const HRESULT result = CSnapinNode::OnShow(view);
    if (!failure_.empty()) {
      view.message.SetBodyText(failure_);
      view.message.SetIcon(Icon_Error);
    }
    return result;
  }

 private:
  // The database comes first: a directory's settings lie in it, and one message is enough.
  void CreateChildren() override {
    // Without the database there are no children, no service notices and no watch; OnShow tells
    // why.
    if (!OpenConfigurationDatabase(g_consoleSettings.m_moduleFolder + u"/config.mdb")) return;
    // Not fatal: the tree is built without the users, and the failure is only logged.
    if (const HRESULT result = OpenUserDirectory(); FAILED(result))
      g_consoleSettings.Log(kError, u"Failed on lookups (0x%X)", result);
    // Before the notices and folders, since the kind of mail server decides which services and
    // pages count.
    ReadExchangeEnvironment(g_consoleSettings);
    service_notices_.emplace();
    config_watch_.emplace([this] { return console().Refresh(); });

    home_page_ = &AddChild<CHomePageNode>();
    AddChild(NewAntiSpamFolder());
    AddChild(NewMailManagementFolder());
    AddChild(NewGeneralFolder());
    AddChild(NewWebFolder());
    AddChild(NewFeedbackNode());
  }

  bool OpenConfigurationDatabase(const std::u16string& path) {
    for (;;) {
      bool is_locked = false;
      const std::optional<Failure> failure = FailureOf([&] {
        try {
          g_spConfigConnection = ado::OpenFile(text::ToUtf8(path));
          // SQLite reads nothing when it opens a file, so a lock or a damaged file would show only
          // later. This small query brings it out here.
          g_spConfigConnection->ExecuteNative("SELECT name FROM sqlite_master LIMIT 1");
        } catch (const ado::LockedError&) {
          is_locked = true;
          // Thrown on so that FailureOf still delivers the code and the reason; the flag only
          // remembers the kind.
          throw;
        }
      });
      if (!failure) return true;
      // Leaves no connection behind that has been opened but cannot be used, before a retry as
      // well as before giving up.
      g_spConfigConnection.Reset();
      g_consoleSettings.Log(kError, u"Error opening database %s (0x%X)", path, failure->code);
      // Yes starts another round, with no limit to their number. No falls through to the message
      // in the pane, without a second box, since the user has just been told.
      if (is_locked && ui::Ask(kLockedQuestion, path)) continue;
      failure_ = ui::Text(kNoDatabase, path, failure->reason);
      if (!is_locked) ui::ShowError(kNoDatabase, path, failure->reason);
      return false;
    }
  }

  std::optional<ServiceNotices> service_notices_;
  std::optional<ConfigWatch> config_watch_;
  CHomePageNode* home_page_ = nullptr;  // until the console has opened on it
  std::u16string failure_;              // why there is no tree
};

}  // namespace

std::unique_ptr<CSnapinNode> NewRootNode() {
  return std::make_unique<CRootNode>();
}

}  // namespace console

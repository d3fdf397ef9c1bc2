// What the two training tasks share: their start, their loop, their settings, and what becomes of a mail in each of the
// five folders. A task derives from CPFCommands and brings the way to its folders.
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <span>

#include "modules/tokengen/tokengen.h"
#include "mta/local_domains.h"
#include "outside/relayproxy/relayproxy.h"
#include "outside/scanfw/strings.h"
#include "outside/spamcore/spamcore.h"
#include "platform/ado/ado.h"
#include "platform/system/named_event.h"
#include "platform/system/registry.h"
#include "tasks/training/log.h"
#include "tasks/training/mail.h"

namespace training {

// What the task host tells a task.
struct HostSettings {
  std::u16string registry_root;
  std::u16string application_folder;
  std::u16string plugin_key;
};

// The values and texts in which the two tasks differ.
struct Road {
  const char* log_name;
  LONG select_pf;
  const char16_t* event;
  const char16_t* settings_query;
  const char* no_settings_line;
  const char* tokengen_failure_line;
  bool logs_flush_borders;
};

// A training folder and the one below it, as the way to them names them.
struct FolderPair {
  std::string folder;
  std::string processed;
};

// What becomes of a mail. One that stays has its turn again in the next pass.
enum class Fate {
  kMoves,  // into the processed folder
  kStays,
  kStaysWithTheRest,  // those behind it are not even opened
};
using ItemHandler = std::function<Fate(const Mail& mail)>;

// Reads and handles a mail, unless that has ended this program before. The name tells it from others.
Fate HandleOnce(const Log& log, std::string_view name, const std::function<Fate()>& handle);

// The way to the folders, during one pass.
class Folders {
 public:
  virtual ~Folders() = default;
  // The names are those of the root, of the training folder in it, and of the processed folder in that.
  virtual HRESULT CreateFolder(std::span<const std::u16string, 3> names, FolderPair* pair) = 0;
  // Hands each mail to the handler, and then moves it or leaves it, as that says.
  virtual HRESULT ProcessFolder(const FolderPair& pair, const ItemHandler& handler) = 0;
  virtual bool IsLost() const { return false; }
};

struct ListHandler;

// A handler's result when nothing can be stored now, whatever the mail: config.mdb is locked, or the disk is full.
constexpr HRESULT kCannotStoreNow = HRESULT_FROM_WIN32(ERROR_TIMEOUT);

class CPFCommands {
 public:
  virtual ~CPFCommands() = default;

  void Init();  // raises a _com_error, which it has logged
  void Process(sys::Event& stop);
  void Uninit();

 protected:
  CPFCommands(const Road& road, HostSettings host);

  // Once the settings are loaded. It calls CreateProcessNowEvent, and fails as Init does.
  virtual void InitRoad() = 0;
  virtual void ReadConfigKey(const sys::RegKey&) {}
  // At each reload. The query's first row is there when timed passes are on.
  virtual void ReadRoadSettings(_Recordset&) {}
  // At each wake-up, before it is decided whether a pass runs.
  virtual void TakeSettings(bool is_requested) = 0;
  // A pass, which calls RunCommands when it has reached the folders.
  virtual HRESULT ProcessInternal(sys::Event& stop) = 0;

  void CreateProcessNowEvent();
  void PollRefreshContext(bool logs_change);
  HRESULT RefreshContext();
  void RunCommands(Folders& folders, sys::Event& stop);

  const Log log_;
  const HostSettings host_;
  const MimeLibrary mime_;
  std::unique_ptr<sys::NamedEvent> process_now_;  // null when it could not be made
  bool enabled_ = true;                           // whether there are timed passes

 private:
  static constexpr DWORD kUsualInterval = 7'200'000;

  // The tokens of one kind of mail that have not reached their file yet.
  struct Lesson {
    const char* kind;
    std::u16string file = {};
    Spamcore::CSpamFilter collected = {};
  };

  // Either a folder, with the key of its name and its handler, or a service.
  struct Command {
    const char16_t* name;
    HRESULT (CPFCommands::*handler)(const Mail& mail);
    HRESULT (CPFCommands::*service)();
  };
  static const Command kCommands[];

  // commands.cpp
  void OpenFolderNames();
  std::u16string FolderName(const char16_t* key) const;
  enum class WakeUp { kStop, kRequest, kTime };
  WakeUp Wait(sys::Event& stop, DWORD milliseconds);
  void RunFolderCommand(const Command& command, Folders& folders);
  void RunServiceCommand(const Command& command);
  void RefreshAfterChanges();

  // settings.cpp
  void OpenConfiguration();
  void ReadInitialWait();
  void ReadSchedule(_Recordset& row);
  HRESULT ReadTokenFiles();
  HRESULT ReadLocalDomains();

  // token_training.cpp
  HRESULT ProcessSpam(const Mail& mail) { return Learn("ProcessSpam", mail, spam_); }
  HRESULT ProcessHam(const Mail& mail) { return Learn("ProcessHam", mail, ham_); }
  HRESULT Learn(const std::string& handler, const Mail& mail, Lesson& lesson);
  HRESULT BayesianFlush();
  bool Save(Lesson& lesson);
  std::string NotesOf(const Lesson& lesson) const;
  bool NoteDown(const Lesson& lesson, const char* text) const;
  void TakeUpNotes(Lesson& lesson);

  // list_training.cpp
  HRESULT ProcessBList(const Mail& mail);
  HRESULT ProcessWList(const Mail& mail);
  HRESULT ProcessNewsLetters(const Mail& mail);
  HRESULT ListSenders(const ListHandler& handler, const Mail& mail);
  bool ForgetLearnt(const text::Address& sender);
  bool IsOurs(const text::Address& address) const;
  HRESULT AddToList(const ListHandler& handler, std::span<const text::Address> addresses);

  const Road& road_;
  com::Ptr<_Connection> connection_;
  CTriggerRefresh refresh_trigger_;
  std::unique_ptr<StringTable, int (*)(StringTable*)> folder_names_{nullptr, VeskUninit};
  CTokengen tokengen_;

  DWORD initial_wait_ = 600'000;  // milliseconds, as the interval
  DWORD interval_ = kUsualInterval;
  DWORD last_refresh_ = 0xFFFFFFFF;
  LocalDomains local_domains_;

  Lesson spam_{"spam"};
  Lesson ham_{"ham"};
  bool needs_refresh_ = false;
};

}  // namespace training

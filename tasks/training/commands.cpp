// The life of a training task: its start, its waits, and the pass over the command table.
#include "tasks/training/commands.h"

#include "platform/system/risky_work.h"

namespace training {
namespace {

constexpr DWORD kLogLimit = 0x280000;
constexpr DWORD kLongestFolderName = 512;

}  // namespace

// A pass goes through the table from top to bottom, so the flush comes after the folders whose
// mails it has to save. Each row fills in either the handler for a folder or the service function,
// and RunCommands tells them apart by the latter.
const CPFCommands::Command CPFCommands::kCommands[] = {
    {u"ids_spamfolder", &CPFCommands::ProcessSpam, nullptr},
    {u"ids_hamfolder", &CPFCommands::ProcessHam, nullptr},
    {u"ids_addblistfolder", &CPFCommands::ProcessBList, nullptr},
    {u"ids_addwlistfolder", &CPFCommands::ProcessWList, nullptr},
    {u"ids_newslttrfolder", &CPFCommands::ProcessNewsLetters, nullptr},
    {u"BayesianFlush", nullptr, &CPFCommands::BayesianFlush},
};

CPFCommands::CPFCommands(const Road& road, HostSettings host)
    : log_(road.log_name, road.log_name, kLogLimit), host_(std::move(host)), road_(road) {
  log_.Info("%s", std::string(70, '='));
  log_.Info("Init: appdir[%S]", host_.application_folder);
  log_.Info("Init: plugregkey[%S]", host_.plugin_key);
  log_.Info("Init: regroot[%S]", host_.registry_root);
}

// A string table that cannot be opened, or a token generator that does not start, ends Init with
// an exception.
void CPFCommands::Init() {
  OpenConfiguration();
  refresh_trigger_.init(host_.application_folder);
  PollRefreshContext(false);
  InitRoad();
  OpenFolderNames();
  ReadInitialWait();
  // The inner Check turns a bad result into an exception, which Attempt logs with the road's own
  // line. The outer one throws again, so that Init fails as well.
  com::Check(Attempt(log_, road_.tokengen_failure_line, [&] { com::Check(tokengen_.Init()); }));
  TakeUpNotes(spam_);
  TakeUpNotes(ham_);
}

// The task can live without the event: Wait then leaves it out, and passes start by time alone.
void CPFCommands::CreateProcessNowEvent() {
  process_now_ = sys::NamedEvent::Create(road_.event, true);
  if (!process_now_) log_.Alert("Init: failed to create 'Process Now' mutex[%ld]", sys::LastError());
}

void CPFCommands::OpenFolderNames() {
  StringTable* table = nullptr;
  if (!VeskInitW(&table, u"m_folderscan", host_.application_folder.c_str())) {
    log_.Error("Init: failed to initialize ZOR");
    throw _com_error(E_FAIL);
  }
  folder_names_.reset(table);
}

// Empty when the table lacks it.
std::u16string CPFCommands::FolderName(const char16_t* key) const {
  char16_t name[kLongestFolderName] = {};
  VeskLoadStringW(folder_names_.get(), key, name, kLongestFolderName);
  return name;
}

// The record is kept under the mail's name for as long as `handle` runs. A mail that has already
// brought the program down is thus recognised in a later run and moved away unread, where reading
// it again would end the program once more.
Fate HandleOnce(const Log& log, std::string_view name, const std::function<Fate()>& handle) {
  const sys::RiskyWork work("training", name);
  if (!work.is_hopeless()) return handle();
  log.Error("ProcessFolder: this mail ends the program that reads it, and is set aside unread[%S]",
            Shortened(text::FromAnsi(name)));
  return Fate::kMoves;
}

void CPFCommands::Uninit() {
  log_.Info("Uninit: >>");
  refresh_trigger_.uninit();
  process_now_.reset();
  if (const HRESULT result = tokengen_.UnInit(); FAILED(result)) {
    log_.Warning("Uninit: failed to uninitialize bayesian preprocessor[0x%X]", result);
  }
  log_.Info("Uninit: <<");
}

// The stop event is put in first, so index 0 means stop and any other index a request. No index
// means that the time ran out.
CPFCommands::WakeUp CPFCommands::Wait(sys::Event& stop, DWORD milliseconds) {
  std::vector<sys::Waitable*> events = {&stop};
  if (process_now_) events.push_back(process_now_.get());
  const std::optional<size_t> index = sys::WaitForAny(events, milliseconds);
  return !index ? WakeUp::kTime : *index == 0 ? WakeUp::kStop : WakeUp::kRequest;
}

// A stop during the initial wait returns at once, as there is nothing to flush before the first
// pass. Later stops leave the loop and go through the final flush and refresh.
void CPFCommands::Process(sys::Event& stop) {
  log_.Info("Process: >>");
  log_.Info("Process: entering initial wait state...");
  WakeUp wake_up = Wait(stop, initial_wait_);
  if (wake_up == WakeUp::kStop) return log_.Info("Process: <<");

  for (; wake_up != WakeUp::kStop; wake_up = Wait(stop, interval_)) {
    // Settings are read at every wake-up, even while processing is disabled, or the task would not
    // notice that it has been enabled. A request runs a pass in either case.
    TakeSettings(wake_up == WakeUp::kRequest);
    if (enabled_ || wake_up == WakeUp::kRequest) {
      // The event stays set during a timed pass too, so that others can see that one is running.
      // Guard turns exceptions into a result, and so the Reset below is reached even when the pass
      // fails.
      if (process_now_) process_now_->Set();
      log_.Info("Process: starting processing...");
      const HRESULT result = com::Guard([&] { return ProcessInternal(stop); });
      if (FAILED(result)) log_.Error("Process: ProcessInternal failed[0x%X]", result);
      if (process_now_) process_now_->Reset();
    } else {
      log_.Info("Process: processing is disabled");
    }
    log_.Info("Process: entering wait state...");
  }

  log_.Info("Process: stop event signaled, exiting...");
  if (!spam_.collected.Empty() || !ham_.collected.Empty()) BayesianFlush();
  RefreshAfterChanges();
  log_.Info("Process: <<");
}

void CPFCommands::RunCommands(Folders& folders, sys::Event& stop) {
  for (const Command& command : kCommands) {
    if (command.service) {
      RunServiceCommand(command);
    } else if (!folders.IsLost() && !sys::WaitFor(stop, 0)) {
      // The stop event is only polled here, with no wait. After a stop or a lost connection the
      // remaining folders are skipped, but service commands still run, so what was collected so
      // far is flushed.
      RunFolderCommand(command, folders);
    }
  }
  RefreshAfterChanges();
}

void CPFCommands::RunFolderCommand(const Command& command, Folders& folders) {
  const std::u16string names[] = {FolderName(u"ids_rootfolder"), FolderName(command.name),
                                  FolderName(u"ids_processedfolder")};
  FolderPair pair;
  // A folder that cannot be created costs only its own command, and the pass goes on with the next
  // one.
  if (const HRESULT result = folders.CreateFolder(names, &pair); FAILED(result)) {
    return log_.Error("ProcessInternal: failed to create folder[%S][0x%X]", command.name, result);
  }
  const ItemHandler handler = [&](const Mail& mail) {
    const HRESULT result = com::Guard([&] { return (this->*command.handler)(mail); });
    // One success is enough, and a later failure does not clear the flag.
    needs_refresh_ |= SUCCEEDED(result);
    if (SUCCEEDED(result)) return Fate::kMoves;
    log_.Error("ProcessFolder: ProcessItem failed[0x%X]", result);
    log_.Error("ProcessFolder: subject[%S]",
               mail.fields.subject.empty() ? u"no_subject" : Shortened(mail.fields.subject));
    // With kCannotStoreNow the mail stays, along with those behind it. After any other failure it
    // is moved all the same, or it would fail again in every pass.
    return result == kCannotStoreNow ? Fate::kStaysWithTheRest : Fate::kMoves;
  };
  log_.Info("ProcessInternal: calling ProcessFolder[%s]", pair.folder);
  const HRESULT result = com::Guard([&] { return folders.ProcessFolder(pair, handler); });
  if (FAILED(result)) log_.Error("ProcessInternal: CFolderProcessor::ProcessFolder failed[0x%X]", result);
}

void CPFCommands::RunServiceCommand(const Command& command) {
  log_.Info("ProcessInternal: calling service function[%S]...", command.name);
  const HRESULT result = com::Guard([&] { return (this->*command.service)(); });
  if (FAILED(result)) log_.Error("ProcessInternal: service function failed[0x%X]", result);
}

void CPFCommands::RefreshAfterChanges() {
  // The flag is cleared only when the trigger succeeds. After a failure the refresh is tried again
  // at the end of the next pass or when the task stops.
  if (needs_refresh_) needs_refresh_ = FAILED(refresh_trigger_.triggerGlobalRefresh());
}

}  // namespace training

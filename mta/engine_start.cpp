// How an engine comes up and goes down.
#include "common/context/module_settings.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/engine.h"
#include "mta/module_context.h"
#include "mta/module_list.h"
#include "mta/mta.h"
#include "platform/com/activation.h"
#include "platform/system/path.h"
#include "platform/system/read_error.h"
#include "platform/text/convert.h"

namespace {

// Sets the loading of the modules and the making of their contexts apart in the log.
constexpr std::u16string_view kRule =
    u"=======================================================================================";
static_assert(kRule.size() == 87);

}  // namespace

// Brings the parts up in the order in which they need each other, and sets is_initialised_ last,
// so that PM refuses messages until all is there. A start that fails returns at once and leaves
// standing what it has made so far; Release clears that away.
HRESULT CMTAEngine::IE(const std::u16string& engine_path) {
  start_log_.Trace(u"lpszEnginePath[%s]", engine_path);
  if (is_initialised_) return E_FAIL;
  const std::string module_folder = text::ToUtf8(ModuleContext().Text(MCXPROP_MODULEDIR));
  // Has to come before the actions, the modules and the retriever, which all take their channels
  // from channels_.data().
  channels_.InitChannelsPreIC(module_folder, engine_path);
  // A failure here doesn't end the start. The flag stays false, and RefreshActions tries again
  // with the first message.
  are_actions_current_ = SUCCEEDED(actions_.Init(channels_.data(), context_));
  if (!StartPolling(module_folder)) return E_FAIL;

  const auto list = EnumPlugIns(engine_path, context_, strings_);
  if (!list) {
    start_log_.Error(u"return[E_FAIL]");
    return E_FAIL;
  }
  LoadModules(*list, module_folder);
  InitModuleContexts();
  // Asked only now, because both steps above can take modules out of the chain.
  if (modules_.empty()) {
    start_log_.Error(u"No plug-ins in this chain, return[E_FAIL]");
    return E_FAIL;
  }
  if (!StartRetriever()) return E_FAIL;
  // Needs the final chain, since the statistics get one column for each module left in it.
  OpenStatistics(engine_path);
  is_initialised_ = true;
  return S_OK;
}

bool CMTAEngine::StartPolling(const std::string& product_folder) {
  if (FAILED(poller_.initPolling(product_folder))) {
    start_log_.Error(u"initPolling FAILED");
    return false;
  }
  // The counter is noted before any module is loaded. A change during the rest of the start
  // therefore differs from this value and is noticed with a later message.
  last_refresh_ = poller_.refresh();
  return true;
}

// Keeps the order of the list, which becomes the order of the chain. A module that can't be loaded
// is logged and left out, and the others still load.
void CMTAEngine::LoadModules(const std::vector<CPlugIn>& list, const std::string& module_folder) {
  context_->Trace(kRule);
  for (const CPlugIn& entry : list) {
    std::string library = text::ToUtf8(entry.library);
    // The list may name a library with backslashes: "spf\spf.dll" becomes "spf/spf.dll" before it
    // is joined to the folder.
    std::replace(library.begin(), library.end(), '\\', '/');
    CMTAModule module(context_, text::FromUtf8(sys::JoinPath(module_folder, library)), entry.name);
    // Both conditions must hold. In the tests, index 9000 is enough and 8999 is not, and at the
    // end of data no module has this right.
    module.always_runs = entry.index >= kAlwaysRunsFrom && context_->GetEngineId() != kSourceEndOfData;
    start_log_.Trace(u"LOADING[%s]...", entry.name);
    if (module.LoadMTAM()) {
      start_log_.Trace(u"LOADING[%s]...OK", entry.name);
      modules_.push_back(std::move(module));
    } else {
      start_log_.Error(u"LOADING[%s]...FAILED, Removing plug-in from plug-in chain.", entry.name);
      context_->WriteAdminLog(kLogError, 1, u"this[0x%X],CMTAEngine::IE,LOADING[%s]...FAILED", this, entry.name);
    }
  }
}

// A module whose context can't be made leaves the chain.
void CMTAEngine::InitModuleContexts() {
  context_->Trace(kRule);
  const auto init_context = [this](CMTAModule& module) {
    start_log_.Trace(u"MTAM_InitContext[%s]...", module.name());
    const char16_t* failure = u"FAILED";
    try {
      // An exception skips the assignment, so has_context must be false beforehand. It is caught
      // here so that one module can't keep the others from starting.
      module.has_context = SUCCEEDED(module.MTAM_IC(channels_.data()));
    } catch (...) {
      failure = u"EXCEPTION";
    }
    if (module.has_context) {
      start_log_.Trace(u"MTAM_InitContext[%s]...OK", module.name());
      return;
    }
    start_log_.Error(u"MTAM_InitContext[%s]...%s", module.name(), failure);
    context_->WriteAdminLog(kLogError, 1, u"this[0x%X],CMTAEngine::IE,MTAM_InitContext[%s]...%s", this, module.name(),
                            failure);
    start_log_.Trace(u"Removing [%s] from the plug-in chain.", module.name());
    // Unloaded here, as ReleaseModules won't see it any more.
    module.UnLoadMTAM();
  };
  std::for_each(modules_.begin(), modules_.end(), init_context);
  // Done after the walk, because erasing during it would upset the iteration.
  std::erase_if(modules_, [](const CMTAModule& module) { return !module.has_context; });
  context_->Trace(kRule);
}

bool CMTAEngine::StartRetriever() {
  const OperationLog log(context_, this, u"CMTAEngine::InitEngine");
  // Only tells whether there is a connection; the retriever gets the channel's value as it stands.
  const auto connection = channels_.Get<_Connection>(QLCHAN_CONFIGDB_CONN);
  if (!connection) {
    log.Error(u"Retrieved channel database connection...FAILED");
    return false;
  }
  log.Trace(u"Retrieved channel database connection");
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  WriteProperty(bag.get(), infofetch::kDbConnection, channels_.data()[QLCHAN_CONFIGDB_CONN]);
  retriever_ = com::Create<IInfoRetriever>(CLSID_InfoRetriever);
  if (!retriever_ || FAILED(retriever_->Init(bag.get()))) {
    // Release calls UnInit on whatever retriever_ holds, so one whose Init failed must not stay
    // there.
    retriever_.Reset();
    log.Error(u"Failed to initialize InfoRetriever");
    return false;
  }
  log.Trace(u"Initialized InfoRetriever");
  return true;
}

// Only when the setting "logstats" asks for them. Without them the engine runs, too.
void CMTAEngine::OpenStatistics(std::u16string_view engine_path) {
  constexpr char16_t kSetting[] = u"logstats", kDefault[] = u"DEFAULTING TO NOT LOGGING STATISTICS.";
  const std::u16string key = ModuleContext().Text(MCXPROP_CONFIGREGKEY);
  sys::RegKey config;
  const DWORD opened = config.Open(sys::RegRoot::kLocalMachine, key);
  const auto is_wanted = config.Number(kSetting);
  if (opened != ERROR_SUCCESS) {
    context_->Trace(u"RegOpenKeyEx FAILED opening registry key [%s], winerr[%li]", key, opened);
  } else if (!is_wanted) {
    context_->Trace(u"RegQueryValueEx FAILED querying registry value [%s], winerr[%li]", kSetting,
                    sys::ReadError(config, kSetting));
  }
  if (!is_wanted) context_->Trace(kDefault);
  // A setting of 0 turns the statistics off without a word, while a missing one has been logged
  // above.
  if (is_wanted.value_or(0) == 0) return;

  std::vector<std::u16string> names;
  // In the order of the chain, which is also that of a message's times.
  for (const CMTAModule& module : modules_) names.push_back(module.name());
  if (statistics_.Open(EngineLogPath(engine_path, ".sta"), names)) return;
  start_log_.Error(u"Failed to create statistics log.");
  start_log_.Error(u"CreateFile FAILED, winerr[%lu].", sys::LastError());
  context_->Warning(kDefault);
}

// The way down for an engine that has started fully. It refuses a second call, since Release
// clears is_initialised_.
HRESULT CMTAEngine::UE() {
  if (!is_initialised_) {
    const OperationLog log(context_, this, u"CMTAEngine::UE");
    log.Error(u"CMTAEngine not initialized");
    log.Error(u"return[E_FAIL]");
    return E_FAIL;
  }
  return Release();
}

// Gives up whatever there is, also after a start that failed half-way.
HRESULT CMTAEngine::Release() {
  is_initialised_ = false;
  poller_.uninitPolling();
  // Must come before the channels go, because each module's MTAM_UC still gets channels_.data().
  ReleaseModules();
  channels_.UnInitChannelsPostUC();
  statistics_.Close();
  if (!retriever_) return S_OK;
  // Guarded so that the retriever is given up in any case. Its result alone becomes the result of
  // the whole; trouble with modules is only logged.
  const HRESULT result = com::Guard([&] { return retriever_->UnInit(nullptr); });
  retriever_.Reset();
  if (FAILED(result)) {
    start_log_.Error(u"Failed to UnInitialize infofetch [0x%X]", result);
  } else {
    context_->Trace(u"this[0x%X],CMTAEngine::ProcessMessage,UnInitialized infofetch", this);
  }
  return result;
}

void CMTAEngine::ReleaseModules() {
  const OperationLog log(context_, this, u"CMTAEngine::UE");
  for (CMTAModule& module : modules_) {
    log.Trace(u"MTAM_UnInitContext[%s]...", module.name());
    HRESULT result = S_OK;
    try {
      // A module without a context has nothing to undo and is only unloaded.
      if (module.has_context) result = module.MTAM_UC(channels_.data());
    } catch (...) {
      log.Error(u"MTAM_UnInitContext[%s]...EXCEPTION", module.name());
      result = E_FAIL;
    }
    if (FAILED(result)) {
      log.Error(u"MTAM_UnInitContext[%s]...FAILED", module.name());
    } else {
      log.Trace(u"MTAM_UnInitContext[%s]...ok", module.name());
    }
    // After MTAM_UC, whose code lies in the library, and also when that failed or threw.
    module.UnLoadMTAM();
  }
  // With the chain empty, a second Release finds nothing to unload again.
  modules_.clear();
}

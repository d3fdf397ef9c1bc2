// DatalogLog: the one door through which records come in.
#include "datalog/com_class.h"
#include "datalog/log/log_engine.h"
#include "datalog/records/writers.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/limits.h"

namespace datalog {
namespace {

// Held also while the engine ends, so that the next one begins afterwards.
std::mutex engine_lock;
std::weak_ptr<LogEngine> shared_engine;

class CDatalogLog final : public ComClass<IDatalogLog> {
 public:
  CDatalogLog() : ComClass(u"DatalogLog") {}
  ~CDatalogLog() override;

  HRESULT Initialize(const char16_t* RegistryKey, LONG Instance) override;
  HRESULT Log(IDatalogPropertyBag* pData) override;

 private:
  bool JoinEngine();
  bool Write(IDatalogPropertyBag& record);

  std::shared_ptr<LogEngine> engine_;
  bool is_initialized_ = false;
};

CDatalogLog::~CDatalogLog() {
  if (is_initialized_) engine_->log().Info(u"Destroying IDatalogLog instance.");
  const std::lock_guard lock(engine_lock);
  if (is_initialized_ && engine_.use_count() > 1) engine_->log().Info(u"IDatalogLog instance destroyed.");
  engine_.reset();
}

HRESULT CDatalogLog::Initialize(const char16_t* RegistryKey, LONG Instance) {
  return Method([&] {
    if (is_initialized_) throw Failure{E_FAIL, kAlreadyInitialized};
    if (!RegistryKey) throw Failure{E_POINTER, kNullRegistryKey};
    if (!IsInstance(Instance)) throw Failure{E_INVALIDARG, kBadInstance};
    JoinEngine() ? engine_->SetUp(RegistryKey, Instance) : engine_->AwaitSetUp();
    is_initialized_ = true;
  });
}

// True for the first. An engine whose set-up has failed stays as long as anybody has it.
bool CDatalogLog::JoinEngine() {
  const std::lock_guard lock(engine_lock);
  engine_.reset();
  engine_ = shared_engine.lock();
  if (engine_) return false;
  shared_engine = engine_ = std::make_shared<LogEngine>();
  return true;
}

HRESULT CDatalogLog::Log(IDatalogPropertyBag* pData) {
  return Method([&] {
    if (!is_initialized_) throw Failure{E_FAIL, kNotInitialized};
    const CDatalogLogContext& log = engine_->log();
    log.Info(u"CDatalogLog::Log called");
    if (!pData) {
      constexpr char16_t kNullRecord[] = u"Property bag object pointer is null.";
      log.Error(kNullRecord);
      throw Failure{E_POINTER, kNullRecord};
    }
    if (!engine_->is_serving()) LogAndFail(log, u"Service thread not running.");
    if (!sys::HasRoomFor(sys::kRoomForMail, sys::InstallationFolder())) LogAndFail(log, u"The disk is nearly full.");
    if (!Write(*pData)) throw Failure{E_FAIL, u"Errors occurred in internal log function."};
    if (!engine_->CountRecord()) throw Failure{E_FAIL, u"Errors occurred during ReOpenCache call."};
    log.Info(u"CDatalogLog::Log succeeded");
  });
}

bool CDatalogLog::Write(IDatalogPropertyBag& record) {
  const CDatalogLogContext& log = engine_->log();
  log.Info(u"CDatalogLog::Log Extracting ID from property bag.");
  com::Variant id;
  record.Read(DATALOG_PROP_ID, &id, nullptr);
  const LONG kind = id.vt == VT_I4 ? id.lVal : 0;
  log.Info(u"CDatalogLog::Log Extracted ID [%d].", kind);
  const Writer* const writer = FindWriter(log.instance(), kind);
  if (!writer) return log.Error(u"Plug-in ID value not supported by Datalog."), false;
  engine_->ReOpenIfClosed();
  if (WriteRecord(*engine_, *writer, kind, record)) return true;
  log.Error(u"%s failed.", writer->name);
  return false;
}

}  // namespace

com::Ptr<IUnknown> NewDatalogLog() {
  return com::Make<CDatalogLog>().As<IUnknown>();
}

}  // namespace datalog

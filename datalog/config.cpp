// DatalogConfig: tells a program that wants to reach a logging database itself where it is and how to log in.
#include "datalog/backend_settings.h"
#include "datalog/com_class.h"

namespace datalog {
namespace {

// The caller's may never have been initialised, so what it holds is not released.
void Give(com::Variant value, VARIANT* to) {
  *to = value;
  VariantInit(&value);
}

class CDatalogConfig final : public ComClass<IDatalogConfig> {
 public:
  CDatalogConfig() : ComClass(u"DatalogConfig") {}

  HRESULT Initialize(const char16_t* RegistryKey, LONG Instance, LONG DatabaseID, LONG* pVal) override {
    return Method([&] {
      if (database_id_) throw Failure{E_FAIL, kAlreadyInitialized};
      ClearResult(log_, pVal);
      if (!RegistryKey) throw Failure{E_POINTER, kNullRegistryKey};
      if (!IsInstance(Instance) || Instance == kSmsInstance || Instance == kScanEngineInstance) {
        throw Failure{E_INVALIDARG, kBadInstance};
      }
      if (!FindGroup(Instance, DatabaseID)) throw Failure{E_INVALIDARG, kBadDatabaseId};
      if (!log_.ReadSettings(RegistryKey, u"datalogconfig", Instance, DatabaseID)) {
        throw Failure{E_FAIL, text::Format(kNoSettings, RegistryKey)};
      }
      ReadTimeouts(log_);  // for its log: this class opens no logging database
      database_id_ = DatabaseID;
      *pVal = 1;
    });
  }

  HRESULT GetBackendDBSettings(VARIANT* DatabaseType, VARIANT* Path, VARIANT* Server, VARIANT* Database, VARIANT* User,
                               VARIANT* Pass, LONG* pVal) override {
    return Method([&] {
      if (!database_id_) throw Failure{E_FAIL, kNotInitialized};
      log_.Info(u"CDatalogConfig::GetBackendDBSettings called");
      ClearResult(log_, pVal);
      const std::pair<const char16_t*, VARIANT*> parameters[] = {
          {u"DatabaseType", DatabaseType}, {u"Path", Path}, {u"Server", Server},
          {u"Database", Database},         {u"User", User}, {u"Pass", Pass}};
      for (const auto& [name, value] : parameters) {
        log_.Info(u"Checking %s parameter...", name);
        if (!value) throw Failure{E_POINTER};
      }

      const BackendSettings backend = ReadBackend();
      backend.Log(log_);
      Give(com::Variant(LONG(backend.kind)), DatabaseType);
      if (backend.kind == BackendKind::kFile) {
        Give(com::Variant(backend.path), Path);
      } else {
        Give(com::Variant(backend.server), Server);
        Give(com::Variant(backend.database), Database);
        Give(com::Variant(backend.user), User);
        Give(com::Variant(backend.password), Pass);
      }
      log_.Info(u"CDatalogConfig::GetBackendDBSettings succeeded");
      *pVal = 1;
    });
  }

 private:
  BackendSettings ReadBackend() const {
    if (std::optional<BackendSettings> backend = datalog::GetBackendDBSettings(log_, *database_id_)) return *backend;
    log_.Error(u"CManageBackendDatabase::GetBackendDBSettings failed.");
    throw Failure{E_FAIL, u"Failed to get backend database settings."};
  }

  CDatalogLogContext log_;
  std::optional<LONG> database_id_;  // once Initialize has succeeded
};

}  // namespace

com::Ptr<IUnknown> NewDatalogConfig() {
  return com::Make<CDatalogConfig>().As<IUnknown>();
}

}  // namespace datalog

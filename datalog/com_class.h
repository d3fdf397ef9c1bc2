// What the six classes of the data logging engine share: how a method fails, and the texts that all of them have.
//
//   HRESULT CDatalogThing::Do(LONG* pVal) {
//     return Method([&] {
//       if (!pVal) throw Failure{E_POINTER, kNullResult};
//       if (...) LogAndFail(log_, u"Cannot read %s.", name);
//     });
//   }
#pragma once

#include <string>

#include "datalog/datalog.h"
#include "datalog/log_context.h"
#include "platform/com/error_info.h"

namespace datalog {

constexpr char16_t kNotInitialized[] =
    u"This object instance is not yet initialized. Call Initialize method before using any other method.";
constexpr char16_t kAlreadyInitialized[] = u"Initialize method already called on this instance of the object.";
constexpr char16_t kNullResult[] = u"pVal pointer is equal to NULL";
constexpr char16_t kNullRegistryKey[] = u"RegistryKey pointer is null";
constexpr char16_t kBadInstance[] = u"Datalog Instance value not valid.";
constexpr char16_t kBadDatabaseId[] = u"Database ID value not valid.";
constexpr char16_t kNoSettings[] = u"Cannot access settings from registry. [%s]";

// Ends a method. All that is to be logged about it has been. Without a description the caller gets the code alone.
struct Failure {
  HRESULT code = E_FAIL;
  std::u16string description = {};
};

template <class... T>
[[noreturn]] void LogAndFail(const CDatalogLogContext& log, const char16_t* format, const T&... values) {
  log.Error(format, values...);
  throw Failure{E_FAIL, text::Format(format, values...)};
}

// A method's result argument is 0 until it has succeeded.
inline void ClearResult(const CDatalogLogContext& log, LONG* result) {
  if (!result) {
    log.Info(kNullResult);
    throw Failure{E_POINTER, kNullResult};
  }
  *result = 0;
}

template <class Interface>
class ComClass : public com::Object<com::Dual<Interface>, ISupportErrorInfo> {
 public:
  HRESULT InterfaceSupportsErrorInfo(const IID& id) override { return IsOwnInterface(id) ? S_OK : S_FALSE; }

 protected:
  explicit ComClass(const char16_t* name) : name_(name) {}  // "DatalogLog"

  // S_OK when `body` returns. A Failure becomes the result and the error information, any other exception its code.
  template <class Body>
  HRESULT Method(Body body) const {
    return com::Guard([&] {
      try {
        body();
        return S_OK;
      } catch (const Failure& failure) {
        if (failure.description.empty()) return failure.code;
        return com::Fail(failure.code, failure.description, name_, Interface::kId);
      }
    });
  }

  virtual bool IsOwnInterface(const IID& id) const { return id == Interface::kId; }

 private:
  void* FindOther(const IID& id) override {
    return id == IDispatch::kId || IsOwnInterface(id) ? static_cast<Interface*>(this) : nullptr;
  }

  const char16_t* const name_;
};

com::Ptr<IUnknown> NewDatalogPropertyBag();
com::Ptr<IUnknown> NewDatalogLog();
com::Ptr<IUnknown> NewDatalogAcquire();
com::Ptr<IUnknown> NewDatalogManage();
com::Ptr<IUnknown> NewDatalogManageDB();
com::Ptr<IUnknown> NewDatalogConfig();

}  // namespace datalog

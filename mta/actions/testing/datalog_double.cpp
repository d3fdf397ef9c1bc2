/*
 * Puts a data log that keeps its records in memory into the place of the real one, by registering
 * two COM classes under its class identifiers. The code under test creates a record, writes named
 * values into it and gives it to the log, which adds it to one static list. Tests read that list;
 * RegisterDatalog empties it, so it has to be called before the records that a test counts.
 */
#include "mta/actions/testing/datalog_double.h"

#include <map>
#include <string>

#include "platform/com/activation.h"

namespace {

class Record final : public com::Object<com::Dual<IDatalogPropertyBag>> {
 public:
  HRESULT Read(const char16_t* name, VARIANT* value, IErrorLog**) override {
    // A name that was not written gives E_INVALIDARG.
    const auto found = values_.find(name);
    return found == values_.end() ? E_INVALIDARG : VariantCopy(value, &found->second);
  }
  HRESULT Write(const char16_t* name, VARIANT* value) override {
    values_[name] = com::Variant(*value);
    return S_OK;
  }

 private:
  std::map<std::u16string, com::Variant> values_;
};

class DataLog final : public com::Object<com::Dual<IDatalogLog>> {
 public:
  HRESULT Initialize(const char16_t*, LONG) override { return S_OK; }
  HRESULT Log(IDatalogPropertyBag* record) override {
    mta_testing::DatalogRecords().emplace_back(record);
    return S_OK;
  }
};

// One table serves both RegisterDatalog and DllGetClassObject, so the two know the same classes.
const com::ClassEntry kClasses[] = {
    {CLSID_DatalogPropertyBag, u"DatalogPropertyBag Class", nullptr, nullptr, com::CreateUnknown<Record>},
    {CLSID_DatalogLog, u"DatalogLog Class", nullptr, nullptr, com::CreateUnknown<DataLog>},
};

}  // namespace

namespace mta_testing {

HRESULT RegisterDatalog() {
  DatalogRecords().clear();
  return com::RegisterClasses(kClasses, u"datalog_double.dll");
}

std::vector<com::Ptr<IDatalogPropertyBag>>& DatalogRecords() {
  static std::vector<com::Ptr<IDatalogPropertyBag>> records;
  return records;
}

}  // namespace mta_testing

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

// One database file, as one session uses it.
#pragma once

#include "jetstore/jetstore.h"
#include "platform/ese/ese.h"

namespace jetstore {

class CDataStore final : public com::Object<IDataStore> {
 public:
  explicit CDataStore(JET_SESID session = 0) : session_(session) {}

  HRESULT OpenDatabase() override { return S_OK; }
  HRESULT DatabaseExists(BSTR path, BOOL* exists) override;
  HRESULT AttachDatabase(BSTR path) override;
  HRESULT CreateDatabase(BSTR path) override;
  HRESULT CloseDatabase(BSTR path) override;
  HRESULT AccessDataTable(ICDataTable** table) override;
  HRESULT DefragmentStart() override;
  HRESULT DefragmentStop() override;

 private:
  const JET_SESID session_;
  JET_DBID database_ = 0;
};

}  // namespace jetstore

// One session of the engine: what a thread does in its databases.
#pragma once

#include "jetstore/jetstore.h"
#include "platform/ese/ese.h"

namespace jetstore {

class CDBSession final : public com::Object<IDBSession> {
 public:
  HRESULT BeginSession(BSTR user, BSTR password) override;
  HRESULT EndSession() override;
  HRESULT AccessDataStore(IDataStore** store) override;

 private:
  JET_SESID session_ = 0;
};

}  // namespace jetstore

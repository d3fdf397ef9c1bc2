/*
 * Keeps one engine session: BeginSession must come first, since AccessDataStore hands session_ to
 * the new store and EndSession ends it.
 */
#include "jetstore/session.h"

#include "jetstore/data_store.h"
#include "jetstore/result.h"

namespace jetstore {

// User and password are ignored.
HRESULT CDBSession::BeginSession(BSTR, BSTR) {
  return HResultFromJetError(JetBeginSession(&session_));
}

HRESULT CDBSession::EndSession() {
  return HResultFromJetError(JetEndSession(session_));
}

HRESULT CDBSession::AccessDataStore(IDataStore** store) {
  return GiveNew<CDataStore>(store, session_);
}

}  // namespace jetstore

#include "jetstore/connection.h"

#include "jetstore/result.h"
#include "jetstore/session.h"

namespace jetstore {
namespace {

std::mutex connections_lock;
int open_connections = 0;

}  // namespace

// The engine keeps its log beside each database, so it has no use for the folder.
HRESULT CJetConnection::OpenConnection(BSTR, BSTR) {
  const std::lock_guard lock(connections_lock);
  const JET_ERR result = open_connections == 0 ? JetInit() : JET_errSuccess;
  if (result == JET_errSuccess) ++open_connections;
  return HResultFromJetError(result);
}

HRESULT CJetConnection::TermConnection() {
  const std::lock_guard lock(connections_lock);
  if (open_connections > 0 && --open_connections > 0) return S_OK;
  return HResultFromJetError(JetTerm());
}

HRESULT CJetConnection::CreateSession(IDBSession** session) {
  return GiveNew<CDBSession>(session);
}

}  // namespace jetstore

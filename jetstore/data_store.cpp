#include "jetstore/data_store.h"

#include "jetstore/data_table.h"
#include "jetstore/result.h"
#include "platform/text/convert.h"

namespace jetstore {
namespace {

constexpr DWORD kDefragmentSeconds = 3600;

std::string PathOf(BSTR path) {
  return text::ToUtf8(com::View(path));
}

}  // namespace

// Attaching tells whether it exists. Detaching fails, as it should, while another session has it open.
HRESULT CDataStore::DatabaseExists(BSTR path, BOOL* exists) {
  if (!exists) return E_POINTER;
  return Answer([&] {
    const JET_ERR result = JetAttachDatabase(session_, PathOf(path));
    if (result == JET_errFileNotFound) {
      WriteFlag(exists, false);
    } else if (result == JET_errSuccess || result == JET_wrnDatabaseAttached) {
      WriteFlag(exists, true);
      JetDetachDatabase(session_, PathOf(path));
    } else {
      return result;
    }
    return JET_ERR(JET_errSuccess);
  });
}

HRESULT CDataStore::AttachDatabase(BSTR path) {
  return Answer([&] {
    const JET_ERR result = JetAttachDatabase(session_, PathOf(path));
    const bool is_attached = result == JET_errSuccess || result == JET_wrnDatabaseAttached;
    return is_attached ? JetOpenDatabase(session_, PathOf(path), &database_) : result;
  });
}

HRESULT CDataStore::CreateDatabase(BSTR path) {
  return Answer([&] { return JetCreateDatabase(session_, PathOf(path), &database_); });
}

// The file stays attached.
HRESULT CDataStore::CloseDatabase(BSTR path) {
  return Answer([&] {
    const JET_ERR result = JetCloseDatabase(database_);
    if (result != JET_errSuccess) JetDetachDatabase(session_, PathOf(path));
    return result;
  });
}

HRESULT CDataStore::AccessDataTable(ICDataTable** table) {
  return GiveNew<CCDataTable>(table, session_, database_);
}

HRESULT CDataStore::DefragmentStart() {
  const JET_ERR result = JetDefragment(database_, kDefragmentSeconds, JET_bitDefragmentBatchStart);
  return result == JET_wrnDefragAlreadyRunning ? E_FAIL : HResultFromJetError(result);
}

HRESULT CDataStore::DefragmentStop() {
  const JET_ERR result = JetDefragment(database_, kDefragmentSeconds, JET_bitDefragmentBatchStop);
  return result == JET_wrnDefragNotRunning ? E_FAIL : HResultFromJetError(result);
}

}  // namespace jetstore
